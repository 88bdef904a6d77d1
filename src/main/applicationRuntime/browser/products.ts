import { accessSync, constants } from 'node:fs';
import { basename, join } from 'node:path';
import { statusOf } from '../../base/realFile.ts';
import { readBundleShortVersion } from '../bundledApplication.ts';

const bundles = {
  'Google Chrome.app': { id: 'chrome', name: 'Google Chrome', label: 'Chrome', folder: 'Google/Chrome' },
  'Microsoft Edge.app': { id: 'edge', name: 'Microsoft Edge', label: 'Edge', folder: 'Microsoft Edge' },
} as const;

export interface BrowserProduct {
  id: 'chrome' | 'edge';
  name: string;
  /** What people call it. */
  label: string;
  appPath: string;
  version: string;
  /** Our extension wakes up twice a minute, which older ones do not allow. */
  compatible: boolean;
  /** Where the browser looks for programs that extensions may talk with. */
  nativeManifestDirectory: string;
}

/** Where the browsers lie on macOS. */
export const browserPlaces = (home: string): string[] =>
  Object.keys(bundles).flatMap((bundle) => [join('/Applications', bundle), join(home, 'Applications', bundle)]);

/** None for what is missing, damaged or no browser that we know. */
export function findBrowserProduct(appPath: string, home: string): BrowserProduct | null {
  const bundle = Object.entries(bundles).find(([name]) => name === basename(appPath))?.[1];
  if (!bundle) return null;
  const { folder, ...product } = bundle;
  try {
    if (!statusOf(appPath)?.isDirectory()) return null;
    accessSync(join(appPath, 'Contents/MacOS', product.name), constants.X_OK);
  } catch {
    return null;
  }
  const version = readBundleShortVersion(appPath);
  if (!version) return null;
  return {
    ...product,
    appPath,
    version,
    compatible: Number(version.split('.')[0]) >= 120,
    nativeManifestDirectory: join(home, 'Library/Application Support', folder, 'NativeMessagingHosts'),
  };
}
