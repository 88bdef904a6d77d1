import { Menu } from 'electron';
import type { MenuItem } from '../desktop.ts';

/** On Windows a single "&" would underline the letter after it. */
export const plain = (text: string): string => (process.platform === 'darwin' ? text : text.replaceAll('&', '&&'));

export const menuOf = (items: MenuItem[]): Menu =>
  Menu.buildFromTemplate(items.map((item) => ('label' in item ? { ...item, label: plain(item.label) } : item)));
