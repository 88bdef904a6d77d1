import { AdapterError } from '../adapterError.ts';
import { type WpsAppType, wpsAddinFolder, wpsAppTypes, wpsEntryName } from './names.ts';

/** Attributes of one add-in. They are not decoded, so that they are written back unchanged. */
export type WpsPublishEntry = ReadonlyMap<string, string>;

/** Content of `publish.xml`, the list of all add-ins, also those of others. */
export interface WpsPublishManifest {
  offline: readonly WpsPublishEntry[];
  online: readonly WpsPublishEntry[];
}

const limit = 128 * 1024;
const valueLimit = 1024;
const attributeName = /^(?!(?:__proto__|constructor|prototype)$)[A-Za-z_][\w.:-]{0,63}$/;

const attribute = String.raw`\s+([^\s=<>/"']+)\s*=\s*(?:"([^"<]*)"|'([^'<]*)')`;
const token = new RegExp(
  String.raw`\s+|<!--[^]*?-->|<(?<end>/?)(?<name>[\w.:-]+)(?<attributes>(?:${attribute.replaceAll(/\((?!\?)/g, '(?:')})*)\s*(?<empty>/?)>`,
  'y',
);

interface Tag {
  kind: 'begin' | 'end' | 'empty';
  name: string;
  attributes: string;
}

export function parseWpsPublishManifest(text: string): WpsPublishManifest {
  if (text.length > limit || /<!(?:DOCTYPE|ENTITY)/i.test(text))
    throw new AdapterError('WPS publish manifest is invalid');
  const tags = readTags(text.replace(/^\ufeff?\s*(?:<\?xml\s[^>]*\?>)?/, ''));
  const root = tags.shift();
  if (root?.name !== 'jsplugins' || root.kind === 'end') throw new AdapterError('WPS publish manifest root differs');
  if (root.attributes) throw new AdapterError('WPS publish manifest contains unsupported fields');
  const manifest = { offline: [] as WpsPublishEntry[], online: [] as WpsPublishEntry[] };
  const lists = new Map([
    ['jsplugin', manifest.offline],
    ['jspluginonline', manifest.online],
  ]);
  if (root.kind === 'begin') {
    for (let tag = tags.shift(); tag?.kind !== 'end' || tag.name !== 'jsplugins'; tag = tags.shift()) {
      if (!tag || tag.kind === 'end') throw new AdapterError('WPS publish manifest body is invalid');
      const list = lists.get(tag.name);
      if (!list) throw new AdapterError('WPS publish manifest contains unsupported fields');
      if (tag.kind === 'begin') {
        const end = tags.shift();
        if (end?.kind !== 'end' || end.name !== tag.name) throw new AdapterError('WPS publish entry body is invalid');
      }
      list.push(readAttributes(tag.attributes));
    }
  }
  if (tags.length) throw new AdapterError('WPS publish manifest root differs');
  const names = [...manifest.offline, ...manifest.online].map((entry) => entry.get('name'));
  if (names.some((name) => !name)) throw new AdapterError('WPS publish entry name is invalid');
  if (new Set(names).size !== names.length) throw new AdapterError('WPS publish entry names must be unique');
  return manifest;
}

function readTags(text: string): Tag[] {
  const tags: Tag[] = [];
  for (token.lastIndex = 0; token.lastIndex < text.length; ) {
    const found = token.exec(text);
    if (!found) throw new AdapterError('WPS publish manifest body is invalid');
    const { name, end, empty, attributes = '' } = found.groups ?? {};
    if (name) tags.push({ kind: end ? 'end' : empty ? 'empty' : 'begin', name, attributes });
  }
  return tags;
}

function readAttributes(text: string): WpsPublishEntry {
  const entry = new Map<string, string>();
  for (const [, name = '', quoted, single = ''] of text.matchAll(new RegExp(attribute, 'g'))) {
    const value = quoted ?? single;
    if (!attributeName.test(name) || value.length > valueLimit || entry.has(name)) {
      throw new AdapterError('WPS publish entry attribute is invalid');
    }
    entry.set(name, value);
  }
  return entry;
}

export function buildWpsPublishManifest({ offline, online }: WpsPublishManifest): string {
  // Only a value that was in single quotes can contain a double one.
  const write = (element: string) => (entry: WpsPublishEntry) =>
    `  <${element}${[...entry].map(([name, value]) => ` ${name}="${value.replaceAll('"', '&quot;')}"`).join('')}/>\n`;
  const entries = [...offline.map(write('jsplugin')), ...online.map(write('jspluginonline'))].join('');
  const root = entries ? `<jsplugins>\n${entries}</jsplugins>` : '<jsplugins/>';
  return `<?xml version="1.0" encoding="UTF-8"?>\n${root}\n`;
}

// ------------------------------------------------------------------------------- our own entries

const ownNames: readonly (string | undefined)[] = wpsAppTypes.map(wpsEntryName);
const isOwned = (entry: WpsPublishEntry) => ownNames.includes(entry.get('name'));

const expectedPublishEntry = (type: WpsAppType, version: string): WpsPublishEntry =>
  new Map([
    ['name', wpsEntryName(type)],
    ['type', type],
    ['url', wpsAddinFolder(type, version)],
    ['version', version],
    ['enable', 'enable_dev'],
    ['install', 'null'],
    ['customDomain', ''],
  ]);

const isSame = (one: WpsPublishEntry, other: WpsPublishEntry) =>
  one.size === other.size && [...one].every(([name, value]) => other.get(name) === value);

export const countOwnedEntries = ({ offline, online }: WpsPublishManifest): number =>
  [...offline, ...online].filter(isOwned).length;

/** Throws if an entry with a name of ours is not as one of these versions wrote it. Entries may be missing. */
export function assertOwnedPublishEntries(
  { offline, online }: WpsPublishManifest,
  versions: readonly string[],
  refusal = 'WPS add-in publish entry differs',
): void {
  if (online.some(isOwned)) throw new AdapterError('WPS add-in namespace is occupied', { code: 'NAME_TAKEN' });
  const expected = versions.flatMap((version) => wpsAppTypes.map((type) => expectedPublishEntry(type, version)));
  for (const entry of offline.filter(isOwned)) {
    if (!expected.some((one) => isSame(one, entry))) throw new AdapterError(refusal);
  }
}

/** The entries of others, in their order. */
export const withoutOwnedEntries = ({ offline, online }: WpsPublishManifest): WpsPublishManifest => ({
  offline: offline.filter((entry) => !isOwned(entry)),
  online: online.filter((entry) => !isOwned(entry)),
});

export function withOwnedEntries(manifest: WpsPublishManifest, version: string): WpsPublishManifest {
  const { offline, online } = withoutOwnedEntries(manifest);
  return { offline: [...offline, ...wpsAppTypes.map((type) => expectedPublishEntry(type, version))], online };
}
