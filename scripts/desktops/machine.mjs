/** A container with a desktop, and a copy of the project in the home of an ordinary user. It leaves nothing behind. */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import * as fs from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Hindrance, root } from '../setup.mjs';
import { folder, systemOf } from './systems.mjs';

/** Runs as the first process of the container, with which all others end. */
const machineScript = `
  set -e
  mount --make-rprivate /
  mount -t overlay -o "lowerdir=$1,upperdir=changes,workdir=work" overlay system
  cd system
  mount -t proc proc proc
  # Sessions use abstract sockets named after process ids, and share the network: the ids of each container begin far
  # from those of the others.
  echo $(($2 * 997 % 30000)) > proc/sys/kernel/ns_last_pid
  mount -t sysfs -o ro sysfs sys
  for folder in dev run; do mount -t tmpfs -o mode=755 tmpfs $folder; done
  mkdir dev/pts dev/shm run/dbus
  for folder in dev/shm tmp; do mount -t tmpfs tmpfs $folder; done
  mount -t devpts -o newinstance,ptmxmode=0666 devpts dev/pts
  for device in null zero full random urandom tty; do touch dev/$device; mount --bind /dev/$device dev/$device; done
  ln -s pts/ptmx /proc/self/fd dev
  ln -s fd/0 dev/stdin; ln -s fd/1 dev/stdout; ln -s fd/2 dev/stderr
  # Not chroot, after which no program could create a sandbox.
  pivot_root . mnt
  umount --lazy /mnt
  useradd --create-home --shell /bin/bash --uid $2 user
  mv /project /home/user/project
  chown -R user:user /home/user
  install -d -m 700 -o user -g user $XDG_RUNTIME_DIR
  install -d -m 1777 /tmp/.X11-unix /tmp/.ICE-unix
  dbus-daemon --system --fork
  shift 2
  "$@"
  echo The desktop has ended.`;

const sessionScript = (/** @type {string} */ start) => `
  cd
  dbus-daemon --session --address=$DBUS_SESSION_BUS_ADDRESS --fork
  printf password | gnome-keyring-daemon --unlock --daemonize --components=secrets
  ${start}`;

const enterSession = `
  cd ~/project
  export PATH=$PWD/node_modules/.bin:$PATH
  export DISPLAY=:$(ls -v /tmp/.X11-unix | head -n 1 | tr -d X)
  export XAUTHORITY=$(ls $XDG_RUNTIME_DIR/.mutter-Xwaylandauth.* 2>&-)
  exec "$@"`;

const asUser = ['setpriv', '--reuid=user', '--regid=user', '--init-groups', 'sh', '-c'];

/** The variables and npm settings with which this machine reaches the network. */
function networkVariables() {
  const wanted = /^(https?_proxy|no_proxy|NODE_EXTRA_CA_CERTS|SSL_CERT_FILE)$/i;
  const names = ['registry', 'cafile', 'proxy', 'https-proxy', 'noproxy'];
  const settings = String(execFileSync('npm', ['config', 'get', ...names])).matchAll(/^(.+?)=(?!null$)(.+)$/gm);
  return Object.fromEntries([
    ...Object.entries(process.env).flatMap(([name, value = '']) => (wanted.test(name) ? [[name, value]] : [])),
    ...Array.from(settings, ([, name = '', value = '']) => [`npm_config_${name.replaceAll('-', '_')}`, value]),
  ]);
}

export class Machine {
  /** @type {import('node:child_process').ChildProcess | undefined} */
  #program;
  #ended = Promise.resolve();
  #run = '';
  /** @type {Record<string, string>} */
  #environment = {};
  #desktop;
  #log;

  /** @param {import('./systems.mjs').Desktop} desktop @param {string} log File for the desktop's output. */
  constructor(desktop, log) {
    this.#desktop = desktop;
    this.#log = log;
  }

  async start() {
    const system = await systemOf(this.#desktop);
    this.#run = fs.mkdtempSync(join(folder, 'run-'));
    const network = networkVariables();
    for (const name of ['changes', 'system', 'work']) fs.mkdirSync(join(this.#run, name));
    const files = [
      '/etc/hosts',
      '/etc/resolv.conf',
      ...Object.values(network).filter((value) => value.startsWith('/')),
    ];
    for (const file of files) fs.cpSync(file, join(this.#run, 'changes', file), { dereference: true });
    const project = join(this.#run, 'changes/project');
    execFileSync('cp', ['-a', `${root}/.`, project]);
    for (const old of ['out/seen', 'out/failed']) fs.rmSync(join(project, old), { recursive: true, force: true });

    // The kernel limits watches and open files per user id, across all containers: each gets an id of its own.
    const id = 100_000 + process.pid;
    this.#environment = {
      ...network,
      PATH: '/usr/local/bin:/usr/bin:/bin:/usr/sbin:/sbin',
      HOME: '/home/user',
      USER: 'user',
      SHELL: '/bin/bash',
      LANG: 'C.UTF-8',
      XDG_CURRENT_DESKTOP: this.#desktop.name,
      XDG_SESSION_TYPE: 'x11',
      XDG_RUNTIME_DIR: `/run/user/${id}`,
      DBUS_SESSION_BUS_ADDRESS: `unix:path=/run/user/${id}/bus`,
      ...this.#desktop.environment,
    };
    const output = fs.openSync(this.#log, 'w');
    const apart = ['--pdeathsig=KILL', 'unshare', '--mount', '--pid', '--ipc', '--fork', '--kill-child', 'sh', '-c'];
    const session = [...asUser, sessionScript(this.#desktop.start)];
    const program = spawn('setpriv', [...apart, machineScript, 'sh', system, String(id), ...session], {
      cwd: this.#run,
      env: this.#environment,
      stdio: ['ignore', output, output],
      detached: true,
    });
    this.#program = program;
    this.#ended = once(program, 'close').then(() => {});
    await Promise.race([this.#settle(), this.failure()]);
  }

  /** Never resolves, and rejects when the desktop ends by itself. @returns {Promise<never>} */
  async failure() {
    await this.#ended;
    throw new Hindrance(`The desktop has ended. ${this.#log} says why.`);
  }

  /**
   * Runs a program in the user's session, and returns its exit code.
   * @param {import('node:child_process').StdioOptions} stdio @param {string[]} command
   */
  async run(stdio, ...command) {
    const { pid } = this.#program ?? {};
    const first = fs.readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').trim();
    const enter = ['--target', first, '--mount', '--pid', '--ipc', ...asUser, enterSession, 'sh'];
    const program = spawn('nsenter', [...enter, ...command], { env: this.#environment, stdio });
    const [code] = await once(program, 'close');
    return code ?? 1;
  }

  /** Copies something out of the container's project folder, if it exists. @param {string} path @param {string} target */
  fetch(path, target) {
    const source = join(this.#run, 'changes/home/user/project', path);
    if (fs.existsSync(source)) fs.cpSync(source, target, { recursive: true });
  }

  async end() {
    this.#program?.kill('SIGKILL');
    await this.#ended;
    if (this.#run) fs.rmSync(this.#run, { recursive: true, force: true, maxRetries: 5 });
  }

  async #settle() {
    await sleep(1000);
    await this.#until('xprop -root _NET_SUPPORTING_WM_CHECK | grep window');
    await sleep(5000);
    await this.#until(`dbus-update-activation-environment --all; ${this.#desktop.settle ?? ''}`);
  }

  /** @param {string} line */
  async #until(line) {
    const limit = Date.now() + 300_000;
    while (await this.run('ignore', 'timeout', '20', 'sh', '-c', line)) {
      if (Date.now() > limit) throw new Hindrance(`This has failed for five minutes: ${line}`);
      await sleep(500);
    }
  }
}
