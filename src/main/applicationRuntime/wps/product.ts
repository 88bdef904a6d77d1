import { existsSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import type { OutsideTools } from '../../base/outsideTools.ts';
import { readRealFile, statusOf } from '../../base/realFile.ts';

export interface WpsProduct {
  appPath: string;
  executablePath: string;
  version: string;
  compatible: boolean;
}

/** Parts of WPS that add-ins need. */
const frameworks = ['jsapiservice', 'jswpsapi', 'jsetapi', 'jswppapi'];

/** Undefined for anything but WPS Office for macOS. */
export async function readWpsProduct(place: string, tools: Pick<OutsideTools, 'run'>): Promise<WpsProduct | undefined> {
  try {
    const appPath = realpathSync(place);
    const executablePath = join(appPath, 'Contents/MacOS/wpsoffice');
    if (!statusOf(appPath)?.isDirectory() || !statusOf(executablePath)?.isFile()) return undefined;
    const plist = join(appPath, 'Contents/Info.plist');
    const text = readRealFile(plist, 1_048_576)?.toString('utf8') ?? '';
    // The file may be binary, which only the system's own tool can read.
    const valueFor = async (key: string, limit: number) =>
      new RegExp(`<key>${key}</key>\\s*<string>([^<]{1,${limit}})</string>`).exec(text)?.[1] ??
      (await queryPlistValue(tools, key, plist));
    if ((await valueFor('CFBundleIdentifier', 120)) !== 'com.kingsoft.wpsoffice.mac') return undefined;
    const version = await valueFor('CFBundleShortVersionString', 80);
    const isWhole = frameworks.every((name) =>
      existsSync(join(appPath, `Contents/Frameworks/office6/${name}.framework/Versions/A/${name}`)),
    );
    return version ? { appPath, executablePath, version, compatible: isWhole && takesAddins(version) } : undefined;
  } catch {
    return undefined;
  }
}

async function queryPlistValue(tools: Pick<OutsideTools, 'run'>, key: string, plist: string): Promise<string> {
  const limits = { timeLimitMs: 5000, outputLimitBytes: 4096 };
  return (await tools.run('/usr/bin/plutil', ['-extract', key, 'raw', plist], limits)).trim();
}

function takesAddins(version: string): boolean {
  const [, major, minor] = /^(\d+)\.(\d+)(?:\.[\w-]+)*$/.exec(version) ?? [];
  return Number(major) > 12 || (Number(major) === 12 && Number(minor) >= 1);
}
