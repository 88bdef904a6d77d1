import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { Clock } from '../../shared/clock.ts';
import { Emitter, type Off } from '../../shared/emitter.ts';
import { AppError } from '../../shared/errors.ts';
import type {
  ReminderBypassGrant,
  ReminderEditableFields,
  ReminderEvent,
  ReminderInterpretation,
  ReminderListItem,
  ReminderListPage,
  ReminderProposal,
  ReminderRecord,
  ReminderResult,
} from '../../shared/reminders.ts';
import type { Language } from '../../shared/values.ts';
import { nextDailyFire } from '../base/zonedTime.ts';
import type { Port, ReminderOwner } from '../ports/table.ts';
import { interpretReminderText, reinterpretReminderFields } from './interpretation/interpretation.ts';
import { headOf, ReminderProposals } from './proposals.ts';
import { reminderResult } from './reminderResult.ts';
import type { ReminderOccurrence } from './store/records.ts';
import type { ReminderStorage } from './store/reminderStorage.ts';

type ReminderPort = Port<'personalReminders'>;
type Given<Name extends keyof ReminderPort> = NonNullable<Parameters<ReminderPort[Name]>[0]>;

export interface ReminderServiceGiven {
  storage: Pick<ReminderStorage, 'getStatus' | 'getRepository' | 'requireRepository' | 'openLate' | 'ensureRepository'>;
  clock: Pick<Clock, 'now'>;
  /** The zone of the machine at this moment. */
  timeZone: () => string;
  /** Resolves when the scheduler has taken the change into account. */
  onDataChanged: () => Promise<void>;
  onError: (error: unknown) => void;
}

/** The interpreter asks for a lifetime, also for a proposal that is stored at once. */
const momentMs = 60_000;
const pageLimit = z.int().min(1).max(100).default(50);
const cursorContent = z.object({ v: z.literal(1), offset: z.int().min(0) });

const iso = (instant: number) => new Date(instant).toISOString();

/** Serves the windows: interprets text as a proposal, which the user confirms, and manages stored reminders. */
export class ReminderService implements Partial<ReminderPort> {
  readonly #given: ReminderServiceGiven;
  readonly #proposals = new ReminderProposals();
  readonly #listeners = new Emitter<{ changed: [ReminderEvent] }>();
  #revision = 0;

  constructor(given: ReminderServiceGiven) {
    this.#given = given;
  }

  subscribeReminderEvents(listener: (event: ReminderEvent) => void): Off {
    return this.#listeners.on('changed', listener);
  }

  // ------------------------------------------------------- before it is stored

  interpret(text: string, owner: ReminderOwner): Promise<ReminderResult<{ interpretation: ReminderInterpretation }>> {
    return this.#answer(() => {
      const originalText = text.trim();
      if (!originalText) throw new AppError('REMINDER_INVALID_REQUEST');
      const now = this.#pruneAt();
      const interpretation = this.#read(originalText, now);
      if (interpretation.kind !== 'no_match') {
        this.#proposals.add({ owner, originalText, createdAt: iso(now), interpretation, isBusy: false });
      }
      return { interpretation };
    });
  }

  updateProposal(
    { proposalId, expectedRevision, fields }: Given<'updateProposal'>,
    owner: ReminderOwner,
  ): Promise<ReminderResult<{ interpretation: ReminderInterpretation }>> {
    return this.#answer(() => {
      const now = this.#pruneAt();
      const proposed = this.#proposals.get(proposalId);
      if (proposed?.owner !== owner || proposed.isBusy) throw new AppError('REMINDER_INVALID_REQUEST');
      const { revision, locale, expiresAt } = headOf(proposed.interpretation);
      if (revision !== expectedRevision) throw new AppError('REMINDER_REVISION_CONFLICT');
      proposed.interpretation = reinterpretReminderFields(
        { ...fields, locale },
        { ...this.#moment(now), proposalId, revision: revision + 1, createdAt: proposed.createdAt, expiresAt },
      );
      return { interpretation: proposed.interpretation };
    });
  }

  confirm(proposalId: string, owner: ReminderOwner): Promise<ReminderResult<{ reminder: ReminderListItem }>> {
    return this.#answer(async () => {
      const now = this.#pruneAt();
      const proposed = this.#claimable(proposalId, owner);
      if (proposed.interpretation.kind !== 'proposal') throw new AppError('REMINDER_INVALID_REQUEST');
      proposed.isBusy = true;
      try {
        const reminder = await this.#store(proposed.interpretation.proposal, now);
        this.#proposals.delete(proposalId);
        return { reminder: await this.#announced(reminder, 'created') };
      } finally {
        proposed.isBusy = false;
      }
    });
  }

  discardProposal(proposalId: string, owner: ReminderOwner): boolean {
    const proposed = this.#proposals.get(proposalId);
    if (proposed?.owner !== owner || proposed.isBusy) return false;
    this.#proposals.delete(proposalId);
    return true;
  }

  grantBypass(proposalId: string, owner: ReminderOwner): Promise<ReminderResult<{ grant: ReminderBypassGrant }>> {
    return this.#answer(() => {
      this.#pruneAt();
      return { grant: this.#proposals.grant(this.#claimable(proposalId, owner), randomUUID()) };
    });
  }

  authorizeChatSend(text: string, owner: ReminderOwner, bypassToken?: string): boolean {
    const said = text.trim();
    const now = this.#pruneAt();
    if (bypassToken !== undefined) return this.#proposals.redeem(bypassToken, owner, said);
    return said !== '' && this.#read(said, now).kind === 'no_match';
  }

  // ------------------------------------------------------------ what is stored

  listReminders(request: Given<'listReminders'> = {}): Promise<ReminderResult<{ page: ReminderListPage }>> {
    return this.#answer(async () => {
      const { storage } = this.#given;
      await storage.openLate();
      const status = storage.getStatus();
      if (status.state === 'locked') throw new AppError('REMINDER_STORAGE_LOCKED');
      const repository = storage.getRepository();
      if (!repository) return { page: { items: [], nextCursor: null, storage: status } };

      const limit = pageLimit.safeParse(request.limit);
      const offset = decodeCursor(request.cursor);
      if (!limit.success) throw new AppError('REMINDER_INVALID_REQUEST');
      const { items, hasMore } = repository.listReminders({ status: request.status, limit: limit.data, offset });
      const deliveries = firstTimes(repository.listPendingPresentations());
      const missed = repository.listMissedReminders();
      const snoozes = firstTimes(repository.listOpenOccurrences().filter(isSnooze));
      return {
        page: {
          items: items.map((reminder) => ({
            ...reminder,
            pendingDeliveryAtUtc: deliveries.get(reminder.id) ?? null,
            pendingSnoozeAtUtc: snoozes.get(reminder.id) ?? null,
            wasMissed: missed.has(reminder.id),
          })),
          nextCursor: hasMore ? encodeCursor(offset + limit.data) : null,
          storage: status,
        },
      };
    });
  }

  createReminder(draft: Given<'createReminder'>): Promise<ReminderResult<{ reminder: ReminderListItem }>> {
    return this.#answer(async () => {
      const now = this.#given.clock.now();
      const reminder = await this.#store(this.#complete(draft, now), now);
      return { reminder: await this.#announced(reminder, 'created') };
    });
  }

  updateReminder(request: Given<'updateReminder'>): Promise<ReminderResult<{ reminder: ReminderListItem }>> {
    return this.#answer(async () => {
      const { id, expectedRevision, ...fields } = request;
      const repository = this.#given.storage.requireRepository();
      const stored = repository.getReminder(id);
      if (!stored) throw new AppError('REMINDER_NOT_FOUND');
      if (stored.status !== 'scheduled') throw new AppError('REMINDER_INVALID_REQUEST');
      const now = this.#given.clock.now();
      // The locale does not matter for a stored reminder.
      const { text, schedule, nextFireAtUtc } = this.#complete({ ...fields, locale: 'zh' }, now);
      const change = { id, expectedRevision, now: iso(now), text, schedule, nextFireAtUtc };
      return { reminder: await this.#announced(repository.updateReminder(change), 'updated') };
    });
  }

  cancelReminder({
    id,
    expectedRevision,
  }: Given<'cancelReminder'>): Promise<ReminderResult<{ reminder: ReminderListItem }>> {
    return this.#answer(async () => {
      const repository = this.#given.storage.requireRepository();
      const stored = repository.getReminder(id);
      if (!stored) throw new AppError('REMINDER_NOT_FOUND');
      const isStillToCome =
        stored.status === 'scheduled' ||
        repository.listOpenOccurrences().some((occurrence) => occurrence.reminderId === id && isSnooze(occurrence));
      if (!isStillToCome) throw new AppError('REMINDER_INVALID_REQUEST');
      const reminder = repository.cancelReminder(id, expectedRevision, iso(this.#given.clock.now()));
      return { reminder: await this.#announced(reminder, 'cancelled') };
    });
  }

  deleteReminder({ id, expectedRevision }: Given<'deleteReminder'>): Promise<ReminderResult<{ reminderId: string }>> {
    return this.#answer(async () => {
      this.#given.storage.requireRepository().deleteHistoricalReminder(id, expectedRevision);
      await this.#announce(id, 'deleted');
      return { reminderId: id };
    });
  }

  shutdown(): void {
    this.#proposals.clear();
  }

  // --------------------------------------------------------------------- steps

  #moment(now: number): { now: number; timeZone: string } {
    return { now, timeZone: this.#given.timeZone() };
  }

  #read(text: string, now: number): ReminderInterpretation {
    return interpretReminderText(text, { ...this.#moment(now), createId: randomUUID });
  }

  #pruneAt(): number {
    const now = this.#given.clock.now();
    this.#proposals.prune(iso(now));
    return now;
  }

  #claimable(proposalId: string, owner: ReminderOwner) {
    const proposed = this.#proposals.get(proposalId);
    if (!proposed) throw new AppError('REMINDER_PROPOSAL_EXPIRED');
    if (proposed.owner !== owner || proposed.isBusy) throw new AppError('REMINDER_INVALID_REQUEST');
    return proposed;
  }

  /** Turns the fields of a form into a proposal. Throws when one is missing or invalid. */
  #complete(fields: ReminderEditableFields & { locale: Language }, now: number): ReminderProposal {
    const interpretation = reinterpretReminderFields(fields, {
      ...this.#moment(now),
      proposalId: randomUUID(),
      revision: 1,
      createdAt: iso(now),
      expiresAt: iso(now + momentMs),
    });
    if (interpretation.kind === 'proposal') return interpretation.proposal;
    const { missingFields } = interpretation.fields;
    const isWhen = missingFields.includes('date') || missingFields.includes('time');
    throw new AppError(isWhen ? 'REMINDER_TIME_INVALID' : 'REMINDER_INVALID_REQUEST');
  }

  /** A daily reminder is planned anew, since its first time may have passed before it was confirmed. */
  async #store({ text, schedule, nextFireAtUtc }: ReminderProposal, now: number): Promise<ReminderRecord> {
    const repository = await this.#given.storage.ensureRepository();
    return repository.createReminder({
      id: randomUUID(),
      text,
      schedule,
      nextFireAtUtc:
        schedule.kind === 'daily' ? iso(nextDailyFire(schedule.localTime, now, this.#given.timeZone())) : nextFireAtUtc,
      createdAt: iso(now),
    });
  }

  async #announced(reminder: ReminderRecord, change: ReminderEvent['change']): Promise<ReminderListItem> {
    await this.#announce(reminder.id, change);
    return { ...reminder, pendingDeliveryAtUtc: null, pendingSnoozeAtUtc: null, wasMissed: false };
  }

  /** Called when the change is stored. */
  async #announce(reminderId: string, change: ReminderEvent['change']): Promise<void> {
    await this.#given.onDataChanged();
    this.#revision++;
    this.#listeners.emit('changed', { revision: this.#revision, type: 'changed', change, reminderId });
  }

  #answer<Success>(act: () => Success | Promise<Success>): Promise<ReminderResult<Success>> {
    return reminderResult(act, (error) => {
      this.#given.onError(error);
      return 'REMINDER_STORAGE_LOCKED';
    });
  }
}

const isSnooze = ({ snoozedFromOccurrenceId }: ReminderOccurrence) => snoozedFromOccurrenceId !== null;

/** The earliest time of each reminder. */
function firstTimes(occurrences: readonly ReminderOccurrence[]): Map<string, string> {
  return new Map(
    occurrences.map(({ reminderId, scheduledForUtc }) => [reminderId, scheduledForUtc] as const).reverse(),
  );
}

const encodeCursor = (offset: number) => Buffer.from(JSON.stringify({ v: 1, offset })).toString('base64url');

function decodeCursor(cursor: string | undefined): number {
  if (cursor === undefined) return 0;
  try {
    return cursorContent.parse(JSON.parse(Buffer.from(cursor, 'base64url').toString('utf8'))).offset;
  } catch {
    throw new AppError('REMINDER_INVALID_REQUEST');
  }
}
