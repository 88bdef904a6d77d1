import type { AppWindow } from './window.ts';

/** Presses the switch of a plugin, and waits until its card says that it is done. */
export async function turn(settings: AppWindow, to: 'on' | 'off', name: string): Promise<void> {
  await settings.click(`${to === 'on' ? 'Enable' : 'Disable'} ${name}`);
  await settings.see(`${name} ${to === 'on' ? 'enabled' : 'disabled'}`);
}
