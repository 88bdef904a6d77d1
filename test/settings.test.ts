import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { PublicConfig } from '../src/shared/config.ts';
import { startFakeProvider } from './fakes/provider.ts';
import type { AppWindow } from './harness/appWindow.ts';
import { filesWith } from './harness/filesWith.ts';
import { say } from './harness/livingPet.ts';
import { textsNow, watchControls } from './harness/senses.ts';
import { startPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

test('a newcomer picks a provider, hears what is wrong with a key, and chats with the right one', async () => {
  const rightKey = 'sk-4f1c-the-right-one';
  const provider = await startFakeProvider();
  onTestFinished(() => provider.close());
  provider.reply = ({ headers, body }) => {
    if (headers.authorization !== `Bearer ${rightKey}`) {
      return { status: 401, body: '{"error":{"message":"No such key","type":"invalid_request_error"}}' };
    }
    return body.stream ? { text: ['Hello', ' there!'] } : { body: '{"choices":[{"message":{"content":"pong"}}]}' };
  };
  const pet = await startPet({
    environment: {
      NODE_OPTIONS: `--import ${join(import.meta.dirname, 'fakes/everyProvider.ts')}`,
      VANTREL_TEST_PROVIDER_URL: provider.url,
    },
  });
  const page = await pet.window('pet');
  await page.click({ css: '.pet-drag' }, 'right');
  await pet.chooseInMenu('Settings…');
  const settings = await pet.window('settings');
  await settings.click('Model Service');
  await settings.see('Enable advanced chat');
  await settings.click({ css: '[role="combobox"]' });
  await settings.click('Zhipu GLM');

  await settings.click('Test & Enable');
  await settings.see('✗ Please enter an API key before testing');
  expect(provider.requests).toEqual([]);

  await settings.fill({ css: 'input[type="password"]' }, 'sk-wrong');
  await pet.hand.key('Return');
  await settings.see(/^✗ Invalid API key or insufficient permission — .* \(No such key\)$/);
  await settings.fill({ css: 'input[type="password"]' }, rightKey);
  await settings.click('Test & Enable');
  await settings.see('✓ Connected — the key works');
  await settings.see(/^Active: Zhipu GLM · glm-4-flash$/);
  await settings.miss('Enable advanced chat');

  // The stored key must not appear in any page, answer, output or file.
  const shown = await settings.evaluate<string>(
    `document.documentElement.outerHTML + [...document.querySelectorAll('input')].map((field) => field.value)`,
  );
  const config = await settings.evaluate<PublicConfig>('api.getConfig()');
  expect(config.providers.find(({ id }) => id === 'glm')).toMatchObject({ hasKey: true });
  expect(shown + JSON.stringify(config) + pet.said).not.toContain(rightKey);
  expect([pet.screen.home, pet.screen.userData].flatMap((folder) => filesWith(rightKey, folder))).toEqual([]);

  await say(pet, page, 'Hi!');
  await page.see('Hello there!');
});

/** Waits for a message in the settings. */
const hear = (settings: AppWindow, words: string) =>
  until(words, () => settings.evaluate(`document.querySelector('.feedback')?.textContent.includes('${words}')`));

test('the keyboard alone reaches every control and is always seen, and a new language changes every word', async () => {
  // Text at twice its size leaves the least room, so most controls have to be scrolled to.
  const pet = await startPet({ environment: { GDK_DPI_SCALE: '2' } });
  const settings = await pet.openSettings();
  /** Tabs through all controls of each page, and returns all texts. */
  const walk = async () => {
    await settings.moveFocus('Tab');
    const texts: string[] = [];
    const pages = await settings.evaluate<number>(`document.querySelectorAll('[role="tab"]').length`);
    for (let page = 0; page < pages; page++) {
      texts.push(...(await settings.evaluate<string[]>(`(${textsNow})()`)));
      const stops = new Set<string>();
      for (let isRound = false; !isRound; ) {
        const { name, isTab } = await settings.moveFocus('Tab');
        expect(name).toMatch(/\p{L}/u);
        stops.add(name);
        isRound = isTab;
      }
      expect(stops.size).toBeGreaterThan(1);
      await settings.moveFocus('Down');
    }
    return texts;
  };

  await settings.see(/Pet Name/);
  const english = await walk();
  expect(await settings.moveFocus('Tab')).toMatchObject({ name: 'Little Tuftling' });
  expect(await settings.moveFocus('Right')).toMatchObject({ name: 'Brindel' });
  await settings.moveFocus('shift+Tab');
  await settings.moveFocus('Down');
  await settings.see('Launch at login');
  while (!(await settings.moveFocus('Tab')).name.includes('Language'));
  await pet.hand.key('Down');
  await hear(settings, '语言已切换');
  const chinese = new Set(await walk());

  const names =
    /^(Vantrel Pal.*|v|.* Agent|[a-z-]+(\.[a-z-]+)+(, .*)?|DeepSeek|deepseek-.*|https:.*|Base URL|API Key|sk-\.\.\.|Ctrl .*|ChatGPT.*|English|中文|绒绒团(收纳箱)?)$/;
  expect(english.filter((text) => /\p{L}/u.test(text) && chinese.has(text) && !names.test(text))).toEqual([]);
});

test('no control moves away once it is in sight', async () => {
  const pet = await startPet();
  const settings = await pet.openSettings();
  await settings.evaluate(`void (window.moved = (${watchControls})())`);
  /** Opens the page of each tab in a list, and waits for what it shows. */
  const openAll = async (list: string) => {
    const tabs = `[...document.querySelectorAll('${list} [role="tab"]')].map((tab) => tab.textContent)`;
    for (const tab of await settings.evaluate<string[]>(tabs)) {
      await settings.click(tab);
      await until('the page to be whole', () =>
        settings.evaluate(`new Promise(requestAnimationFrame).then(() => !document.querySelector('.awaited'))`),
      );
      if (tab === 'Plugin Center') await openAll('.sub-tabs');
    }
  };
  await openAll('.sidebar');
  expect(await settings.evaluate('[...moved]')).toEqual([]);
});

test('each character keeps the name it was given, and what cannot be stored says so and stays as it was', async () => {
  const pet = await startPet({ home: { '.config/autostart': 'A file where a folder should be' } });
  const settings = await pet.openSettings();
  const name = { css: '#settings-panel-pet .saved-field input' };
  const config = () => settings.evaluate<PublicConfig>('api.getConfig()');

  await settings.fill(name, 'Moss');
  const shows = (text: string) =>
    until(text, () => settings.evaluate(`document.activeElement.value === ${JSON.stringify(text)}`));
  await pet.hand.key('ctrl+z');
  await shows('Little Tuftling');
  await pet.hand.key('ctrl+shift+z');
  await shows('Moss');
  await pet.hand.key('ctrl+z', 'ctrl+y');
  await shows('Moss');
  await pet.hand.key('Return');
  await until('the name', async () => (await config()).petName === 'Moss');
  const page = await pet.window('pet');
  await page.evaluate(`void new MutationObserver(() => {
    window.wasAway ||= !document.querySelector('.pet-figure').checkVisibility();
  }).observe(document.body, { subtree: true, childList: true, attributes: true })`);
  await settings.click('Brindel');
  await page.see({ css: '.pet-view [data-character-id="brindel"] .pet-figure' });
  expect(await page.evaluate('window.wasAway')).toBe(false);
  await until('the other name', () => settings.evaluate(`document.querySelector('${name.css}').value === 'Brindel'`));
  expect(await config()).toMatchObject({ activeCharacterId: 'brindel', petName: '莓果果' });
  await settings.click('Little Tuftling');
  await until('the old name', () => settings.evaluate(`document.querySelector('${name.css}').value === 'Moss'`));

  await settings.click('Preferences');
  await settings.fill({ css: '#settings-panel-preferences .saved-field input' }, 'a/b');
  await settings.click('Save Inbox');
  await hear(settings, 'No folder can have this name');
  await settings.click('Pet');
  await settings.miss({ css: '.toast.bad' });
  await settings.click('Preferences');
  expect(await config()).toMatchObject({ desktopArchiveFolderName: '绒绒团收纳箱' });
  await settings.click('Launch at login');
  await hear(settings, 'autostart');
  expect(await settings.evaluate(`document.querySelector('#settings-panel-preferences .switch').checked`)).toBe(false);
});

test('the history is saved, put aside and cleared as the user says, and a question that is declined changes nothing', async () => {
  const pet = await startPet();
  const [decline, confirm] = [0, 1];
  let settings = await pet.openSettings('Chat & History');
  await settings.click('Enable encrypted local history');
  await settings.see('Encrypted on this device');

  // Without the keyring the history cannot be read, and its state is unknown.
  await pet.quit();
  const keyring = Number(execFileSync('pgrep', ['-P', String(process.pid), 'gnome-keyring']));
  process.kill(keyring, 'SIGSTOP');
  await pet.start();
  settings = await pet.openSettings('Chat & History');
  await settings.see('—');
  expect(await settings.evaluate(`document.querySelector('.feedback').textContent`)).toBe('');
  process.kill(keyring, 'SIGCONT');
  await settings.see('Encrypted on this device');

  await pet.answerDialog(decline);
  await settings.click('Stop saving');
  await until('the question', async () => (await pet.shown()).dialogs.length === 1);
  await settings.see('Encrypted on this device');
  await pet.answerDialog(confirm);
  await settings.click('Stop saving');
  await settings.see(/^Older encrypted history: 0 conversations/);

  await pet.answerDialog(confirm);
  await settings.click('Clear all local chats');
  await settings.miss(/^Older encrypted history/);
  await settings.miss('Clear all local chats');
});

test('without a secret store nothing secret is kept, and the settings say why', async () => {
  const pet = await startPet({ screen: { secrets: false } });
  const settings = await pet.openSettings('Model Service');
  await settings.fill({ css: 'input[type="password"]' }, 'sk-any');
  await settings.click('Save key only');
  await settings.see(/^✗ The secure storage of this system is unavailable/);
  await settings.click('Chat & History');
  await settings.click('Enable encrypted local history');
  await hear(settings, 'Secure system storage is unavailable');
});
