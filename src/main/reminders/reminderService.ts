import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { Clock } from '../../shared/clock.ts';
import { Emitter, type Off } from '../../shared/emitter.ts';
import { AppError, type AppErrorCode } from '../../shared/errors.ts';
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
import { KeyringError } from '../base/keyring.ts';
import { nextDailyFire } from '../base/zonedTime.ts';
import type { Port, ReminderOwner } from '../ports/table.ts';
import { interpretReminderText, reinterpretReminderFields } from './interpretation/interpretation.ts';
import { headOf, ReminderProposals } from './proposals.ts';
import { type ReminderOccurrence, ReminderRepositoryError } from './store/records.ts';
import type { ReminderRepository } from './store/reminderRepository.ts';
import type { ReminderStorage } from './store/reminderStorage.ts';

type ReminderPort = Port<'personalReminders'>;
type Given<Name extends keyof ReminderPort> = NonNullable<Parameters<ReminderPort[Name]>[0]>;

export interface ReminderServiceOptions {
  storage: Pick<ReminderStorage, 'getStatus' | 'getRepository' | 'openLate' | 'ensureRepository'>;
  clock: Pick<Clock, 'now'>;
  /** The zone of the machine at this moment. */
  timeZone: () => string;
  /** Settles when the change has had its effect. */
  onDataChanged: () => Promise<void>;
  onError: (error: unknown) => void;
}

/** Whoever edits a stored reminder waits for no one: this is how long an answer lives that nothing keeps. */
const momentMs = 60_000;
const pageLimit = z.int().min(1).max(100).default(50);
const cursorContent = z.object({ v: z.literal(1), offset: z.int().min(0) });

const failures: Partial<Record<string, AppErrorCode>> = {
  'not-found': 'REMINDER_NOT_FOUND',
  'revision-conflict': 'REMINDER_REVISION_CONFLICT',
  'invalid-input': 'REMINDER_INVALID_REQUEST',
};

const iso = (instant: number) => new Date(instant).toISOString();

/** What the windows ask about reminders: first a proposal, which the user confirms, then what is stored. */
export class ReminderService implements Partial<ReminderPort> {
  readonly #options: ReminderServiceOptions;
  readonly #proposals = new ReminderProposals();
  readonly #listeners = new Emitter<{ changed: [ReminderEvent] }>();
  #revision = 0;

  constructor(options: ReminderServiceOptions) {
    this.#options = options;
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
      const { storage } = this.#options;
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
      const now = this.#options.clock.now();
      const reminder = await this.#store(this.#complete(draft, now), now);
      return { reminder: await this.#announced(reminder, 'created') };
    });
  }

  updateReminder(request: Given<'updateReminder'>): Promise<ReminderResult<{ reminder: ReminderListItem }>> {
    return this.#answer(async () => {
      const { id, expectedRevision, ...fields } = request;
      const repository = this.#existing();
      const stored = repository.getReminder(id);
      if (!stored) throw new AppError('REMINDER_NOT_FOUND');
      if (stored.status !== 'scheduled') throw new AppError('REMINDER_INVALID_REQUEST');
      const now = this.#options.clock.now();
      // The language has no say in when it comes.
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
      const repository = this.#existing();
      const stored = repository.getReminder(id);
      if (!stored) throw new AppError('REMINDER_NOT_FOUND');
      const isStillToCome =
        stored.status === 'scheduled' ||
        repository.listOpenOccurrences().some((occurrence) => occurrence.reminderId === id && isSnooze(occurrence));
      if (!isStillToCome) throw new AppError('REMINDER_INVALID_REQUEST');
      const reminder = repository.cancelReminder(id, expectedRevision, iso(this.#options.clock.now()));
      return { reminder: await this.#announced(reminder, 'cancelled') };
    });
  }

  deleteReminder({ id, expectedRevision }: Given<'deleteReminder'>): Promise<ReminderResult<{ reminderId: string }>> {
    return this.#answer(async () => {
      this.#existing().deleteHistoricalReminder(id, expectedRevision);
      await this.#announce(id, 'deleted');
      return { reminderId: id };
    });
  }

  shutdown(): void {
    this.#proposals.clear();
  }

  // --------------------------------------------------------------------- steps

  #moment(now: number): { now: number; timeZone: string } {
    return { now, timeZone: this.#options.timeZone() };
  }

  #read(text: string, now: number): ReminderInterpretation {
    return interpretReminderText(text, { ...this.#moment(now), createId: randomUUID });
  }

  #pruneAt(): number {
    const now = this.#options.clock.now();
    this.#proposals.prune(iso(now));
    return now;
  }

  #claimable(proposalId: string, owner: ReminderOwner) {
    const proposed = this.#proposals.get(proposalId);
    if (!proposed) throw new AppError('REMINDER_PROPOSAL_EXPIRED');
    if (proposed.owner !== owner || proposed.isBusy) throw new AppError('REMINDER_INVALID_REQUEST');
    return proposed;
  }

  /** What the user filled in on a form, which has to be whole. */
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

  /** A daily reminder may be confirmed after the first of its times has passed. */
  async #store({ text, schedule, nextFireAtUtc }: ReminderProposal, now: number): Promise<ReminderRecord> {
    const repository = await this.#options.storage.ensureRepository();
    return repository.createReminder({
      id: randomUUID(),
      text,
      schedule,
      nextFireAtUtc:
        schedule.kind === 'daily'
          ? iso(nextDailyFire(schedule.localTime, now, this.#options.timeZone()))
          : nextFireAtUtc,
      createdAt: iso(now),
    });
  }

  #existing(): ReminderRepository {
    const { storage } = this.#options;
    const repository = storage.getRepository();
    if (repository) return repository;
    throw new AppError(storage.getStatus().state === 'locked' ? 'REMINDER_STORAGE_LOCKED' : 'REMINDER_NOT_FOUND');
  }

  async #announced(reminder: ReminderRecord, change: ReminderEvent['change']): Promise<ReminderListItem> {
    await this.#announce(reminder.id, change);
    return { ...reminder, pendingDeliveryAtUtc: null, pendingSnoozeAtUtc: null, wasMissed: false };
  }

  /** The change is stored by now, whatever comes of it. */
  async #announce(reminderId: string, change: ReminderEvent['change']): Promise<void> {
    await this.#options.onDataChanged();
    this.#revision++;
    this.#listeners.emit('changed', { revision: this.#revision, type: 'changed', change, reminderId });
  }

  async #answer<Success>(act: () => Success | Promise<Success>): Promise<ReminderResult<Success>> {
    try {
      return { ok: true, ...(await act()) };
    } catch (error) {
      return { ok: false, error: { code: this.#codeOf(error) } };
    }
  }

  #codeOf(error: unknown): AppErrorCode {
    if (error instanceof AppError) return error.code;
    if (error instanceof KeyringError && error.reason === 'safe-storage-unavailable') {
      return 'REMINDER_ENCRYPTION_UNAVAILABLE';
    }
    const code = error instanceof ReminderRepositoryError && failures[error.code];
    if (!code) this.#options.onError(error);
    return code || 'REMINDER_STORAGE_LOCKED';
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
