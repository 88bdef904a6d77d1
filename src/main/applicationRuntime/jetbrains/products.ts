import { accessSync, constants } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { z } from 'zod';
import { readRealFile } from '../../base/realFile.ts';

const oldestBuild = 243;
/** The description also lists all modules of the IDE. */
const descriptionLimit = 16 * 1_048_576;

const names = [
  'IntelliJ IDEA',
  'IntelliJ IDEA 2024',
  'IntelliJ IDEA CE',
  'WebStorm',
  'PyCharm',
  'GoLand',
  'CLion',
  'RubyMine',
  'DataGrip',
  'Rider',
  'Android Studio',
];

/** Paths at which an IDE may lie. `readJetbrainsProduct` tells what is there. */
export function listJetbrainsApplicationBundles(platform: NodeJS.Platform, home: string): string[] {
  if (platform !== 'darwin') return [];
  const folders = new Set(['/Applications', join(home, 'Applications')]);
  return names.flatMap((name) => [...folders].map((folder) => join(folder, `${name}.app`)));
}

export interface JetbrainsProduct {
  appPath: string;
  executablePath: string;
  name: string;
  version: string;
  buildNumber: string;
  /** Folder of the IDE's settings and plugins, relative to the user's application data. */
  dataDirectory: string;
  compatible: boolean;
}

/** Only shown, so long texts are cut. */
const label = z.string().transform((text) => text.slice(0, 80));
const folderName = z
  .string()
  .transform((path) => basename(path))
  .refine((name) => name !== '' && name !== '..' && name !== '.');

const Description = z.object({
  name: label,
  version: label,
  buildNumber: label,
  dataDirectoryName: folderName,
  /** Android Studio keeps its data among Google's. */
  productVendor: folderName.catch('JetBrains'),
  launch: z.array(z.object({ os: z.unknown(), arch: z.unknown(), launcherPath: z.unknown() })),
});

/** Null for anything but an IDE that can run on this machine. */
export function readJetbrainsProduct(bundle: string, architecture: string): JetbrainsProduct | null {
  try {
    const appPath = resolve(bundle);
    const path = join(appPath, 'Contents/Resources/product-info.json');
    const description = Description.parse(JSON.parse(readRealFile(path, descriptionLimit)?.toString('utf8') ?? ''));
    const { name, version, buildNumber, dataDirectoryName, productVendor, launch } = description;
    // The other architecture has two names.
    const ours = architecture === 'arm64' ? ['aarch64'] : ['x86_64', 'amd64'];
    const entry = launch.find(({ os, arch }) => os === 'macOS' && ours.includes(String(arch)));
    const executablePath = resolve(dirname(path), z.string().parse(entry?.launcherPath));
    accessSync(executablePath, constants.X_OK);
    return {
      appPath,
      executablePath,
      name,
      version,
      buildNumber,
      dataDirectory: join(productVendor, dataDirectoryName),
      compatible: Number(/^(\d+)(\.|$)/.exec(buildNumber)?.[1] ?? 0) >= oldestBuild,
    };
  } catch {
    return null;
  }
}
