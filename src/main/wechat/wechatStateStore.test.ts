import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { ManualClock } from '../../shared/clock.ts';
import { MemorySecrets } from '../../shell/memory/secrets.ts';
import { MortalDisk } from '../base/mortalDisk.fixture.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { type WechatConnectionState, WechatStateStore } from './wechatStateStore.ts';

let directory: string;
let storage: MemorySecrets;
beforeEach(() => {
  const folder = temporaryFolder();
  directory = join(folder, 'integrations/wechat');
  storage = new MemorySecrets();
});

const open = (disk = new MortalDisk()) =>
  new WechatStateStore({ directory, storage, clock: new ManualClock(), onLateFailure: () => {}, disk });

const moment = '2026-05-03T08:00:00.000Z';
const state: WechatConnectionState = {
  schemaVersion: 1,
  ...{ accountId: 'bot', userId: 'me', token: 'the-secret-token', baseUrl: 'https://ilinkai.weixin.qq.com' },
  ...{ syncCursor: '', recentMessageIds: ['message:1'] },
  ...{ pairedAt: moment, consentVersion: 2, consentedAt: moment },
};
const next = { ...state, recentMessageIds: ['message:1', 'message:2'] };
const path = (name: string) => join(directory, name);

test('the connection is sealed, and the version before it stands in for one that is gone or damaged', async () => {
  const store = open();
  storage.available = false;
  expect(await store.load()).toEqual({ status: 'missing' });
  storage.available = true;
  await store.save(state);
  await store.save(next);
  expect(readdirSync(directory).sort()).toEqual(['connection.json', 'connection.json.bak']);
  expect([directory, path('connection.json')].map((name) => statSync(name).mode & 0o777)).toEqual([0o700, 0o600]);
  expect(readFileSync(path('connection.json'), 'utf8')).not.toContain('token');
  expect(await store.load()).toMatchObject({ state: next, recoveredFromBackup: false });

  for (const damage of [() => rmSync(path('connection.json')), () => writeFileSync(path('connection.json'), '{}')]) {
    damage();
    expect(await store.load()).toMatchObject({ state, recoveredFromBackup: true });
    expect(await open().load()).toMatchObject({ state, recoveredFromBackup: false });
  }

  storage.shouldReEncrypt = true;
  expect(await store.load()).toMatchObject({ state, rewrapped: true });
  storage.available = false;
  expect(await store.load()).toEqual({ status: 'locked', reason: 'safe-storage-unavailable' });
  storage = new MemorySecrets();
  expect(await open().load()).toEqual({ status: 'locked', reason: 'safe-storage-failed' });
});

test('what breaks the rules is never written', async () => {
  for (const change of [
    { conversationId: 'c'.repeat(65) },
    { recentMessageIds: Array.from({ length: 257 }, String) },
    { baseUrl: 'https://example.com' },
  ]) {
    await expect(open().save({ ...state, ...change })).rejects.toMatchObject({ reason: 'corrupt-state' });
  }
  expect(await open().load()).toEqual({ status: 'missing' });
});

/** Runs `move` on a disk on which the process dies one step later each time, until it gets through. */
async function killAtEveryStep(move: (store: WechatStateStore) => void | Promise<void>, look: () => Promise<void>) {
  for (let diesAt = 0; ; diesAt++) {
    const disk = new MortalDisk(diesAt);
    try {
      await move(open(disk));
      return;
    } catch (error) {
      if (!disk.isDead) throw error;
    }
    await look();
  }
}

test('killed at any step of a save it is as before or after, and at any step of the deletion as new as ever or gone', async () => {
  await open().save({ ...state, recentMessageIds: [] });
  await open().save(state);
  const found = async () => {
    const loaded = await open().load();
    return loaded.status === 'ready' ? loaded.state : loaded.status;
  };
  await killAtEveryStep(
    (store) => store.save(next),
    async () => expect([state, next]).toContainEqual(await found()),
  );
  // What a save that was cut short has left is no less secret.
  writeFileSync(path('connection.json.bak.tmp'), '{}');
  await killAtEveryStep(
    (store) => store.clear(),
    async () => expect([next, 'missing']).toContainEqual(await found()),
  );
  expect(readdirSync(directory)).toEqual([]);
});
