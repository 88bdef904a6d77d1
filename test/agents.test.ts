import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { areAgentsReal, standInFor, startCodex, work } from './harness/agentTools.ts';
import type { AppWindow } from './harness/appWindow.ts';
import { filesWith } from './harness/filesWith.ts';
import { callHooks, type Hooks } from './harness/hookCalls.ts';
import { type Pet, startPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

const run = promisify(execFile);

const openLinking = (pet: Pet) => pet.openSettings('Plugin Center', 'Agent Linking');

const confirm = 1;

/** Closes the bubble, unless it has closed by itself on a busy machine. */
const putAway = (page: AppWindow) => page.evaluate(`void document.querySelector('.bubble-close')?.click()`);

test('the pet says when Codex is done and when it waits, until it is paused; unlinked, nothing of ours is left', async () => {
  const codex = await startCodex();
  const pet = await startPet({ home: codex.home, environment: { VANTREL_E2E_CODEX_COMMAND: codex.command } });
  const page = await pet.window('pet');
  const settings = await openLinking(pet);
  const ask = async (...words: string[]) =>
    JSON.parse((await run(codex.command, [...words, '--json'], { env: pet.screen.environment })).stdout);

  await settings.click('Install integration');
  await settings.see(/^Codex runs new hooks only after you have trusted them/);
  await settings.click('Run local self-test');
  await settings.see(/passed self-test/);
  await work(pet, codex, 'Where is the treasure?');
  await page.see('This round is done. Come take a look.');
  await page.see(/Codex CLI/);
  await putAway(page);
  await settings.miss(/^Codex runs new hooks only after you have trusted them/);
  if (!areAgentsReal) {
    await work(pet, codex, 'Please wait for me');
    await page.see('It’s your turn. Take a look.');
    await putAway(page);
  }

  await settings.click('Pause observing');
  await settings.see('Resume observing');
  await work(pet, codex, 'Again');
  const outbox = join(pet.screen.userData, 'agent-runtime-outbox');
  await until('the events to go', () => readdirSync(outbox).length === 0);
  // Long enough for a bubble to appear, and shorter than it would stay.
  await pause(4000);
  const words = `document.querySelector('[data-bubble-kind="agentStatus"]')?.textContent ?? null`;
  expect(await page.evaluate(words)).toBeNull();

  await settings.click('Uninstall boundary');
  await pet.answerDialog(confirm);
  await settings.click('Uninstall integration');
  await settings.see('Install integration');
  expect(await ask('plugin', 'marketplace', 'list')).toEqual({ marketplaces: [] });
  expect((await ask('plugin', 'list')).installed).toEqual([]);
  expect(filesWith('treasure', pet.screen.userData)).toEqual([]);
});

test('QwenWork and WorkBuddy are linked side by side, heard, and let go of without a trace', async () => {
  // Always the stand-in: the real command takes over a minute while it cannot reach its server.
  const qwenWork = standInFor('qwenwork');
  const pet = await startPet({
    environment: { VANTREL_E2E_QWENWORK_COMMAND: qwenWork, VANTREL_E2E_WORKBUDDY_VERSION: '5.2.6' },
  });
  const page = await pet.window('pet');
  const settings = await openLinking(pet);
  const home = join(pet.screen.userData, 'agent-runtime-home');
  const read = (path: string) => JSON.parse(readFileSync(path, 'utf8'));
  const work = ({ hooks }: { hooks: Hooks }, environment = {}) =>
    callHooks(hooks, ['SessionStart', 'UserPromptSubmit', 'Stop'], { ...pet.screen.environment, ...environment });

  // Both agents have this button. Once the first is linked, the text finds that of the second.
  await settings.click('Install integration');
  await settings.see('Pause observing');
  await settings.miss('Working…');
  await settings.click('Install integration');
  await settings.miss('Install integration');
  await settings.miss('Working…');

  const plugin = join(home, '.qwenworkcn/plugins/cache/local/vantrel-pal/0.2.1');
  expect(await work(read(join(plugin, 'hooks/hooks.json')), { QODER_PLUGIN_ROOT: plugin })).toBe('');
  await page.see(/QwenWork/);
  await putAway(page);
  expect(await work(read(join(home, '.workbuddy/settings.json')))).toBe('');
  await page.see(/WorkBuddy/);
  await putAway(page);

  for (const left of [1, 0]) {
    await settings.click('Uninstall boundary');
    await pet.answerDialog(confirm);
    await settings.click('Uninstall integration');
    await until(
      'it to be let go of',
      async () => (await settings.evaluate(`document.querySelectorAll('[data-semantic="uninstall"]').length`)) === left,
    );
  }
  expect(read(join(home, '.workbuddy/settings.json'))).toEqual({});
  expect(filesWith('lifecycle-hook', pet.screen.userData)).toEqual([]);
});

test('a machine without any agent gets an offer and no error', async () => {
  const pet = await startPet();
  const settings = await openLinking(pet);
  await settings.click('View setup ↗');
  await until('the page of the agent', async () => (await pet.shown()).opened.includes('https://chatgpt.com/codex'));
  await settings.miss('Operation failed. Check diagnostics above and try again.');
  expect(await pet.quit()).toBe(0);
});
