import type { Off } from '../../../shared/emitter.ts';
import type { PluginRuntime, PluginRuntimeContext } from '../base/runtime.ts';

/** The runtime of a plugin that answers its callers while it is active. */
export abstract class AnsweringRuntime<Capabilities> implements PluginRuntime<Capabilities> {
  #detach: Off = () => {};

  /** Leads callers to the plugin, until what it gives back is called. */
  protected abstract attach(context: PluginRuntimeContext<Capabilities>): Off;

  protected detach(): void {
    this.#detach();
    this.#detach = () => {};
  }

  activate(context: PluginRuntimeContext<Capabilities>): unknown {
    const earlier = this.#detach;
    this.#detach = this.attach(context);
    earlier();
    return undefined;
  }

  resume(context: PluginRuntimeContext<Capabilities>): unknown {
    return this.activate(context);
  }

  pause(context: PluginRuntimeContext<Capabilities>): unknown {
    return this.deactivate(context);
  }

  deactivate(_context: PluginRuntimeContext<Capabilities>): unknown {
    return this.detach();
  }

  dispose(_context: PluginRuntimeContext<Capabilities>): unknown {
    return this.detach();
  }
}
