import fc from 'fast-check';
import { expect, test } from 'vitest';
import { emptyApplicationDiscovery } from './adapter.ts';
import { applicationEventTypes } from './eventTypes.ts';
import { sampleEvent } from './sampleEvent.fixture.ts';
import { ApplicationRuntimeState } from './state.ts';

const adapter = { runtimeId: 'vscode', expectedExtensionVersion: '0.1.0' } as const;
const installed = { ...emptyApplicationDiscovery, availability: 'detected', integration: 'installed' } as const;
const fresh = () => new ApplicationRuntimeState(adapter, 0);

test('sessions begin and end with their events, and all of them with their instance', () => {
  const state = fresh();
  const sessions = (...given: Parameters<typeof sampleEvent>) => {
    state.apply(sampleEvent(...given));
    return state.status(0).activeSessionCount;
  };
  expect(sessions(1, 'task.started')).toBe(1);
  expect(sessions(2, 'task.succeeded')).toBe(0);
  expect(sessions(3, 'save.started')).toBe(1);
  expect(sessions(4, 'document.opened')).toBe(0);
  for (const session of [5, 6, 7]) sessions(session, 'task.started', { session });
  expect(sessions(1, 'task.started', { instance: 'other', session: 'other' })).toBe(4);
  expect(sessions(8, 'runtime.disconnected')).toBe(1);
});

test('repeated and overtaken events are dropped, but a heartbeat is never too late', () => {
  const state = fresh();
  expect(state.apply(sampleEvent(9))).toBe(true);
  expect(state.apply(sampleEvent(10, 'task.ended', { semanticKey: 'vscodei9' }))).toBe(false);
  expect(state.apply(sampleEvent(8))).toBe(false);
  expect(state.apply(sampleEvent(7, 'runtime.heartbeat'))).toBe(true);
  expect(state.apply(sampleEvent(7, 'runtime.heartbeat'))).toBe(false);
  expect(state.apply(sampleEvent(20, 'runtime.heartbeat'))).toBe(true);
  expect(state.apply(sampleEvent(10))).toBe(true);
  for (let index = 0; index < 512; index++) state.apply(sampleEvent(1, 'runtime.heartbeat', { semanticKey: index }));
  expect(state.apply(sampleEvent(11, 'task.ended', { semanticKey: 'vscodei9' }))).toBe(true);
});

test('an instance and its news grow old with the clock', () => {
  const state = fresh();
  const now = (at: number) => {
    const { instance, eventHealth } = state.status(at);
    return [instance, eventHealth];
  };
  expect(now(0)).toEqual(['not_running', 'never_seen']);
  state.apply(sampleEvent(1, 'runtime.connected', { at: 1000 }));
  state.apply(sampleEvent(2, 'task.started', { at: 500 }));
  expect([now(0), now(76_000), now(76_001)]).toEqual([
    ['running', 'healthy'],
    ['running', 'healthy'],
    ['stale', 'healthy'],
  ]);
  expect([now(91_000), now(91_001)]).toEqual([
    ['stale', 'healthy'],
    ['stale', 'stale'],
  ]);
});

test('a changed link asks for a restart until the new one is heard', () => {
  const state = fresh();
  state.found(installed, 0);
  state.integrationChanged();
  expect(state.status(0).restartRequired).toBe(false);
  state.apply(sampleEvent(1, 'runtime.connected', { extensionVersion: '0.0.9' }));
  state.integrationChanged();
  state.apply(sampleEvent(2, 'runtime.heartbeat', { extensionVersion: '0.0.9' }));
  expect(state.status(0).restartRequired).toBe(true);
  state.apply(sampleEvent(3, 'runtime.heartbeat', { instance: 'new' }));
  expect(state.status(0).restartRequired).toBe(false);
});

test('whatever comes in whatever order, nothing is counted twice, lost below zero or kept for ever', () => {
  const happening = fc.record({
    sequence: fc.integer({ min: 1, max: 40 }),
    type: fc.constantFrom(...applicationEventTypes),
    instance: fc.integer({ min: 1, max: 3 }),
    session: fc.integer({ min: 1, max: 5 }),
    semanticKey: fc.integer({ min: 1, max: 60 }),
  });
  fc.assert(
    fc.property(fc.array(happening, { maxLength: 80 }), (happenings) => {
      const state = fresh();
      for (const { sequence, type, ...changes } of happenings) {
        state.apply(sampleEvent(sequence, type, changes));
        const { activeSessionCount } = state.status(0);
        expect(activeSessionCount >= 0 && activeSessionCount <= 5).toBe(true);
      }
      for (const instance of [1, 2, 3]) {
        state.apply(sampleEvent(100, 'runtime.disconnected', { instance, semanticKey: `end ${instance}` }));
      }
      expect(state.status(0)).toMatchObject({ activeSessionCount: 0, instance: 'not_running' });
    }),
  );

  const state = fresh();
  for (let instance = 0; instance < 1000; instance++) {
    state.apply(sampleEvent(1, 'task.started', { instance, session: instance }));
  }
  expect(state.status(0).activeSessionCount).toBe(200);
  for (let session = 2; session < 3000; session++) state.apply(sampleEvent(session, 'task.started', { session }));
  expect(state.status(0).activeSessionCount).toBe(1000);
});
