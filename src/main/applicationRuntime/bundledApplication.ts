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
  /** Takes the place of the search. */
  appPath?: string | undefined;
  platform: NodeJS.Platform;
  tools: Pick<OutsideTools, 'launch'>;
}

/** An application of one program in a bundle, as they lie on a Mac. */
export class BundledApplication {
  readonly #name: string;
  readonly #isCompatible: (version: string) => boolean;
  readonly #given: BundledApplicationGiven;

  constructor(name: string, isCompatible: (version: string) => boolean, given: BundledApplicationGiven) {
    this.#name = name;
    this.#isCompatible = isCompatible;
    this.#given = given;
  }

  /** None for what is missing, damaged or a link. */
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

  /** Fails unless it is there and can be linked. */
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

  /** `host`: what the settings call it before its version. */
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

/** The version of an application on macOS. None for anything else that lies there. */
export function readBundleShortVersion(appPath: string): string | null {
  try {
    const text = readRealFile(join(appPath, 'Contents/Info.plist'), 1_048_576)?.toString('utf8') ?? '';
    return /<key>CFBundleShortVersionString<\/key>\s*<string>([^<]{1,80})<\/string>/.exec(text)?.[1] ?? null;
  } catch {
    return null;
  }
}

/** Opens an application of macOS as a double click would. Elsewhere, one that stands in for it. */
export async function openBundle(
  { platform, tools }: { platform: NodeJS.Platform; tools: Pick<OutsideTools, 'launch'> },
  { appPath, executablePath }: { appPath: string; executablePath: string },
  start?: ToolStart,
): Promise<void> {
  if (platform === 'darwin') await tools.launch('/usr/bin/open', ['-a', appPath], start);
  else await tools.launch(executablePath, [], start);
}
