import type { AgentIntegrationState, AgentRuntimeDiscovery } from '../../shared/agentRuntime.ts';
import { type AgentRuntimeId, runtimeForTarget } from '../../shared/values.ts';
import type { Log } from '../base/log.ts';
import type { AgentRuntimeDiscoveryScanner } from './discovery/scanner.ts';
import { initialDiscoverySnapshot } from './discovery/scanner.ts';
import type { DiscoveryContext } from './discovery/targetStatus.ts';

export interface DiscoveriesGiven {
  scanner: Pick<AgentRuntimeDiscoveryScanner, 'scan'>;
  /** Makes the next scan ask the tools of this agent, or of all, instead of using their last answers. */
  askToolsAnew: (runtime?: AgentRuntimeId) => void;
  getContext: () => DiscoveryContext;
  log: Log;
  now: number;
}

/** Runs one scan at a time and keeps the last result. */
export class Discoveries {
  readonly #given: DiscoveriesGiven;
  #current: AgentRuntimeDiscovery;
  #running: Promise<void> | undefined;
  #next: Promise<void> | undefined;
  #hasFailed = false;

  constructor(given: DiscoveriesGiven) {
    this.#given = given;
    this.#current = initialDiscoverySnapshot(given.now);
  }

  get current(): AgentRuntimeDiscovery {
    return this.#current;
  }

  /** Waits for the running scan, or runs one. */
  refresh(): Promise<void> {
    this.#running ??= this.#scan().finally(() => {
      this.#running = undefined;
    });
    return this.#running;
  }

  /**
   * Asks the tools of this agent, or of all, again. A scan that runs already may miss a change, so another follows it.
   */
  refreshAnew(runtime?: AgentRuntimeId): Promise<void> {
    this.#given.askToolsAnew(runtime);
    if (!this.#running) return this.refresh();
    this.#next ??= this.#running.then(() => {
      this.#next = undefined;
      return this.refresh();
    });
    return this.#next;
  }

  /** Waits for the running scan, if any. */
  async settle(): Promise<void> {
    await this.#running;
  }

  statesOf(runtime: AgentRuntimeId): AgentIntegrationState[] {
    const targets = this.#current.targets.filter(({ target }) => runtimeForTarget(target) === runtime);
    return targets.map(({ integration }) => integration);
  }

  /** Holds until the next scan. */
  markIntegration(runtime: AgentRuntimeId, integration: AgentIntegrationState): void {
    const targets = this.#current.targets.map((status) =>
      runtimeForTarget(status.target) === runtime ? { ...status, integration } : status,
    );
    this.#current = { ...this.#current, targets };
  }

  async #scan(): Promise<void> {
    try {
      this.#current = await this.#given.scanner.scan(this.#given.getContext());
      this.#hasFailed = false;
    } catch (error) {
      // The last result still holds. A scan runs every half a minute: the log gets the first failure only.
      if (!this.#hasFailed) this.#given.log.logError('agentRuntime.scanFailed', error);
      this.#hasFailed = true;
    }
  }
}
