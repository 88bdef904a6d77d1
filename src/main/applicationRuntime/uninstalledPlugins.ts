import type { ApplicationRuntimeAdapter } from './adapter.ts';

/** The plugins of applications into which nothing of ours is installed: a new user begins without them. */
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
