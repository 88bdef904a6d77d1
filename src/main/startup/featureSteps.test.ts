import { expect, test, vi } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import type { Application } from './application.ts';
import { type FeatureRow, featureSteps } from './featureSteps.ts';
import { withoutPlugins } from './platform.ts';
import { StartSequence } from './startSequence.ts';

/** Features that wait for each other: the chat for a password, WeChat for the chat, the reminders for nothing. */
function house(troubles: { connect?: string; setReady?: string; plugins?: true } = {}) {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const seen: string[] = [];
  const password = Promise.withResolvers<void>();
  const does = (name: string, moment: 'connect' | 'setReady') => {
    seen.push(`${moment} ${name}`);
    if (troubles[moment] === name) throw new Error(`${name} is broken`);
  };
  const row = (name: string, after: string[] = [], wait?: Promise<void>) =>
    ({
      name,
      after,
      connect() {
        does(name, 'connect');
        return {
          async setReady() {
            await wait;
            does(name, 'setReady');
          },
          setActive: (active: boolean) => active || seen.push(`end ${name}`),
        };
      },
    }) as unknown as FeatureRow;
  const log = { logInfo: () => {}, logError: (_: string, error: unknown) => void seen.push(String(error)) };
  const sequence = new StartSequence({ log, clock: new ManualClock() });
  const platform = withoutPlugins();
  if (troubles.plugins) {
    // Features are reachable only through their plugins, and there are none.
    platform.connect = () => {};
    platform.start = async () => {
      throw new Error('no host');
    };
  }
  const resources = { withoutPlugins: () => resources } as Application['resources'];
  const application = { platform, resources } as Application;
  const rows = [row('wechat', ['conversation']), row('conversation', [], password.promise), row('personalReminders')];
  const { connectFeatures, startFeatures, whenStarted } = featureSteps(rows, sequence);
  const started = sequence.run([connectFeatures, startFeatures], application);
  return { whenStarted, seen, password, sequence, started, answering: platform.answering, application };
}

test('who waits for a password holds up only those that need it, and ends after them', async () => {
  const { seen, password, started, sequence, whenStarted, application } = house();
  await expect.poll(() => seen.at(-1)).toBe('setReady personalReminders');
  let chatIsThere = false;
  void whenStarted(application, 'conversation').then(() => {
    chatIsThere = true;
  });
  await whenStarted(application, 'personalReminders');
  expect(chatIsThere).toBe(false);
  expect(seen.splice(0)).toEqual([
    'connect wechat',
    'connect conversation',
    'connect personalReminders',
    'setReady personalReminders',
  ]);
  password.resolve();
  await started;
  expect(chatIsThere).toBe(true);
  expect(seen.splice(0)).toEqual(['setReady conversation', 'setReady wechat']);
  await sequence.stop();
  expect(seen.indexOf('end wechat')).toBeLessThan(seen.indexOf('end conversation'));
});

test('a feature that fails is missing or not ready, and the others come up', async () => {
  const unconnected = house({ connect: 'conversation' });
  await unconnected.started;
  expect(Object.keys(unconnected.answering)).toEqual(['plugins', 'wechat', 'personalReminders']);
  expect(unconnected.seen).toContain('Error: conversation is broken');
  const unready = house({ setReady: 'conversation' });
  unready.password.resolve();
  await unready.started;
  expect(unready.seen.slice(-2)).toEqual(['Error: conversation is broken', 'setReady wechat']);
});

test('plugins that cannot be run at all cost nobody a feature', async () => {
  const { seen, password, started, answering, sequence } = house({ plugins: true });
  password.resolve();
  await started;
  expect(Object.keys(answering)).toEqual(['plugins', 'wechat', 'conversation', 'personalReminders']);
  expect(seen).toContain('Error: no host');
  expect(seen.slice(-3).sort()).toEqual(['setReady conversation', 'setReady personalReminders', 'setReady wechat']);
  seen.length = 0;
  await sequence.stop();
  expect(seen).toHaveLength(3);
});

test('a quit while one of them waits ends the others at once, and nothing more begins', async () => {
  const { seen, password, sequence } = house();
  await expect.poll(() => seen.at(-1)).toBe('setReady personalReminders');
  const stopped = sequence.stop();
  await expect.poll(() => seen.at(-1)).toBe('end personalReminders');
  password.resolve();
  await stopped;
  expect(seen.slice(-3)).toEqual(['setReady conversation', 'end wechat', 'end conversation']);
});
