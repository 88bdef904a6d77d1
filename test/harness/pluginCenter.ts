import type { AppWindow } from './appWindow.ts';

/** Enables or disables a plugin, and waits until its card confirms it. */
export async function turn(settings: AppWindow, to: 'on' | 'off', name: string): Promise<void> {
  await settings.click(`${to === 'on' ? 'Enable' : 'Disable'} ${name}`);
  await settings.see(`${name} ${to === 'on' ? 'enabled' : 'disabled'}`);
}
