/** Stand-in for the command of QwenWork, with the output and files of the real one that the pet uses. */
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const [option, home, ...words] = process.argv.slice(2);
/** Changes by a test: the `version` of every plugin, or `isOff` for new ones that start disabled. */
const odd = JSON.parse(process.env.FAKE_QWENWORK ?? '{}');
const fail = (message) => {
  console.error(message);
  process.exit(1);
};
if (option !== '--config-dir') fail(`error: unknown option '${option}'`);

const file = join(home, 'plugins/installed_plugins_v2.json');
const plugins = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : [];
const save = (list) => {
  mkdirSync(join(file, '..'), { recursive: true });
  writeFileSync(file, JSON.stringify(list));
};
const manifestOf = (folder) => JSON.parse(readFileSync(join(folder, '.qoder-plugin/plugin.json'), 'utf8'));
const known = (name) => plugins.find((plugin) => plugin.name === name) ?? fail(`Plugin "${name}" is not installed.`);

const commands = {
  'plugins list': () => console.log(JSON.stringify(plugins, null, 2)),
  'plugins validate': (folder) => {
    const { hooks } = JSON.parse(readFileSync(join(folder, 'hooks/hooks.json'), 'utf8'));
    console.log(`  - hooks (${Object.keys(hooks).length})\n\nPlugin "${manifestOf(folder).name}" is valid.`);
  },
  'plugins install': (folder) => {
    const { name, version } = manifestOf(folder);
    const id = `${name}@local`;
    const installPath = join(home, 'plugins/cache/local', name, version);
    cpSync(folder, installPath, { recursive: true });
    const entry = { id, name, version: odd.version ?? version, scope: 'user', enabled: !odd.isOff, installPath };
    save([...plugins.filter((plugin) => plugin.id !== id), entry]);
    console.log(JSON.stringify({ ok: true, pluginId: id, version, path: installPath }));
  },
  'plugins enable': (name) => {
    known(name).enabled = true;
    save(plugins);
    console.log(`Plugin "${name}@local" enabled. Run /plugins reload to apply.`);
  },
  'plugins uninstall': (name) => {
    rmSync(known(name).installPath, { recursive: true });
    save(plugins.filter((plugin) => plugin.name !== name));
    console.log(`Plugin "${name}@local" fully uninstalled.`);
  },
};

const run = commands[words.slice(0, 2).join(' ')] ?? fail(`error: unknown command '${words.join(' ')}'`);
run(...words.slice(2).filter((word) => !word.startsWith('--')));
