import { expect, test, vi } from 'vitest';
import type { ReminderInterpretation, ReminderProposal } from '../../../../shared/reminders.ts';
import { reminderDraftFromInterpretation } from './reminderDraft.ts';
import { ReminderProposalFlow } from './reminderProposalFlow.ts';
import { parseDate, parseTime } from './reminderTime.ts';

const due = new Date(2030, 4, 6, 7, 8);
const proposal = {
  proposalId: 'p',
  revision: 1,
  text: 'tea',
  schedule: { kind: 'one_time' },
  nextFireAtUtc: due.toISOString(),
} as ReminderProposal;

/** A flow whose API answers what the test sets in `says`. */
function composer() {
  const sent: unknown[][] = [];
  const says = {
    interpretation: { kind: 'proposal', proposal } as ReminderInterpretation,
    fails: false,
    takesChat: true,
  };
  const answer = <Success extends object>(success: Success) => {
    if (says.fails) return Promise.reject(new Error('gone'));
    return Promise.resolve({ ok: true as const, ...success });
  };
  const flow = new ReminderProposalFlow(
    {
      interpretReminder: () => answer({ interpretation: says.interpretation }),
      updateReminderProposal: () => answer({ interpretation: says.interpretation }),
      confirmReminder: () => answer({ reminder: { id: 'r' } as never }),
      discardReminderProposal: () => (says.fails ? Promise.reject(new Error('gone')) : Promise.resolve(false)),
      bypassReminderProposal: () => answer({ grant: { token: 't', text: 'tea at 7', expiresAt: '' } }),
    },
    async (...text) => {
      sent.push(text);
      return says.takesChat;
    },
  );
  return { flow, says, sent };
}

const cardOf = (flow: ReminderProposalFlow) =>
  vi.waitFor(() => expect(flow.state).toMatchObject({ busy: false, interpretation: {} }));

test('ordinary words go out as chat; a wish to be reminded waits for a yes', async () => {
  const { flow, says, sent } = composer();
  says.interpretation = { kind: 'no_match' };
  expect(await flow.route('hi')).toBe(true);
  says.takesChat = false;
  expect(await flow.route('hi again')).toBe(false);
  says.interpretation = { kind: 'proposal', proposal };
  const isTaken = flow.route('tea at 7');
  await cardOf(flow);
  expect([await flow.route('hi'), sent.length]).toEqual([false, 2]);
  await flow.confirm();
  expect(await isTaken).toBe(true);
  expect(flow.state).toMatchObject({ interpretation: null, created: { id: 'r' }, busy: false });
  Object.assign(says, { interpretation: { kind: 'no_match' }, takesChat: true });
  expect([await flow.route('thanks'), sent.at(-1), flow.state.created]).toEqual([true, ['thanks'], null]);
});

test('a card that closes without a reminder or a message leaves the text to the composer', async () => {
  const { flow, says, sent } = composer();
  const discarded = flow.route('tea at 7');
  await cardOf(flow);
  await flow.discard();
  expect([await discarded, flow.isOpen]).toEqual([false, false]);

  // The card closes even when the chat rejects the text: its proposal is consumed.
  says.takesChat = false;
  const refused = flow.route('tea at 7');
  await cardOf(flow);
  expect([await flow.sendAsChat(), await refused, flow.isOpen]).toEqual([false, false, false]);
  says.takesChat = true;
  const sentAtLast = flow.route('tea at 7');
  await cardOf(flow);
  expect([await flow.sendAsChat(), await sentAtLast, sent.at(-1)]).toEqual([true, true, ['tea at 7', 't']]);
});

test('whatever fails, the card stays and can be left', async () => {
  const { flow, says } = composer();
  const failed = { busy: false, error: { code: 'REMINDER_INVALID_REQUEST' } };
  says.fails = true;
  expect(await flow.route('tea at 7')).toBe(false);
  expect(flow.state).toMatchObject({ ...failed, interpretation: null });
  says.fails = false;
  void flow.route('tea at 7');
  await cardOf(flow);
  expect(flow.state.error).toBe(null);
  says.fails = true;
  for (const action of [flow.confirm, flow.discard, flow.sendAsChat]) {
    await action();
    expect(flow.state).toMatchObject({ ...failed, interpretation: { kind: 'proposal' } });
  }
});

test('the card starts from what was understood, in the time of the user', () => {
  const needsInput = (recurrence: 'once' | 'daily', date: string | null) => ({
    kind: 'needs_input' as const,
    proposalId: 'p',
    revision: 1,
    expiresAt: '',
    fields: {
      text: 'tea',
      recurrence,
      date,
      time: null,
      locale: 'en' as const,
      issue: 'invalid_date' as const,
      missingFields: [],
    },
  });
  const drafts = [
    { kind: 'proposal' as const, proposal },
    { kind: 'proposal' as const, proposal: { ...proposal, schedule: { kind: 'daily', localTime: '09:30' } as never } },
    needsInput('once', '2030-02-30'),
    needsInput('once', '2030-02-28'),
    needsInput('daily', '2030-02-28'),
  ].map((interpretation) => {
    const { recurrence, date, time } = reminderDraftFromInterpretation(interpretation);
    return [recurrence, date, time];
  });
  expect(drafts).toEqual([
    ['once', '2030-05-06', '07:08'],
    ['daily', null, '09:30'],
    ['once', null, null],
    ['once', '2030-02-28', null],
    ['daily', null, null],
  ]);
});

test('date and time are understood however they are typed', () => {
  const times = ['930', '0930', '9:30', ' 9：30', '９', '24:00', '9:3', '960', ''].map(parseTime);
  expect(times).toEqual(['09:30', '09:30', '09:30', '09:30', '09:00', null, null, null, null]);
  const dates = ['2030-05-06', '2030/5/6', '20300506', '2030年5月6日', '2030-02-30', '2030-0', ''].map(parseDate);
  expect(dates).toEqual([...Array(4).fill('2030-05-06'), null, null, null]);
});
