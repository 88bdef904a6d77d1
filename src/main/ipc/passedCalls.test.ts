import { expect, test } from 'vitest';
import type { DesktopWindow } from '../../shell/desktop.ts';
import { type AnsweringFeatures, createFeatureHandles } from '../ports/handles.ts';
import { forwardFeatureEvents, passedCalls } from './passedCalls.ts';

const from = <Role extends string>(role: Role) => ({ role, window: {} as DesktopWindow });
const id = 'p1';

test('a call reaches its feature with what the feature takes, and the page hears only what it may', async () => {
  const asked: unknown[] = [];
  // One recorder serves for all methods and answers `'told'`, so a test can see whether that
  // answer is let through to the page.
  const note = (...given: unknown[]) => {
    asked.push(given);
    return 'told' as never;
  };
  const answering: AnsweringFeatures = {
    personalReminders: { answers: { updateProposal: note, confirm: note, listReminders: note } },
    proactiveCompanion: { answers: { setFeedback: note, setRoutineRemindersEnabled: note } },
  };
  const calls = passedCalls(createFeatureHandles(answering));
  const fields = { text: 'tea', recurrence: 'once', date: null, time: null } as const;
  const change = { proposalId: id, expectedRevision: 1, fields };
  expect(await calls['reminders:updateProposal'](from('pet'), change)).toBe('told');
  await calls['reminders:confirm'](from('chat'), { proposalId: id });
  await calls['reminders:list'](from('settings'), { limit: 3 });
  await calls['proactive:setFeedback'](from('pet'), { promptId: id, feedback: null });
  expect(await calls['proactive:setEnabled'](from('settings'), true)).toBeUndefined();
  // The entries show the kinds of argument: `[change, 'pet']` is the whole input followed by the
  // caller's role, and `[id, null]` is two fields picked out of the input by name.
  expect(asked).toEqual([[change, 'pet'], [id, 'chat'], [{ limit: 3 }], [id, null], [true]]);
  await expect(calls['restScreen:exit'](from('rest-screen'))).rejects.toThrow('陪伴休息屏运行时不可用');
});

test('the windows hear what a feature reports', () => {
  const pushed: unknown[] = [];
  // The listener is called at once, during subscribing, so the event has already been pushed when
  // `forwardFeatureEvents` returns.
  const subscribe = (listener: (event: never) => void) => {
    listener('news' as never);
    return () => {};
  };
  const features = createFeatureHandles({ agentRuntime: { answers: { subscribe } } });
  forwardFeatureEvents(features, (channel, payload) => void pushed.push([channel, payload]));
  expect(pushed).toEqual([['agentRuntime:overview', 'news']]);
});
