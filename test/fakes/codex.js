/** Stand-in for the `codex` command, with the output, files and hook calls of the real one that the pet uses. */
import { spawnSync } from 'node:child_process';
import { appendFileSync, cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const home = join(process.env.HOME, '.codex');
const file = join(home, 'fake.json');
const words = process.argv.slice(2);
/** Changes by a test: the `version` of every plugin, or the output of `features list`. */
const odd = JSON.parse(process.env.FAKE_CODEX ?? '{}');

mkdirSync(home, { recursive: true });
appendFileSync(join(home, 'calls.log'), `${JSON.stringify(words)}\n`);
const state = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : { marketplaces: {}, plugins: {} };
const save = () => writeFileSync(file, JSON.stringify(state));
const answer = (content) => console.log(JSON.stringify(content, null, 2));
const fail = (message) => {
  console.error(`Error: ${message}`);
  process.exit(1);
};

const cache = (id) => join(home, 'plugins/cache', ...id.split('@').reverse());

function checkMarketplaces() {
  for (const [name, root] of Object.entries(state.marketplaces)) {
    const isThere = existsSync(join(root, '.claude-plugin/marketplace.json'));
    if (!isThere) fail(`\`${name}\` at ${root}: marketplace root does not contain a supported manifest`);
  }
}

const commands = {
  '--version': () => console.log('codex-cli 0.177.4'),
  'features list': () => {
    const features = 'apps  stable  true\nhooks                 stable             true\nplugins   stable   true';
    console.log(odd.features ?? features);
  },
  'plugin marketplace list': () => {
    checkMarketplaces();
    const entry = ([name, source]) => ({ name, root: source, marketplaceSource: { sourceType: 'local', source } });
    answer({ marketplaces: Object.entries(state.marketplaces).map(entry) });
  },
  'plugin marketplace add': (root) => {
    const { name } = JSON.parse(readFileSync(join(root, '.claude-plugin/marketplace.json'), 'utf8'));
    state.marketplaces[name] = root;
    save();
    answer({ marketplaceName: name, installedRoot: root, alreadyAdded: false });
  },
  'plugin marketplace remove': (name) => {
    if (!state.marketplaces[name]) fail(`marketplace \`${name}\` is not configured`);
    delete state.marketplaces[name];
    save();
    answer({ marketplaceName: name, installedRoot: null });
  },
  'plugin list': () => {
    checkMarketplaces();
    const entry = ([pluginId, version]) => {
      const [name, marketplaceName] = pluginId.split('@');
      return { pluginId, name, marketplaceName, version, installed: true, enabled: true };
    };
    answer({ installed: Object.entries(state.plugins).map(entry), available: [] });
  },
  'plugin add': (id) => {
    checkMarketplaces();
    const [name, marketplace] = id.split('@');
    const source = join(state.marketplaces[marketplace] ?? fail('no such marketplace'), 'plugins', name);
    const { version } = JSON.parse(readFileSync(join(source, '.codex-plugin/plugin.json'), 'utf8'));
    cpSync(source, join(cache(id), version), { recursive: true });
    state.plugins[id] = odd.version ?? version;
    save();
    answer({ pluginId: id, version });
  },
  'plugin remove': (id) => {
    delete state.plugins[id];
    rmSync(cache(id), { recursive: true, force: true });
    save();
    answer({ pluginId: id });
  },
  /** One session with one prompt. A prompt with "wait" ends in a request for permission. */
  exec: (...given) => {
    const prompt = given.at(-1);
    const end = prompt.includes('wait') ? ['PermissionRequest'] : ['Stop', 'SessionEnd'];
    const session = { session_id: `${process.pid}-${Date.now()}`, cwd: process.cwd(), prompt };
    for (const event of ['SessionStart', 'UserPromptSubmit', ...end]) {
      callHooks(event, { ...session, turn_id: '1', hook_event_name: event, last_assistant_message: 'Hello there' });
    }
    console.log('Hello there');
  },
};

function callHooks(event, input) {
  for (const [id, version] of Object.entries(state.plugins)) {
    const root = join(cache(id), version);
    const { hooks } = JSON.parse(readFileSync(join(root, 'hooks/hooks.json'), 'utf8'));
    // Longer than the few seconds of the real agent, which are too short on a busy machine.
    for (const { command } of (hooks[event] ?? []).flatMap((entry) => entry.hooks)) {
      const env = { ...process.env, PLUGIN_ROOT: root };
      const options = { input: JSON.stringify(input), env, timeout: 30_000, encoding: 'utf8' };
      const { status, stdout, stderr } = spawnSync('bash', ['-c', command], options);
      if (status !== 0 || stdout || stderr) console.error(`hook: ${event} Failed`, status, stdout, stderr);
    }
  }
}

const [name, run] = Object.entries(commands).find(([name]) => `${words.join(' ')} `.startsWith(`${name} `)) ?? [];
if (!run) fail(`unrecognized subcommand '${words.join(' ')}'`);
run(...words.slice(name.split(' ').length).filter((word) => !word.startsWith('--')));
