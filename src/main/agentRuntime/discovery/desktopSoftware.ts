import { existsSync } from 'node:fs';
import path from 'node:path';
import type { OutsideTools } from '../../base/outsideTools.ts';
import { missingSoftwareProbe, type SoftwareProbe } from '../adapter.ts';
import { localAppData, type Machine, versionText } from '../commandLookup.ts';

const plistLimits = { timeLimitMs: 2000, outputLimitBytes: 16_384 };

/** macOS keeps the version of an application in its bundle. */
export async function readAppBundleVersion(tools: Pick<OutsideTools, 'run'>, plist: string): Promise<string | null> {
  const given = ['-c', 'Print :CFBundleShortVersionString', plist];
  return tools.run('/usr/libexec/PlistBuddy', given, plistLimits).then(versionText, () => null);
}

interface DesktopSoftware {
  /** The application counts as installed when this and `program` exist. */
  presence: string;
  program: string;
  /** Its command line program. */
  command: string;
  plist: string | null;
}

export function qwenWorkPaths(machine: Machine): DesktopSoftware {
  const { platform, home } = machine;
  if (platform === 'darwin') {
    const presence = '/Applications/QwenWorkCN.app';
    const command = `${presence}/Contents/Resources/bin/qoderclicn`;
    return { presence, program: command, command, plist: `${presence}/Contents/Info.plist` };
  }
  const command =
    platform === 'win32'
      ? path.win32.join(localAppData(machine), 'Programs/QwenWorkCN/resources/bin/qoderclicn.exe')
      : path.posix.join(home, '.qwenworkcn/bin/qoderclicn');
  return { presence: command, program: command, command, plist: null };
}

export function workBuddyInstallPaths(machine: Machine): DesktopSoftware {
  const { platform, home } = machine;
  if (platform === 'darwin') {
    const presence = '/Applications/WorkBuddy.app';
    return {
      presence,
      program: `${presence}/Contents/MacOS/Electron`,
      command: `${presence}/Contents/Resources/app.asar/cli/dist/codebuddy.js`,
      plist: `${presence}/Contents/Info.plist`,
    };
  }
  if (platform === 'win32') {
    const root = path.win32.join(localAppData(machine), 'Programs/WorkBuddy');
    const program = path.win32.join(root, 'WorkBuddy.exe');
    const command = path.win32.join(root, 'resources/app.asar/cli/dist/codebuddy.js');
    return { presence: program, program, command, plist: null };
  }
  const program = path.posix.join(home, '.workbuddy/bin/codebuddy');
  return { presence: program, program, command: program, plist: null };
}

export async function probeDesktopSoftware(
  { presence, program, command, plist }: DesktopSoftware,
  tools: Pick<OutsideTools, 'run'>,
): Promise<SoftwareProbe> {
  if (!existsSync(presence) || !existsSync(program)) return missingSoftwareProbe;
  return { availability: 'detected', version: plist && (await readAppBundleVersion(tools, plist)), command };
}
