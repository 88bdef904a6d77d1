import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startPet } from './harness/startPet.ts';

test('the user makes each character the pet of Codex, sees it there, takes its picture along and goes back', async () => {
  const codex = 'native-pet-home/.codex';
  const before = '# mine\n[tui]\npet = "custom:own"\n';
  const pet = await startPet({ userData: { [`${codex}/config.toml`]: before } });
  const config = () => readFileSync(join(pet.screen.userData, codex, 'config.toml'), 'utf8');
  const settings = await pet.openSettings('Plugin Center', 'Native Pets');
  await settings.see(/^BrindelPet/);

  await pet.answerDialog(0);
  await settings.click('Install and select');
  expect(config()).toBe(before);
  await pet.answerDialog(1);
  await settings.click('Install and select');
  await settings.see(/^The local pet is installed and selected/);
  expect(config()).toContain('pet = "custom:brindelkit"');
  await settings.click('I can see it');
  await settings.see('Your visual confirmation was recorded on this device.');

  await settings.click(/^Little TuftlingPet/);
  await pet.answerDialog(1);
  await settings.click('Install and select');
  await settings.see(/^The local pet is installed and selected/);
  expect(config()).toContain('pet = "custom:mossbell"');

  await pet.answerDialog(null);
  await settings.click('Save upload PNG');
  await settings.miss(/^The local pet is installed/);
  const picture = join(pet.screen.home, 'pet.png');
  await pet.answerDialog(picture);
  await settings.click('Save upload PNG');
  await settings.see('The upload PNG was saved and revealed in Finder.');
  expect(readFileSync(picture).subarray(1, 4).toString()).toBe('PNG');
  await settings.click('Open Web pet settings');
  await settings.click({ css: '.web-steps li:last-child button' });
  await settings.see('Your visual confirmation was recorded on this device.');
  expect((await pet.shown()).opened).toEqual([picture, 'https://chatgpt.com/#settings/Personalization/Pet']);

  await settings.click('Installation details');
  await pet.answerDialog(1);
  await settings.click('Restore previous');
  await settings.see(/^The previous package and selections were restored/);
  expect(config()).toContain('pet = "custom:brindelkit"');
});
