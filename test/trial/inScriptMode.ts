/** Runs in the program of the main process (Node, or Electron in script mode) and tries what that needs of it. */

import { strictEqual } from 'node:assert';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { examplePackage } from '../../src/main/plugins/external/examplePackage.fixture.ts';
import { ExternalPluginHost } from '../../src/main/plugins/external/externalHost.ts';
import { ExternalPluginProcessSpawner } from '../../src/main/plugins/external/processSpawner.ts';
import type { UtilityProcesses } from '../../src/shell/desktop.ts';
import { serviceProcesses } from '../../src/shell/serviceProcesses.ts';

const database = new DatabaseSync(':memory:');
strictEqual(database.prepare('SELECT 6 * 7 AS answer').get()?.answer, 42);

const scriptMode = { ELECTRON_RUN_AS_NODE: '1' };
const [program = '', script = ''] = process.argv;
const folder = dirname(script);
const child = serviceProcesses.fork(join(folder, 'shutIn.mjs'), [program], {
  serviceName: 'trial',
  cwd: folder,
  env: scriptMode,
  execArgv: ['--permission', `--allow-fs-read=${folder}`, `--allow-fs-read=${join(folder, '*')}`],
});
const said = await new Promise((resolve) => child.on('message', resolve));
strictEqual(String(said), 'true,false', 'A child reads what it was forbidden to read');

const main = `
  const found = [typeof process, typeof Buffer, typeof fetch].filter((type) => type !== 'undefined');
  await import('node:fs').then(() => found.push('its modules'), () => {});
  try {
    Function.prototype.apply = found.push('what all code shares');
  } catch {
    found.pop();
  }
  if (found.length) throw new Error('A way out');
  export default { activate() {} };
`;
const fork: UtilityProcesses['fork'] = (script, args, options) =>
  serviceProcesses.fork(script, args, { ...options, env: { ...options.env, ...scriptMode } });
const plugin = new ExternalPluginHost({
  installed: examplePackage(folder, { main }),
  hostEntryPath: join(folder, 'plugin-host-v1.mjs'),
  processSpawner: new ExternalPluginProcessSpawner({ fork }),
  capabilityBroker: { scope: () => ({}) as never },
  timeoutMs: 10_000,
});
await plugin.start();
await plugin.stop();
console.log('in order');
