import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { lifecycleHookScript } from '../../src/main/agentRuntime/hookMarketplace.ts';
import { integrations } from '../../src/main/agentRuntime/integrations.ts';
import { sampleEvent } from '../../src/main/agentRuntime/sampleEvent.fixture.ts';
import { writeStandIn } from '../../test/harness/standIn.ts';
import type { FeatureFigure } from '../figure.ts';
import { workWithChildrenOf } from '../processes.ts';
import { percentile } from '../repeat.ts';
import { choosePet, leaveAlone, type Subject } from '../subject.ts';

/**
 * The built hook. `agentHook` reads it while measuring, so it has to be built beforehand or the
 * reading throws.
 */
const program = join(import.meta.dirname, '../../out/hooks/lifecycle-hook.cjs');

/** Measures a pet on a machine with Codex, which `link` links. */
async function withCodex(measure: (subject: Subject, link: () => Promise<void>) => Promise<number>): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-codex-'));
  const subject = await choosePet({ VANTREL_E2E_CODEX_COMMAND: writeStandIn(folder, 'codex') });
  try {
    await subject.start();
    // Linking is handed over as a function, so that a measurement can first look at the pet
    // without it. The `await` matters: without it, the pet would be ended while the measurement
    // still runs.
    return await measure(subject, async () => {
      const settings = await subject.pet.openSettings();
      const linked = await settings.evaluate<boolean>(`api.installAgentRuntime('codex').then(({ ok }) => ok)`);
      if (!linked) throw new Error('Codex cannot be linked');
      // Closes the window a moment later, so that this call can still be answered.
      await settings.evaluate('setTimeout(() => window.close())');
    });
  } finally {
    await subject.pet.end();
    await subject.screen.close();
    rmSync(folder, { recursive: true });
  }
}

/** Time from an event's file to the pet's bubble. */
export const agentNews: FeatureFigure = {
  name: 'News of an agent',
  unit: 'ms',
  goal: { value: 2000 },
  measure: () =>
    withCodex(async ({ pet, screen }, link) => {
      await link();
      const page = await pet.window('pet');
      const delays: number[] = [];
      for (let sequence = 1; sequence <= 10; sequence++) {
        const event = sampleEvent(sequence, { type: 'approval.requested', session: `s${sequence}` });
        const path = join(screen.userData, 'agent-runtime-outbox', event.eventId);
        // Written in full under a name without `.json`. The renaming below then makes the finished
        // file appear at once, and the clock leaves out the writing.
        writeFileSync(path, JSON.stringify(event));
        const started = performance.now();
        renameSync(path, `${path}.json`);
        await page.see({ css: '.bubble-close' });
        delays.push(performance.now() - started);
        await page.evaluate(`document.querySelector('.bubble-close').click()`);
        // Waits until the bubble is gone, or the next round would see the old one and measure
        // almost nothing.
        await page.miss({ css: '.bubble-close' });
      }
      return percentile(delays, 0.95);
    }),
};

/** Additional load of the main process and its tools when an agent is linked and quiet, in percent of one core. */
export const linkedMinute: FeatureFigure = {
  name: 'Quiet agent linked',
  unit: '%',
  goal: { value: 0.3 },
  measure: () =>
    withCodex(async (subject, link) => {
      const minute = async () => {
        await leaveAlone(subject);
        const before = workWithChildrenOf(subject.pet.pid);
        await sleep(60_000);
        // Seconds of work in a minute, as a share of one core: 0.18 s more than before is 0.3 %.
        return ((workWithChildrenOf(subject.pet.pid) - before) / 60) * 100;
      };
      // Gives the start of the pet time to settle, so that its work does not count as that of the
      // quiet minute. The shorter wait after linking does the same for the link.
      await sleep(20_000);
      const alone = await minute();
      await link();
      await sleep(5000);
      // Two minutes are never quite alike. If the linked one happens to need less, the result is 0
      // and not a negative load.
      return Math.max(0, (await minute()) - alone);
    }),
};

/** Time of one hook call, as a ratio to the start of an empty Node program. */
export const agentHook: FeatureFigure = {
  name: 'Hook, bare Nodes',
  unit: '×',
  goal: { value: 1.5 },
  async measure() {
    const folder = mkdtempSync(join(tmpdir(), 'bench-hook-'));
    const bare = join(folder, 'bare.cjs');
    const hook = join(folder, 'hook.cjs');
    const codex = { runtime: 'codex', provider: 'openai', surface: null, integration: integrations.codex } as const;
    writeFileSync(bare, '');
    writeFileSync(hook, lifecycleHookScript(codex, readFileSync(program, 'utf8')));
    // Time from the start of a process to its end, as `spawnSync` waits for it. Both scripts get
    // the same kind of input, and an environment with only `HOME`, set to the temporary folder.
    const time = (script: string, turn: number) => {
      const input = JSON.stringify({ hook_event_name: 'UserPromptSubmit', session_id: 's', turn_id: String(turn) });
      const started = performance.now();
      spawnSync(process.execPath, [script], { input, env: { HOME: folder } });
      return performance.now() - started;
    };
    // Alternating, so that other load on the machine affects both.
    const ratios = Array.from({ length: 60 }, (_, turn) => [time(bare, turn), time(hook, turn)] as const);
    rmSync(folder, { recursive: true });
    const middle = (times: number[]) => percentile(times, 0.5);
    // `ratios` holds pairs of times, first bare, then hook. The ratio is formed from the two
    // medians, so single slow starts hardly count: 56 ms against 40 ms gives 1.4.
    return middle(ratios.map(([, time]) => time)) / middle(ratios.map(([time]) => time));
  },
};
