/*
 * Calls text functions of both languages with sample values and compares the finished sentences,
 * covering singular and plural, optional clauses, and known and unknown agent sources.
 */
import { expect, test } from 'vitest';
import { agentSourceLabel } from './agentSources.ts';
import { petTexts } from './pet.ts';

test('numbers and names find their place in what the pet says', () => {
  const { zh, en } = petTexts;
  // Results are matched by position, so a new call needs its expected text at the same place in
  // the second array.
  expect([
    en.desktopArchiveSuccess(1, 'Box', 0),
    en.desktopArchiveSuccess(3, 'Box', 2),
    zh.desktopArchiveSuccess(3, '箱', 2),
    en.agentRuntimeGroupLabel(3, false),
    zh.agentRuntimeGroupLabel(3, false),
    en.agentRuntimeNotice('blocked', 2),
    agentSourceLabel('codex_web', 'inferred', 'en'),
    agentSourceLabel('qwenwork_desktop', 'unknown', 'zh'),
  ]).toEqual([
    'Filed 1 item into "Box" on the Desktop.',
    'Filed 3 items into "Box" on the Desktop; renamed 2 to avoid overwriting.',
    '收好啦！已把 3 项放进桌面的「箱」，其中 2 项为避免覆盖自动改了名。',
    '3 sources',
    '3 个来源',
    'Those sessions hit a blocker. Take a look when you can.',
    'Codex (inferred)',
    '千问办公（来源待确认）',
  ]);
});
