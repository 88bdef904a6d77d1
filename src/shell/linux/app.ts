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

export interface LinuxAppOptions {
  /** The folder with package.json. */
  appPath: string;
  ready: Promise<void>;
  hasSandbox(): boolean;
}

/** When the program on the disk was built. */
const buildTime = () => statSync(process.argv[1] ?? '', { throwIfNoEntry: false })?.mtimeMs;

export class LinuxApp extends Emitter<AppEvents> implements App {
  readonly isPackaged = false;
  readonly arguments = process.argv.slice(2);
  /** The own executable is Node, which runs every script that it is given. */
  readonly scriptModeEnvironment = {};
  readonly #options: LinuxAppOptions;
  readonly #folders: Record<FolderName, string>;
  readonly #version: string;
  readonly #loginItem: LoginItem;
  readonly #applicationEntry: ApplicationEntry;
  readonly #builtAt = buildTime();
  #isQuitting = false;
  /** Of a second launch: whether the first one has ended, so that this one takes its place. */
  #outlivesOther: Promise<boolean> | undefined;

  constructor(options: LinuxAppOptions) {
    super();
    this.#options = options;
    const { name, version } = JSON.parse(readFileSync(join(options.appPath, 'package.json'), 'utf8'));
    this.#version = version;
    const home = homedir();
    const appData = process.env.XDG_CONFIG_HOME || join(home, '.config');
    const userData = join(appData, name);
    const exe = process.execPath;
    this.#folders = { home, appData, userData, logs: join(userData, 'logs'), exe, ...userFolders(home, appData) };
    const command = [exe, ...process.argv.slice(1, 2)];
    this.#loginItem = new LoginItem({ appData, name, command });
    const dataHome = process.env.XDG_DATA_HOME || join(home, '.local/share');
    const icon = join(options.appPath, 'resources/icons/app-256.png');
    this.#applicationEntry = new ApplicationEntry({ dataHome, name, command, icon });
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => this.#interrupted());
  }

  whenReady(): Promise<void> {
    return this.#options.ready;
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
    return this.#options.appPath;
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

  /** Pages and program belong together: after an update the other launch brings both. */
  #otherCalled(): boolean {
    if (!this.#isQuitting && buildTime() !== this.#builtAt) this.quit();
    if (!this.#isQuitting) this.emit('second-instance');
    return !this.#isQuitting;
  }

  hasSandbox(): boolean {
    return this.#options.hasSandbox();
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

  /** This process becomes a new one, which asks for the lock anew. */
  #startAgain(): void {
    const { execPath, execArgv, argv, env } = process;
    process.execve?.(execPath, [execPath, ...execArgv, ...argv.slice(1)], env);
  }

  /** The host ends when its pipe closes. */
  exit(code: number): void {
    process.exit(code);
  }

  #askedAt: number | undefined;

  /**
   * Ctrl+C, a closed terminal, the end of the session. Who asks again does not want to wait; but one Ctrl+C comes
   * several times, from the terminal and from those who have started us.
   */
  #interrupted(): void {
    const now = performance.now();
    this.#askedAt ??= now;
    if (now - this.#askedAt > 1000) this.exit(1);
    if (this.#outlivesOther !== undefined) this.exit(0);
    this.quit();
  }
}
