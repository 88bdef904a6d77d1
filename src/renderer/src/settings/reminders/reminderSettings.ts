/*
 * Holds the state of the reminders page and carries out its actions. Reading and changing are
 * separate paths: `#found` reads the list at first, on reminder events and after each attempted
 * change, while the actions go through `#change`, which lets one run at a time. Both patch the
 * same state, and they meet in `#renewDraft`, where a newly read list can update the revision of
 * an open draft. `start` has to be called for readings to reach the state.
 */
import type { SettingsApi } from '../../../../shared/channels/pages.ts';
import type { Clock } from '../../../../shared/clock.ts';
import { type Off, together } from '../../../../shared/emitter.ts';
import type { AppErrorPayload } from '../../../../shared/errors.ts';
import type { ReminderEditableFields, ReminderListItem } from '../../../../shared/reminders.ts';
import type { Language } from '../../../../shared/values.ts';
import { Live } from '../../kit/live.ts';
import { MainValue } from '../../kit/mainValue.ts';
import { editableFields } from '../../kit/reminders/reminderDraft.ts';
import { localDate, localTime } from '../../kit/reminders/reminderTime.ts';

type ReminderApi = Pick<
  SettingsApi,
  | 'listReminders'
  | 'createReminder'
  | 'updateReminder'
  | 'cancelReminder'
  | 'deleteReminder'
  | 'onReminderEvent'
  | 'onReminderDeliveryEvent'
>;

/** An edit in progress; `edited` is null for a new reminder. */
interface Draft {
  edited: Pick<ReminderListItem, 'id' | 'revision'> | null;
  fields: ReminderEditableFields;
}

export interface ReminderSettingsState {
  items: readonly ReminderListItem[];
  loading: boolean;
  /** The encrypted store cannot be unlocked. */
  locked: boolean;
  /** Why reminders are missing from the list. */
  loadError: AppErrorPayload | null;
  /** Why the last change was rejected; stays until the next one. */
  changeError: AppErrorPayload | null;
  draft: Draft | null;
  busy: boolean;
  /** The button that has been clicked once and waits for the confirming click. */
  armed: { action: 'cancel' | 'delete'; id: string } | null;
}

/**
 * What one reading brings. With `items` missing, the list on the page stays as it was.
 */
interface Found {
  /** Missing when they cannot be read. */
  items?: ReminderListItem[];
  locked: boolean;
  error: AppErrorPayload | null;
}

const pageSize = 100;
const mostItems = 1000;
const storageLocked: AppErrorPayload = { code: 'REMINDER_STORAGE_LOCKED' };
const halfAnHourMs = 30 * 60_000;

/** The reminders page: the list, the edit in progress and the actions. */
export class ReminderSettings extends Live<ReminderSettingsState> {
  readonly #api: ReminderApi;
  readonly #clock: Clock;
  readonly #found: MainValue<Found>;

  constructor(api: ReminderApi, clock: Clock) {
    super({
      items: [],
      loading: true,
      locked: false,
      loadError: null,
      changeError: null,
      draft: null,
      busy: false,
      armed: null,
    });
    this.#api = api;
    this.#clock = clock;
    this.#found = new MainValue(
      {
        ask: () => readReminders(api),
        // The events serve only as a signal; what they carry is not used, and the whole list is
        // read again.
        listen: (_, askAgain) => together(api.onReminderEvent(askAgain), api.onReminderDeliveryEvent(askAgain)),
      },
      clock,
    );
  }

  start(): Off {
    return together(
      this.#found.onChange(() => {
        // Null means that the reading threw. Items, draft and `locked` stay as they are, and only
        // the error is added.
        if (this.#found.state === null) this.patch({ loading: false, loadError: storageLocked });
      }),
      this.#found.follow(({ items = this.state.items, locked, error }) =>
        this.patch({ items, locked, loadError: error, loading: false, draft: this.#renewDraft(items) }),
      ),
    );
  }

  /**
   * The actions are arrow functions in fields because the page hands them over as bare click
   * handlers, where a normal method would lose `this`.
   */
  readonly startCreate = (): void => {
    const soon = new Date(this.#clock.now() + halfAnHourMs);
    const fields = { text: '', recurrence: 'once', date: localDate(soon), time: localTime(soon) } as const;
    this.#open({ edited: null, fields });
  };

  readonly startEdit = ({ id, revision, text, schedule, nextFireAtUtc }: ReminderListItem): void => {
    // An unreadable reminder has no text to put into the form, so the call is ignored.
    if (text !== null)
      this.#open({ edited: { id, revision }, fields: editableFields({ text, schedule, nextFireAtUtc }) });
  };

  readonly edit = (changes: Partial<ReminderEditableFields>): void => {
    const { draft, busy } = this.state;
    // Edits are ignored during a save; otherwise they would be lost when the draft closes on
    // success.
    if (draft && !busy) this.patch({ draft: { ...draft, fields: { ...draft.fields, ...changes } } });
  };

  readonly closeDraft = (): void => this.#open(null);

  /** Resolves to true when the change is stored. */
  readonly save = async (locale: Language): Promise<boolean> => {
    const { draft } = this.state;
    if (!draft) return false;
    const { edited, fields } = draft;
    const isSaved = await this.#change(() =>
      edited
        ? this.#api.updateReminder({ id: edited.id, expectedRevision: edited.revision, ...fields })
        : this.#api.createReminder({ ...fields, locale }),
    );
    // Works only because `#change` has already released `busy`: `#open` does nothing while a
    // change is running.
    if (isSaved) this.closeDraft();
    return isSaved;
  };

  /** Needs two calls: the first one only arms the button. */
  readonly remove = async (action: 'cancel' | 'delete', { id, revision }: ReminderListItem): Promise<boolean> => {
    const { armed, busy } = this.state;
    if (busy) return false;
    // Action and id must both match the armed button. Clicking delete after cancel on the same
    // reminder therefore arms delete and changes nothing yet.
    if (armed?.action !== action || armed.id !== id) {
      this.patch({ armed: { action, id } });
      return false;
    }
    const isRemoved = await this.#change(() => this.#api[`${action}Reminder`]({ id, expectedRevision: revision }));
    if (isRemoved) this.patch({ armed: null });
    return isRemoved;
  };

  #open(draft: Draft | null): void {
    // Opening or closing a draft also disarms the button and clears the last rejection.
    if (!this.state.busy) this.patch({ draft, armed: null, changeError: null });
  }

  /** After a conflict the draft takes over the new revision: the user has been told, and saving again is a decision. */
  #renewDraft(items: readonly ReminderListItem[]): Draft | null {
    const { draft, changeError } = this.state;
    if (!draft?.edited || changeError?.code !== 'REMINDER_REVISION_CONFLICT') return draft;
    const { id } = draft.edited;
    // If the reminder is gone from the list, the draft keeps its old revision, and so its text is
    // not lost.
    const { revision } = items.find((item) => item.id === id) ?? draft.edited;
    return { ...draft, edited: { id, revision } };
  }

  async #change(change: () => Promise<{ ok: true } | { ok: false; error: AppErrorPayload }>): Promise<boolean> {
    // The check and the patch below run without an `await` between them, so a second click cannot
    // slip in.
    if (this.state.busy) return false;
    this.patch({ busy: true, changeError: null });
    try {
      const answer = await change();
      if (!answer.ok) this.patch({ changeError: answer.error });
      return answer.ok;
    } finally {
      this.patch({ busy: false });
      // Also after a rejection, which may come from a change elsewhere.
      void this.#found.ask();
    }
  }
}

/**
 * Reads page by page until there is no further cursor or the limit is reached. `listReminders` is
 * taken off its object and called alone, so it must work without `this`.
 */
async function readReminders({ listReminders }: ReminderApi): Promise<Found> {
  const items: ReminderListItem[] = [];
  let locked = false;
  for (let cursor: string | undefined; ; ) {
    const answer = await listReminders({ limit: pageSize, ...(cursor && { cursor }) });
    if (!answer.ok) {
      const { error } = answer;
      // If the first page fails, `items` is left out and the old list stays. If a later one fails,
      // the pages read so far are shown together with the error.
      return cursor ? { items, locked, error } : { locked: error.code === storageLocked.code, error };
    }
    const { page } = answer;
    if (!cursor) locked = page.storage.state === 'locked';
    items.push(...page.items);
    if (!page.nextCursor || items.length >= mostItems) return { items, locked, error: null };
    cursor = page.nextCursor;
  }
}
