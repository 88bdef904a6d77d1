/*
 * Writes declarations to a real file and loads them through loadDeclarativeUi, checking what comes
 * back and which error code a bad file gives. All tests share one path that each load overwrites,
 * so the order matters: the test that turns the path into a link comes last.
 */
import { mkdirSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { canonicalizeJcs } from '../../base/canonicalJson.ts';
import { temporaryFolder } from '../../base/temporaryFolder.fixture.ts';
import { assertUiActionDeclared, loadDeclarativeUi } from './declarativeUi.ts';

const packageDirectory = temporaryFolder({ until: afterAll });
mkdirSync(join(packageDirectory, 'payload'));
const path = join(packageDirectory, 'payload/ui.json');

const both = (text: string) => ({ zh: text, en: text });
const action = { id: 'water', label: both('Water'), style: 'primary' };
const garden = { id: 'garden', slot: 'settings.section', title: both('Garden'), icon: 'pet', actions: [action] };
/**
 * Canonical text is needed here, or every case would fail at parsing and not at the rule it is
 * meant to show.
 */
const declare = (...contributions: object[]) => canonicalizeJcs({ schemaVersion: 1, contributions });

function load(text: string | Buffer) {
  writeFileSync(path, text);
  return loadDeclarativeUi({
    pluginId: 'feature.garden',
    version: '1.2.0',
    packageDirectory,
    entrypoints: { ui: 'payload/ui.json' },
    manifest: { contributes: ['settings.section'] },
  });
}

test('only what was declared can be pressed', () => {
  const shed = { ...garden, id: 'shed', title: both('  Shed '), actions: [{ ...action, id: 'open' }] };
  const loaded = load(declare(garden, shed));
  expect(loaded[1]).toEqual({ pluginId: 'feature.garden', pluginVersion: '1.2.0', ...shed, title: both('Shed') });
  assertUiActionDeclared(loaded, 'garden', 'water');
  // The action "open" does exist, but in the shed: an action counts only within its own
  // contribution.
  expect(() => assertUiActionDeclared(loaded, 'garden', 'open')).toThrow('UI action未在签名声明中注册');
});

// Each case breaks one rule. The large buffer is 128 * 1024 + 1 = 131 073 bytes, one over the
// limit, and the added blank makes otherwise valid text no longer canonical.
test.each<[string, string, string | Buffer]>([
  ['nothing', 'UI_FILE_INVALID', ''],
  ['too much', 'UI_FILE_INVALID', Buffer.alloc(131_073, ' ')],
  ['one more blank', 'UI_FILE_INVALID', `${declare(garden)} `],
  ['a title of blanks', 'UI_FILE_INVALID', declare({ ...garden, title: both(' ') })],
  ['two buttons with one name', 'UI_FILE_INVALID', declare({ ...garden, actions: [action, action] })],
  ['two sections with one name', 'UI_FILE_INVALID', declare(garden, garden)],
  ['a place that the plugin has not', 'UI_SLOT_NOT_DECLARED', declare({ ...garden, slot: 'pet.context-action' })],
])('a file with %s is refused', (_, code, text) => {
  expect(() => load(text)).toThrow(expect.objectContaining({ code }));
});

// The second load writes through the link, so the content is valid and only the link itself can be
// the reason for the refusal.
test('a link is not followed', () => {
  load(declare(garden));
  renameSync(path, join(packageDirectory, 'elsewhere.json'));
  symlinkSync(join(packageDirectory, 'elsewhere.json'), path);
  expect(() => load(declare(garden))).toThrow('插件声明式UI文件无效');
});
