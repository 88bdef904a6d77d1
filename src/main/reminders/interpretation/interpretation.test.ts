import { expect, test } from 'vitest';
import { interpretReminderText, reinterpretReminderFields } from './interpretation.ts';

const moment = { now: Date.parse('2026-03-10T01:00:00.000Z'), timeZone: 'Asia/Shanghai' };

test('reads a sentence, and what was edited of it', () => {
  const read = (text: string) => interpretReminderText(text, { ...moment, createId: () => 'a' });
  expect(read('remind me in 10 minutes to stretch')).toMatchObject({
    proposal: { text: 'stretch', nextFireAtUtc: '2026-03-10T01:10:00.000Z' },
  });
  expect(read('what a nice day')).toEqual({ kind: 'no_match' });

  const kept = { proposalId: 'b', revision: 2, createdAt: 'then', expiresAt: 'soon' };
  const fields = { text: '喝水', recurrence: 'once', date: '2026-03-10', time: '08:00', locale: 'zh' } as const;
  expect(reinterpretReminderFields(fields, { ...moment, ...kept })).toMatchObject({
    proposalId: 'b',
    revision: 2,
    fields: { issue: 'time_in_past', missingFields: ['date', 'time'] },
  });
});
