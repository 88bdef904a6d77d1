import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/** An argument of an Exec line, which is quoted twice. */
const quoted = (argument: string): string =>
  `"${argument.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`.replaceAll('\\', '\\\\');

export const execLine = (command: string[]): string => `Exec=${command.map(quoted).join(' ')}`;

export function writeEntry(path: string, exec: string, ...more: string[]): void {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  writeFileSync(path, `${['[Desktop Entry]', 'Type=Application', 'Name=Vantrel Pal', exec, ...more].join('\n')}\n`);
}

/** GNOME takes name and picture of a window only from such a file, which is called like the window's program. */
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
      // Nobody has asked for a place in the menus.
      writeEntry(this.#path, this.#exec, `Icon=${this.#icon}`, 'NoDisplay=true');
    } catch (error) {
      console.error('GNOME cannot learn the name of the windows:', error);
    }
  }
}
