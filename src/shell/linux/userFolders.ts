/*
 * Finds the desktop and downloads folders from a settings file, falling back to English names
 * under home.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

const orNothing = (path: string): string => {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
};

/** These folders have names in the user's language. `user-dirs.dirs` lists them. */
export function userFolders(home: string, appData: string): { desktop: string; downloads: string } {
  const chosen = orNothing(join(appData, 'user-dirs.dirs'));
  const folder = (name: string, usual: string): string => {
    const path = new RegExp(`^XDG_${name}_DIR="(.+)"`, 'm').exec(chosen)?.[1];
    // `$HOME` is replaced before backslashes are dropped, so `\$HOME/x` stays a literal `$HOME/x`.
    // The lookahead leaves `$HOMEWORK` alone.
    return path?.replace(/^\$HOME(?=\/|$)/, home).replace(/\\(.)/g, '$1') ?? join(home, usual);
  };
  return { desktop: folder('DESKTOP', 'Desktop'), downloads: folder('DOWNLOAD', 'Downloads') };
}
