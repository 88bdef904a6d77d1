import { join } from 'node:path';
import { build } from 'esbuild';

/** The source text of the hook program, bundled as in the build. */
export async function bundleHookProgram(): Promise<string> {
  const entryPoints = [join(import.meta.dirname, '../../src/main/agentRuntime/lifecycleHook/index.ts')];
  const { outputFiles } = await build({ entryPoints, bundle: true, platform: 'node', format: 'cjs', write: false });
  return outputFiles[0]?.text ?? '';
}
