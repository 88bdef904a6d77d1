import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { build as esbuild } from 'esbuild';
import { contentServer } from '../../src/main/base/releaseSettings.ts';
import { verifyNativePetFiles } from '../../src/main/nativePet/resourceTree.ts';
import { mainEntry } from '../../src/main/plugins/base/installedPlugin.ts';
import { generateReviewedEntryModule } from '../../src/main/plugins/base/reviewedEntry.ts';
import type { PluginPackageFile } from '../../src/main/plugins/packages/packageFormat.ts';
import {
  applicationResourcePath,
  applicationResourceSpecs,
  featureResourceFiles,
  featureResourcePath,
} from '../../src/main/plugins/packages/resources.ts';
import { obsidianPlugin } from '../build.ts';
import { root } from '../setup.mjs';

const read = (...path: string[]) => readFileSync(join(root, ...path));

/** All files of a plugin's package, from the present sources. */
export async function payloadOf(pluginId: string, version: string): Promise<PluginPackageFile[]> {
  const main = { path: mainEntry, bytes: generateReviewedEntryModule(pluginId, version) };
  if (pluginId === 'native-pet.codex-surfaces')
    return [main, ...verifyNativePetFiles(join(root, 'resources/native-pets'))];
  return [main, ...(await applicationFiles(pluginId)), ...featureFiles(pluginId)];
}

async function applicationFiles(pluginId: string): Promise<PluginPackageFile[]> {
  const spec = applicationResourceSpecs.find((spec) => spec.pluginId === pluginId);
  if (!spec) return [];
  const contents = spec.files.map(async (file) => ({
    path: `${applicationResourcePath(pluginId)}/${file}`,
    bytes: await applicationFile(spec.resourceDirectory, file),
  }));
  return Promise.all(contents);
}

/** Renamed, since names in a package are lower case and begin with a letter. */
const blenderSources: Readonly<Record<string, string>> = {
  'source/license.txt': 'LICENSE.txt',
  'source/init.py': '__init__.py',
  'source/blender_manifest.toml': 'blender_manifest.toml',
};

async function applicationFile(directory: string, file: string): Promise<Uint8Array> {
  if (directory === 'obsidian-plugin' && file === 'main.js') {
    const { outputFiles } = await esbuild({ ...obsidianPlugin, write: false });
    return outputFiles[0]!.contents;
  }
  const source = directory === 'blender-extension' && blenderSources[file];
  return source ? read('links/blender', source) : read('resources', directory, file);
}

function featureFiles(pluginId: string): PluginPackageFile[] {
  return featureResourceFiles(pluginId).map((file) => ({
    path: `${featureResourcePath(pluginId)}/${file}`,
    bytes: featureFile(file),
  }));
}

function featureFile(file: string): Uint8Array {
  if (!file.endsWith('/stable-signing-keys-v1.json')) {
    return file.startsWith('content/') ? read('resources', file) : read('src/renderer/public', file);
  }
  const { keys } = contentServer;
  return Buffer.from(JSON.stringify({ schemaVersion: 1, contentFamily: 'quotes', algorithm: 'Ed25519', keys }));
}
