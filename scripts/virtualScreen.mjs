/**
 * A desktop for machines without a screen, and one for each application under
 * test: X server, window manager, compositor, session bus and open keyring, all
 * in one private folder. Runs before anything is installed, on Node 20.
 */
import { execFile, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { closeSync, openSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { promisify } from 'node:util';
import { encodePng } from './png.mjs';

const run = promisify(execFile);
const patience = 20_000;

/** No service starts by itself: a program finds on this bus what was started here, and nothing else. */
const busConfiguration = `<!DOCTYPE busconfig PUBLIC "-//freedesktop//DTD D-Bus Bus Configuration 1.0//EN"
 "http://www.freedesktop.org/standards/dbus/1.0/busconfig.dtd">
<busconfig>
  <type>session</type>
  <listen>unix:runtime=yes</listen>
  <policy context="default">
    <allow send_destination="*" eavesdrop="true"/>
    <allow eavesdrop="true"/>
    <allow own="*"/>
  </policy>
</busconfig>
`;

const cookieName = 'MIT-MAGIC-COOKIE-1';

/** An X authority file whose one cookie opens every display. @param {Buffer} cookie */
function authority(cookie) {
  const field = (/** @type {string | Buffer} */ data) => [Buffer.from([0, data.length]), Buffer.from(data)];
  return Buffer.concat([Buffer.from([255, 255]), ...['', '', cookieName, cookie].flatMap(field)]);
}

/**
 * @typedef {object} ScreenOptions
 * @property {number} [width]
 * @property {number} [height]
 * @property {string} [folder] Kept when the screen ends, and home and user data with it; else a temporary one.
 * @property {boolean} [secrets] false: a session without a secret store.
 */

/** @param {ScreenOptions} [options] */
export async function startVirtualScreen(options = {}) {
  const create = () => mkdtemp(join(tmpdir(), 'vantrel-'));
  const screen = new VirtualScreen(options, options.folder ?? (await create()), await create());
  try {
    await screen.start();
  } catch (error) {
    await screen.close();
    throw error;
  }
  return screen;
}

export class VirtualScreen {
  /** @type {{ program: import('node:child_process').ChildProcess, ended: Promise<unknown> }[]} */
  #running = [];
  #options;
  #cookie = randomBytes(16);
  /** @type {NodeJS.Timeout | undefined} */
  #painter;
  /** @type {import('node:child_process').ChildProcess | undefined} */
  #settings;

  /**
   * The sockets have a folder of their own, with a short and plain name: the bus takes no other.
   * @param {ScreenOptions} options @param {string} folder @param {string} runtime
   */
  constructor(options, folder, runtime) {
    this.#options = options;
    this.folder = folder;
    this.width = options.width ?? 1280;
    this.height = options.height ?? 800;
    this.home = join(folder, 'home');
    this.userData = join(folder, 'user-data');
    this.runtime = runtime;
    /** All that a program needs to know to live here. */
    this.environment = {
      PATH: process.env.PATH ?? '/usr/bin:/bin',
      LANG: 'C.UTF-8',
      ...(process.env.TZ && { TZ: process.env.TZ }),
      DISPLAY: '',
      HOME: this.home,
      XDG_RUNTIME_DIR: this.runtime,
      XDG_SESSION_TYPE: 'x11',
      XAUTHORITY: join(this.runtime, 'cookie'),
      DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(this.runtime, 'bus')}`,
      GSETTINGS_BACKEND: 'memory',
      NO_AT_BRIDGE: '1',
      WEBKIT_A11Y_BUS_ADDRESS: '',
      VANTREL_USER_DATA_DIR: this.userData,
    };
  }

  async start() {
    const folders = [this.userData, join(this.home, '.config'), join(this.home, 'Desktop')];
    for (const folder of folders) await mkdir(folder, { recursive: true, mode: 0o700 });
    for (const half of await Promise.allSettled([this.#startDesktop(), this.#startSession()])) {
      if (half.status === 'rejected') throw half.reason;
    }
  }

  /** Ends everything that was started for this screen, and what still lives on it. */
  async close() {
    clearInterval(this.#painter);
    for (const { program } of this.#running.reverse()) program.kill();
    await Promise.all(this.#running.map(({ ended }) => ended));
    this.#running = [];
    const passing = this.#options.folder ? [this.runtime] : [this.runtime, this.folder];
    for (const folder of passing) await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }

  /** At most as large as the screen was at its start. @param {{ width: number, height: number }} size */
  async resize({ width, height }) {
    const name = `${width}x${height}`;
    const set = (/** @type {string[]} */ ...change) => run('xrandr', change, { env: this.environment });
    const { stdout } = await set();
    if (!stdout.includes(` ${name} `)) {
      const [across, down] = [String(width), String(height)];
      await set('--newmode', name, '0', across, '0', '0', across, down, '0', '0', down);
      await set('--addmode', 'screen', name);
    }
    await set('--output', 'screen', '--mode', name);
  }

  /**
   * Tells all programs another scale, as the settings of a desktop do: whole steps, and the rest as the size of text.
   * @param {number} density
   */
  async setScale(density) {
    const steps = Math.floor(density);
    // As from a desktop that has measured the screen.
    const dpi = Math.round((96.1 * 1024 * density) / steps);
    const file = join(this.runtime, 'xsettings');
    await writeFile(file, `Gdk/WindowScalingFactor ${steps}\nGdk/UnscaledDPI ${dpi}\nXft/DPI ${dpi * steps}\n`);
    if (this.#settings) this.#settings.kill('SIGHUP');
    else this.#settings = this.#spawn('xsettingsd', ['-c', file]);
  }

  /** The picture as the server keeps it, perhaps half painted: for who only wants to know whether something has changed. */
  frame() {
    return readFile(join(this.runtime, 'Xvfb_screen0'));
  }

  /** What the screen shows now. */
  async look() {
    const file = await this.#whilePaintingRests(() => this.frame());
    // A header, whose first number is its length, a colour table, then rows.
    const start = file.readUInt32BE(0) + file.readUInt32BE(76) * 12;
    const pixels = new Uint8Array(this.width * this.height * 3);
    for (let from = start, to = 0; to < pixels.length; from += 4, to += 3) {
      const colour = file.readUInt32LE(from);
      pixels[to] = colour >> 16;
      pixels[to + 1] = colour >> 8;
      pixels[to + 2] = colour;
    }
    return { width: this.width, height: this.height, pixels };
  }

  /**
   * Asks the X server to listen to nobody else meanwhile. The picture is never half painted then.
   * @template T @param {() => Promise<T>} action
   */
  async #whilePaintingRests(action) {
    const hello = Buffer.from([0x6c, 0, 11, 0, 0, 0, cookieName.length, 0, this.#cookie.length, 0, 0, 0]);
    const name = Buffer.from(`${cookieName}\0\0`);
    // GrabServer, and GetInputFocus, which is answered as soon as the server is ours.
    const requests = Buffer.from([36, 0, 1, 0, 43, 0, 1, 0]);
    const client = connect(`/tmp/.X11-unix/X${this.environment.DISPLAY.slice(1)}`);
    client.write(Buffer.concat([hello, name, this.#cookie, requests]));
    let heard = Buffer.alloc(0);
    // The server is free again when the loop is left, which closes the connection.
    for await (const part of client) {
      heard = Buffer.concat([heard, part]);
      const welcome = heard.length < 8 ? Infinity : 8 + heard.readUInt16LE(6) * 4;
      if (heard.length >= welcome + 32) return await action();
    }
    throw new Error('The X server did not let us in');
  }

  /** Writes what the screen shows as a PNG picture. @param {string} path */
  async savePicture(path) {
    const { width, height, pixels } = await this.look();
    await writeFile(`${path}.tmp`, encodePng(width, height, pixels));
    await rename(`${path}.tmp`, path);
  }

  /** Has a fresh picture there as long as the screen lives. @param {string} path */
  keepPicture(path) {
    let before = Buffer.alloc(0);
    let savedAt = 0;
    const timeOf = async () => (await stat(path)).mtimeMs;
    const keep = async () => {
      const now = await this.frame();
      // A second start, whose pet leaves at once, puts its own picture there.
      if (now.equals(before) && (await timeOf().catch(() => 0)) === savedAt) return;
      await this.savePicture(path);
      savedAt = await timeOf();
      before = now;
    };
    this.#painter = setInterval(() => keep().catch(() => {}), 1000);
  }

  async #startDesktop() {
    const { XAUTHORITY } = this.environment;
    await writeFile(XAUTHORITY, authority(this.#cookie), { mode: 0o600 });
    const size = `${this.width}x${this.height}x24`;
    // On a busy machine a key is held for longer than it takes to repeat it.
    const server = ['-r', '-displayfd', '1', '-screen', '0', size, '-dpi', '96', '-noreset', '-nolisten', 'tcp'];
    const display = await this.#start('Xvfb', [...server, '-fbdir', this.runtime, '-auth', XAUTHORITY]);
    this.environment.DISPLAY = `:${display.trim()}`;
    await this.#hideGrowingFrames();
    await this.#start('openbox', ['--sm-disable', '--startup', 'echo ready']);
    // Goes to the background when it is ready, and ends with the server.
    await run('picom', ['--config', '/dev/null', '--backend', 'xrender', '-b'], { env: this.environment });
  }

  /** The window manager fills what a window grows by until its program has drawn there. In the colour of this screen it is not seen. */
  async #hideGrowingFrames() {
    const theme = 'themes/Clearlooks/openbox-3';
    const folder = join(this.home, '.local/share', theme);
    await mkdir(folder, { recursive: true });
    const look = await readFile(join('/usr/share', theme, 'themerc'), 'utf8').catch(() => '');
    await writeFile(join(folder, 'themerc'), `${look}\nwindow.*.client.color: #808080\n`);
  }

  async #startSession() {
    const configuration = join(this.runtime, 'bus.conf');
    await writeFile(configuration, busConfiguration);
    const address = `--address=${this.environment.DBUS_SESSION_BUS_ADDRESS}`;
    await this.#start('dbus-daemon', ['--nofork', '--print-address', `--config-file=${configuration}`, address]);
    if (this.#options.secrets !== false) await this.#openKeyring();
  }

  /** A folder that is kept needs the same password again; it lies there for its owner only. */
  async #openKeyring() {
    const file = join(this.folder, 'keyring-password');
    await writeFile(file, randomBytes(16).toString('hex'), { mode: 0o600, flag: 'wx' }).catch((error) => {
      if (error.code !== 'EEXIST') throw error;
    });
    const password = await readFile(file);
    const begin = () => {
      const daemon = this.#spawn('gnome-keyring-daemon', ['--foreground', '--unlock', '--components=secrets']);
      daemon.stdin?.end(password);
      return daemon;
    };
    const question = ['--session', '--print-reply', '--dest=org.freedesktop.secrets'];
    const collection = ['/org/freedesktop/secrets/aliases/default', 'org.freedesktop.DBus.Properties.Get'];
    const property = ['string:org.freedesktop.Secret.Collection', 'string:Locked'];
    const ask = [...question, ...collection, ...property];
    let daemon = begin();
    let hasFailed = false;
    for (let end = Date.now() + patience; ; await sleep(20)) {
      const { stdout, stderr } = await run('dbus-send', ask, { env: this.environment }).catch((error) => error);
      if (String(stdout).includes('false')) return;
      if (Date.now() < end) continue;
      if (hasFailed) throw new Error(`The keyring did not open: ${stderr}`);
      // One in thousands never answers.
      hasFailed = true;
      daemon.kill();
      daemon = begin();
      end = Date.now() + patience;
    }
  }

  /** Starts a program and answers the first thing it says. @param {string} command @param {string[]} args */
  async #start(command, args) {
    const program = this.#spawn(command, args);
    const said = new Promise((resolve) => program.stdout?.once('data', (data) => resolve(String(data))));
    const ended = new Promise((resolve) => program.once('close', resolve));
    const first = await Promise.race([said, ended.then(() => null), sleep(patience, null, { ref: false })]);
    if (typeof first === 'string') return first;
    throw new Error(`${command} did not start: ${await readFile(join(this.runtime, `${command}.log`), 'utf8')}`);
  }

  /** Should we be killed, the system ends the program too. @param {string} command @param {string[]} args */
  #spawn(command, args) {
    const log = openSync(join(this.runtime, `${command}.log`), 'a');
    const program = spawn('setpriv', ['--pdeathsig', 'TERM', command, ...args], {
      env: this.environment,
      stdio: ['pipe', 'pipe', log],
    });
    closeSync(log);
    // One that is ended with something unread breaks its pipe.
    for (const stream of program.stdio) stream?.on('error', () => {});
    this.#running.push({ program, ended: new Promise((resolve) => program.once('close', resolve)) });
    return program;
  }
}
