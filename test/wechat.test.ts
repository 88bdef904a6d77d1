import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { ilinkPaired, startFakeIlink } from './fakes/ilink.ts';
import { startFakeProvider } from './fakes/provider.ts';
import { filesWith } from './harness/filesWith.ts';
import { startPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

/** Starts a pet with a fake model provider and a fake WeChat. */
async function startReachablePet() {
  const [provider, ilink] = await Promise.all([startFakeProvider(), startFakeIlink()]);
  onTestFinished(async () => void (await Promise.all([provider.close(), ilink.close()])));
  const pet = await startPet({
    environment: {
      NODE_OPTIONS: `--import ${join(import.meta.dirname, 'fakes/everyProvider.ts')}`,
      VANTREL_TEST_ILINK_URL: ilink.url,
      VANTREL_E2E_LOCAL_PROVIDER_URL: provider.url,
    },
  });
  /** All messages that the phone has received. */
  const phone = () => ilink.replies.map(({ contextToken, text }) => `${contextToken}: ${text}`);
  return { pet, provider, ilink, phone };
}

test('a user pairs the pet with WeChat, has one answer to each question, and ends it again', async () => {
  const { pet, ilink, phone } = await startReachablePet();
  const settings = await pet.openSettings('WeChat Chat');
  await settings.see('Not connected');
  await settings.click(/^I have read and accept/);
  await settings.click('Generate QR code');
  await settings.see({ css: 'img[alt="WeChat experiment connection QR code"]' });
  ilink.pairing.push({ status: 'scaned' }, { status: 'confirmed_but_need_verifycode' });
  await settings.fill({ css: '.verify input' }, '4271');
  ilink.pairing.push({ status: 'need_verifycode' });
  await settings.click('Continue');
  await settings.see('The verification number is invalid.');
  await settings.fill({ css: '.verify input' }, '4217');
  ilink.pairing.push(ilinkPaired);
  await settings.click('Continue');
  await settings.see('Connected');
  expect(ilink.requests.filter(({ query }) => query.verify_code === '4217')).toHaveLength(1);

  ilink.write('To a group', { group_id: 'friends' });
  ilink.write('A stranger', { from_user_id: 'stranger@im.wechat' });
  ilink.write('A picture', { item_list: [{ type: 2, image_item: {} }] });
  ilink.write('Are you at home?');
  await settings.see('Replies sent: 1');
  expect(phone()).toEqual(['context-4: Hello!']);

  await settings.click('Stop connection on this computer');
  await settings.see('Not connected');
  const folders = [pet.screen.home, pet.screen.userData];
  for (const secret of [ilinkPaired.bot_token, 'context-4', 'Are you at home?']) {
    expect(folders.flatMap((folder) => filesWith(secret, folder))).toEqual([]);
  }
  expect(filesWith('ciphertext', join(pet.screen.userData, 'integrations'))).toEqual([]);
});

test('paired with the keyboard alone, the pet outlives a lost network and its own end in the middle of a talk', async () => {
  const { pet, provider, ilink, phone } = await startReachablePet();
  ilink.holdMs = 1000;
  const settings = await pet.openSettings('WeChat Chat');
  await settings.see('Not connected');
  const goTo = async (name: string) => {
    while (!(await settings.moveFocus('Tab')).name.includes(name));
  };
  await goTo('I have read and accept');
  await pet.hand.key('space');
  await goTo('Generate QR code');
  ilink.misbehave = ({ call }) => (call === 'get_qrcode_status' ? 'gone' : undefined);
  await pet.hand.key('Return');
  await settings.see(/^The WeChat connection encountered a network error/);
  await settings.see({ css: 'img[alt="WeChat experiment connection QR code"]' });
  ilink.pairing.push(ilinkPaired);
  ilink.misbehave = () => undefined;
  await settings.see('Connected');

  ilink.misbehave = () => ({ status: 502 });
  await settings.see(/^The WeChat connection encountered a network error/);
  ilink.misbehave = () => undefined;
  await settings.see('Connected');

  provider.reply = ({ body }) => ({ text: ['Yes'], end: body.messages.at(-1)?.content === 'Two' ? 'stall' : 'close' });
  for (const text of ['One', 'Two', 'Three']) ilink.write(text);
  await until('the second question', () => provider.requests.length === 2);
  await pet.quit();
  await pet.start();
  await until('the third answer', () => phone().length === 2);
  expect(phone()).toEqual(['context-1: Yes', 'context-3: Yes']);
  ilink.write('Four');
  await until('the fourth answer', () => phone().length === 3);
  expect(phone().at(-1)).toBe('context-4: Yes');
});
