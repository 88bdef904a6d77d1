import { join, resolve } from 'node:path';
import type { OutsideTools, ToolStart } from '../base/outsideTools.ts';
import { readRealFile, statusOf } from '../base/realFile.ts';
import type { ApplicationDiscovery } from './adapter.ts';
import { AdapterError } from './adapterError.ts';

interface Product {
  appPath: string;
  executablePath: string;
  version: string;
}

export interface BundledApplicationGiven {
  homeDirectory: string;
  /** Used instead of searching the usual places. */
  appPath?: string | undefined;
  platform: NodeJS.Platform;
  tools: Pick<OutsideTools, 'launch'>;
}

/** A macOS application whose bundle and program have the same name. */
export class BundledApplication {
  readonly #name: string;
  readonly #isCompatible: (version: string) => boolean;
  readonly #given: BundledApplicationGiven;

  constructor(name: string, isCompatible: (version: string) => boolean, given: BundledApplicationGiven) {
    this.#name = name;
    this.#isCompatible = isCompatible;
    this.#given = given;
  }

  /** Undefined when the bundle is missing, damaged or a symbolic link. */
  find(): Product | undefined {
    const { appPath, homeDirectory } = this.#given;
    const folders = ['/Applications', join(homeDirectory, 'Applications')];
    const places = appPath ? [resolve(appPath)] : folders.map((folder) => join(folder, `${this.#name}.app`));
    for (const place of places) {
      const executablePath = join(place, 'Contents/MacOS', this.#name);
      const version = readBundleShortVersion(place);
      if (version !== null && statusOf(place)?.isDirectory() && statusOf(executablePath)?.isFile()) {
        return { appPath: place, executablePath, version };
      }
    }
    return undefined;
  }

  /** Throws unless a compatible version is installed. */
  require(): Product {
    const product = this.find();
    if (!product) throw new AdapterError(`${this.#name} is unavailable`, { code: 'SOFTWARE_NOT_FOUND' });
    if (!this.#isCompatible(product.version))
      throw new AdapterError(`${this.#name} version is unsupported`, { code: 'UNSUPPORTED_VERSION' });
    return product;
  }

  async open(start?: ToolStart): Promise<void> {
    await openBundle(this.#given, this.require(), start);
  }

  /** `host` stands before the version in the settings. */
  describe(host = this.#name): Partial<ApplicationDiscovery> {
    const version = this.find()?.version;
    return version === undefined
      ? {}
      : {
          availability: 'detected',
          detectedVersion: version,
          detectedProduct: this.#name,
          detectedBuild: `${host} ${version}`,
          compatible: this.#isCompatible(version),
        };
  }
}

/** Version of a macOS application. Null for anything else at this path. */
export function readBundleShortVersion(appPath: string): string | null {
  try {
    const text = readRealFile(join(appPath, 'Contents/Info.plist'), 1_048_576)?.toString('utf8') ?? '';
    return /<key>CFBundleShortVersionString<\/key>\s*<string>([^<]{1,80})<\/string>/.exec(text)?.[1] ?? null;
  } catch {
    return null;
  }
}

/** Opens a macOS application as a double click would. Elsewhere, where only tests have one, it starts the program. */
export async function openBundle(
  { platform, tools }: { platform: NodeJS.Platform; tools: Pick<OutsideTools, 'launch'> },
  { appPath, executablePath }: { appPath: string; executablePath: string },
  start?: ToolStart,
): Promise<void> {
  if (platform === 'darwin') await tools.launch('/usr/bin/open', ['-a', appPath], start);
  else await tools.launch(executablePath, [], start);
}
