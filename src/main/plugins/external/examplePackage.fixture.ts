import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { canonicalizeJcs } from '../../base/canonicalJson.ts';
import { requireDistributionEntry } from '../base/distribution.ts';
import {
  type InstalledPluginSnapshot,
  type InstalledPluginVersion,
  mainEntry,
  uiEntry,
} from '../base/installedPlugin.ts';

export const pluginId = 'builtin.rest-screen';

const both = (text: string) => ({ zh: text, en: text });
/** One button. */
export const exampleUi = canonicalizeJcs({
  schemaVersion: 1,
  contributions: [
    {
      id: 'garden',
      slot: 'settings.section',
      title: both('Garden'),
      icon: 'pet',
      actions: [{ id: 'water', label: both('Water'), style: 'primary' }],
    },
  ],
});

export interface ExamplePackage {
  /** Its code. */
  main?: string | Uint8Array;
  /** What lies beside the code, and where links lead. */
  files?: Record<string, string>;
  links?: Record<string, string>;
  version?: string;
}

/** Installed below `folder`, for tests that do not ask who signed it. */
export function examplePackage(folder: string, given: ExamplePackage): InstalledPluginSnapshot {
  const { main = 'export default {}', files = {}, links = {} } = given;
  const packageDirectory = mkdtempSync(join(folder, 'package-'));
  const payload = join(packageDirectory, 'payload');
  mkdirSync(payload);
  writeFileSync(join(payload, 'main.mjs'), main);
  for (const [name, text] of Object.entries(files)) writeFileSync(join(payload, name), text);
  for (const [name, target] of Object.entries(links)) symlinkSync(target, join(payload, name));
  const { targetManifest } = requireDistributionEntry(pluginId);
  const manifest = { ...targetManifest, version: given.version ?? targetManifest.version };
  const current: InstalledPluginVersion = {
    installId: randomUUID(),
    pluginId,
    version: manifest.version,
    packageSha256: 'a'.repeat(64),
    signerKeyId: 'maker',
    signerPublicKeySha256: 'b'.repeat(64),
    entrypoints: { main: mainEntry, ...(files['ui.json'] && { ui: uiEntry }) },
    packageDirectory,
    manifest,
  };
  return { schemaVersion: 1, pluginId, generation: 1, current, previous: null };
}
