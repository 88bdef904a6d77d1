/*
 * Puts numbers on what linked applications cost, in three independent figures that each build
 * their own setting and take it down again. The first runs a real pet on a screen of its own and
 * subtracts its load without heartbeats from its load with them. The second runs the manager
 * inside this very process, fills its outbox and watches how long the thread stays busy without a
 * break. The third starts the browser host as a child process and samples its load while nobody
 * talks to it.
 */
import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pinnedBrowserExtensionOrigin } from '../../src/main/applicationRuntime/browser/identity.ts';
import { EventWriter, newEventId } from '../../src/main/applicationRuntime/eventWriter.ts';
import {
  ApplicationRuntimeManager,
  type ApplicationRuntimeManagerGiven,
} from '../../src/main/applicationRuntime/manager.ts';
import { sampleEvent } from '../../src/main/applicationRuntime/sampleEvent.fixture.ts';
import { applicationRuntimeIds } from '../../src/shared/applicationRuntime.ts';
import { systemClock } from '../../src/shared/clock.ts';
import type { FeatureFigure } from '../figure.ts';
import { loadDuring } from '../processes.ts';
import { choosePet, leaveAlone, type Subject } from '../subject.ts';

/**
 * Lends a started and undisturbed pet to the measurement, together with the outbox folder below
 * its user data. The start happens inside the try, so a pet that fails to start is ended as well.
 */
async function withPet(measure: (subject: Subject, outbox: string) => Promise<number>): Promise<number> {
  const subject = await choosePet();
  try {
    await subject.start();
    await leaveAlone(subject);
    return await measure(subject, join(subject.screen.userData, 'application-runtime-outbox'));
  } finally {
    // The pet goes before the screen on which it is shown.
    await subject.pet.end();
    await subject.screen.close();
  }
}

/** Additional load of the pet while seven linked applications send nothing but heartbeats, in percent of one core. */
export const applicationsMinute: FeatureFigure = {
  name: 'Quiet applications',
  unit: '%',
  goal: { value: 0.5 },
  measure: () =>
    withPet(async (subject, outbox) => {
      // One writer per application id, each with an installation id of its own, and all of them
      // write to the outbox of the same pet.
      const writers = applicationRuntimeIds.map((application) => {
        const source = { application, extensionVersion: '0.1.0', hostVersion: '1', installationId: newEventId() };
        return new EventWriter({ source, outbox });
      });
      // The processes are listed anew for each of the two minutes, so one that starts or ends in
      // between does not spoil the second.
      const minute = () => loadDuring(subject.processes(), () => sleep(60_000));
      const alone = await minute();
      for (const writer of writers) writer.start();
      // Keeps the first twenty seconds after the start of the writers out of the measured minute.
      await sleep(20_000);
      const load = await minute();
      await Promise.all(writers.map((writer) => writer.end()));
      // With 1.4 percent alone and 1.7 with heartbeats this gives 0.3. Noise can make it slightly
      // negative.
      return load - alone;
    }),
};

/** Longest time for which the event loop was blocked, in processor time, since that ignores other load. */
async function longestWork(during: () => Promise<unknown>): Promise<number> {
  // Node reports microseconds for the current thread, so the division gives milliseconds.
  const workSoFar = () => {
    const { user, system } = process.threadCpuUsage();
    return (user + system) / 1000;
  };
  let longest = 0;
  let before = workSoFar();
  // While something blocks the event loop this timer cannot run, so its next tick finds the whole
  // block in a single difference. Readings of 100, 100.2 and 112.2 give steps of 0.2 and 12, and
  // 12 is kept.
  const lookingUp = setInterval(() => {
    const now = workSoFar();
    longest = Math.max(longest, now - before);
    before = now;
  }, 1);
  await during();
  clearInterval(lookingUp);
  return longest;
}

/** How long the event loop is blocked when ten thousand events are waiting. */
export const fullOutbox: FeatureFigure = {
  name: 'Full outbox',
  unit: 'ms',
  goal: { value: 10 },
  async measure() {
    const outbox = mkdtempSync(join(tmpdir(), 'bench-outbox-'));
    // Takes the start and leaves out the end, so 1 to 500 makes 499 events. Odd numbers become
    // started tasks, even ones failed tasks.
    const write = (from: number, to: number) => {
      for (let sequence = from; sequence < to; sequence++) {
        const event = sampleEvent(sequence, sequence % 2 ? 'task.started' : 'task.failed', { at: Date.now() });
        writeFileSync(join(outbox, `event-${event.eventId}.json`), JSON.stringify(event));
      }
    };
    const adapters = Object.fromEntries(
      applicationRuntimeIds.map((runtimeId) => [
        runtimeId,
        { runtimeId, expectedExtensionVersion: '0.1.0', setResourcePath() {}, invoke: async () => null },
      ]),
    ) as unknown as ApplicationRuntimeManagerGiven['adapters'];
    const log = { logInfo() {}, logError() {} };
    const manager = new ApplicationRuntimeManager({ adapters, outboxDirectory: outbox, clock: systemClock, log });
    // Turning the overview into text within the listener makes that work part of the measured
    // time.
    manager.subscribe((overview) => JSON.stringify(overview));
    write(1, 500);
    await manager.initialize();
    await sleep(6000);
    // The lowest of three, since other load can only add to it.
    let longest = Number.POSITIVE_INFINITY;
    // The rounds use 10,000 to 19,999, then 20,000 to 29,999, then 30,000 to 39,999, so no
    // sequence number comes twice. Writing is synchronous and ends before the watch begins, so its
    // own processor time is not counted.
    for (let round = 1; round <= 3; round++) {
      write(round * 10_000, (round + 1) * 10_000);
      longest = Math.min(longest, await longestWork(() => sleep(5000)));
    }
    // The manager has to stop before its folder is removed.
    await manager.shutdown();
    rmSync(outbox, { recursive: true });
    return longest;
  },
};

/** Load of the browser's native messaging host while it waits. */
export const waitingBrowserHost: FeatureFigure = {
  name: 'Waiting browser host',
  unit: '%',
  goal: { value: 0.1 },
  async measure() {
    const folder = mkdtempSync(join(tmpdir(), 'bench-browser-'));
    writeFileSync(join(folder, 'installation-id'), newEventId());
    // This env replaces the inherited one, so the host sees just these two variables from here.
    // Its standard input is a pipe that stays open and to which nothing is written, which is what
    // lets it wait.
    const host = spawn(process.execPath, [join(import.meta.dirname, '../..'), pinnedBrowserExtensionOrigin], {
      env: {
        VANTREL_BROWSER_NATIVE_INTEGRATION_DIR: folder,
        VANTREL_BROWSER_NATIVE_OUTBOX_DIR: join(folder, 'outbox'),
      },
    });
    // It has some work to do after its start.
    await sleep(30_000);
    const load = await loadDuring([host.pid!], () => sleep(20_000));
    // A host that has already exited would show hardly any load and pass for a very good result.
    if (host.exitCode !== null) throw new Error('The host did not wait');
    host.kill();
    rmSync(folder, { recursive: true });
    return load;
  },
};
