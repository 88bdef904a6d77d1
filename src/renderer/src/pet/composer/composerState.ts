import type { DockMode } from '../../../../shared/values.ts';

/** The chat input below the pet: always open, or folded into a button until it is wanted. */
export interface ComposerState {
  mode: DockMode;
  phase: 'collapsed' | 'expanded';
  hasDraft: boolean;
  /** An input method is putting a word together. */
  composing: boolean;
  dragging: boolean;
  /** When it folds after a message was sent, in milliseconds since the epoch. */
  collapseDeadline: number | null;
  /** Rises with every change of the deadline, so that the event of an old one is ignored. */
  generation: number;
}

export type ComposerEvent =
  | { type: 'open' | 'close' | 'window-blur' }
  | { type: 'draft-changed'; hasDraft: boolean }
  | { type: 'composition-changed'; composing: boolean }
  | { type: 'drag-changed'; dragging: boolean }
  | { type: 'sent'; now: number }
  | { type: 'collapse-deadline'; generation: number; now: number }
  | { type: 'mode-changed'; mode: DockMode };

/** After a message was sent. Leaves time to type another. */
export const foldDelayMs = 1500;

export const createComposer = (mode: DockMode = 'compact'): ComposerState => ({
  mode,
  phase: 'collapsed',
  hasDraft: false,
  composing: false,
  dragging: false,
  collapseDeadline: null,
  generation: 1,
});

export function composerReducer(state: ComposerState, event: ComposerEvent): ComposerState {
  const { mode, phase, hasDraft, composing, collapseDeadline } = state;
  switch (event.type) {
    case 'open':
      return phase === 'expanded' && collapseDeadline === null
        ? state
        : { ...withDeadline(state, null), phase: 'expanded' };
    case 'close':
      return phase === 'collapsed' && collapseDeadline === null && !composing ? state : collapse(state);
    case 'draft-changed':
      return event.hasDraft === hasDraft ? state : stayFor(event.hasDraft, { ...state, hasDraft: event.hasDraft });
    case 'composition-changed':
      return event.composing === composing ? state : stayFor(event.composing, { ...state, composing: event.composing });
    case 'drag-changed':
      return event.dragging === state.dragging ? state : { ...state, dragging: event.dragging };
    case 'window-blur':
      return composing ? { ...state, composing: false } : state;
    case 'sent':
      return mode === 'compact' && phase === 'expanded' ? withDeadline(state, event.now + foldDelayMs) : state;
    case 'collapse-deadline':
      if (event.generation !== state.generation || collapseDeadline === null || event.now < collapseDeadline) {
        return state;
      }
      return hasDraft || composing ? withDeadline(state, null) : collapse(state);
    case 'mode-changed':
      return event.mode === mode ? state : { ...withDeadline(state, null), mode: event.mode, phase: 'collapsed' };
  }
}

const withDeadline = (state: ComposerState, collapseDeadline: number | null): ComposerState => ({
  ...state,
  collapseDeadline,
  generation: state.generation + 1,
});

const collapse = (state: ComposerState): ComposerState => ({
  ...withDeadline(state, null),
  phase: 'collapsed',
  composing: false,
});

/** Typing keeps the composer open. */
const stayFor = (isWriting: boolean, state: ComposerState): ComposerState =>
  isWriting && state.collapseDeadline !== null ? withDeadline(state, null) : state;
