/** The host exits with this code when it finds no screen. */
const noScreen = 3;

/** The Debian package of each library that the host imports. */
const packages: Record<string, string> = {
  Dbusmenu: 'gir1.2-dbusmenu-glib-0.4',
  Gtk: 'gir1.2-gtk-3.0',
  Keybinder: 'gir1.2-keybinder-3.0',
  Secret: 'gir1.2-secret-1',
  Soup: 'gir1.2-soup-3.0',
  WebKit2: 'gir1.2-webkit2-4.1',
};

const missing = (name: string): string =>
  `Vantrel Pal needs the system package ${name}. This line installs it:\n  sudo apt-get install ${name}`;

/** Explains why the host cannot start on this machine and what the user can do. Undefined when another try may help. */
export function lastingTrouble(code: number | string | null, complaints: string): string | undefined {
  if (code === 'ENOENT') return missing('gjs');
  if (code === noScreen) {
    return 'There is no screen for the pet to live on. Start it from a desktop, or with "DISPLAY= npm start", which brings a screen along.';
  }
  const library = /Typelib file for namespace '(\w+)'/.exec(complaints)?.[1];
  return library && missing(packages[library] ?? `gir1.2-${library.toLowerCase()}`);
}
