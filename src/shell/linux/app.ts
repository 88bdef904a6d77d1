import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { Emitter } from '../../shared/emitter.ts';
import type { App, AppEvents, FolderName } from '../desktop.ts';

export interface LinuxAppOptions {
  /** The folder with package.json. */
  appPath: string;
  ready: Promise<void>;
  /** Takes windows and host away, before the process ends. */
  end(): void;
}

export class LinuxApp extends Emitter<AppEvents> implements App {
  readonly isPackaged = false;
  readonly arguments = process.argv.slice(2);
  readonly scriptModeEnvironment = {};
  readonly #options: LinuxAppOptions;
  readonly #folders: Record<FolderName, string>;
  readonly #version: string;

  constructor(options: LinuxAppOptions) {
    super();
    this.#options = options;
    const { name, version } = JSON.parse(readFileSync(join(options.appPath, 'package.json'), 'utf8'));
    this.#version = version;
    const home = homedir();
    const appData = process.env.XDG_CONFIG_HOME || join(home, '.config');
    const userData = join(appData, name);
    this.#folders = {
      home,
      appData,
      userData,
      logs: join(userData, 'logs'),
      desktop: join(home, 'Desktop'),
      downloads: join(home, 'Downloads'),
      exe: process.execPath,
    };
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => this.quit());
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
    const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG } = process.env;
    const named = [...(LANGUAGE ?? '').split(':'), LC_ALL || LC_MESSAGES || LANG || ''];
    const tags = named.map((name) => name.replace(/[.@].*/, '')).filter((tag) => tag && tag !== 'C' && tag !== 'POSIX');
    return [...new Set(tags)];
  }

  getSystemTimeZone(): string {
    return Intl.DateTimeFormat().resolvedOptions().timeZone;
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

  getUnpackedPath(): string {
    return this.#options.appPath;
  }

  /** The lock is a socket without a file, which the system takes back when its owner ends, however it ends. */
  requestSingleInstanceLock(): boolean {
    const owner = createHash('sha256').update(this.getPath('userData')).digest('hex').slice(0, 32);
    const address = `\0vantrel-pal-${process.getuid?.()}-${owner}`;
    const server = createServer((visitor) => {
      visitor.on('error', () => {}).destroy();
      this.emit('second-instance');
    });
    server.on('error', () => connect(address).on('error', () => {}));
    server.listen(address).unref();
    return server.listening;
  }

  getLoginItemSettings(): { openAtLogin: boolean } {
    return { openAtLogin: false };
  }

  setLoginItemSettings(): void {}

  quit(): void {
    let held = false;
    this.emit('before-quit', { preventDefault: () => (held = true) });
    if (held) return;
    this.emit('will-quit');
    this.exit(Number(process.exitCode ?? 0));
  }

  exit(code: number): void {
    this.#options.end();
    process.exit(code);
  }
}
