/*
 * Writes and reads the reminders table, on top of the occurrence handling it inherits. New content
 * passes one check and is encrypted before a transaction starts, and stored rows come back through
 * `readReminder`, which decrypts them. An edit and a cancellation share one path: compare the
 * revision that the caller saw last, change the row, then end the open occurrences in the same
 * transaction. Creating, editing and cancelling answer with the row as it was stored, not with the
 * values that were given.
 */
import type { ReminderRecord, ReminderSchedule, ReminderStatus } from '../../../shared/reminders.ts';
import { OccurrenceRepository, type OccurrenceRepositoryGiven, stampChange } from './occurrenceRepository.ts';
import { ReminderRepositoryError } from './records.ts';
import { readReminder, schedule as scheduleSchema, selectReminders } from './reminderRows.ts';
import type { ReminderTextCipher } from './reminderTextCipher.ts';

/**
 * The caller works out `nextFireAtUtc`. `#columnsOf` compares it with the schedule and the current
 * time.
 */
interface ReminderContent {
  text: string;
  schedule: ReminderSchedule;
  nextFireAtUtc: string;
}

/**
 * Counted in code points, because `#columnsOf` spreads the text: an emoji made of two UTF-16 units
 * counts as one.
 */
const longestText = 280;

/** Stores reminders. Texts are encrypted, everything else stands in plain columns. */
export class ReminderRepository extends OccurrenceRepository {
  readonly #cipher: ReminderTextCipher;

  /** The cipher is not owned: whoever unlocked the key destroys it. */
  constructor({ cipher, ...given }: OccurrenceRepositoryGiven & { cipher: ReminderTextCipher }) {
    super(given);
    this.#cipher = cipher;
  }

  createReminder(given: ReminderContent & { id: string; createdAt: string }): ReminderRecord {
    const database = this.open();
    const { id, createdAt } = given;
    // Checks and encrypts before the transaction, so unfit input fails without touching the
    // database.
    const columns = this.#columnsOf(id, given, createdAt);
    database.write(() => {
      // Looked up inside the write, so that a duplicate id is reported as `already-exists` and not
      // as a failed primary key.
      if (database.prepare('SELECT 1 FROM reminders WHERE id = ?').get(id)) {
        throw new ReminderRepositoryError('already-exists');
      }
      database
        .prepare(
          `INSERT INTO reminders (schedule_kind, due_at_utc, source_time_zone, local_time, timezone_mode,
            next_fire_at_utc, text_cipher, text_iv, text_tag, crypto_version,
            status, revision, id, created_at, updated_at)
            VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 'scheduled', 1, ?, ?, ?)`,
        )
        .run(...columns, id, createdAt, createdAt);
    });
    return this.#read(id);
  }

  /** Null also for a damaged one. */
  getReminder(id: string): ReminderRecord | null {
    const rows = this.open().prepare(`${selectReminders} WHERE id = ?`).all(id);
    // An unknown id gives no rows, so the missing first element becomes null.
    return this.readable(rows, (row) => readReminder(row, this.#cipher))[0] ?? null;
  }

  /** Reminders that are still to come are first. `offset` and `limit` count stored rows, readable or not. */
  listReminders({ status, limit, offset }: { status?: ReminderStatus | undefined; limit: number; offset: number }): {
    items: ReminderRecord[];
    hasMore: boolean;
  } {
    // A null `?1` lets each status through. `status <> 'scheduled'` is 0 for scheduled rows, which
    // puts them first, and `id` settles ties so that pages do not overlap while the data stays the
    // same.
    const rows = this.open()
      .prepare(
        `${selectReminders} WHERE ?1 IS NULL OR status = ?1
          ORDER BY status <> 'scheduled', next_fire_at_utc IS NULL, next_fire_at_utc, created_at, id LIMIT ?2 OFFSET ?3`,
      )
      .all(status ?? null, limit + 1, offset);
    // One row more than `limit` was fetched to learn whether another page exists; it is cut off
    // here. With a limit of 2 and three stored rows, two are read and `hasMore` is true, even if
    // one of the two is damaged and the page shows a single item.
    const items = this.readable(rows.slice(0, limit), (row) => readReminder(row, this.#cipher));
    return { items, hasMore: rows.length > limit };
  }

  updateReminder(given: ReminderContent & { id: string; expectedRevision: number; now: string }): ReminderRecord {
    const { id, expectedRevision, nextFireAtUtc, now } = given;
    const columns = this.#columnsOf(id, given, now);
    // Sets the status back to `scheduled`, so editing a reminder that is over plans it again. The
    // ten values of `#columnsOf` must come first, in the order of the placeholders.
    return this.#revise({ id, expectedRevision, nextFireAtUtc, now }, (database, stamp) =>
      database
        .prepare(
          `UPDATE reminders SET schedule_kind = ?, due_at_utc = ?, source_time_zone = ?, local_time = ?,
            timezone_mode = ?, next_fire_at_utc = ?, text_cipher = ?, text_iv = ?, text_tag = ?, crypto_version = ?,
            status = 'scheduled', revision = revision + 1, created_at = ?, updated_at = ? WHERE id = ?`,
        )
        .run(...columns, stamp.createdAt, stamp.updatedAt, id),
    );
  }

  cancelReminder(id: string, expectedRevision: number, now: string): ReminderRecord {
    // The next time is cleared together with the status, because the table accepts one exactly
    // when the reminder is scheduled.
    return this.#revise({ id, expectedRevision, nextFireAtUtc: null, now }, (database, stamp) =>
      database
        .prepare(
          `UPDATE reminders SET status = 'cancelled', next_fire_at_utc = NULL, revision = revision + 1,
            created_at = ?, updated_at = ? WHERE id = ?`,
        )
        .run(stamp.createdAt, stamp.updatedAt, id),
    );
  }

  /** Only reminders that are over and answered can be deleted. */
  deleteHistoricalReminder(id: string, expectedRevision: number): void {
    const database = this.open();
    database.write(() => {
      // Runs first, so that an unknown id and an old revision get their own errors. Zero deleted
      // rows can then only mean that the reminder is still scheduled or has an open occurrence.
      this.#expect(id, expectedRevision);
      const { changes } = database
        .prepare(
          `DELETE FROM reminders WHERE id = ? AND status <> 'scheduled' AND NOT EXISTS (
            SELECT 1 FROM reminder_occurrences WHERE reminder_id = id
              AND (reminder_occurrences.status IN ('pending', 'claimed') OR presentation_state = 'pending'))`,
        )
        .run(id);
      if (changes === 0) throw new ReminderRepositoryError('invalid-input');
    });
    database.checkpoint();
  }

  /** Changes a reminder for the user. Planned and waiting occurrences of the old version end with it. */
  #revise(
    given: { id: string; expectedRevision: number; nextFireAtUtc: string | null; now: string },
    change: (
      database: ReturnType<ReminderRepository['open']>,
      stamp: { createdAt: string; updatedAt: string },
    ) => unknown,
  ): ReminderRecord {
    const { id, expectedRevision, nextFireAtUtc, now } = given;
    const database = this.open();
    database.write(() => {
      // Inside the transaction, so that no other write can come between the comparison and the
      // change.
      const before = this.#expect(id, expectedRevision);
      // The table refuses an `updated_at` before `created_at`, or one that is not before the next
      // time of a scheduled reminder. Both stamps are therefore written anew, which matters once
      // the clock has been set back.
      change(database, stampChange(before, now, nextFireAtUtc));
      // Delivered and missed occurrences keep their status.
      database
        .prepare(
          `UPDATE reminder_occurrences SET status = 'cancelled'
            WHERE reminder_id = ? AND status IN ('pending', 'claimed')`,
        )
        .run(id);
      this.closePresentations('reminder_id', id, now);
    });
    return this.#read(id);
  }

  /**
   * An edit that finds revision 1 leaves 2, so a second caller who still holds 1 gets
   * `revision-conflict` and overwrites nothing.
   */
  #expect(id: string, expectedRevision: number): { createdAt: string; updatedAt: string } {
    const row = this.open().prepare('SELECT revision, created_at, updated_at FROM reminders WHERE id = ?').get(id);
    if (!row) throw new ReminderRepositoryError('not-found');
    if (row.revision !== expectedRevision) throw new ReminderRepositoryError('revision-conflict');
    return { createdAt: String(row.created_at), updatedAt: String(row.updated_at) };
  }

  /**
   * Used after a write, when the row must exist: null here means that it cannot be read back. The
   * write itself is not undone by this error.
   */
  #read(id: string): ReminderRecord {
    const reminder = this.getReminder(id);
    if (!reminder) throw new ReminderRepositoryError('integrity-failed');
    return reminder;
  }

  /** Values in the column order that the insert and the update share. */
  #columnsOf(id: string, { text, schedule, nextFireAtUtc }: ReminderContent, now: string) {
    const isFit = text === text.trim() && text !== '' && [...text].length <= longestText;
    // A one-time reminder must come exactly at its due time, which the table demands as well. A
    // daily one has no due time to compare.
    const isPlanned = schedule.kind === 'daily' || schedule.dueAtUtc === nextFireAtUtc;
    // Comparing the texts compares the times, as both are UTC texts of the same form. A time equal
    // to `now` is refused too.
    if (!isFit || !isPlanned || nextFireAtUtc <= now || !scheduleSchema.safeParse(schedule).success) {
      throw new ReminderRepositoryError('invalid-input');
    }
    // The id goes into the encryption with the text, and `readReminder` passes the same id to
    // decrypt it.
    const { ciphertext, iv, tag, cryptoVersion } = this.#cipher.encryptText(id, text);
    // Fills the columns due time, source zone, local time and zone mode. Those of the other kind
    // must be null, or the table refuses the row.
    const when =
      schedule.kind === 'one_time'
        ? [schedule.dueAtUtc, schedule.sourceTimeZone, null, null]
        : [null, null, schedule.localTime, schedule.timezoneMode];
    return [schedule.kind, ...when, nextFireAtUtc, ciphertext, iv, tag, cryptoVersion];
  }
}
