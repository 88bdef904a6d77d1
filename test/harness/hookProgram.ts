import { join } from 'node:path';
import { build } from 'esbuild';

/** The hook program as the build makes it. */
export async function bundleHookProgram(): Promise<string> {
  const entryPoints = [join(import.meta.dirname, '../../src/main/agentRuntime/lifecycleHook/index.ts')];
  const { outputFiles } = await build({ entryPoints, bundle: true, platform: 'node', format: 'cjs', write: false });
  return outputFiles[0]?.text ?? '';
}
