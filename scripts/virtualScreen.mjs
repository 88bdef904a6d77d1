/**
 * A desktop for machines without a screen, and one for each application under test: X server, window manager,
 * compositor, session bus and open keyring, with all files in a private folder. Uses no libraries, and runs on Node 20.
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

/** Without service folders, so that nothing starts by itself: programs find only what was started here. */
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

/** Content of an X authority file with one cookie for all displays. @param {Buffer} cookie */
function authority(cookie) {
  const field = (/** @type {string | Buffer} */ data) => [Buffer.from([0, data.length]), Buffer.from(data)];
  return Buffer.concat([Buffer.from([255, 255]), ...['', '', cookieName, cookie].flatMap(field)]);
}

/**
 * @typedef {object} ScreenOptions
 * @property {number} [width]
 * @property {number} [height]
 * @property {string} [folder] For home and user data, kept after the end. By default a temporary one.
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
  #given;
  #cookie = randomBytes(16);
  /** @type {NodeJS.Timeout | undefined} */
  #painter;
  /** @type {import('node:child_process').ChildProcess | undefined} */
  #settings;

  /**
   * `runtime` is for sockets. It is a folder of its own because the bus accepts only a short and plain path.
   * @param {ScreenOptions} given @param {string} folder @param {string} runtime
   */
  constructor(given, folder, runtime) {
    this.#given = given;
    this.folder = folder;
    this.width = given.width ?? 1280;
    this.height = given.height ?? 800;
    this.home = join(folder, 'home');
    this.userData = join(folder, 'user-data');
    this.runtime = runtime;
    /** Environment of programs on this screen. */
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

  /** Ends everything that was started for this screen, with all programs that still use it. */
  async close() {
    clearInterval(this.#painter);
    for (const { program } of this.#running.reverse()) program.kill();
    await Promise.all(this.#running.map(({ ended }) => ended));
    this.#running = [];
    const passing = this.#given.folder ? [this.runtime] : [this.runtime, this.folder];
    for (const folder of passing) await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }

  /** Cannot exceed the size at the start. @param {{ width: number, height: number }} size */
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
   * Announces another scale to all programs, as the settings of a desktop do: whole steps, and the rest as the size of
   * text.
   * @param {number} density
   */
  async setScale(density) {
    const steps = Math.floor(density);
    // Not exactly 96, like a desktop that has measured the screen.
    const dpi = Math.round((96.1 * 1024 * density) / steps);
    const file = join(this.runtime, 'xsettings');
    await writeFile(file, `Gdk/WindowScalingFactor ${steps}\nGdk/UnscaledDPI ${dpi}\nXft/DPI ${dpi * steps}\n`);
    if (this.#settings) this.#settings.kill('SIGHUP');
    else this.#settings = this.#spawn('xsettingsd', ['-c', file]);
  }

  /** The raw picture of the server, perhaps half painted. Enough to see whether something has changed. */
  frame() {
    return readFile(join(this.runtime, 'Xvfb_screen0'));
  }

  /** The present picture of the screen. */
  async look() {
    const file = await this.#whilePaintingRests(() => this.frame());
    // An XWD file: a header that begins with its length, a colour table, then the rows.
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
   * Grabs the X server meanwhile, so that no program can paint and the picture is complete.
   * @template T @param {() => Promise<T>} action
   */
  async #whilePaintingRests(action) {
    const hello = Buffer.from([0x6c, 0, 11, 0, 0, 0, cookieName.length, 0, this.#cookie.length, 0, 0, 0]);
    const name = Buffer.from(`${cookieName}\0\0`);
    // GrabServer has no answer; that of GetInputFocus tells that the grab is in force.
    const requests = Buffer.from([36, 0, 1, 0, 43, 0, 1, 0]);
    const client = connect(`/tmp/.X11-unix/X${this.environment.DISPLAY.slice(1)}`);
    client.write(Buffer.concat([hello, name, this.#cookie, requests]));
    let heard = Buffer.alloc(0);
    // Leaving the loop closes the connection, and with it the grab.
    for await (const part of client) {
      heard = Buffer.concat([heard, part]);
      const welcome = heard.length < 8 ? Infinity : 8 + heard.readUInt16LE(6) * 4;
      if (heard.length >= welcome + 32) return await action();
    }
    throw new Error('The X server did not let us in');
  }

  /** Saves the present picture as a PNG file. @param {string} path */
  async savePicture(path) {
    const { width, height, pixels } = await this.look();
    await writeFile(`${path}.tmp`, encodePng(width, height, pixels));
    await rename(`${path}.tmp`, path);
  }

  /** Keeps a PNG file up to date until the screen ends. @param {string} path */
  keepPicture(path) {
    let before = Buffer.alloc(0);
    let savedAt = 0;
    const timeOf = async () => (await stat(path)).mtimeMs;
    const keep = async () => {
      const now = await this.frame();
      // A second `npm start`, whose pet ends at once, overwrites the file with its own picture.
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
    // No key repeat (-r): on a busy machine, a short press is long enough for it.
    const server = ['-r', '-displayfd', '1', '-screen', '0', size, '-dpi', '96', '-noreset', '-nolisten', 'tcp'];
    const display = await this.#start('Xvfb', [...server, '-fbdir', this.runtime, '-auth', XAUTHORITY]);
    this.environment.DISPLAY = `:${display.trim()}`;
    await this.#hideGrowingFrames();
    // A shell script that prints a line when the window manager is there.
    const manager = process.env.VANTREL_WINDOW_MANAGER || `exec openbox --sm-disable --startup 'echo ready'`;
    await this.#start('sh', ['-c', manager], 'The window manager');
    // Goes to the background when it is ready, and ends with the server.
    await run('picom', ['--config', '/dev/null', '--backend', 'xrender', '-b'], { env: this.environment });
  }

  /** openbox fills a growing window until its program has drawn there. In the colour of the screen nobody sees that. */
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
    if (this.#given.secrets !== false) await this.#openKeyring();
  }

  /** The password is kept in the folder, readable by its owner only, since a kept keyring needs it again. */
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
      // One start in thousands hangs.
      hasFailed = true;
      daemon.kill();
      daemon = begin();
      end = Date.now() + patience;
    }
  }

  /** Starts a program, and returns its first output. @param {string} command @param {string[]} args */
  async #start(command, args, name = command) {
    const program = this.#spawn(command, args);
    const said = new Promise((resolve) => program.stdout?.once('data', (data) => resolve(String(data))));
    const ended = new Promise((resolve) => program.once('close', resolve));
    const first = await Promise.race([said, ended.then(() => null), sleep(patience, null, { ref: false })]);
    if (typeof first === 'string') return first;
    throw new Error(`${name} did not start: ${await readFile(join(this.runtime, `${command}.log`), 'utf8')}`);
  }

  /** The system ends the program when this process is killed. @param {string} command @param {string[]} args */
  #spawn(command, args) {
    const log = openSync(join(this.runtime, `${command}.log`), 'a');
    const program = spawn('setpriv', ['--pdeathsig', 'TERM', command, ...args], {
      env: this.environment,
      stdio: ['pipe', 'pipe', log],
    });
    closeSync(log);
    // A program that ends with unread input breaks its pipe.
    for (const stream of program.stdio) stream?.on('error', () => {});
    this.#running.push({ program, ended: new Promise((resolve) => program.once('close', resolve)) });
    return program;
  }
}
