import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { createReminderRuntime, type ReminderRuntimeGiven } from '../../src/main/reminders/personalRemindersAdapter.ts';
import { ManualClock } from '../../src/shared/clock.ts';
import { Emitter, type Off } from '../../src/shared/emitter.ts';
import type { ReminderListItem } from '../../src/shared/reminders.ts';
import { MemoryNotifications } from '../../src/shell/memory/notifications.ts';
import { MemorySecrets } from '../../src/shell/memory/secrets.ts';

/** Runs the reminders with fakes for all that they need. They can be started again on the same data. */
export class ReminderHome {
  folder = mkdtempSync(join(tmpdir(), 'reminders-'));
  readonly clock = new ManualClock(Date.parse('2027-03-10T01:00:00.000Z'));
  readonly secrets = new MemorySecrets();
  readonly notifications = new MemoryNotifications();
  readonly power = new Emitter<{ resume: []; 'unlock-screen': [] }>();
  /** Errors in the log. */
  readonly troubles: [event: string, error: unknown, details?: Record<string, unknown>][] = [];
  timeZone = 'Asia/Shanghai';
  showsWords = false;
  petCalls = 0;
  petShows = 0;

  async start(changes: Partial<ReminderRuntimeGiven> = {}) {
    const runtime = await createReminderRuntime({
      userDataDirectory: this.folder,
      secrets: this.secrets,
      timeZone: () => this.timeZone,
      powerEvents: this.power,
      notifications: this.notifications,
      focusPet: () => this.petCalls++,
      showPet: () => this.petShows++,
      getLanguage: () => 'en',
      getPetName: () => 'Momo',
      getPreviewEnabled: () => this.showsWords,
      log: { logInfo: () => {}, logError: (...trouble) => this.troubles.push(trouble) },
      clock: this.clock,
      ...changes,
    });
    runtime.start();
    await runtime.delivery.notifyDataChanged();
    return runtime;
  }

  delete(): void {
    rmSync(this.folder, { recursive: true, force: true });
  }
}

export type ReminderRuntime = Awaited<ReturnType<ReminderHome['start']>>;

export async function remind({ service }: ReminderRuntime, text: string): Promise<ReminderListItem> {
  const read = await service.interpret(text, 'pet');
  if (!read.ok || read.interpretation.kind !== 'proposal') throw new Error(JSON.stringify(read));
  const confirmed = await service.confirm(read.interpretation.proposal.proposalId, 'pet');
  if (!confirmed.ok) throw new Error(confirmed.error.code);
  return confirmed.reminder;
}

/** Locks every database after so many more transactions, as another program would. Returns how to end it. */
export function holdDatabase(writes = 0): Off {
  const { exec } = DatabaseSync.prototype;
  let left = writes;
  DatabaseSync.prototype.exec = function (sql) {
    if (sql.startsWith('BEGIN') && left-- <= 0) throw new Error('database is locked');
    return exec.call(this, sql);
  };
  return () => {
    DatabaseSync.prototype.exec = exec;
  };
}
