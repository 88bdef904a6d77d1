/** Thrown for an operation of a plugin that is being switched off or changed. */
export class PluginOperationBlockedError extends Error {
  override readonly name = 'PluginOperationBlockedError';
  readonly runtimeCode = 'DEPENDENCY_UNAVAILABLE';
  readonly pluginId: string;

  constructor(pluginId: string) {
    super(`Plugin operation blocked during lifecycle change: ${pluginId}`);
    this.pluginId = pluginId;
  }
}

/** Ends a block. Only the first call counts. */
export type ReleaseBlock = () => void;

/**
 * Counts the running operations of each plugin. A plugin can be blocked, to switch it off or change it, only while it
 * has none, and begins none until the block ends. Nothing waits: what comes at the wrong time is refused.
 */
export class PluginOperationTracker {
  readonly #running = new Map<string, number>();
  readonly #blocked = new Set<string>();
  #allBlocked = false;
  #waiting: { pluginId: string; tell: () => void }[] = [];

  isBusy(pluginId: string): boolean {
    return this.#running.has(pluginId);
  }

  tryBlock(pluginId: string): ReleaseBlock | undefined {
    if (this.#allBlocked || this.isBusy(pluginId) || this.#blocked.has(pluginId)) return undefined;
    this.#blocked.add(pluginId);
    return once(() => {
      this.#blocked.delete(pluginId);
      this.#notifyWaiting();
    });
  }

  tryBlockAll(): ReleaseBlock | undefined {
    if (this.#allBlocked || this.#running.size > 0 || this.#blocked.size > 0) return undefined;
    this.#allBlocked = true;
    return once(() => {
      this.#allBlocked = false;
      this.#notifyWaiting();
    });
  }

  /** Calls back when the plugin is not blocked: at once, or after the block. */
  whenFree(pluginId: string, tell: () => void): void {
    if (this.#isBlocked(pluginId)) this.#waiting.push({ pluginId, tell });
    else tell();
  }

  /** `bypassBlock`: for the operations that end a plugin. They count, but no block stops them. */
  async run<Result>(pluginId: string, operation: () => Result | Promise<Result>, bypassBlock = false): Promise<Result> {
    if (this.#isBlocked(pluginId) && !bypassBlock) throw new PluginOperationBlockedError(pluginId);
    this.#running.set(pluginId, (this.#running.get(pluginId) ?? 0) + 1);
    try {
      return await operation();
    } finally {
      const others = (this.#running.get(pluginId) ?? 1) - 1;
      if (others > 0) this.#running.set(pluginId, others);
      else this.#running.delete(pluginId);
    }
  }

  #isBlocked(pluginId: string): boolean {
    return this.#allBlocked || this.#blocked.has(pluginId);
  }

  #notifyWaiting(): void {
    const waiting = this.#waiting;
    this.#waiting = [];
    for (const { pluginId, tell } of waiting) this.whenFree(pluginId, tell);
  }
}

/** A second call would end a later block of somebody else. */
function once(release: () => void): ReleaseBlock {
  let isReleased = false;
  return () => {
    if (!isReleased) release();
    isReleased = true;
  };
}
