/** Stand-in for the `dsh` command. Its page is empty; tests send the events of a session by POST. */
import { appendFileSync, existsSync, lstatSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

const profile = join(process.env.HOME, '.dsh/profiles/web');
const file = join(profile, 'package.json');
const words = process.argv.slice(2);
/** Changes by a test: which calls fail with which message, and which hang, each by its first words. */
const { fails = {}, hangs = [] } = JSON.parse(process.env.FAKE_DSH ?? '{}');

mkdirSync(profile, { recursive: true });
appendFileSync(join(profile, 'calls.log'), `${words.join(' ')}\n`);
const state = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : { dependencies: {} };
const save = () => writeFileSync(file, JSON.stringify(state));
const fail = (message) => {
  console.error(message);
  process.exit(1);
};

const packages = {
  add(folder) {
    const { name } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
    state.dependencies[name] = folder;
    save();
  },
  remove(name) {
    if (!state.dependencies[name]) fail(` ERR_PNPM_CANNOT_REMOVE_MISSING_DEPS  Cannot remove '${name}'`);
    delete state.dependencies[name];
    save();
  },
  list() {
    const entry = ([name, path]) => [name, { from: name, version: `link:${path}`, path }];
    const dependencies = Object.fromEntries(Object.entries(state.dependencies).map(entry));
    const links = Object.keys(state.unsaved ?? {}).filter((name) =>
      lstatSync(join(profile, 'node_modules', name), { throwIfNoEntry: false }),
    );
    const unsavedDependencies = Object.fromEntries(links.map((name) => [name, { from: name }]));
    console.log(JSON.stringify([{ name: 'dsh-profile-web', path: profile, dependencies, unsavedDependencies }]));
  },
};

async function serve(port) {
  const routes = new Map();
  const listeners = [];
  const context = {
    effect: (setup) => setup(),
    on: (_, listener) => listeners.push(listener),
    webServer: { register: ({ path, handler }) => routes.set(path, handler) },
  };
  for (const folder of Object.values(state.dependencies)) {
    const { main } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
    (await import(pathToFileURL(join(folder, main)).href)).apply(context);
  }
  const server = createServer(async (request, response) => {
    const handler = routes.get(request.url);
    if (handler) return handler(request, response);
    if (request.method === 'POST') {
      let text = '';
      for await (const piece of request) text += piece;
      const { session, events } = JSON.parse(text);
      for (const event of events) for (const listener of listeners) listener(session, event);
    }
    response.end('<title>DeepSeek Harness</title>');
  });
  server.listen(port, '127.0.0.1', () => console.log(`dsh web: http://127.0.0.1:${port}`));
}

const call = words[0] === 'plugin' ? words.slice(3).join(' ') : words.join(' ');
const isMeant = (start) => call.startsWith(start);
const failing = Object.keys(fails).find(isMeant);
if (hangs.some(isMeant)) setInterval(() => {}, 1000);
else if (failing) fail(fails[failing]);
else if (call === '--version') console.log('0.1.0-rc.8');
else if (words[0] === 'web') await serve(Number(words[words.indexOf('--port') + 1] || 3080));
else packages[words[3]](words[4]);
