import type { MenuItem } from '../desktop.ts';
import type { MenuEntry } from '../linux-host/protocol.ts';

/** What the host needs of a menu. It answers with the index of the chosen entry. */
export const entriesOf = (items: MenuItem[]): MenuEntry[] =>
  items.map((item) => ('label' in item ? { label: item.label, enabled: item.enabled ?? true } : null));

export function choose(items: MenuItem[], entry: number | null): void {
  const item = entry === null ? undefined : items[entry];
  if (item && 'label' in item) item.click?.();
}
