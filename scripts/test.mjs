/** `npm test`: runs all checks, from types to the whole application. */
import { spawn } from 'node:child_process';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { npm, root, run, say, setUp } from './setup.mjs';

/** @typedef {{ passed: number, failed: number, output: string }} Outcome */

await run(async () => {
  setUp('desktop', 'virtualScreen', 'tests');
  const folder = await mkdtemp(join(tmpdir(), 'vantrel-test-'));
  const total = { passed: 0, failed: 0 };
  /** @param {string} name @param {Promise<Outcome>} work */
  const report = async (name, work) => {
    const started = Date.now();
    const { passed, failed, output } = await work;
    total.passed += passed;
    total.failed += failed;
    if (failed) console.log(output);
    const seconds = ((Date.now() - started) / 1000).toFixed(1);
    say(`${name}: ${failed ? `${failed} failed` : passed === 1 ? 'in order' : `${passed} passed`} (${seconds} s)`);
  };

  await Promise.all([
    report('Types', check('tsc', '-b')),
    report('Style', check('biome', 'check', '--error-on-warnings', '.')),
    report('Who imports whom', check('depcruise', 'src')),
    report('Unused code', check('knip')),
    report('Nothing of this machine', noTraces()),
    report('Unit tests', tests(join(folder, 'unit.json'))),
  ]);
  // After all others, since these tests depend on time.
  await report('The whole application', tests(join(folder, 'whole.json'), '--config', 'test/vitest.config.ts'));
  await rm(folder, { recursive: true });
  console.log(`${total.passed} passed, ${total.failed} failed`);
  return total.failed ? 1 : 0;
});

/** @param {string} command @param {string[]} args @returns {Promise<{ code: number, output: string }>} */
function listen(command, ...args) {
  const program = spawn(command, args, { cwd: root, stdio: ['ignore', 'pipe', 'pipe'] });
  let output = '';
  for (const stream of [program.stdout, program.stderr]) stream.on('data', (text) => (output += text));
  return new Promise((resolve, reject) =>
    program.on('error', reject).on('close', (code) => resolve({ code: code ?? 1, output })),
  );
}

/** Runs a command that counts as one test. @param {[string, ...string[]]} line @returns {Promise<Outcome>} */
async function check(...line) {
  const { code, output } = await listen(...line);
  return { passed: code ? 0 : 1, failed: code ? 1 : 0, output };
}

/** Fails when a file contains the path of this copy or the host of its npm registry. @returns {Promise<Outcome>} */
async function noTraces() {
  const { output: registry } = await listen(...npm, 'config', 'get', 'registry');
  const traces = [join(dirname(root), '/'), new URL(registry.trim()).host];
  // Names that anybody can have give nothing away. The users in examples are called "me" and "user".
  const telling = traces.filter(
    (trace) => !/^\/((tmp|root|home|opt|srv|src|test|app|data|home\/(me|user))\/)?$|^registry.npmjs.org$/.test(trace),
  );
  if (!telling.length) return { passed: 1, failed: 0, output: '' };
  const { output } = await listen(
    'git',
    'grep',
    '--no-index',
    '--exclude-standard',
    '-nIF',
    ...telling.flatMap((trace) => ['-e', trace]),
  );
  return { passed: output ? 0 : 1, failed: output ? 1 : 0, output };
}

/** Skipped tests count as failed, and so does a run without a report. @param {string} record @param {string[]} args */
async function tests(record, ...args) {
  const { code, output } = await listen(
    'vitest',
    'run',
    ...args,
    '--reporter=default',
    '--reporter=json',
    `--outputFile=${record}`,
  );
  const counts = await readFile(record, 'utf8').then(JSON.parse, () => ({ numTotalTests: 0, numPassedTests: 0 }));
  const failed = counts.numTotalTests - counts.numPassedTests;
  return { passed: counts.numPassedTests, failed: failed || (code ? 1 : 0), output };
}
