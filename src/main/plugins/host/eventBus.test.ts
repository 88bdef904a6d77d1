/*
 * Runs a PluginEventBus on a clock that stands still, so that event ids and times can be written
 * out in full. One handler stops until it is told to go on, which lets the tests act in the middle
 * of a delivery. Elsewhere the event ids tell a repeated publication from a new one. Each test
 * opens its own bus, since numbers, remembered keys and disposals last as long as the bus.
 */
import { expect, test } from 'vitest';
import { ManualClock } from '../../../shared/clock.ts';
import type { PluginEvent } from '../base/runtime.ts';
import { PluginEventBus } from './eventBus.ts';

const clock = new ManualClock(Date.UTC(2027, 0, 1));
const pluginIds = ['agent.codex', 'agent.dsh', 'resource.packs'];
const open = (onDeliveryError?: (pluginId: string, type: string) => void) =>
  new PluginEventBus({ pluginIds, clock, onDeliveryError });
const type = 'agent.lifecycle.observed';

test('an event reaches its subscribers one after the other, and one that fails robs no other', async () => {
  const failures: string[] = [];
  const bus = open((pluginId, type) => failures.push(`${pluginId} ${type}`));
  const [codex, dsh, packs] = pluginIds.map((id) => bus.scope(id));
  const seen: (PluginEvent | string)[] = [];
  // This one throws during the call, while the next returns a promise that rejects. Both must be
  // reported.
  dsh?.subscribe(type, () => expect.fail('Broken'));
  dsh?.subscribe(type, () => Promise.reject(new Error('Broken later')));
  dsh?.subscribe('agent.lifecycle.other', () => seen.push('other'));
  // The slow handler stores its resolver here anew for each event, so goOn releases the delivery
  // that is waiting at that moment.
  let goOn = () => {};
  packs?.subscribe(type, async (event) => {
    await new Promise<void>((resolve) => (goOn = resolve));
    seen.push(event);
  });
  const off = codex?.subscribe(type, () => seen.push('own'));

  const payload = { state: 'busy' };
  const first = codex?.publish({ type, payload });
  const second = dsh?.publish({ type, payload: null });
  // After the second failure the bus calls the slow handler without another await, so goOn is set
  // once the count is 2. 'own' was subscribed later and has to wait behind it.
  await expect.poll(() => failures.length).toBe(2);
  payload.state = 'changed afterwards';
  expect(seen).toEqual([]);
  goOn();
  expect(await first).toEqual({
    eventId: 'agent.codex:1',
    deduplicated: false,
    delivered: 2,
    failedSubscriberIds: ['agent.dsh'],
  });
  const event = {
    schemaVersion: 1,
    eventId: 'agent.codex:1',
    type,
    sourcePluginId: 'agent.codex',
    sequence: 1,
    occurredAt: '2027-01-01T00:00:00.000Z',
    payload: { state: 'busy' },
  };
  expect(seen).toEqual([event, 'own']);
  // The freeze reaches into the payload, and Object.assign throws when it writes to a frozen
  // object.
  expect(() => Object.assign((seen[0] as PluginEvent).payload as object, { state: '' })).toThrow();

  // While the second event waits for the slow subscriber, the last one unsubscribes, and the slow one's plugin is
  // disposed of.
  await expect.poll(() => failures.length).toBe(4);
  off?.();
  off?.();
  bus.disposePlugin('resource.packs');
  goOn();
  // The slow handler was already running and still counts, while 'own' is skipped because it is no
  // longer subscribed.
  expect(await second).toMatchObject({ eventId: 'agent.dsh:1', delivered: 1 });
  expect(await codex?.publish({ type, payload: 0 })).toMatchObject({ eventId: 'agent.codex:2', delivered: 0 });
  expect(failures).toEqual(Array(6).fill(`agent.dsh ${type}`));
});

test('what was published under the same key counts once, for as long as it is remembered', async () => {
  const bus = open();
  const [codex, dsh] = pluginIds.map((id) => bus.scope(id));
  const say = async (scope: typeof codex, idempotencyKey: string, kind = type) => {
    const { eventId, deduplicated } = (await scope?.publish({ type: kind, idempotencyKey, payload: 1 })) ?? {};
    return [eventId, deduplicated];
  };
  expect([
    await say(codex, 'a'),
    await say(codex, 'a'),
    await say(codex, 'a', 'agent.other'),
    await say(dsh, 'a'),
    await say(codex, ''),
    await say(codex, ''),
    await say(codex, 'b'),
  ]).toEqual([
    ['agent.codex:1', false],
    ['agent.codex:1', true],
    ['agent.codex:2', false],
    ['agent.dsh:1', false],
    ['agent.codex:3', false],
    ['agent.codex:4', false],
    ['agent.codex:5', false],
  ]);
  // Four keys are remembered by now. With 1023 more there would be 1027, so the three longest
  // unused go. Repeating 'a' halfway moves it behind key-500, so it outlives 'b'.
  for (let key = 0; key < 1023; key++) {
    await say(dsh, `key-${key}`);
    if (key === 500) await say(codex, 'a');
  }
  expect([await say(codex, 'a'), await say(codex, 'b')]).toEqual([
    ['agent.codex:1', true],
    ['agent.codex:6', false],
  ]);
});

test('what a plugin may not say is refused, and so is every word of one that is gone', async () => {
  const bus = open();
  const codex = bus.scope('agent.codex');
  // With its two quotes this string takes 262,144 bytes as JSON, exactly the limit, so one more x
  // is refused.
  const largest = 'x'.repeat(256 * 1024 - 2);
  const refusals: [string, Parameters<typeof codex.publish>[0]][] = [
    ['INVALID_EVENT_TYPE', { type: 'observed', payload: 1 }],
    ['INVALID_EVENT_TYPE', { type: 'agent.Observed', payload: 1 }],
    ['INVALID_IDEMPOTENCY_KEY', { type, payload: 1, idempotencyKey: 'a/b' }],
    ['INVALID_IDEMPOTENCY_KEY', { type, payload: 1, idempotencyKey: 'x'.repeat(161) }],
    ['PAYLOAD_TOO_LARGE', { type, payload: `${largest}x` }],
    ['INVALID_PAYLOAD', { type, payload: undefined }],
    ['INVALID_PAYLOAD', { type, payload: { at: new Date() } }],
  ];
  for (const [code, request] of refusals) {
    await expect(codex.publish(request), code).rejects.toMatchObject({ name: 'PluginEventBusError', code });
  }
  // The three events that were refused for their payload have used up their numbers.
  expect(await codex.publish({ type, payload: largest })).toMatchObject({ eventId: 'agent.codex:4' });

  bus.disposePlugin('agent.codex');
  // The queue runs the check for publish, so it rejects, while subscribe and scope throw at once.
  await expect(codex.publish({ type, payload: 1 })).rejects.toMatchObject({ code: 'PLUGIN_DISPOSED' });
  expect(() => codex.subscribe(type, () => {})).toThrow('插件已释放：agent.codex');
  expect(() => bus.scope('agent.codex')).toThrow('插件已释放：agent.codex');
  expect(() => bus.scope('agent.unknown')).toThrow('未知插件：agent.unknown');
});
