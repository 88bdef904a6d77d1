import type { OutsideTools } from '../../base/outsideTools.ts';

const limits = { timeLimitMs: 3000, outputLimitBytes: 1_048_576 };

/** Command lines of all processes except the tools that we run ourselves. Empty when they cannot be listed. */
export async function listProcessCommands(
  tools: Pick<OutsideTools, 'run' | 'groups'>,
  platform: NodeJS.Platform,
): Promise<string[]> {
  const own = new Set(tools.groups);
  const isOwn = (group: string | undefined) => {
    // A tool may have started after the list was made.
    return own.has(Number(group)) || tools.groups.has(Number(group));
  };
  try {
    if (platform === 'win32') {
      const rows = linesOf(await tools.run('tasklist', ['/fo', 'csv', '/nh'], limits));
      const cells = rows.map((row) => [...row.matchAll(/"([^"]*)"/g)].map(([, cell = '']) => cell));
      return cells.filter(([, id]) => !isOwn(id)).flatMap(([name]) => name ?? []);
    }
    const rows = linesOf(await tools.run('/bin/ps', ['-ax', '-o', 'pgid=,command='], limits));
    return rows.flatMap((row) => {
      const [, group, command] = row.match(/^\s*(\d+)\s+(.*)$/) ?? [];
      return command && !isOwn(group) ? [command] : [];
    });
  } catch {
    return [];
  }
}

const linesOf = (text: string) => text.split(/\r?\n/).filter(Boolean);

export const isCodexAppProcess = (line: string): boolean =>
  /(ChatGPT|Codex)\.app[\\/]Contents[\\/]/i.test(line) || /(^|[\\/])ChatGPT\.exe(\s|$)/i.test(line);

export const isCodexCliProcess = (line: string): boolean =>
  !isCodexAppProcess(line) && !/\bapp-server\b/i.test(line) && /(^|\s)(\S*[\\/])?codex(\.exe)?(\s|$)/i.test(line);

const isDesktopProcess = (name: string) => {
  const pattern = new RegExp(`${name}(\\.app[\\\\/]Contents|\\.exe(\\s|$))`, 'i');
  return (line: string) => pattern.test(line);
};
export const isQwenWorkProcess = isDesktopProcess('QwenWorkCN');
export const isWorkBuddyProcess = isDesktopProcess('WorkBuddy');
