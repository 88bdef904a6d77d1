/*
 * Checks a browser extension folder against a fixed list of files, a manifest contract and lists
 * of forbidden words, and copies such a folder. The check stops at the first complaint and
 * otherwise returns the manifest's version. Copying ends with the same check on the new folder, so
 * a copy that returns normally has passed it.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { parseJson } from '../../../shared/json.ts';
import type { Disk } from '../../base/disk.ts';
import { statusOf } from '../../base/realFile.ts';
import { AdapterError } from '../adapterError.ts';
import type { IntegrationFiles } from '../integrationFiles.ts';
import { browserIntegrationVersion } from './identity.ts';

const siteSlots = [1, 2, 3, 4, 5, 6, 7, 8].map((slot) => `site-slot-${slot}.js`);

/** All files of the extension. */
export const browserExtensionFiles: readonly string[] = [
  'manifest.json',
  'options.css',
  'options.html',
  'options.js',
  'service-worker.js',
  ...siteSlots,
];
/**
 * 256 × 1024, applied to each file and not to the folder as a whole.
 */
const fileLimit = 262_144;

/**
 * Sorts copies, since `sort` changes its array in place. Order does not matter but duplicates do:
 * ['a', 'a'] differs from ['a'].
 */
const sameMembers = (some: readonly string[], others: readonly string[]) =>
  JSON.stringify([...some].sort()) === JSON.stringify([...others].sort());

/** Accepts exactly these members, in any order. */
export const exactly = (members: readonly string[]) =>
  z.array(z.string()).refine((given) => sameMembers(given, members));
export const browserPermissions = exactly(['alarms', 'downloads', 'nativeMessaging', 'scripting', 'storage']);

/**
 * Other keys of the manifest pass this schema and are merely dropped from its output. That is why
 * the search for forbidden permissions goes over the whole manifest and not over `data`.
 */
const ManifestSchema = z.object({
  manifest_version: z.literal(3),
  version: z.literal(browserIntegrationVersion),
  minimum_chrome_version: z.literal('120'),
  permissions: browserPermissions,
});

/**
 * Texts that must not occur in the manifest, the service worker and the site scripts: they give access to private data.
 */
const forbiddenPermissions = ['"tabs"', '"history"', '"webNavigation"', '"<all_urls>"'];
const forbiddenMetadata = [
  'downloads.search',
  'sender.tab',
  'chrome.tabs',
  'chrome.history',
  'chrome.webNavigation',
  '.filename',
  '.finalUrl',
  '.referrer',
  '.totalBytes',
  '.fileSize',
  '.mime',
];
const forbiddenContent = ['location', 'document.', 'innerText', 'textContent', 'title', 'referrer'];

/**
 * A plain search for substrings, case included. A comment or a longer name also counts: 'subtitle'
 * trips over 'title'. The message names the first hit in the order of the list.
 */
function refuse(text: string, words: readonly string[], complaint: string): void {
  const found = words.find((word) => text.includes(word));
  if (found) throw new AdapterError(`${complaint}${found}`);
}

/** Returns the version of the extension in a folder. Throws if it is incomplete or could read private data. */
export function assertBrowserExtensionPackage(folder: string, files: IntegrationFiles): string {
  if (!statusOf(folder)?.isDirectory()) throw new AdapterError('Browser extension package must be a real directory');
  // Refuses missing and additional files alike, which also makes the lookups by name below certain
  // to find a text.
  if (!sameMembers(readdirSync(folder), browserExtensionFiles)) {
    throw new AdapterError('Browser extension package inventory differs');
  }
  const texts = new Map(
    browserExtensionFiles.map((name) => [name, files.readBoundedFile(join(folder, name), fileLimit).toString('utf8')]),
  );
  const manifest = parseJson(texts.get('manifest.json')!);
  const { success, data } = ManifestSchema.safeParse(manifest);
  if (!success) throw new AdapterError('Browser extension manifest contract differs');
  refuse(JSON.stringify(manifest), forbiddenPermissions, 'Browser extension has forbidden permission ');
  refuse(texts.get('service-worker.js')!, forbiddenMetadata, 'Browser extension reads forbidden metadata: ');
  for (const slot of siteSlots) {
    refuse(texts.get(slot)!, forbiddenContent, 'Browser site script reads forbidden content: ');
  }
  return data.version;
}

/** Copies the files of the extension, and no others, into a new folder. */
export function copyBrowserExtension(from: string, to: string, files: IntegrationFiles, disk: Disk): void {
  // The source is not checked beforehand. If the check at the end throws, the new folder stays
  // with what was written, and the caller has to clear it away.
  disk.createFolder(to);
  for (const name of browserExtensionFiles) {
    disk.write(join(to, name), files.readBoundedFile(join(from, name), fileLimit), 0o600);
  }
  assertBrowserExtensionPackage(to, files);
}
