/**
 * The half of our plugin that DeepSeek Harness loads into its page: a small pet in a corner. It is bundled into one file
 * that hands this module to the loader of the page, and renders with the page's own React.
 */

import { dshPluginName } from '../../../shared/dshBridge.ts';
import style from './overlay.css';
import { Presence } from './Presence.tsx';

interface Slots {
  inject(slot: string, callback: () => void): void;
  register(entry: { name: string; id: string; order: number }, component: typeof Presence): void;
}

export const name = 'vantrel-agent-runtime-observer-client';
export const inject = ['slots'];

export function apply({ slots }: { slots: Slots }): void {
  const tag = `style[data-plugin="${dshPluginName}"]`;
  if (!document.querySelector(tag)) {
    const sheet = document.createElement('style');
    sheet.dataset.plugin = dshPluginName;
    sheet.textContent = style;
    document.head.append(sheet);
  }
  slots.inject('shell.overlay', () => {
    slots.register({ name: 'shell.overlay', id: 'vantrel-pal-presence', order: 90 }, Presence);
  });
}
