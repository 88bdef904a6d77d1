/** What a machine needs before the pet can start: found out in a moment, installed when it is missing. */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';

// An old Node, which has no `import.meta.dirname`, must come as far as being told that it is old.
export const root = join(fileURLToPath(import.meta.url), '../..');

export const packages = {
  desktop: [
    'gjs',
    'gir1.2-gtk-3.0',
    'gir1.2-webkit2-4.1',
    'gir1.2-dbusmenu-glib-0.4',
    'gir1.2-keybinder-3.0',
    'gir1.2-secret-1',
    'fonts-noto-cjk',
    'fonts-noto-color-emoji',
  ],
  virtualScreen: ['xvfb', 'openbox', 'picom', 'dbus-x11', 'gnome-keyring'],
  tests: ['xdotool', 'xsettingsd', 'x11-xserver-utils', 'git', 'zsh', 'fish', 'chromium', 'python3', 'openssl'],
  bench: ['x11-utils'],
  links: ['openjdk-17-jdk-headless'],
  applications: ['mmdebstrap'],
  desktops: ['mmdebstrap'],
};

/** Something that only the user can mend. */
export class Hindrance extends Error {}

/** Says what is going on. @param {string} text */
export const say = (text) => console.log(`· ${text}`);

/** Runs the program and ends with its answer, or with one clear sentence. @param {() => Promise<number>} program */
export async function run(program) {
  try {
    process.exitCode = await program();
  } catch (error) {
    console.error(error instanceof Hindrance ? error.message : error);
    process.exitCode = 1;
  }
}

/** Where there is no desktop of ours, Electron brings one along. */
export const isLinux = process.platform === 'linux';

/** What `node` runs to show the pet. */
export const petProgram = (isLinux ? ['out/main/index.js'] : ['node_modules/electron/cli.js', '.']).map((path) =>
  join(root, path),
);

/**
 * The npm that has started us, on the Node that it came with: Windows does not find it by its name, and that of a
 * distribution does not run on the project's own Node.
 * @type {[string, ...string[]]}
 */
export const npm = process.env.npm_execpath?.endsWith('npm-cli.js')
  ? [process.env.npm_node_execpath ?? process.execPath, process.env.npm_execpath]
  : ['npm'];

/** Makes everything ready, and is quick when it is. @param {(keyof typeof packages)[]} needs */
export function setUp(...needs) {
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number);
  // With any other, npm silently leaves out libraries that the build needs.
  if (!(major > 22 || (major === 22 && minor >= 12) || (major === 20 && minor >= 19)))
    throw new Hindrance(`The pet needs Node 20.19, or 22.12 and newer. This is Node ${process.versions.node}.`);
  if (isLinux) installPackages(needs.flatMap((need) => packages[need]));
  else if (needs.some((need) => need !== 'desktop' && need !== 'virtualScreen'))
    throw new Hindrance('This command works on Linux only. "npm start" shows the pet here too.');
  else if (!process.features.typescript) throw new Hindrance('Here the pet needs Node 22.18 or newer.');
  // From here on `node` is the one that the project brings along.
  process.env.PATH = [join(root, 'node_modules/.bin'), process.env.PATH].join(delimiter);
  if (!hasLibraries()) {
    say('Fetching the libraries. Where the network does not answer, this gives up after a good minute');
    // Nothing that we use needs to run a script of its own at its installation.
    show(...npm, 'ci', '--include=dev', '--ignore-scripts', '--loglevel=error');
  }
  build();
}

/** @param {string[]} names */
function installPackages(names) {
  const { stdout } = spawnSync('dpkg-query', ['-W', '-f', `\${Package} \${db:Status-Status}\n`, ...names]);
  if (!stdout) {
    say(`This system has no Debian packages. Should something be missing, it is one of: ${names.join(' ')}`);
    return;
  }
  const installed = new Set(String(stdout).split('\n'));
  const missing = names.filter((name) => !installed.has(`${name} installed`));
  if (!missing.length) return;
  say(`These system packages are missing: ${missing.join(' ')}`);
  const install = ['install', '-y', '--no-install-recommends', ...missing];
  /** @type {[string, ...string[]]} */
  let apt = ['apt-get'];
  if (process.getuid?.() !== 0) {
    const line = `sudo apt-get ${install.join(' ')}`;
    const { error, status } = spawnSync('sudo', ['-n', 'true']);
    // Without a terminal it cannot ask for the password.
    if (error || (status !== 0 && !process.stdin.isTTY)) {
      throw new Hindrance(`Please install them, then start again:\n  ${line}`);
    }
    if (status !== 0) {
      say(`This line installs them, and runs now. Whoever may not use sudo gives it to somebody who may:\n  ${line}`);
    }
    apt = ['sudo', 'apt-get'];
  }
  process.env.DEBIAN_FRONTEND = 'noninteractive';
  updatePackageLists(...apt);
  show(...apt, ...install, '-o', 'DPkg::Lock::Timeout=-1');
}

/** One source that cannot be reached is no reason to give up. @param {[string, ...string[]]} apt */
function updatePackageLists(...[command, ...args]) {
  for (let tries = 1; ; tries++) {
    const { status, stderr } = spawnSync(command, [...args, 'update', '-q'], {
      stdio: ['inherit', 'inherit', 'pipe'],
      encoding: 'utf8',
    });
    // It has no option to wait for another one, and words for it in every language.
    if (!stderr.includes('/lists/lock') || tries > 100) {
      process.stderr.write(stderr);
      if (status === 1) throw new Hindrance('Without these packages the pet cannot start.');
      return;
    }
    if (tries === 1) say('Waiting for another program that looks for packages');
    spawnSync('sleep', ['2']);
  }
}

/** Whether what lies in node_modules is what the lock file asks for, with the optional ones that name this machine. */
function hasLibraries() {
  if (!existsSync(join(root, 'node_modules/.package-lock.json'))) return false;
  const read = (/** @type {string} */ path) => JSON.parse(readFileSync(join(root, path), 'utf8')).packages;
  const { '': _project, ...wanted } = read('package-lock.json');
  const present = read('node_modules/.package-lock.json');
  return Object.entries(wanted).every(([path, { integrity, optional, os, cpu, libc }]) =>
    path in present
      ? present[path].integrity === integrity
      : optional && !(os?.includes(process.platform) && cpu?.includes(process.arch) && !libc?.includes('musl')),
  );
}

function build() {
  const sources = ['src', 'links', 'scripts/build.ts', 'package-lock.json', 'vite.config.ts']
    .map(fingerprint)
    .join('\n');
  const state = createHash('sha256').update(sources).digest('hex');
  const record = join(root, 'out/built');
  if (existsSync(record) && readFileSync(record, 'utf8') === state) return;
  say('Building');
  show('node', 'scripts/build.ts');
  writeFileSync(record, state);
}

/** Names, sizes and times of everything below. @param {string} path @returns {string} */
function fingerprint(path) {
  const entry = statSync(join(root, path));
  if (!entry.isDirectory()) return `${path} ${entry.size} ${entry.mtimeMs}`;
  return readdirSync(join(root, path))
    .map((name) => fingerprint(`${path}/${name}`))
    .join('\n');
}

/** Runs a program before the user's eyes. @param {string[]} line */
function show(...line) {
  const [command = '', ...args] = line;
  const { status, error } = spawnSync(command, args, { cwd: root, stdio: 'inherit' });
  if (error) throw new Hindrance(`"${command}" cannot be started: ${error.message}`);
  if (status) throw new Hindrance(`"${line.join(' ')}" failed. The lines above say why.`);
}
