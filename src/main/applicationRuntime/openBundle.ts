import type { OutsideTools, ToolStart } from '../base/outsideTools.ts';

/** Opens an application of macOS as a double click would. Elsewhere, one that stands in for it. */
export async function openBundle(
  { platform, tools }: { platform: NodeJS.Platform; tools: Pick<OutsideTools, 'launch'> },
  { appPath, executablePath }: { appPath: string; executablePath: string },
  start?: ToolStart,
): Promise<void> {
  if (platform === 'darwin') await tools.launch('/usr/bin/open', ['-a', appPath], start);
  else await tools.launch(executablePath, [], start);
}
