import { readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { Emitter } from '../../shared/emitter.ts';
import type { App, AppEvents, FolderName } from '../desktop.ts';
import { ApplicationEntry } from './desktopEntry.ts';
import { InstanceLock } from './instanceLock.ts';
import { LoginItem } from './loginItem.ts';
import { systemTimeZone } from './timeZone.ts';
import { userFolders } from './userFolders.ts';

export interface LinuxAppGiven {
  /** The folder with package.json. */
  appPath: string;
  ready: Promise<void>;
  hasSandbox(): boolean;
}

/** When the program on the disk was built. An update changes it. */
const buildTime = () => statSync(process.argv[1] ?? '', { throwIfNoEntry: false })?.mtimeMs;

export class LinuxApp extends Emitter<AppEvents> implements App {
  readonly isPackaged = false;
  readonly arguments = process.argv.slice(2);
  /** Empty: the executable is Node itself. */
  readonly scriptModeEnvironment = {};
  readonly #given: LinuxAppGiven;
  readonly #folders: Record<FolderName, string>;
  readonly #version: string;
  readonly #loginItem: LoginItem;
  readonly #applicationEntry: ApplicationEntry;
  readonly #builtAt = buildTime();
  #isQuitting = false;
  /** Set in a second launch: resolves to true when the first one has ended and this one takes its place. */
  #outlivesOther: Promise<boolean> | undefined;
  /** Time of the first signal that asked this process to end. */
  #interruptedAt: number | undefined;

  constructor(given: LinuxAppGiven) {
    super();
    this.#given = given;
    const { name, version } = JSON.parse(readFileSync(join(given.appPath, 'package.json'), 'utf8'));
    this.#version = version;
    const home = homedir();
    const appData = process.env.XDG_CONFIG_HOME || join(home, '.config');
    const userData = join(appData, name);
    const exe = process.execPath;
    this.#folders = { home, appData, userData, logs: join(userData, 'logs'), exe, ...userFolders(home, appData) };
    const command = [exe, ...process.argv.slice(1, 2)];
    this.#loginItem = new LoginItem({ appData, name, command });
    const dataHome = process.env.XDG_DATA_HOME || join(home, '.local/share');
    const icon = join(given.appPath, 'resources/icons/app-256.png');
    this.#applicationEntry = new ApplicationEntry({ dataHome, name, command, icon });
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => this.#interrupted());
  }

  whenReady(): Promise<void> {
    return this.#given.ready;
  }

  getVersion(): string {
    return this.#version;
  }

  getLocale(): string {
    return this.getPreferredSystemLanguages()[0] ?? 'en';
  }

  getPreferredSystemLanguages(): string[] {
    const { LANGUAGE = '', LC_ALL, LC_MESSAGES, LANG } = process.env;
    const names = [...LANGUAGE.split(':'), LC_ALL || LC_MESSAGES || LANG || ''];
    const tags = names.map((name) => name.replace(/[.@].*/, '').replace('_', '-'));
    return [...new Set(tags)].filter((tag) => tag && tag !== 'C' && tag !== 'POSIX');
  }

  getSystemTimeZone(): string {
    return systemTimeZone();
  }

  getPath(name: FolderName): string {
    return this.#folders[name];
  }

  setPath(name: 'userData' | 'logs', path: string): void {
    this.#folders[name] = path;
  }

  getAppPath(): string {
    return this.#given.appPath;
  }

  requestSingleInstanceLock(): boolean {
    const lock = new InstanceLock(this.getPath('userData'));
    const isOurs = lock.take(() => this.#otherCalled());
    if (isOurs) {
      this.#loginItem.renew();
      this.#applicationEntry.renew();
    } else this.#outlivesOther = lock.outlive();
    return isOurs;
  }

  /** Returns whether this instance stays. After an update it quits, since the other launch brings the new program. */
  #otherCalled(): boolean {
    if (!this.#isQuitting && buildTime() !== this.#builtAt) this.quit();
    if (!this.#isQuitting) this.emit('second-instance');
    return !this.#isQuitting;
  }

  hasSandbox(): boolean {
    return this.#given.hasSandbox();
  }

  getLoginItemSettings(): { openAtLogin: boolean } {
    return { openAtLogin: this.#loginItem.isOn };
  }

  setLoginItemSettings({ openAtLogin }: { openAtLogin: boolean }): void {
    this.#loginItem.set(openAtLogin);
  }

  quit(): void {
    this.#isQuitting = true;
    let held = false;
    this.emit('before-quit', { preventDefault: () => (held = true) });
    if (held) return;
    this.emit('will-quit');
    void this.#leave();
  }

  async #leave(): Promise<void> {
    const outlivesOther = await this.#outlivesOther;
    if (outlivesOther) this.#startAgain();
    if (outlivesOther === false) console.log('· The pet is already here.');
    this.exit(Number(process.exitCode ?? 0));
  }

  /** Replaces this process by a fresh start of the program, which takes the lock. */
  #startAgain(): void {
    const { execPath, execArgv, argv, env } = process;
    process.execve?.(execPath, [execPath, ...execArgv, ...argv.slice(1)], env);
  }

  /** The host ends when its pipe closes. */
  exit(code: number): void {
    process.exit(code);
  }

  /**
   * For Ctrl+C, a closed terminal and the end of the session. A second Ctrl+C ends the process at once. But a single one
   * arrives several times, from the terminal and from parent processes: what follows within a second does not count.
   */
  #interrupted(): void {
    const now = performance.now();
    this.#interruptedAt ??= now;
    if (now - this.#interruptedAt > 1000) this.exit(1);
    if (this.#outlivesOther !== undefined) this.exit(0);
    this.quit();
  }
}
