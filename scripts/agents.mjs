/** `npm run agents`: fetches the real coding agents and runs the tests that speak with them. */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Hindrance, npm, root, run, say, setUp } from './setup.mjs';

/**
 * Each is installed into a folder of its own: they are large, and no dependencies of the project.
 * @type {Record<string, { dependencies: Record<string, string>, pnpm?: object }>}
 */
const agents = {
  codex: { dependencies: { '@openai/codex': '0.177.4' } },
  qwenwork: { dependencies: { '@qoder-ai/qodercli': '1.1.112' } },
  // DeepSeek Harness installs its plugins with it.
  pnpm: { dependencies: { pnpm: '10.20.0' } },
  dsh: {
    dependencies: { '@deepseek-ai/dsh': '0.1.0-rc.8' },
    pnpm: {
      // With newer versions its server ends right after its start.
      overrides: {
        '@deepseek-ai/cordis': '4.0.1',
        '@deepseek-ai/cordis-plugin-hmr': '1.0.16',
        '@deepseek-ai/cordis-plugin-loader': '1.0.2',
        '@deepseek-ai/cordis-plugin-timer': '1.1.3',
        '@deepseek-ai/cordis-plugin-include': '1.0.6',
        '@deepseek-ai/cordis-plugin-group': '1.0.1',
      },
    },
  },
};

const tests = [
  [
    'src/main/agentRuntime/codexAdapter.test.ts',
    'src/main/agentRuntime/desktopHookPlugin.test.ts',
    'src/main/agentRuntime/dshAdapter.test.ts',
    'src/main/nativePet/realCodex.test.ts',
  ],
  ['--config', 'test/vitest.config.ts', 'test/agents.test.ts', 'test/dsh.test.ts'],
];

await run(async () => {
  setUp('desktop', 'virtualScreen', 'tests');
  for (const [name, manifest] of Object.entries(agents)) fetchAgent(join(root, 'out/agents', name), manifest);
  const env = { ...process.env, VANTREL_REAL_AGENTS: '1' };
  const failed = tests.filter((files) => {
    return spawnSync('vitest', ['run', ...files], { cwd: root, env, stdio: 'inherit' }).status !== 0;
  });
  return failed.length ? 1 : 0;
});

/** @param {string} folder @param {typeof agents[string]} agent */
function fetchAgent(folder, agent) {
  const manifest = JSON.stringify({ private: true, ...agent });
  const record = join(folder, 'fetched.json');
  if (existsSync(record) && readFileSync(record, 'utf8') === manifest) return;
  say(`Fetching ${Object.keys(agent.dependencies).join(' ')}`);
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'package.json'), manifest);
  const [installer, ...words] = agent.pnpm ? [join(folder, '../pnpm/node_modules/.bin/pnpm')] : npm;
  const { status } = spawnSync(installer, [...words, 'install', '--ignore-scripts', '--loglevel=error'], {
    cwd: folder,
    stdio: 'inherit',
  });
  if (status) throw new Hindrance('The agent cannot be fetched. The lines above say why.');
  writeFileSync(record, manifest);
}
