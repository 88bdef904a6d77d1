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
  /** Short name for the settings. */
  label: string;
  appPath: string;
  version: string;
  /** Older versions do not let our extension wake up twice a minute. */
  compatible: boolean;
  /** Folder in which the browser looks for the manifests of native hosts. */
  nativeManifestDirectory: string;
}

/** Where the browsers lie on macOS. */
export const browserPlaces = (home: string): string[] =>
  Object.keys(bundles).flatMap((bundle) => [join('/Applications', bundle), join(home, 'Applications', bundle)]);

/** Null for a bundle that is missing, damaged or not a browser that we know. */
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
