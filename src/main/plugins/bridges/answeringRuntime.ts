import type { Off } from '../../../shared/emitter.ts';
import type { PluginRuntime, PluginRuntimeContext } from '../base/runtime.ts';

/** The runtime of a plugin that has nothing to do but to answer while it is active. */
export abstract class AnsweringRuntime<Capabilities> implements PluginRuntime<Capabilities> {
  #detach: Off = () => {};

  /** Leads callers to the plugin, until what it gives back is called. */
  protected abstract attach(context: PluginRuntimeContext<Capabilities>): Off;

  activate(context: PluginRuntimeContext<Capabilities>): void {
    const earlier = this.#detach;
    this.#detach = this.attach(context);
    earlier();
  }

  resume(context: PluginRuntimeContext<Capabilities>): void {
    this.activate(context);
  }

  pause(context: PluginRuntimeContext<Capabilities>): unknown {
    return this.deactivate(context);
  }

  deactivate(_context: PluginRuntimeContext<Capabilities>): unknown {
    return this.dispose();
  }

  dispose(): void {
    this.#detach();
    this.#detach = () => {};
  }
}
