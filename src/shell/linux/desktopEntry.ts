import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** An argument of an Exec line: quoted for the command, then escaped for the file. */
const quoted = (argument: string): string =>
  `"${argument.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`.replaceAll('\\', '\\\\');

export const execLine = (command: string[]): string => `Exec=${command.map(quoted).join(' ')}`;

export function writeEntry(path: string, exec: string, ...more: string[]): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  writeFileSync(path, `${['[Desktop Entry]', 'Type=Application', 'Name=Vantrel Pal', exec, ...more].join('\n')}\n`);
}

/** GNOME takes the name and the icon of a window only from such a file, which is named after the program. */
export class ApplicationEntry {
  readonly #path: string;
  readonly #exec: string;
  readonly #icon: string;

  constructor(given: { dataHome: string; name: string; command: string[]; icon: string }) {
    this.#path = join(given.dataHome, 'applications', `${given.name}.desktop`);
    this.#exec = execLine(given.command);
    this.#icon = given.icon;
  }

  renew(): void {
    try {
      if (existsSync(this.#path) && readFileSync(this.#path, 'utf8').includes(this.#exec)) return;
      // Hidden from the menu of applications: the user did not install the pet there.
      writeEntry(this.#path, this.#exec, `Icon=${this.#icon}`, 'NoDisplay=true');
    } catch (error) {
      console.error('GNOME cannot learn the name of the windows:', error);
    }
  }
}
