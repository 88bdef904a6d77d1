import type { ApplicationRuntimeAdapter } from './adapter.ts';

/** Ids of the plugins whose application has no integration of ours. They are off until the user wants them. */
export async function findUninstalledApplicationPlugins(
  adapters: readonly Pick<ApplicationRuntimeAdapter, 'runtimeId' | 'invoke'>[],
  hasPriorLaunch: boolean,
): Promise<string[]> {
  const uninstalled = await Promise.all(
    adapters.map(async (adapter) => {
      try {
        return (await adapter.invoke('probe'))?.integration === 'not_installed';
      } catch {
        // Where the pet ran before, an integration may be installed.
        return !hasPriorLaunch;
      }
    }),
  );
  return adapters.filter((_, index) => uninstalled[index]).map(({ runtimeId }) => `application.${runtimeId}`);
}
