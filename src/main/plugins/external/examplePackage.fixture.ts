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
/** A `ui.json` with one button. */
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
  /** Text of `main.mjs`. */
  main?: string | Uint8Array;
  /** Other files beside the code, and symbolic links with their targets. */
  files?: Record<string, string>;
  links?: Record<string, string>;
  version?: string;
}

/** Writes a plugin below `folder` and returns it as installed. It has no signature. */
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
