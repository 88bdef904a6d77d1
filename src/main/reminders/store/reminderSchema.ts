/*
 * Brings a store's tables to the current version. `user_version` in the database tells how many of
 * the steps have run; the remaining ones follow in order within one write, and the new number is
 * stored with them. Afterwards the expected tables and indexes are looked up by name, also in a
 * store that needed no step. Stores may exist at each version, so a change of the tables belongs
 * in a new step at the end of the list.
 */
import type { Database } from '../../base/database.ts';
import { ReminderRepositoryError } from './records.ts';

/** Times are texts like 2027-03-14T07:30:00.000Z, so that they sort by time. */
const firstVersion = `
CREATE TABLE reminders (
  id TEXT PRIMARY KEY NOT NULL CHECK (length(id) BETWEEN 1 AND 64),
  schedule_kind TEXT NOT NULL CHECK (schedule_kind IN ('one_time', 'daily')),
  due_at_utc TEXT,
  source_time_zone TEXT,
  local_time TEXT,
  timezone_mode TEXT,
  next_fire_at_utc TEXT,
  status TEXT NOT NULL CHECK (status IN ('scheduled', 'completed', 'cancelled')),
  text_cipher BLOB NOT NULL,
  text_iv BLOB NOT NULL CHECK (length(text_iv) = 12),
  text_tag BLOB NOT NULL CHECK (length(text_tag) = 16),
  crypto_version INTEGER NOT NULL CHECK (crypto_version > 0),
  revision INTEGER NOT NULL CHECK (revision >= 1),
  created_at TEXT NOT NULL,
  updated_at TEXT NOT NULL CHECK (updated_at >= created_at),
  CHECK (
    (schedule_kind = 'one_time' AND due_at_utc IS NOT NULL AND source_time_zone IS NOT NULL
      AND local_time IS NULL AND timezone_mode IS NULL)
    OR (schedule_kind = 'daily' AND due_at_utc IS NULL AND source_time_zone IS NULL
      AND local_time IS NOT NULL AND timezone_mode IS NOT NULL AND timezone_mode = 'floating_local')
  ),
  CHECK ((status = 'scheduled') = (next_fire_at_utc IS NOT NULL)),
  CHECK (status <> 'scheduled' OR next_fire_at_utc > updated_at),
  CHECK (status <> 'scheduled' OR schedule_kind <> 'one_time' OR next_fire_at_utc = due_at_utc)
) STRICT;
CREATE INDEX reminders_status_next_fire_idx ON reminders (status, next_fire_at_utc, id);

CREATE TABLE reminder_occurrences (
  occurrence_id TEXT PRIMARY KEY NOT NULL CHECK (length(occurrence_id) BETWEEN 1 AND 160),
  reminder_id TEXT NOT NULL REFERENCES reminders (id) ON DELETE CASCADE,
  reminder_revision INTEGER NOT NULL CHECK (reminder_revision >= 1),
  scheduled_for_utc TEXT NOT NULL,
  status TEXT NOT NULL CHECK (status IN ('pending', 'claimed', 'delivered', 'missed', 'cancelled')),
  claimed_at TEXT,
  delivered_at TEXT,
  snoozed_from_occurrence_id TEXT REFERENCES reminder_occurrences (occurrence_id) ON DELETE SET NULL,
  UNIQUE (reminder_id, reminder_revision, scheduled_for_utc)
) STRICT;
CREATE INDEX reminder_occurrences_status_scheduled_idx
  ON reminder_occurrences (status, scheduled_for_utc, occurrence_id);

CREATE TABLE metadata (
  key TEXT PRIMARY KEY NOT NULL CHECK (length(key) BETWEEN 1 AND 128),
  value TEXT NOT NULL
) STRICT;
`;

/**
 * In the first version an occurrence could be snoozed twice. Only the latest keeps its origin; all of them still come.
 */
const snoozedOnce = `
UPDATE reminder_occurrences SET snoozed_from_occurrence_id = NULL WHERE occurrence_id IN (
  SELECT occurrence_id FROM (
    SELECT occurrence_id, row_number() OVER (
      PARTITION BY snoozed_from_occurrence_id ORDER BY status IN ('pending', 'claimed') DESC, scheduled_for_utc DESC
    ) AS place
    FROM reminder_occurrences WHERE snoozed_from_occurrence_id IS NOT NULL
  ) WHERE place > 1
);
CREATE UNIQUE INDEX reminder_occurrences_snooze_source_idx
  ON reminder_occurrences (snoozed_from_occurrence_id) WHERE snoozed_from_occurrence_id IS NOT NULL;
`;

/**
 * Existing rows get `none` from the default, which SQLite requires when a NOT NULL column is
 * added, so old occurrences do not start to wait for an answer. Their two new times stay null.
 */
const presentations = `
ALTER TABLE reminder_occurrences ADD COLUMN presentation_state TEXT NOT NULL DEFAULT 'none'
  CHECK (presentation_state IN ('none', 'pending', 'closed'));
ALTER TABLE reminder_occurrences ADD COLUMN queued_at TEXT;
ALTER TABLE reminder_occurrences ADD COLUMN presentation_closed_at TEXT;
CREATE INDEX reminder_occurrences_presentation_idx
  ON reminder_occurrences (presentation_state, scheduled_for_utc, occurrence_id);
`;

/** The step at index n migrates version n to version n + 1. */
const steps = [firstVersion, snoozedOnce, presentations];

/**
 * The tables and named indexes that exist after the last step. A step that adds or drops one must
 * change this list as well, or the check in `migrateReminderSchema` no longer fits.
 */
const reminderSchemaObjects = [
  'metadata',
  'reminder_occurrences',
  'reminder_occurrences_presentation_idx',
  'reminder_occurrences_snooze_source_idx',
  'reminder_occurrences_status_scheduled_idx',
  'reminders',
  'reminders_status_next_fire_idx',
];

export function migrateReminderSchema(database: Database): void {
  // A new, empty database reports 0, so it goes through the same steps as an old one.
  const version = Number(database.pragma('user_version'));
  // Three steps make 3 the highest known version. A 4 is refused before anything is written, which
  // leaves a newer store unchanged.
  if (version < 0 || version > steps.length) throw new ReminderRepositoryError('unsupported-schema');
  if (version < steps.length) {
    database.write(() => {
      // At version 2, `slice(2)` leaves just the step that adds the presentation columns.
      for (const step of steps.slice(version)) database.exec(step);
      // Stored in the same transaction as the steps: if one fails, the old number stays with the
      // old tables and the next start can repeat them.
      database.exec(`PRAGMA user_version = ${steps.length}`);
    });
  }
  // Compares names alone. A missing index or table is found here, a changed column is not.
  const known = new Set(
    database
      .prepare('SELECT name FROM sqlite_schema')
      .all()
      .map(({ name }) => name),
  );
  if (!reminderSchemaObjects.every((name) => known.has(name))) throw new ReminderRepositoryError('integrity-failed');
}
