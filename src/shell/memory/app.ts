/*
 * Plays the application object from a set of circumstances, without touching the real process.
 * Most getters read the circumstances at the time of the call, while folder paths are worked out
 * once in the constructor. Quitting runs through `before-quit`, then `will-quit`, then `exit`,
 * which merely records a code.
 */
import { join } from 'node:path';
import { Emitter } from '../../shared/emitter.ts';
import type { App, AppEvents, FolderName } from '../desktop.ts';

/** Facts about the machine and this launch, which a test may set and change. */
export interface Circumstances {
  isPackaged: boolean;
  version: string;
  arguments: string[];
  /** In order of preference. */
  languages: string[];
  timeZone: string;
  /** The home folder, which holds all others. */
  home: string;
  appPath: string;
  /** Another instance holds the lock. */
  lockTaken: boolean;
  hasSandbox: boolean;
}

export class MemoryApp extends Emitter<AppEvents> implements App {
  readonly circumstances: Circumstances;
  readonly scriptModeEnvironment = {};
  /** The exit code, once the application has ended. */
  ended: number | undefined;
  readonly #folders: Record<FolderName, string>;
  #openAtLogin = false;

  constructor(circumstances: Circumstances) {
    super();
    // Kept by reference, not copied, so a later change to the object shows in the next call.
    // `home` is the exception, as the folders below are derived from it here.
    this.circumstances = circumstances;
    const { home } = circumstances;
    const appData = join(home, '.config');
    const userData = join(appData, 'vantrel-pal');
    this.#folders = {
      home,
      appData,
      userData,
      logs: join(userData, 'logs'),
      desktop: join(home, 'Desktop'),
      downloads: join(home, 'Downloads'),
      exe: process.execPath,
    };
  }

  get isPackaged(): boolean {
    return this.circumstances.isPackaged;
  }

  get arguments(): readonly string[] {
    return this.circumstances.arguments;
  }

  async whenReady(): Promise<void> {}

  getVersion(): string {
    return this.circumstances.version;
  }

  getLocale(): string {
    return this.circumstances.languages[0] ?? 'en';
  }

  getPreferredSystemLanguages(): string[] {
    return [...this.circumstances.languages];
  }

  getSystemTimeZone(): string {
    return this.circumstances.timeZone;
  }

  getPath(name: FolderName): string {
    return this.#folders[name];
  }

  setPath(name: 'userData' | 'logs', path: string): void {
    // Replaces this one entry. Moving `userData` leaves `logs` at the path the constructor derived
    // from the old folder.
    this.#folders[name] = path;
  }

  getAppPath(): string {
    return this.circumstances.appPath;
  }

  requestSingleInstanceLock(): boolean {
    return !this.circumstances.lockTaken;
  }

  hasSandbox(): boolean {
    return this.circumstances.hasSandbox;
  }

  getLoginItemSettings(): { openAtLogin: boolean } {
    return { openAtLogin: this.#openAtLogin };
  }

  setLoginItemSettings({ openAtLogin }: { openAtLogin: boolean }): void {
    this.#openAtLogin = openAtLogin;
  }

  quit(): void {
    if (this.ended !== undefined) return;
    let held = false;
    // `held` is read as soon as `emit` returns, so a listener has to call `preventDefault` before
    // that. A held quit leaves `ended` undefined, and quitting can be tried again.
    this.emit('before-quit', { preventDefault: () => (held = true) });
    if (held) return;
    this.emit('will-quit');
    this.exit(0);
  }

  exit(code: number): void {
    // The first code wins: after `exit(1)`, a later `exit(0)` leaves 1.
    this.ended ??= code;
  }
}
