import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { execLine, writeEntry } from './desktopEntry.ts';

/** The file that makes a desktop start the application when the user logs in. */
export class LoginItem {
  readonly #path: string;
  readonly #exec: string;

  constructor({ appData, name, command }: { appData: string; name: string; command: string[] }) {
    this.#path = join(appData, 'autostart', `${name}.desktop`);
    this.#exec = execLine(command);
  }

  /** Settings programs of the desktops switch an entry off without removing it. */
  get isOn(): boolean {
    try {
      const entry = readFileSync(this.#path, 'utf8');
      return !/^(Hidden=true|X-GNOME-Autostart-enabled=false)\s*$/m.test(entry);
    } catch {
      return false;
    }
  }

  set(on: boolean): void {
    if (on) writeEntry(this.#path, this.#exec);
    else rmSync(this.#path, { force: true });
  }

  /** Corrects the path after the application was moved, and keeps what else the user wrote into the file. */
  renew(): void {
    if (!this.isOn) return;
    const entry = readFileSync(this.#path, 'utf8');
    if (entry.includes(this.#exec)) return;
    const renewed = entry.replace(/^Exec=.*$/m, () => this.#exec);
    try {
      writeFileSync(this.#path, renewed);
    } catch (error) {
      console.error('The login item keeps its old path:', error);
    }
  }
}
