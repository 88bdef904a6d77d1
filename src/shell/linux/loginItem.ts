import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** An argument of a desktop file's Exec line, which is quoted twice. */
const quoted = (argument: string): string =>
  `"${argument.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`.replaceAll('\\', '\\\\');

/** The file that makes a desktop start the application when the user logs in. */
export class LoginItem {
  readonly #path: string;
  readonly #command: string;

  constructor({ appData, name, command }: { appData: string; name: string; command: string[] }) {
    this.#path = join(appData, 'autostart', `${name}.desktop`);
    this.#command = command.map(quoted).join(' ');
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
    if (!on) {
      rmSync(this.#path, { force: true });
      return;
    }
    const entry = ['[Desktop Entry]', 'Type=Application', 'Name=Vantrel Pal', `Exec=${this.#command}`];
    mkdirSync(dirname(this.#path), { recursive: true, mode: 0o700 });
    writeFileSync(this.#path, `${entry.join('\n')}\n`);
  }

  /** Leads to where the application lies now, and keeps what else the user wrote there. */
  renew(): void {
    if (!this.isOn) return;
    const entry = readFileSync(this.#path, 'utf8');
    if (entry.includes(this.#command)) return;
    const renewed = entry.replace(/^Exec=.*$/m, () => `Exec=${this.#command}`);
    try {
      writeFileSync(this.#path, renewed);
    } catch (error) {
      console.error('The login item keeps its old path:', error);
    }
  }
}
