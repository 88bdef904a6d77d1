import { expect, test } from 'vitest';
import type { DockMode } from '../../../../shared/values.ts';
import { type ComposerEvent, composerReducer, createComposer, foldDelayMs } from './composerState.ts';

const open = { type: 'open' } as const;
const sent = { type: 'sent', now: 0 } as const;
const draft = (hasDraft: boolean) => ({ type: 'draft-changed', hasDraft }) as const;
const composing = { type: 'composition-changed', composing: true } as const;

test.each<[story: string, DockMode, ComposerEvent[], 'collapsed' | 'expanded']>([
  ['folds a moment after a message', 'compact', [open, sent], 'collapsed'],
  ['stays where the user wants it open', 'always', [open, sent], 'expanded'],
  ['stays for whoever writes on', 'compact', [open, sent, draft(true), draft(false)], 'expanded'],
  ['stays for a word that is being put together', 'compact', [open, composing, sent], 'expanded'],
  ['folds when that word was left behind', 'compact', [open, composing, { type: 'window-blur' }, sent], 'collapsed'],
  ['stays when it is opened again', 'compact', [open, sent, open], 'expanded'],
  ['folds when the user chooses so', 'always', [open, { type: 'mode-changed', mode: 'compact' }], 'collapsed'],
])('the composer %s', (_, mode, events, phase) => {
  const state = events.reduce(composerReducer, createComposer(mode));
  const { generation } = state;
  const due = { type: 'collapse-deadline', now: foldDelayMs } as const;
  expect(composerReducer(state, { ...due, generation: generation - 1 })).toBe(state);
  expect(composerReducer(state, { ...due, now: foldDelayMs - 1, generation })).toBe(state);
  expect(composerReducer(state, { ...due, generation }).phase).toBe(phase);
});
