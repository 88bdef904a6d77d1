/** Runs in the pet's own program and tries what its main process needs of it. */

import { strictEqual } from 'node:assert';
import { dirname, join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { serviceProcesses } from '../../src/shell/serviceProcesses.ts';

const database = new DatabaseSync(':memory:');
strictEqual(database.prepare('SELECT 6 * 7 AS answer').get()?.answer, 42);

const [program = '', script = ''] = process.argv;
const child = serviceProcesses.fork(join(dirname(script), 'shutIn.js'), [program], {
  serviceName: 'trial',
  env: { ELECTRON_RUN_AS_NODE: '1' },
  execArgv: ['--permission', `--allow-fs-read=${dirname(script)}`, `--allow-fs-read=${join(dirname(script), '*')}`],
});
child.on('message', (message) => {
  strictEqual(String(message), 'true,false', 'A child reads what it was forbidden to read');
  console.log('in order');
});
