import { Database, type DatabaseGiven } from '../../base/database.ts';
import {
  occurrenceIdFor,
  type ReconcilePlan,
  type ReminderOccurrence,
  ReminderRepositoryError,
  type SchedulingReminder,
} from './records.ts';
import { occurrenceColumns, type Row, readOccurrence, readScheduling, selectScheduling } from './reminderRows.ts';
import { migrateReminderSchema } from './reminderSchema.ts';

export interface OccurrenceRepositoryGiven extends Pick<DatabaseGiven, 'path' | 'onLateFailure' | 'disk'> {
  /** Called once for each damaged row. Such rows are left out of all results. */
  onDamage: (error: unknown, id: string) => void;
}

export interface ReconcileRequest {
  now: number;
  /** How long a claim holds before the occurrence is delivered again. */
  claimLeaseMs: number;
  /** Occurrences that are later than this count as missed. */
  maxLatenessMs: number;
  plans: readonly ReconcilePlan[];
  /** The zone that the plans were made for. Stored if given. */
  timeZone?: string;
}

const selectOccurrences = `SELECT ${occurrenceColumns} FROM reminder_occurrences`;
const isOpen = "reminder_occurrences.status IN ('pending', 'claimed')";
const timeZoneKey = 'scheduler_time_zone';
const iso = (instant: number) => new Date(instant).toISOString();

/**
 * Returns both times of a reminder that changes now. When the clock was set back they may lie in the future, and the
 * reminder could not be due before them: then they are set to `now`.
 */
export function stampChange(
  { createdAt, updatedAt }: { createdAt: string; updatedAt: string },
  now: string,
  nextFireAtUtc: string | null,
): { createdAt: string; updatedAt: string } {
  const latest = updatedAt > now ? updatedAt : now;
  if (nextFireAtUtc === null || nextFireAtUtc > latest) return { createdAt, updatedAt: latest };
  return { createdAt: createdAt < now ? createdAt : now, updatedAt: now };
}

/** Stores the occurrences of reminders: due, delivered and answered. Does not read the texts. */
export class OccurrenceRepository {
  readonly #onDamage: OccurrenceRepositoryGiven['onDamage'];
  readonly #damaged = new Set<string>();
  #database: Database | undefined;

  constructor({ onDamage, ...given }: OccurrenceRepositoryGiven) {
    this.#onDamage = onDamage;
    this.#database = new Database({
      ...given,
      migrate: migrateReminderSchema,
      fail: (code, cause) => new ReminderRepositoryError(code, cause),
    });
  }

  /** Every reminder that will come, the next one first. */
  listSchedulingReminders(): SchedulingReminder[] {
    const rows = this.open()
      .prepare(`${selectScheduling} WHERE status = 'scheduled' ORDER BY next_fire_at_utc, created_at, id`)
      .all();
    return this.readable(rows, readScheduling);
  }

  listOpenOccurrences(): ReminderOccurrence[] {
    const rows = this.open().prepare(`${selectOccurrences} WHERE ${isOpen} ORDER BY scheduled_for_utc`).all();
    return this.readable(rows, readOccurrence);
  }

  getOccurrence(occurrenceId: string): ReminderOccurrence | null {
    const row = this.open().prepare(`${selectOccurrences} WHERE occurrence_id = ?`).get(occurrenceId);
    return row ? readOccurrence(row) : null;
  }

  /** Occurrences that wait for the user's answer, oldest first. */
  listPendingPresentations(): ReminderOccurrence[] {
    const rows = this.open()
      .prepare(
        `${selectOccurrences} JOIN reminders ON id = reminder_id WHERE presentation_state = 'pending'
          ORDER BY scheduled_for_utc, created_at, occurrence_id`,
      )
      .all();
    return this.readable(rows, readOccurrence);
  }

  /** Ids of reminders that ended without ever being shown. */
  listMissedReminders(): Set<string> {
    const rows = this.open()
      .prepare(
        `SELECT reminder_id AS id FROM reminder_occurrences JOIN reminders ON id = reminder_id AND revision = reminder_revision
          WHERE reminders.status = 'completed' GROUP BY reminder_id
          HAVING max(queued_at) IS NULL AND max(reminder_occurrences.status = 'missed')`,
      )
      .all();
    return new Set(rows.map(({ id }) => String(id)));
  }

  /**
   * Reminders count as missed while the clock runs ahead. Once it is set back, those that are not too late become due
   * again.
   */
  recallMissedOccurrences(now: number, maxLatenessMs: number): void {
    const database = this.open();
    const at = iso(now);
    const oldest = iso(now - maxLatenessMs);
    const passedOver = "status = 'missed' AND presentation_state = 'none' AND scheduled_for_utc >= ?1";
    if (!database.prepare(`SELECT 1 FROM reminder_occurrences WHERE ${passedOver}`).get(oldest)) return;
    database.write(() => {
      database
        .prepare(
          `UPDATE reminders SET status = 'scheduled', next_fire_at_utc = due_at_utc,
            created_at = min(created_at, ?2), updated_at = ?2
            WHERE status = 'completed' AND due_at_utc > ?2 AND (id, revision, due_at_utc) IN (
              SELECT reminder_id, reminder_revision, scheduled_for_utc FROM reminder_occurrences WHERE ${passedOver})`,
        )
        .run(oldest, at);
      database
        .prepare(`UPDATE reminder_occurrences SET status = 'pending', claimed_at = NULL WHERE ${passedOver}`)
        .run(oldest);
    });
  }

  /** Carries out the plans and claims all due occurrences that are not too late. */
  reconcileOccurrences(request: ReconcileRequest): ReminderOccurrence[] {
    const database = this.open();
    const { now, claimLeaseMs, maxLatenessMs, plans, timeZone } = request;
    const at = iso(now);
    const claimed = database.write(() => {
      for (const plan of plans) this.#carryOut(plan, at);
      if (timeZone !== undefined) {
        database.prepare('INSERT OR REPLACE INTO metadata (key, value) VALUES (?, ?)').run(timeZoneKey, timeZone);
      }
      database.exec(
        `UPDATE reminder_occurrences SET status = 'cancelled' WHERE ${isOpen} AND NOT EXISTS (
          SELECT 1 FROM reminders WHERE id = reminder_id AND revision = reminder_revision AND status <> 'cancelled')`,
      );
      database
        .prepare(`UPDATE reminder_occurrences SET status = 'missed' WHERE ${isOpen} AND scheduled_for_utc < ?`)
        .run(iso(now - maxLatenessMs));
      // A claim from the future was made before the clock was set back, and could hold for years.
      return database
        .prepare(
          `UPDATE reminder_occurrences SET status = 'claimed', claimed_at = ?1 WHERE ${isOpen}
            AND scheduled_for_utc <= ?1 AND (claimed_at IS NULL OR claimed_at <= ?2 OR claimed_at > ?1)
            RETURNING ${occurrenceColumns}`,
        )
        .all(at, iso(now - claimLeaseMs));
    });
    const key = ({ scheduledForUtc, occurrenceId }: ReminderOccurrence) => scheduledForUtc + occurrenceId;
    return this.readable(claimed, readOccurrence).sort((a, b) => (key(a) < key(b) ? -1 : 1));
  }

  markOccurrenceDelivered(occurrenceId: string, claimedAt: string, deliveredAt: string): boolean {
    return this.#change(
      "UPDATE reminder_occurrences SET status = 'delivered', delivered_at = max(?, claimed_at) WHERE occurrence_id = ? AND status = 'claimed' AND claimed_at = ?",
      ...[deliveredAt, occurrenceId, claimedAt],
    );
  }

  /** Lets the occurrence wait for the user's answer, also after a crash. */
  queueOccurrencePresentation(occurrenceId: string, claimedAt: string, queuedAt: string): boolean {
    return this.#change(
      "UPDATE reminder_occurrences SET presentation_state = 'pending', queued_at = ? WHERE occurrence_id = ? AND status = 'claimed' AND claimed_at = ? AND presentation_state = 'none'",
      ...[queuedAt, occurrenceId, claimedAt],
    );
  }

  closeOccurrencePresentation(occurrenceId: string, closedAt: string): boolean {
    return this.open().write(() => this.closePresentations('occurrence_id', occurrenceId, closedAt));
  }

  /** Closes the waiting occurrence and creates one that comes later. */
  createSnoozeOccurrence(source: ReminderOccurrence, scheduledFor: number, closedAt: number): ReminderOccurrence {
    const database = this.open();
    const { occurrenceId: sourceId, reminderId, reminderRevision } = source;
    const scheduledForUtc = iso(scheduledFor);
    const occurrenceId = occurrenceIdFor(reminderId, reminderRevision, scheduledForUtc);
    database.write(() => {
      const reminder = database
        .prepare("SELECT 1 FROM reminders WHERE id = ? AND revision = ? AND status <> 'cancelled'")
        .get(reminderId, reminderRevision);
      if (!reminder || !this.closePresentations('occurrence_id', sourceId, iso(closedAt))) {
        throw new ReminderRepositoryError('revision-conflict');
      }
      const known = database
        .prepare('SELECT 1 FROM reminder_occurrences WHERE occurrence_id = ? OR snoozed_from_occurrence_id = ?')
        .get(occurrenceId, sourceId);
      if (known) throw new ReminderRepositoryError('already-exists');
      database
        .prepare(
          `INSERT INTO reminder_occurrences (occurrence_id, reminder_id, reminder_revision, scheduled_for_utc, status,
            snoozed_from_occurrence_id) VALUES (?, ?, ?, ?, 'pending', ?)`,
        )
        .run(occurrenceId, reminderId, reminderRevision, scheduledForUtc, sourceId);
    });
    return this.getOccurrence(occurrenceId)!;
  }

  /** The zone that daily reminders were last planned for. */
  getPlannedTimeZone(): string | null {
    const row = this.open().prepare('SELECT value FROM metadata WHERE key = ?').get(timeZoneKey);
    return row ? String(row.value) : null;
  }

  close(): void {
    const database = this.#database;
    this.#database = undefined;
    database?.close();
  }

  protected open(): Database {
    if (!this.#database) throw new ReminderRepositoryError('closed');
    return this.#database;
  }

  /** Runs within the caller's transaction. */
  protected closePresentations(column: 'occurrence_id' | 'reminder_id', id: string, closedAt: string): boolean {
    const { changes } = this.open()
      .prepare(
        `UPDATE reminder_occurrences SET presentation_state = 'closed', presentation_closed_at = ?
          WHERE ${column} = ? AND presentation_state = 'pending'`,
      )
      .run(closedAt, id);
    return changes !== 0;
  }

  /** Leaves damaged rows out, so that they do not hide the others. */
  protected readable<Value>(rows: readonly Row[], read: (row: Row) => Value): Value[] {
    return rows.flatMap((row) => {
      try {
        return [read(row)];
      } catch (error) {
        if (!(error instanceof ReminderRepositoryError)) throw error;
        const id = String(row.occurrenceId ?? row.id);
        if (!this.#damaged.has(id)) this.#onDamage(error, id);
        this.#damaged.add(id);
        return [];
      }
    });
  }

  #carryOut({ reminder, dueAtUtc, nextFireAtUtc }: ReconcilePlan, now: string): void {
    const database = this.open();
    const { id, revision } = reminder;
    const { createdAt, updatedAt } = stampChange(reminder, now, nextFireAtUtc);
    const { changes } = database
      .prepare(
        `UPDATE reminders SET status = ?, next_fire_at_utc = ?, created_at = ?, updated_at = ?
          WHERE id = ? AND status = 'scheduled' AND revision = ? AND next_fire_at_utc = ?`,
      )
      .run(
        ...[nextFireAtUtc ? 'scheduled' : 'completed', nextFireAtUtc, createdAt, updatedAt],
        ...[id, revision, reminder.nextFireAtUtc],
      );
    if (changes === 0 || dueAtUtc === null) return;
    // It exists already when the clock was set back, or when the user snoozed an earlier one until this time.
    database
      .prepare(
        `INSERT INTO reminder_occurrences (occurrence_id, reminder_id, reminder_revision, scheduled_for_utc, status)
          VALUES (?, ?, ?, ?, 'pending') ON CONFLICT DO NOTHING`,
      )
      .run(occurrenceIdFor(id, revision, dueAtUtc), id, revision, dueAtUtc);
  }

  #change(sql: string, ...values: string[]): boolean {
    const database = this.open();
    return database.write(() => database.prepare(sql).run(...values).changes !== 0);
  }
}
