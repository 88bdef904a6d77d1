import type { ApplicationRuntimeErrorCode } from '../../shared/applicationRuntime.ts';
import { SerialQueue } from '../base/serialQueue.ts';
import { type ApplicationAdapterAction, type ApplicationRuntimeAdapter, emptyApplicationDiscovery } from './adapter.ts';
import { ApplicationRuntimeState } from './state.ts';

const changing: readonly ApplicationAdapterAction[] = ['install', 'update', 'uninstall'];

/** One application with its adapter and state. It runs one probe and one action at a time. */
export class ApplicationLink {
  readonly state: ApplicationRuntimeState;
  readonly #adapter: ApplicationRuntimeAdapter;
  readonly #now: () => number;
  readonly #actions = new SerialQueue();
  #actionsBegun = 0;
  #isActing = false;
  #probe: Promise<void> | undefined;

  constructor(adapter: ApplicationRuntimeAdapter, now: () => number) {
    this.#adapter = adapter;
    this.#now = now;
    this.state = new ApplicationRuntimeState(adapter, now());
  }

  /** Never rejects. Calls during a running probe share its result. */
  probe(): Promise<void> {
    this.#probe ??= this.#look().finally(() => {
      this.#probe = undefined;
    });
    return this.#probe;
  }

  /** Rejects with the adapter's error. */
  perform(action: Exclude<ApplicationAdapterAction, 'probe'>, failure: ApplicationRuntimeErrorCode): Promise<void> {
    return this.#actions.run(async () => {
      this.#actionsBegun += 1;
      this.#isActing = true;
      try {
        const answer = await this.#adapter.invoke(action);
        const discovery = answer ?? (action === 'open' ? null : await this.#ask());
        this.state.found(discovery, this.#now());
        if (changing.includes(action)) this.state.integrationChanged();
      } catch (error) {
        this.state.failed(failure);
        throw error;
      } finally {
        this.#isActing = false;
      }
    });
  }

  async #look(): Promise<void> {
    // The action updates the state at its end. Halfway, the integration would look broken.
    if (this.#isActing) return;
    const actionsBefore = this.#actionsBegun;
    try {
      const discovery = await this.#ask();
      if (this.#actionsBegun === actionsBefore) this.state.found(discovery, this.#now());
    } catch {
      // The last discovery still holds.
    }
  }

  /** An adapter whose plugin is off returns null. */
  async #ask() {
    return (await this.#adapter.invoke('probe')) ?? emptyApplicationDiscovery;
  }
}
