/** `npm run agents`: fetches the real coding agents and runs the tests that speak with them. */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Hindrance, root, run, say, setUp } from './setup.mjs';

/** Each lies in a folder of its own, since they are large and none of the project's business. */
const agents = {
  codex: { '@openai/codex': '0.177.4' },
};

const tests = [
  ['src/main/agentRuntime/codexAdapter.test.ts'],
  ['--config', 'test/vitest.config.ts', 'test/agents.test.ts'],
];

await run(async () => {
  setUp('desktop', 'virtualScreen', 'tests');
  for (const [name, dependencies] of Object.entries(agents)) fetchAgent(join(root, 'out/agents', name), dependencies);
  const env = { ...process.env, VANTREL_REAL_AGENTS: '1' };
  const failed = tests.filter((files) => {
    return spawnSync('vitest', ['run', ...files], { cwd: root, env, stdio: 'inherit' }).status !== 0;
  });
  return failed.length ? 1 : 0;
});

/** @param {string} folder @param {Record<string, string>} dependencies */
function fetchAgent(folder, dependencies) {
  const manifest = JSON.stringify({ private: true, dependencies });
  const record = join(folder, 'fetched.json');
  if (existsSync(record) && readFileSync(record, 'utf8') === manifest) return;
  say(`Fetching ${Object.keys(dependencies).join(' ')}`);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'package.json'), manifest);
  const { status } = spawnSync('npm', ['install', '--ignore-scripts', '--loglevel=error'], {
    cwd: folder,
    stdio: 'inherit',
  });
  if (status) throw new Hindrance('The agent cannot be fetched. The lines above say why.');
  writeFileSync(record, manifest);
}
