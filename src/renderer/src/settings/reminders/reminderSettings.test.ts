/*
 * Tests the state behind the reminders page and the grouping of its rows, without rendering
 * anything. `page` builds a `ReminderSettings` on a hand-driven clock and a fake API whose answers
 * a test changes through `says`. A test typically waits for the first load, alters `says`, emits
 * an event or advances the clock, and then waits for the resulting state. The last test needs none
 * of this and calls `groupReminders` directly.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { ManualClock } from '../../../../shared/clock.ts';
import { Emitter } from '../../../../shared/emitter.ts';
import type { ReminderListItem, ReminderListPage } from '../../../../shared/reminders.ts';
import { groupReminders } from './reminderRows.ts';
import { ReminderSettings } from './reminderSettings.ts';

/**
 * The due day comes from the length of the id: `old` is due on 2030-01-03 and `older` on
 * 2030-01-05, which puts `older` first in the history.
 */
const reminder = (id: string, changes: Partial<ReminderListItem> = {}): ReminderListItem => ({
  id,
  text: id,
  textUnreadable: false,
  schedule: { kind: 'one_time', dueAtUtc: `2030-01-0${id.length}`, sourceTimeZone: 'UTC' },
  status: 'scheduled',
  nextFireAtUtc: null,
  createdAt: '2029',
  updatedAt: '2029',
  revision: 1,
  pendingDeliveryAtUtc: null,
  pendingSnoozeAtUtc: null,
  wasMissed: false,
  ...changes,
});

/** The page's state, with an API that answers what the test sets. */
function page() {
  // Chosen so that half an hour later is another day and another month: 23:47:35 on 31 January
  // becomes 00:17 on 1 February, in local time.
  const clock = new ManualClock(new Date(2030, 0, 31, 23, 47, 35).getTime());
  const events = new Emitter<{ change: [] }>();
  const refusal = (code: 'REMINDER_REVISION_CONFLICT' | 'REMINDER_STORAGE_LOCKED') => ({
    ok: false as const,
    error: { code },
  });
  // Read anew on each call, so a test can change the answers midway. Changes are refused with a
  // conflict unless a test queues another answer.
  const says = {
    items: [reminder('a')],
    isLocked: false,
    isGone: false,
    changes: vi.fn(
      async (): Promise<{ ok: true; reminder: never; reminderId: string } | ReturnType<typeof refusal>> =>
        refusal('REMINDER_REVISION_CONFLICT'),
    ),
  };
  const settings = new ReminderSettings(
    {
      async listReminders({ cursor = '0', limit = 0 } = {}) {
        if (says.isGone) throw new Error('gone');
        if (says.isLocked) return refusal('REMINDER_STORAGE_LOCKED');
        // The cursor is simply the index of the next item as text: with 1100 items and a limit of
        // 100, the first page ends with the cursor `100`.
        const end = Number(cursor) + limit;
        const found: ReminderListPage = {
          items: says.items.slice(Number(cursor), end),
          nextCursor: end < says.items.length ? String(end) : null,
          storage: { state: 'ready' },
        };
        return { ok: true, page: found };
      },
      createReminder: says.changes,
      updateReminder: says.changes,
      cancelReminder: says.changes,
      deleteReminder: says.changes,
      // The fake emitter carries no payload, hence the cast; the code under test uses the event
      // merely as a signal to read again.
      onReminderEvent: (listener) => events.on('change', listener as () => void),
      onReminderDeliveryEvent: () => () => {},
    },
    clock,
  );
  // `start` returns the function that stops it, which is registered here to run when the test is
  // over.
  onTestFinished(settings.start());
  const settled = () => vi.waitFor(() => expect(settings.state).toMatchObject({ loading: false, busy: false }));
  return { settings, says, clock, events, settled };
}

test('a refused change says why until the next one, and the list is read anew', async () => {
  const { settings, says, events, settled } = page();
  await settled();
  const [item] = says.items;
  settings.startEdit(item!);
  settings.edit({ text: 'changed' });
  // Set before saving, because the refused save itself causes the list to be read again, and that
  // reading must find revision 2.
  says.items = [reminder('a', { revision: 2 })];
  expect(await settings.save('en')).toBe(false);
  events.emit('change');
  await vi.waitFor(() => expect(settings.state.items[0]?.revision).toBe(2));
  // The draft takes over the new revision, so that saving again overwrites the other change.
  const draft = { edited: { revision: 2 }, fields: { text: 'changed' } };
  expect(settings.state).toMatchObject({ changeError: { code: 'REMINDER_REVISION_CONFLICT' }, draft });

  // A call that throws differs from a refusal: the error reaches the caller, the earlier
  // `changeError` has been cleared, and `busy` is released all the same.
  says.changes.mockRejectedValueOnce(new Error('gone'));
  await expect(settings.save('en')).rejects.toThrow('gone');
  expect(settings.state).toMatchObject({ changeError: null, busy: false });
  says.changes.mockResolvedValueOnce({ ok: true, reminder: null as never, reminderId: '' });
  expect([await settings.save('en'), settings.state.draft]).toEqual([true, null]);
});

test('what cannot be read now leaves the list as it was, and comes back by itself', async () => {
  const { settings, says, clock, events, settled } = page();
  await settled();
  says.isGone = true;
  events.emit('change');
  // A reading that throws and a locked store give the same error code; `locked` tells them apart.
  // In both cases the old item remains.
  const unread = { loadError: { code: 'REMINDER_STORAGE_LOCKED' }, items: [{ id: 'a' }] };
  await vi.waitFor(() => expect(settings.state).toMatchObject({ ...unread, locked: false }));
  says.isGone = false;
  says.isLocked = true;
  // No event is emitted here, so the new reading comes from the clock alone.
  clock.advance(1000);
  await vi.waitFor(() => expect(settings.state).toMatchObject({ ...unread, locked: true }));
  says.isLocked = false;
  // More than the limit: reading stops after ten pages of 100, and the last 100 reminders are left
  // out.
  says.items = Array.from({ length: 1100 }, () => reminder('b'));
  events.emit('change');
  await vi.waitFor(() => expect(settings.state).toMatchObject({ locked: false, loadError: null }));
  expect(settings.state.items).toHaveLength(1000);
});

test('only the second click on the same button removes, and a new reminder is half an hour away', async () => {
  const { settings, says, settled } = page();
  await settled();
  const [one, other] = [reminder('one'), reminder('other')];
  // Three first clicks in a row: another action, then another reminder, each time arms anew and
  // calls nothing.
  await settings.remove('cancel', one);
  await settings.remove('delete', one);
  await settings.remove('delete', other);
  expect([settings.state.armed, says.changes.mock.calls]).toEqual([{ action: 'delete', id: 'other' }, []]);
  await settings.remove('delete', other);
  expect(says.changes.mock.calls).toEqual([[{ id: 'other', expectedRevision: 1 }]]);
  settings.startCreate();
  expect(settings.state).toMatchObject({ armed: null, draft: { fields: { date: '2030-02-01', time: '00:17' } } });
});

test('each reminder stands where it is looked for, with what can be done', () => {
  const daily = { kind: 'daily', localTime: '09:00', timezoneMode: 'floating_local' } as const;
  const { upcoming, history } = groupReminders([
    reminder('next', { nextFireAtUtc: '2030-05' }),
    reminder('unreadable', { nextFireAtUtc: '2030-06', text: null }),
    reminder('due', { status: 'completed', pendingDeliveryAtUtc: '2030-03' }),
    reminder('snoozed', { status: 'completed', pendingSnoozeAtUtc: '2030-04' }),
    reminder('old', { status: 'completed' }),
    reminder('older', { status: 'completed', wasMissed: true }),
    reminder('daily', { status: 'cancelled', schedule: daily, updatedAt: '2030-02', pendingSnoozeAtUtc: '2030-04' }),
  ]);
  // Puts each row into one line, its id and state followed by the allowed actions, so that order
  // and permissions are compared together.
  const shown = [...upcoming, ...history].map(({ item, status, canEdit, canCancel, canDelete }) =>
    [item.id, status, canEdit && 'edit', canCancel && 'cancel', canDelete && 'delete'].filter(Boolean).join(' '),
  );
  // Upcoming ones follow their times from 2030-03 to 2030-06. In the history `daily` comes first,
  // as it is ranked by its update in 2030-02 and its cancellation outweighs the snooze time.
  expect(shown).toEqual([
    'due pending',
    'snoozed snoozed cancel',
    'next scheduled edit cancel',
    'unreadable scheduled',
    'daily cancelled delete',
    'older missed delete',
    'old completed delete',
  ]);
});
