import { isDeepStrictEqual } from 'node:util';
import { parse } from 'smol-toml';
import { asRecord } from '../../shared/json.ts';

/** Pets that are selected in the configuration file of Codex. */
export interface NativePetSelections {
  app: string | null;
  cli: string | null;
}

interface SelectionKey {
  section: string;
  key: string;
}

const appPetSelectionKey: SelectionKey = { section: 'desktop', key: 'selected-avatar-id' };
const cliPetSelectionKey: SelectionKey = { section: 'tui', key: 'pet' };

/** Throws for invalid TOML, which Codex could not read either. */
export function selectionsIn(text: string): NativePetSelections {
  const content = parseToml(text);
  const selected = ({ section, key }: SelectionKey) => {
    const value = asRecord(content[section])?.[key];
    return typeof value === 'string' ? value : null;
  };
  return { app: selected(appPetSelectionKey), cli: selected(cliPetSelectionKey) };
}

/**
 * The file with other pets selected, and all else unchanged. Throws when that cannot be done by changing single lines,
 * since Codex does not start with a file that it cannot read.
 */
export function withSelections(text: string, selections: NativePetSelections): string {
  const others = othersIn(text);
  for (const place of ['end', 'beginning'] as const) {
    const withApp = upsertTomlKey(text, appPetSelectionKey, selections.app, place);
    const next = upsertTomlKey(withApp, cliPetSelectionKey, selections.cli, place);
    try {
      if (isDeepStrictEqual(selectionsIn(next), selections) && isDeepStrictEqual(othersIn(next), others)) return next;
    } catch {
      // A line of a list can look like a section header. The other place may work.
    }
  }
  throw new Error('The pets cannot be selected without changing something else');
}

const parseToml = (text: string): Record<string, unknown> =>
  parse(text.replace(/^\uFEFF/, ''), { integersAsBigInt: true });

/** All settings but ours, to compare them. A section that contains only ours counts as missing. */
function othersIn(text: string): Record<string, unknown> {
  const content = parseToml(text);
  for (const { section, key } of [appPetSelectionKey, cliPetSelectionKey]) {
    const table = asRecord(content[section]);
    if (!table) continue;
    delete table[key];
    if (!Object.keys(table).length) delete content[section];
  }
  return content;
}

/** Changes, adds or (for null) removes one line. `place` is where a new line goes in its section. */
function upsertTomlKey(
  text: string,
  { section, key }: SelectionKey,
  value: string | null,
  place: 'end' | 'beginning',
): string {
  const newline = text.includes('\r\n') ? '\r\n' : '\n';
  const lines = text.match(/[^\n]*\n|[^\n]+$/g) ?? [];
  const last = lines.at(-1);
  if (last && !last.endsWith('\n')) lines[lines.length - 1] = last + newline;
  const lineWith = (comment = '') => (value === null ? [] : [`${key} = ${JSON.stringify(value)}${comment}${newline}`]);

  const header = new RegExp(`^\\s*\\[\\s*(["']?)${section}\\1\\s*\\]\\s*(#.*)?\\s*$`);
  const isKey = new RegExp(`^\\s*(["']?)${key}\\1\\s*=`);
  const start = lines.findIndex((candidate) => header.test(candidate));
  if (start < 0) {
    if (value === null) return text;
    const gap = last?.trim() ? [newline] : [];
    return [...lines, ...gap, `[${section}]${newline}`, ...lineWith()].join('');
  }
  const next = lines.findIndex((candidate, index) => index > start && /^\s*\[/.test(candidate));
  const end = next < 0 ? lines.length : next;
  const found = lines.findIndex((candidate, index) => index > start && index < end && isKey.test(candidate));
  if (found >= 0) {
    const [, comment] = lines[found]?.match(/=\s*(?:"[^"]*"|'[^']*')(\s*#[^\r\n]*)/) ?? [];
    lines.splice(found, 1, ...lineWith(comment));
  } else lines.splice(place === 'end' ? end : start + 1, 0, ...lineWith());
  return lines.join('');
}
