import type { Off } from '../../../shared/emitter.ts';
import type { PluginRuntime, PluginRuntimeContext } from '../base/runtime.ts';

/** The runtime of a plugin that has nothing to do but to answer while it is active. */
export function attachedWhileActive<Capabilities>(
  attach: (context: PluginRuntimeContext<Capabilities>) => Off,
): PluginRuntime<Capabilities> {
  let detach: Off = () => {};
  const activate = (context: PluginRuntimeContext<Capabilities>) => {
    const earlier = detach;
    detach = attach(context);
    earlier();
  };
  const end = () => {
    detach();
    detach = () => {};
  };
  return { activate, resume: activate, pause: end, deactivate: end, dispose: end };
}
