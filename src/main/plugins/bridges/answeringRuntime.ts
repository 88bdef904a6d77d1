import type { Off } from '../../../shared/emitter.ts';
import type { PluginRuntime, PluginRuntimeContext } from '../base/runtime.ts';

/** Base of the runtimes: callers reach the plugin while it is active. */
export abstract class AnsweringRuntime<Capabilities> implements PluginRuntime<Capabilities> {
  #detach: Off = () => {};

  /** Connects callers with the plugin. The returned function disconnects them. */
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
