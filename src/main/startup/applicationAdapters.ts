import type { ApplicationRuntimeId } from '../../shared/applicationRuntime.ts';
import { type ApplicationRuntimeAdapter, emptyApplicationDiscovery } from '../applicationRuntime/adapter.ts';

/** An application that cannot be linked yet is never found. */
const unlinked = (runtimeId: ApplicationRuntimeId): ApplicationRuntimeAdapter => ({
  runtimeId,
  expectedExtensionVersion: '0.1.0',
  setResourcePath() {},
  async invoke(action) {
    if (action === 'probe') return emptyApplicationDiscovery;
    throw new Error(`${runtimeId} cannot be linked yet`);
  },
});

/** What links each application. */
export function applicationAdapters(): Record<ApplicationRuntimeId, ApplicationRuntimeAdapter> {
  return {
    vscode: unlinked('vscode'),

    jetbrains: unlinked('jetbrains'),

    terminal: unlinked('terminal'),

    browser: unlinked('browser'),

    obsidian: unlinked('obsidian'),

    blender: unlinked('blender'),

    wps: unlinked('wps'),
  };
}
