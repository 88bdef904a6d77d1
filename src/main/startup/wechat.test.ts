import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type FakeIlink, ilinkPaired, startFakeIlink } from '../../../test/fakes/ilink.ts';
import { type FakeProvider, startFakeProvider } from '../../../test/fakes/provider.ts';
import { filesWith } from '../../../test/harness/filesWith.ts';
import type { WechatExperimentStatus } from '../../shared/wechat.ts';
import { MemoryDesktop } from '../../shell/memory/index.ts';
import { MemorySecrets } from '../../shell/memory/secrets.ts';
import { temporaryFolder } from '../base/temporaryFolder.fixture.ts';
import { launch } from './launch.ts';

let home: string;
let provider: FakeProvider;
let ilink: FakeIlink;
let desktop: MemoryDesktop;

const start = async (safeStorage = new MemorySecrets()) => {
  desktop = Object.assign(new MemoryDesktop({ home, appPath: join(import.meta.dirname, '../../..') }), { safeStorage });
  await launch(desktop, { VANTREL_USER_DATA_DIR: join(home, 'data'), VANTREL_E2E_LOCAL_PROVIDER_URL: provider.url });
};
const quit = async () => {
  desktop.app.quit();
  await expect.poll(() => desktop.app.ended).toBe(0);
};

beforeEach(async () => {
  home = temporaryFolder();
  provider = await startFakeProvider();
  ilink = await startFakeIlink();
  const { fetch } = globalThis;
  vi.stubGlobal('fetch', (address: URL | string, options: RequestInit) => {
    const { hostname, pathname, search } = new URL(address);
    return fetch(hostname.endsWith('weixin.qq.com') ? ilink.url + pathname + search : address, options);
  });
  await start();
});
afterEach(async () => {
  await quit();
  vi.unstubAllGlobals();
  await Promise.all([provider.close(), ilink.close()]);
});

async function openSettings() {
  await desktop.windows.find('pet').page.invoke('window:openSettings');
  return desktop.windows.find('settings').page;
}

/** Gives the consent, and scans the QR code. */
async function pair() {
  const settings = await openSettings();
  ilink.pairing.push(ilinkPaired);
  await expect.poll(async () => (await status()).state).toBe('disconnected');
  const begun = await settings.invoke('wechatExperiment:beginPairing', { consentVersion: 2 });
  expect(begun).toMatchObject({ ok: true, qrImageDataUrl: expect.stringMatching(/^data:image\/png;base64,/) });
  const paired = await settings.invoke('wechatExperiment:pollPairing', {});
  expect(paired).toMatchObject({ ok: true, status: { state: 'connected' } });
}

const status = async () =>
  (await openSettings()).invoke('wechatExperiment:getStatus') as Promise<WechatExperimentStatus>;
const repliesTo = (context: string) => ilink.replies.filter(({ contextToken }) => contextToken === context);

test('what the user writes has one answer, whatever else comes has none, and no window or file can read along', async () => {
  const fastClock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_000);
  await pair();
  fastClock.mockRestore();
  const picture = { type: 2, image_item: {} };
  ilink.write('An earlier word', { create_time_ms: Date.now() - 60_000 });
  ilink.write('To a group', { group_id: 'friends' });
  ilink.write('A stranger', { from_user_id: 'stranger@im.wechat' });
  ilink.write('With a picture', { item_list: [{ type: 1, text_item: { text: 'Look' } }, picture] });
  ilink.write('Are you at home?', { message_id: '74123456789012345678', context_token: 'the-context' });
  ilink.write('Are you at home?', { message_id: '74123456789012345678' });
  await expect.poll(async () => (await status()).lastCycle).toMatchObject({ received: 6, skipped: 4, duplicates: 1 });
  expect(ilink.replies).toEqual([{ to: ilinkPaired.ilink_user_id, text: 'Hello!', contextToken: 'the-context' }]);
  expect(provider.requests.map(({ body }) => body.messages.at(-1)?.content)).toEqual(['Are you at home?']);

  const seen =
    JSON.stringify(['pet', 'settings'].map((role) => desktop.windows.find(role).page.received)) +
    JSON.stringify(await status());
  for (const secret of [ilinkPaired.bot_token, 'the-context']) {
    expect(seen).not.toContain(secret);
    expect(filesWith(secret, home)).toEqual([]);
  }
  expect(filesWith('Are you at home?', home)).toEqual([]);

  const settings = await openSettings();
  expect(await settings.invoke('wechatExperiment:stopLocalConnection')).toMatchObject({ ok: true });
  expect(readdirSync(join(home, 'data/integrations/wechat'))).toEqual([]);
});

test('when the pet is quit in the middle of several messages, the next start answers the others', async () => {
  await pair();
  provider.reply = ({ body }) => ({ text: ['Yes'], end: body.messages.at(-1)?.content === 'Two' ? 'stall' : 'close' });
  for (const text of ['One', 'Two', 'Three']) ilink.write(text);
  await expect.poll(() => provider.requests).toHaveLength(2);
  await quit();
  await start(desktop.safeStorage);
  await expect.poll(async () => (await status()).lastCycle).toMatchObject({ received: 3, duplicates: 2, replied: 1 });
  expect(repliesTo('context-3')).toHaveLength(1);
  expect(repliesTo('context-1')).toHaveLength(1);
  expect(repliesTo('context-2')).toEqual([]);
});

test('a pet whose keyring was locked at its start answers as soon as the user has unlocked it with the screen', async () => {
  await pair();
  await quit();
  const { safeStorage } = desktop;
  safeStorage.available = false;
  await start(safeStorage);
  await expect.poll(async () => (await status()).state).toBe('locked');
  ilink.write('Are you there?', { context_token: 'morning' });
  safeStorage.available = true;
  desktop.powerMonitor.emit('unlock-screen');
  await expect.poll(() => repliesTo('morning')).toHaveLength(1);
});

test('without a secret store nobody is asked to scan anything', async () => {
  desktop.safeStorage.available = false;
  await expect.poll(async () => (await status()).state).toBe('disconnected');
  const begun = await (await openSettings()).invoke('wechatExperiment:beginPairing', { consentVersion: 2 });
  expect(begun).toMatchObject({ ok: false, errorCode: 'SAFE_STORAGE_UNAVAILABLE', status: { state: 'error' } });
  expect(ilink.requests).toEqual([]);
});
