/** What a plugin is asked while it is being switched off or changed. */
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
 * Knows which plugins are at work, so that none is switched off or changed in the middle of something, and none begins
 * something new meanwhile. Nobody waits here: who comes at the wrong time is refused.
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
      this.#tellWhoWaits();
    });
  }

  tryBlockAll(): ReleaseBlock | undefined {
    if (this.#allBlocked || this.#running.size > 0 || this.#blocked.size > 0) return undefined;
    this.#allBlocked = true;
    return once(() => {
      this.#allBlocked = false;
      this.#tellWhoWaits();
    });
  }

  /** Calls back as soon as the plugin may work: at once, or when the block ends. */
  whenFree(pluginId: string, tell: () => void): void {
    if (this.#isBlocked(pluginId)) this.#waiting.push({ pluginId, tell });
    else tell();
  }

  /** `bypassBlock` is for what has to end with the plugin: it counts as work, but no block stops it. */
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

  #tellWhoWaits(): void {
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
