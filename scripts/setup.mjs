/** Installs what a machine lacks before the pet can start, and is quick when nothing is missing. */
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { closeSync, existsSync, openSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';

// Without `import.meta.dirname`, so that an old Node comes as far as the message that it is too old.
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

/** A problem that only the user can solve. `run` prints its message without a stack. */
export class Hindrance extends Error {}

/** @param {string} text */
export const say = (text) => console.log(`· ${text}`);

/** Runs a command and sets the exit code that it returns. @param {() => Promise<number>} program */
export async function run(program) {
  try {
    process.exitCode = await program();
  } catch (error) {
    console.error(error instanceof Hindrance ? error.message : error);
    process.exitCode = 1;
  }
}

/** Elsewhere the application runs on Electron. */
export const isLinux = process.platform === 'linux';

/** Arguments of `node` that start the pet. */
export const petProgram = (isLinux ? ['out/main/index.js'] : ['node_modules/electron/cli.js', '.']).map((path) =>
  join(root, path),
);

/**
 * The npm that has started this script, on its own Node. Windows does not find `npm` without a shell, and the npm of a
 * distribution does not run on the project's Node.
 * @type {[string, ...string[]]}
 */
export const npm = process.env.npm_execpath?.endsWith('npm-cli.js')
  ? [process.env.npm_node_execpath ?? process.execPath, process.env.npm_execpath]
  : ['npm'];

/** Installs and builds what is missing. @param {(keyof typeof packages)[]} needs */
export function setUp(...needs) {
  const [major = 0, minor = 0] = process.versions.node.split('.').map(Number);
  // With other versions, npm silently skips optional libraries that the build needs.
  if (!(major > 22 || (major === 22 && minor >= 12) || (major === 20 && minor >= 19)))
    throw new Hindrance(`The pet needs Node 20.19, or 22.12 and newer. This is Node ${process.versions.node}.`);
  if (isLinux) installPackages(needs.flatMap((need) => packages[need]));
  else if (needs.some((need) => need !== 'desktop' && need !== 'virtualScreen'))
    throw new Hindrance('This command works on Linux only. "npm start" shows the pet here too.');
  else if (!process.features.typescript) throw new Hindrance('Here the pet needs Node 22.18 or newer.');
  // From here on `node` is the project's own.
  process.env.PATH = [join(root, 'node_modules/.bin'), process.env.PATH].join(delimiter);
  lockProject();
  if (!hasLibraries()) {
    say('Fetching the libraries. Where the network does not answer, this gives up after a good minute');
    // No dependency needs its install script.
    show(...npm, 'ci', '--include=dev', '--ignore-scripts', '--loglevel=error');
  }
  build();
  for (const folder of lock.splice(0)) closeSync(folder);
}

/**
 * Holds the folder of the project, open and locked, while this process fetches or builds. What it starts for that
 * keeps the lock too: after Ctrl+C, npm is still busy for seconds.
 * @type {number[]}
 */
const lock = [];

/** Two commands that fetch libraries at the same time leave them damaged for good. So the second one waits. */
function lockProject() {
  // Windows has no such locks.
  if (process.platform === 'win32') return;
  const folder = openSync(root, 'r');
  // Node cannot lock files. Perl can, and is there on macOS too.
  const lockStdin = 'use Fcntl ":flock"; flock STDIN, LOCK_EX';
  /** @param {number} [timeout] */
  const take = (timeout) => spawnSync('perl', ['-e', lockStdin], { stdio: [folder, 'ignore', 'ignore'], timeout });
  if (take(1000).signal) {
    say('Waiting for another command that fetches or builds');
    take();
  }
  lock.push(folder);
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
    // Without a terminal, sudo cannot ask for the password.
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

/** Goes on when a source cannot be reached: the others can be enough. @param {[string, ...string[]]} apt */
function updatePackageLists(...[command, ...args]) {
  for (let tries = 1; ; tries++) {
    const { status, stderr } = spawnSync(command, [...args, 'update', '-q'], {
      stdio: ['inherit', 'inherit', 'pipe'],
      encoding: 'utf8',
    });
    // `apt-get update` has no option to wait for the lock, and its message is translated; the path is not.
    if (!stderr.includes('/lists/lock') || tries > 100) {
      process.stderr.write(stderr);
      if (status === 1) throw new Hindrance('Without these packages the pet cannot start.');
      return;
    }
    if (tries === 1) say('Waiting for another program that looks for packages');
    spawnSync('sleep', ['2']);
  }
}

/** Whether node_modules matches the lock file and is whole, with the optional packages for this platform. */
function hasLibraries() {
  const read = (/** @type {string} */ path) => JSON.parse(readFileSync(join(root, path), 'utf8')).packages;
  const { '': _project, ...wanted } = read('package-lock.json');
  try {
    const present = read('node_modules/.package-lock.json');
    return Object.entries(wanted).every(([path, { integrity, optional, os, cpu, libc }]) =>
      path in present
        ? present[path].integrity === integrity && existsSync(join(root, path, 'package.json'))
        : optional && !(os?.includes(process.platform) && cpu?.includes(process.arch) && !libc?.includes('musl')),
    );
  } catch {
    // npm writes this file last. When npm was killed it is missing, or cut off.
    return false;
  }
}

function build() {
  const sources = ['src', 'links', 'scripts/build.ts', 'package-lock.json', 'vite.config.ts']
    .map(fingerprint)
    .join('\n');
  const state = createHash('sha256').update(sources).digest('hex');
  // Each build begins by removing this folder, so the record never tells of one that was broken off.
  const record = join(root, 'out/main/built');
  if (existsSync(record) && readFileSync(record, 'utf8') === state) return;
  say('Building');
  show('node', 'scripts/build.ts');
  writeFileSync(record, state);
}

/** Names, sizes and times of all files below. @param {string} path @returns {string} */
function fingerprint(path) {
  const entry = statSync(join(root, path));
  if (!entry.isDirectory()) return `${path} ${entry.size} ${entry.mtimeMs}`;
  return readdirSync(join(root, path))
    .map((name) => fingerprint(`${path}/${name}`))
    .join('\n');
}

/** Runs a program with its output on the terminal. @param {string[]} line */
function show(...line) {
  const [command = '', ...args] = line;
  const { status, error } = spawnSync(command, args, { cwd: root, stdio: ['inherit', 'inherit', 'inherit', ...lock] });
  if (error) throw new Hindrance(`"${command}" cannot be started: ${error.message}`);
  // It has none when it was killed, and has done half its work then.
  if (status !== 0) throw new Hindrance(`"${line.join(' ')}" failed. The lines above say why.`);
}
