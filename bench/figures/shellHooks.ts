import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { typeInto } from '../../src/main/applicationRuntime/interactiveShell.fixture.ts';
import type { ShellKind } from '../../src/main/applicationRuntime/shellHook.ts';
import { TerminalAdapter } from '../../src/main/applicationRuntime/terminalAdapter.ts';
import { OutsideTools } from '../../src/main/base/outsideTools.ts';
import type { FeatureFigure } from '../figure.ts';

/** Average time of a command, without the start of the shell. */
async function timeOfCommand(kind: ShellKind, home: string): Promise<number> {
  // fish takes a hundred times as long for each.
  const commands = kind === 'fish' ? 200 : 2000;
  const timeOf = async (count: number) => {
    const begun = performance.now();
    await typeInto(kind, home, [...Array(count).fill('true'), 'exit']);
    return performance.now() - begun;
  };
  const start = await timeOf(0);
  return ((await timeOf(commands)) - start) / commands;
}

/** Time that the hook adds to a command and the prompt after it. */
const shellHook = (kind: ShellKind, goal: number): FeatureFigure => ({
  name: `Hook in ${kind}`,
  unit: 'ms',
  goal: { value: goal },
  async measure() {
    const home = mkdtempSync(join(tmpdir(), 'bench-shell-'));
    const outbox = join(home, 'outbox');
    // A plain prompt: the one of fish searches the folder for a repository.
    mkdirSync(join(home, '.config/fish/functions'), { recursive: true });
    writeFileSync(join(home, '.config/fish/functions/fish_prompt.fish'), "function fish_prompt; echo '> '; end");
    const adapter = new TerminalAdapter({
      resource: join(import.meta.dirname, '../../resources/shell-integration'),
      homeDirectory: home,
      outboxDirectory: outbox,
      platform: 'linux',
      environment: { SHELL: `/usr/bin/${kind}` },
      tools: new OutsideTools({ environment: process.env }),
    });
    const bare: number[] = [];
    const hooked: number[] = [];
    // The lowest values count, since other load can only add to them.
    for (let round = 0; round < 5; round++) {
      await adapter.invoke('uninstall');
      bare.push(await timeOfCommand(kind, home));
      await adapter.invoke('install');
      hooked.push(await timeOfCommand(kind, home));
      const events = readdirSync(outbox).filter((name) => name.endsWith('.json'));
      if (!events.length) throw new Error('The hook told nothing');
      for (const name of events) rmSync(join(outbox, name), { force: true });
    }
    // The last helper may still be writing.
    rmSync(home, { recursive: true, maxRetries: 20, retryDelay: 200 });
    return Math.max(0, Math.min(...hooked) - Math.min(...bare));
  },
});

export const shellHooks = [shellHook('zsh', 2), shellHook('bash', 2), shellHook('fish', 5)];
