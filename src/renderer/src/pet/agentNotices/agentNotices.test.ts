import { expect, test } from 'vitest';
import type { AgentActivity, AgentRuntimeOverview, AgentSurface } from '../../../../shared/agentRuntime.ts';
import { ManualClock } from '../../../../shared/clock.ts';
import { petTexts } from '../../../../shared/i18n/pet.ts';
import { type AgentRuntimeId, agentRuntimeIds } from '../../../../shared/values.ts';
import { BubbleLifecycle } from '../bubbles/bubbleLifecycle.ts';
import { AgentNews } from './agentNews.ts';
import { ordinalLabel } from './agentSessionAliases.ts';
import { NoticeTeller } from './noticeTeller.ts';
import { PendingNotices } from './pendingNotices.ts';

const runtimes = (busy: Partial<Record<AgentRuntimeId, AgentActivity>>) =>
  Object.fromEntries(
    agentRuntimeIds.map((runtime) => [
      runtime,
      { enabled: true, connection: 'connected', activity: busy[runtime] ?? 'idle', lastEventAt: null },
    ]),
  );

const overview = (changes: object = {}) =>
  ({
    globalActivity: 'idle',
    runtimes: runtimes({}),
    activitySignal: null,
    previewSignal: null,
    petActionSignal: null,
    ...changes,
  }) as AgentRuntimeOverview;

let events = 0;
const signal = (activity: AgentActivity, sessionId: string, surface: AgentSurface = 'codex_app') => ({
  activitySignal: {
    eventId: `e${++events}`,
    source: { runtime: 'codex', instanceId: 'i', surface, surfaceConfidence: 'verified' },
    session: { sessionId },
    activity,
  },
});

/** A pet that hears of agents, all of them in one overview. */
function workingPet() {
  const clock = new ManualClock(0);
  const bubbles = new BubbleLifecycle(clock);
  const notices = new PendingNotices(clock);
  const teller = new NoticeTeller(notices, bubbles);
  const reactions: string[] = [];
  const pet = { isFree: true };
  const news = new AgentNews({
    api: {} as ConstructorParameters<typeof AgentNews>[0]['api'],
    isFree: () => pet.isFree,
    react: ({ kind }) => reactions.push(kind),
    show: bubbles.show,
    note: (noted) => notices.add(noted),
    dropOutdated: (changes) => notices.dropOutdated(changes),
  });
  news.hearAgents(overview(signal('blocked', 'old')));
  reactions.length = 0;
  /** What the pet says now, and of whom. */
  const now = () => {
    teller.tellNext(true);
    const said = bubbles.active?.descriptor;
    if (said?.kind !== 'agentStatus') return null;
    const { statusLabel, groupLabel, sources } = said.about.status(petTexts.en);
    const from = sources.map(({ label, sessionLabel }) => [label, sessionLabel].filter(Boolean).join(' '));
    return [statusLabel, groupLabel, ...from];
  };
  const next = () => {
    clock.advance(400);
    if (bubbles.active) bubbles.dismissActive();
    return now();
  };
  return { clock, bubbles, notices, news, reactions, now, next, pet };
}

test('what agents report in a row is told together, the most urgent first', () => {
  const { news, next, pet, clock } = workingPet();
  news.hearAgents(overview(signal('running', 'one')));
  news.hearAgents(overview(signal('ready', 'one')));
  news.hearAgents(overview(signal('ready', 'two', 'codex_cli')));
  news.hearAgents(overview({ ...signal('blocked', 'three'), runtimes: runtimes({ dsh: 'ready' }) }));
  news.hearAgents(overview({ ...signal('needs_input', 'three'), runtimes: runtimes({ dsh: 'ready' }) }));
  expect([next(), next(), next()]).toEqual([
    ['Needs you', null, 'ChatGPT App Session A'],
    ['Done', '3 sources', 'ChatGPT App Session B', 'Codex CLI Session C', 'DeepSeek Harness (source unverified)'],
    null,
  ]);
  news.hearAgents(overview({ runtimes: runtimes({ codex: 'blocked' }) }));
  news.hearAgents(overview({ ...signal('blocked', 'three'), runtimes: runtimes({ codex: 'blocked' }) }));
  expect(next()).toEqual(['Blocked', null, 'ChatGPT App Session A']);
  pet.isFree = false;
  news.hearAgents(overview(signal('ready', 'four')));
  pet.isFree = true;
  expect(next()).toBe(null);
  news.hearAgents(overview(signal('ready', 'five')));
  clock.advance(60_400);
  expect(next()).toBe(null);
  expect([1, 26, 27, 52, 53, 702, 703].map(ordinalLabel)).toEqual(['A', 'Z', 'AA', 'AZ', 'BA', 'ZZ', 'AAA']);
});

test('what waits to be told is forgotten once its session has gone on', () => {
  const { news, next, clock, bubbles, notices } = workingPet();
  news.hearAgents(overview(signal('needs_input', 'one')));
  news.hearAgents(overview(signal('needs_input', 'two')));
  // Something else is being said.
  clock.advance(400);
  bubbles.show({ sourceKey: 'tap:1', kind: 'tap', about: null });
  expect(notices.state).toHaveLength(1);
  news.hearAgents(overview(signal('running', 'one')));
  expect(next()).toEqual(['Needs you', null, 'ChatGPT App Session A']);
  news.hearAgents(overview(signal('blocked', 'one')));
  news.hearAgents(overview(signal('running', 'one')));
  expect(next()).toBe(null);
  // What is done stays done when the session ends.
  news.hearAgents(overview(signal('ready', 'one')));
  news.hearAgents(overview(signal('idle', 'one')));
  expect(next()).toEqual(['Done', null, 'ChatGPT App Session B']);
});

test('a call for the user ends with the answer, and "Done" after its time', () => {
  const { news, now, next, clock } = workingPet();
  news.hearAgents(overview(signal('needs_input', 'one')));
  news.hearAgents(overview(signal('needs_input', 'two')));
  expect(next()).toEqual(['Needs you', '2 sessions', 'ChatGPT App Session A', 'ChatGPT App Session B']);
  news.hearAgents(overview(signal('running', 'one')));
  expect(now()).toEqual(['Needs you', null, 'ChatGPT App Session B']);
  news.hearAgents(overview(signal('running', 'two')));
  expect(now()).toBe(null);
  news.hearAgents(overview(signal('ready', 'one')));
  const done = next();
  news.hearAgents(overview(signal('running', 'one')));
  clock.advance(7900);
  expect(now()).toEqual(done);
  clock.advance(100);
  expect(now()).toBe(null);
});

test('the pet takes part once in whatever happens, also around a preview', () => {
  const { news, reactions, bubbles } = workingPet();
  const working = signal('running', 'one');
  news.hearAgents(overview(working));
  news.hearAgents(overview(working));
  news.hearAgents(overview({ ...working, previewSignal: { eventId: 'p', runtime: 'codex', activity: 'ready' } }));
  news.hearAgents(overview(working));
  expect(reactions).toEqual(['agent-running', 'agent-ready']);
  const asking = { ...working, petActionSignal: { eventId: 'a', action: 'celebrate' } };
  news.hearAgents(overview(asking));
  news.hearAgents(overview(asking));
  expect(reactions.slice(2)).toEqual(['agent-action-celebrate']);
  expect(bubbles.active?.descriptor.sourceKey).toBe('agent-pet-action:a');
});
