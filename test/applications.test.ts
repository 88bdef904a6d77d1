import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { EventWriter, newEventId } from '../src/main/applicationRuntime/eventWriter.ts';
import { temporaryFolder } from '../src/main/base/temporaryFolder.fixture.ts';
import {
  type ApplicationActionResult,
  type ApplicationRuntimeId,
  type ApplicationRuntimeOverview,
  applicationRuntimeIds,
} from '../src/shared/applicationRuntime.ts';
import { makeIde } from './fakes/ide.ts';
import { putBlender } from './harness/blender.ts';
import { turn } from './harness/pluginCenter.ts';
import { type Pet, startPet } from './harness/startPet.ts';
import { until } from './harness/until.ts';

const outboxOf = ({ screen }: Pet) => join(screen.userData, 'application-runtime-outbox');

/** Reports events like the pet's plugin inside a running application. */
function openApplication(pet: Pet, application: ApplicationRuntimeId): EventWriter {
  const source = { application, extensionVersion: '0.1.0', hostVersion: '1', installationId: newEventId() };
  const link = new EventWriter({ source, outbox: outboxOf(pet) });
  link.start();
  return link;
}

/** Opens the settings at "App Linking" and enables these applications, which are off for a new user. */
async function openLinking(pet: Pet, ...names: string[]) {
  const settings = await pet.openSettings('Plugin Center', 'App Linking');
  for (const name of names) await turn(settings, 'on', name);
  return settings;
}

test('a task fails in the editor: the pet takes part in it, and the open settings follow in both languages', async () => {
  const pet = await startPet();
  const page = await pet.window('pet');
  const settings = await openLinking(pet, 'Visual Studio Code Linking');
  const editor = openApplication(pet, 'vscode');
  await settings.see('Instance · Instance online');
  const task = newEventId();
  editor.report('task.started', task);
  await settings.see('Active task/debug · 1');
  editor.report('task.failed', task);
  await until('the pet to take part', () =>
    page.evaluate(`document.querySelector('[data-reaction-clip="please-wait"]') !== null`),
  );
  await settings.see('Active task/debug · 0');

  await settings.evaluate(`api.setLanguagePreference('zh').then(() => void setTimeout(() => location.reload()))`);
  await settings.click('插件中心');
  await settings.click('应用联动');
  await settings.see('实例 · 实例在线');
  await settings.see('事件 · 事件链路健康');
  await editor.end();
  await settings.see('实例 · 未见运行实例');
  await until('the outbox to be empty', () => readdirSync(outboxOf(pet)).length === 0);
});

test('an application that is switched off is heard no more, and the others are', async () => {
  const pet = await startPet();
  const settings = await openLinking(pet, 'Visual Studio Code Linking', 'Obsidian Linking');
  const [editor, notes] = [openApplication(pet, 'vscode'), openApplication(pet, 'obsidian')];
  await settings.see('Instance · Instance online');
  await settings.see('Plugin instance · Plugin online');
  await turn(settings, 'off', 'Visual Studio Code Linking');
  await settings.miss('VS Code real integration status');
  editor.report('task.started', newEventId());
  notes.report('note.created');
  await until('the note to be heard', async () => {
    const { activitySignal } = await settings.evaluate<ApplicationRuntimeOverview>(
      'api.getApplicationRuntimeOverview()',
    );
    return activitySignal?.eventType === 'note.created';
  });
  await turn(settings, 'on', 'Visual Studio Code Linking');
  await settings.see('Active task/debug · 0');
  editor.report('task.started', newEventId());
  await settings.see('Active task/debug · 1');
  await editor.end();
  await notes.end();
});

test('where no application is, every button has an answer', async () => {
  const pet = await startPet();
  const settings = await openLinking(
    pet,
    'Visual Studio Code Linking',
    'JetBrains IDE Linking',
    'Chrome / Edge Linking',
    'Obsidian Linking',
    'Blender Linking',
    'WPS Office Linking',
  );
  await settings.click('Refresh status');
  await settings.see('Software · VS Code not found');
  // All but the terminal, which every machine has.
  const answers = await settings.evaluate<[name: string, ApplicationActionResult][]>(`Promise.all(
    Object.keys(api).filter((name) => /^(install|update|selfTest|uninstall).*Integration$|^open(${[
      'Vscode',
      'Jetbrains',
      'BrowserExtensions',
      'Obsidian',
      'Blender',
      'Wps',
    ].join('|')})$/.test(name) && !name.includes('Terminal')).map(async (name) => [name, await api[name]()]))`);
  expect(answers).toHaveLength(5 * (applicationRuntimeIds.length - 1));
  for (const [name, answer] of answers) {
    // Their plugins can be removed without the application.
    if (/^uninstall(Obsidian|Wps|Blender)/.test(name)) expect(answer).toMatchObject({ ok: true });
    else expect(answer, name).toMatchObject({ ok: false, errorCode: expect.stringMatching(/NOT_FOUND$|_FAILED$/) });
  }
});

test('rubbish in the outbox goes, nothing beside it is touched, and the next good event counts', async () => {
  const pet = await startPet();
  const settings = await openLinking(pet, 'Visual Studio Code Linking');
  const outbox = outboxOf(pet);
  const name = () => join(outbox, `event-${newEventId()}.json`);
  const stranger = join(pet.screen.userData, 'stranger.json');
  writeFileSync(stranger, '{}');
  writeFileSync(join(outbox, 'notes.json'), 'mine');
  symlinkSync(stranger, name());
  symlinkSync(outbox, name());
  mkdirSync(name());
  writeFileSync(name(), 'x'.repeat(5_000_000));
  for (let index = 0; index < 500; index++) writeFileSync(name(), '{"schemaVersion":1,"eventId":');
  await settings.see('Events · Invalid event observed');
  await until('the rubbish to go', () => readdirSync(outbox).length === 2);
  const editor = openApplication(pet, 'vscode');
  await settings.see('Events · Event transport healthy');
  await editor.end();
  expect([readFileSync(stranger, 'utf8'), readFileSync(join(outbox, 'notes.json'), 'utf8')]).toEqual(['{}', 'mine']);
  expect(await pet.quit()).toBe(0);
});

test('Obsidian is linked by hand: only a vault gets the plugin, and it goes as it came', async () => {
  const bundle = 'agent-runtime-home/Applications/Obsidian.app/Contents';
  const pet = await startPet({
    home: { 'Notes/.obsidian/plugins/calendar/main.js': 'mine', 'Pictures/cat.txt': 'meow' },
    userData: {
      [`${bundle}/Info.plist`]: '<key>CFBundleShortVersionString</key><string>1.8.10</string>',
      [`${bundle}/MacOS/Obsidian`]: '#!/bin/sh\ntouch "$HOME/obsidian is open"\n',
    },
  });
  const { home, userData } = pet.screen;
  chmodSync(join(userData, bundle, 'MacOS/Obsidian'), 0o755);
  const settings = await openLinking(pet, 'Obsidian Linking');
  const refused = 'The action failed or was cancelled; no notes were read.';
  await settings.see('Software · Obsidian detected');

  for (const answer of [null, join(home, 'Pictures')]) {
    await pet.answerDialog(answer);
    await settings.click('Select vault and install');
    await settings.see(refused);
  }
  expect(readdirSync(join(home, 'Pictures'))).toEqual(['cat.txt']);
  await pet.answerDialog(join(home, 'Notes'));
  await settings.click('Select vault and install');
  await settings.see('Plugin files · Plugin files installed');
  const plugins = join(home, 'Notes/.obsidian/plugins');
  expect(readdirSync(join(plugins, 'vantrel-pal-linking')).sort()).toEqual(['main.js', 'manifest.json']);
  await settings.click('Run local self-test');
  await settings.see(/^Self-test passed: plugin bytes/);
  await settings.click('Open Obsidian');
  await until('Obsidian to open', () => existsSync(join(home, 'obsidian is open')));
  expect(await settings.evaluate('api.updateObsidianIntegration()')).toMatchObject({ ok: true });

  const notes = openApplication(pet, 'obsidian');
  notes.report('note.created');
  await settings.see('Plugin instance · Plugin online');
  await notes.end();
  await settings.click('Uninstall boundary');
  await settings.click('Uninstall vault plugin');
  await settings.see('Plugin files · Plugin files not installed');
  expect(readdirSync(plugins)).toEqual(['calendar']);
  expect(readdirSync(join(userData, 'obsidian-integration-profile'))).toEqual([]);
});

test('a JetBrains IDE gets its plugin, is opened, and loses the plugin again', async () => {
  const ide = makeIde(temporaryFolder(), 'WebStorm');
  const pet = await startPet({ environment: { VANTREL_E2E_JETBRAINS_IDE_PATH: ide } });
  const plugins = join(pet.screen.userData, 'jetbrains-plugins');
  const settings = await openLinking(pet, 'JetBrains IDE Linking');
  await settings.see('Software · IDE detected');
  await settings.click('Install plugin');
  await settings.see('Plugin · Plugin installed');
  expect(readdirSync(plugins)).toEqual(['vantrel-pal-jetbrains-0.1.0.jar']);
  await settings.click('Open IDE');
  await until('the IDE to open', () => existsSync(join(ide, 'opened')));
  expect(readFileSync(join(ide, 'opened'), 'utf8')).toBe(outboxOf(pet));
  await settings.click('Uninstall boundary');
  await settings.click('Uninstall plugin');
  await settings.see('Plugin · Plugin not installed');
  expect(readdirSync(plugins)).toEqual([]);
});

test('WPS Office is linked by hand: three add-ins come beside those of others, and go again', async () => {
  const contents = 'agent-runtime-home/Applications/wpsoffice.app/Contents';
  const addons = 'wps-runtime-home/.kingsoft/wps/jsaddons';
  const value = (key: string, text: string) => `<key>${key}</key><string>${text}</string>`;
  const frameworks = ['jsapiservice', 'jswpsapi', 'jsetapi', 'jswppapi'].map((name) => [
    `${contents}/Frameworks/office6/${name}.framework/Versions/A/${name}`,
    '',
  ]);
  const pet = await startPet({
    userData: {
      ...Object.fromEntries(frameworks),
      [`${contents}/Info.plist`]:
        value('CFBundleIdentifier', 'com.kingsoft.wpsoffice.mac') + value('CFBundleShortVersionString', '12.1.2'),
      [`${contents}/MacOS/wpsoffice`]: '',
      [`${addons}/publish.xml`]: '<jsplugins><jsplugin name="stamp" url="a&amp;b"/></jsplugins>',
    },
  });
  const publish = () => readFileSync(join(pet.screen.userData, addons, 'publish.xml'), 'utf8');
  const settings = await openLinking(pet, 'WPS Office Linking');
  await settings.click('Install three WPS add-ins');
  await settings.see('Add-in files · All three add-ins installed');
  expect(publish().match(/<jsplugin name="(stamp" url="a&amp;b|vantrel_pal_linking_\w+)"/g)).toHaveLength(4);
  await settings.click('Run local self-test');
  await settings.see(/^Self-test passed: packages, publish.xml/);

  await settings.click('Uninstall boundary');
  await settings.click('Uninstall WPS add-ins');
  await settings.see('Add-in files · Add-ins not installed');
  expect(publish()).toContain('<jsplugin name="stamp" url="a&amp;b"/>');
  expect(readdirSync(join(pet.screen.userData, addons))).toEqual(['publish.xml']);
});

test('Blender is linked by hand, works, and is let go', async () => {
  const pet = await startPet();
  const { userData } = pet.screen;
  putBlender(join(userData, 'agent-runtime-home/Applications'));
  const settings = await openLinking(pet, 'Blender Linking');
  await settings.click('Refresh status');
  await settings.see('Software · Blender detected');
  await settings.click('Install and enable extension');
  await settings.see('Extension files · Extension files installed');
  // Called directly, since the settings offer an update only for an older extension.
  for (const action of ['update', 'selfTest']) {
    expect(await settings.evaluate(`api.${action}BlenderIntegration()`)).toMatchObject({ ok: true });
  }
  await settings.click('Open Blender');
  await settings.see('Extension instance · Extension online');
  await settings.click('Uninstall boundary');
  await settings.click('Uninstall Blender extension');
  await settings.see('Extension files · Extension not installed');
  expect(readdirSync(join(userData, 'blender-integration-profile'))).toEqual([]);
});
