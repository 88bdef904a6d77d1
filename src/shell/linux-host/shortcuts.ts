import Keybinder from 'gi://Keybinder?version=3.0';

let started = false;

/** "CommandOrControl+Alt+L" as GTK writes it. */
function gtkAccelerator(accelerator: string): string {
  const names: Record<string, string> = {
    CommandOrControl: '<Primary>',
    Control: '<Primary>',
    Ctrl: '<Primary>',
    Alt: '<Alt>',
    Shift: '<Shift>',
    Super: '<Super>',
  };
  return accelerator
    .split('+')
    .map((part) => names[part] ?? part)
    .join('');
}

/** False when another program has the shortcut. */
export function bindShortcut(accelerator: string, pressed: () => void): boolean {
  if (!started) Keybinder.init();
  started = true;
  return Keybinder.bind(gtkAccelerator(accelerator), pressed);
}

export function unbindShortcut(accelerator: string): void {
  if (started) Keybinder.unbind(gtkAccelerator(accelerator));
}
