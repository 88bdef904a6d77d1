import type { MenuItem } from './desktop.ts';

/** Clicks a menu item for a test. False when there is none with this label, or when it is grey. */
export function chooseItem(items: MenuItem[], label: string): boolean {
  for (const item of items) {
    if ('type' in item || item.label !== label || item.enabled === false) continue;
    item.click?.();
    return true;
  }
  return false;
}
