/*
 * Checks the application panels from three sides: which actions and warnings a status leads to,
 * whether the texts are complete in both languages, and whether each button reaches a bridge call
 * of its own. The first two call applicationPanel and applicationPanelTexts directly with made-up
 * statuses. The last drives a real ApplicationLinking against a fake bridge.
 */
import { expect, test } from 'vitest';
import {
  type ApplicationRuntimeId,
  type ApplicationRuntimeOverview,
  type ApplicationRuntimeStatus,
  applicationRuntimeIds,
} from '../../../../shared/applicationRuntime.ts';
import { bridgeMethods } from '../../../../shared/channels/table.ts';
import { ApplicationLinking } from './applicationLinking.ts';
import { applicationPanel, applicationPanelTexts } from './applicationPanel.ts';

/**
 * A healthy, current installation; each test changes just the fields it is about. The cast allows
 * fields to be left out, such as detectedVersion.
 */
const status = (application: ApplicationRuntimeId, changes: Partial<ApplicationRuntimeStatus> = {}) =>
  ({
    application,
    availability: 'detected',
    integration: 'installed',
    compatible: true,
    installedExtensionVersion: '0.1.0',
    expectedExtensionVersion: '0.1.0',
    detectedProduct: null,
    detectedBuild: null,
    activeSessionCount: 0,
    lastEventAt: null,
    restartRequired: false,
    ...changes,
  }) as ApplicationRuntimeStatus;

test('each panel offers what its application can take, and warns of what holds now', () => {
  const offers = (...given: Parameters<typeof status>) => {
    const { updateAvailable, canInstall, canUpdate, canOpen, warningsNow } = applicationPanel(status(...given), 'en');
    const possible = { updateAvailable, canInstall, canUpdate, canOpen };
    // Gives the names of the flags that are true, in the order above, followed by the number of
    // warnings.
    return [...Object.keys(possible).filter((name) => possible[name as keyof typeof possible]), warningsNow.length];
  };
  const tooOld = { compatible: false, installedExtensionVersion: '0.0.9' };
  expect(offers('vscode')).toEqual(['canInstall', 'canUpdate', 'canOpen', 0]);
  // The row of jetbrains demands compatibility for both actions, so an update is available but
  // cannot be run. The one warning is unsupported.
  expect(offers('jetbrains', tooOld)).toEqual(['updateAvailable', 'canOpen', 1]);
  // Blender demands it only for installing, so updating stays possible. Its one warning is the
  // restart; its row has none for incompatibility.
  expect(offers('blender', { ...tooOld, restartRequired: true })).toEqual([
    'updateAvailable',
    'canUpdate',
    'canOpen',
    1,
  ]);
  expect(offers('browser', tooOld)).toEqual(['updateAvailable', 'canInstall', 'canUpdate', 'canOpen', 0]);
  // Without the software there is nothing to install into or open, but updating does not depend on
  // detection for wps.
  expect(offers('wps', { availability: 'not_found', integration: 'broken' })).toEqual(['canUpdate', 0]);

  const said = 'GNU bash, version 5.2.15(1)-release';
  // The build starts with the lower-case shell name, which is kept, while the version starts with
  // "GNU" and keeps just the number.
  const named = { detectedProduct: 'Interactive bash', detectedVersion: said, detectedBuild: `bash ${said}` };
  const { heading, version, facts } = applicationPanel(status('terminal', named), 'zh');
  expect([heading, version]).toEqual(['Interactive bash', 'v5.2.15']);
  expect([facts[2], facts[4]]).toEqual(['shell · bash 5.2.15', '最近事件 · 尚无']);
  // The heading of vscode ignores the detected product.
  expect(applicationPanel(status('vscode', named), 'zh').heading).toBe('Visual Studio Code');
});

test('every panel says the same in both languages, and nothing is missing that it may want to say', () => {
  const keys = (texts: object) => Object.keys(texts).sort();
  const counts = applicationRuntimeIds.map((application) => {
    const [zh, en] = [applicationPanelTexts(application, 'zh'), applicationPanelTexts(application, 'en')];
    expect(keys(zh)).toEqual(keys(en));
    return keys(en).length;
  });
  // The number of merged keys per application, a key in several tables counting once. Adding or
  // removing a text means changing these.
  expect(counts).toEqual([30, 33, 33, 31, 32, 33, 33]);
  for (const application of applicationRuntimeIds) {
    // Switches on the conditional texts together; unsupported also needs the software to be
    // detected, which the default status provides.
    const needy = { restartRequired: true, compatible: false, integration: 'not_installed' } as const;
    const { details, advice, adviceNow, warningsNow } = applicationPanel(status(application, needy), 'en');
    // A missing or repeated text makes the set smaller than expected.
    const said = new Set([...details, ...advice, ...adviceNow, ...warningsNow]);
    // For jetbrains the four are boundary, compatibility, unsupported and restart; for vscode the
    // two are boundary and trust.
    const own = { vscode: 2, jetbrains: 4, terminal: 4, browser: 2, obsidian: 3, blender: 4, wps: 4 };
    // The name is compared along with the size so that a failure tells which application it was.
    expect([application, said.size]).toEqual([application, own[application]]);
  }
});

test('each button reaches the call of its application, and its answer is shown whatever it says', async () => {
  const called: string[] = [];
  // Read when a fake call runs, so assigning it anew changes the later answers.
  let answer: object = {};
  const overview = (mark: number) => ({ schemaVersion: mark }) as unknown as ApplicationRuntimeOverview;
  const call = (name: string) => async () => {
    called.push(name);
    return answer;
  };
  // Built from the bridge table, so a method name that the table lacks is missing here too and is
  // never recorded.
  const api = Object.fromEntries(bridgeMethods('settings').map(({ name }) => [name, call(name)]));
  const linking = new ApplicationLinking(api as unknown as ConstructorParameters<typeof ApplicationLinking>[0]);

  answer = { ok: true, overview: overview(1) };
  for (const action of ['install', 'update', 'self-test', 'uninstall', 'open'] as const) {
    for (const application of applicationRuntimeIds) await linking.act(application, action);
  }
  // Five actions for seven applications, each with its own method; two buttons sharing one would
  // lower the number.
  expect(new Set(called).size).toBe(35);
  // The loop ended with open, so wps has to run its self-test again to carry the notice. The
  // notice of vscode from its own self-test is gone by then.
  await linking.act('wps', 'self-test');
  expect([linking.cards.wps.state.notice, linking.cards.vscode.state.notice]).toEqual(['selfTestPassed', null]);
  answer = { ok: false, overview: overview(2), errorCode: 'OPEN_FAILED' };
  await linking.act('wps', 'open');
  // The second overview arrived with a failed answer and is held all the same.
  expect([linking.cards.wps.state.notice, linking.state]).toEqual(['failed', overview(2)]);
  answer = { ok: false, overview: overview(2), errorCode: 'DISK_FULL' };
  await linking.act('wps', 'install');
  expect(linking.cards.wps.state.notice).toBe('DISK_FULL');
});
