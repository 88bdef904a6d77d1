/*
 * Works out the next state from the present one and an event, without clock or callbacks: the time
 * comes with the event. A request whose key is already in one of the three places changes that
 * entry; a new one competes with the active bubble by priority. The loser waits, folds or has its
 * key remembered so that it is not shown again. When the active bubble goes, a waiting update
 * takes its place. An event without effect returns the same state object, and the caller relies on
 * that to skip its work.
 */
import { type BubbleKind, type BubblePresentation, bubbleKinds, softTimeOf } from './bubbleKinds.tsx';

/** The pet speaks in one bubble at a time. This reducer decides which one, and for how long. */

export interface BubbleEntry {
  /**
   * Made of key and generation, such as "chat:3". It stays the same when the kind changes under
   * one key, and when a question is folded and opened again.
   */
  id: string;
  generation: number;
  mode: 'expanded' | 'paused';
  /** The last request under this key. */
  descriptor: BubblePresentation;
  /**
   * When the bubble first came up. A change of kind under the same key does not reset it.
   */
  shownAt: number;
  /**
   * Both deadlines are points in time, not durations. Null means that this limit does not apply.
   */
  softDeadline: number | null;
  hardDeadline: number | null;
  /** What is left of the soft time while somebody reads. */
  remainingMs: number | null;
}

export interface BubbleLifecycleState {
  active: BubbleEntry | null;
  /** An unanswered question, folded into a small button. */
  compactProactive: BubbleEntry | null;
  /** Comes back when nothing else is shown. */
  suspendedUpdate: BubbleEntry | null;
  /** Bubbles that were closed, ran out or were refused. They are not shown again. Oldest first. */
  consumedSourceKeys: readonly string[];
  /**
   * Goes up with every request under a new key, even if that request is then refused.
   */
  nextGeneration: number;
}

export const silence: BubbleLifecycleState = {
  active: null,
  compactProactive: null,
  suspendedUpdate: null,
  consumedSourceKeys: [],
  nextGeneration: 1,
};

/**
 * Bounds the list of used keys. The 65th pushes out the oldest, which could then be shown again.
 */
const rememberedKeys = 64;

export type BubbleEvent =
  | { type: 'show'; presentation: BubblePresentation; now: number }
  | { type: 'pause' | 'resume' | 'expand-compact'; now: number }
  | { type: 'dismiss-active' | 'withdraw-active' | 'fold-active' | 'dismiss-compact' };

export function bubbleLifecycleReducer(state: BubbleLifecycleState, event: BubbleEvent): BubbleLifecycleState {
  switch (event.type) {
    case 'show':
      return show(state, event.presentation, event.now);
    case 'pause':
      return pause(state, event.now);
    case 'resume':
      return resume(state, event.now);
    case 'expand-compact':
      return expandCompact(state, event.now);
    case 'dismiss-active':
      return closeActive(state);
    case 'withdraw-active':
      // Unlike closing, this does not remember the key, so the same bubble can be asked for again.
      return restoreUpdate({ ...state, active: null });
    case 'fold-active':
      return foldActive(state);
    case 'dismiss-compact':
      return dropCompact(state);
  }
}

const keyOf = (entry: BubbleEntry | null): string | undefined => entry?.descriptor.sourceKey;
const kindOf = (entry: BubbleEntry | null): BubbleKind | undefined => entry?.descriptor.kind;
/**
 * The moment of expiry itself already counts as over. Without an expiry the limit is infinite.
 */
const isOver = ({ businessExpiresAt = Number.POSITIVE_INFINITY }: BubblePresentation, now: number) =>
  businessExpiresAt <= now;

function show(state: BubbleLifecycleState, asked: BubblePresentation, now: number): BubbleLifecycleState {
  const { sourceKey, kind } = asked;
  // A request that comes too late uses up its key as well, so a repeat with a later expiry is
  // refused too.
  if (state.consumedSourceKeys.includes(sourceKey) || isOver(asked, now)) return consume(state, sourceKey);
  const { active, compactProactive, suspendedUpdate } = state;
  // A known key is updated where it is, without comparing priorities. That is how a result (80)
  // can follow its own streaming bubble (100).
  if (keyOf(active) === sourceKey) return change(state, 'active', reworded(active!, asked, now));
  if (keyOf(compactProactive) === sourceKey) {
    // New words do not unfold the question: the entry keeps its place and its empty deadlines.
    return change(state, 'compactProactive', { ...compactProactive!, descriptor: asked });
  }
  if (keyOf(suspendedUpdate) === sourceKey) {
    return change(state, 'suspendedUpdate', { ...suspendedUpdate!, descriptor: asked });
  }
  const entry = createEntry(asked, state.nextGeneration, now);
  const makesRoom = { ...state, nextGeneration: state.nextGeneration + 1 };
  // Clearing comes first, so that a new question finds the folded place empty and a reminder finds
  // the shown question already moved there.
  return takeTurn(clearCompactFor(kind, makesRoom), entry);
}

/** A question that was never answered gives way to a new one, to a chat and to a reminder. */
function clearCompactFor(kind: BubbleKind, state: BubbleLifecycleState): BubbleLifecycleState {
  // Folding a shown question can bring back a waiting update. The reminder then outranks that
  // update and sends it to wait again.
  if (kind === 'personalReminder') return foldActive(state);
  const isNewTopic = kind === 'proactiveAmbient' || kind === 'proactiveSeed';
  return isNewTopic || kind === 'thinking' || kind === 'streaming' ? dropCompact(state) : state;
}

function takeTurn(state: BubbleLifecycleState, entry: BubbleEntry): BubbleLifecycleState {
  const { active } = state;
  const { kind, sourceKey } = entry.descriptor;
  if (!active) return { ...state, active: entry };
  // At equal priority the newer one wins, so a second reminder covers the first.
  if (bubbleKinds[kind].priority >= bubbleKinds[active.descriptor.kind].priority) {
    return { ...giveWay(state, active, kind), active: entry };
  }
  if (kind === 'update') return { ...state, suspendedUpdate: entry };
  // Refused, but not lost: the question can still be opened from its button.
  if (kind === 'proactiveSeed') return { ...state, compactProactive: folded(entry) };
  return consume(state, sourceKey);
}

const chatKinds: readonly BubbleKind[] = ['thinking', 'streaming', 'result', 'error'];

/**
 * Decides what is left of the bubble that is being replaced. It does not clear `active`; the
 * callers overwrite that.
 */
function giveWay(state: BubbleLifecycleState, active: BubbleEntry, to: BubbleKind): BubbleLifecycleState {
  const { kind, sourceKey } = active.descriptor;
  if (kind === 'update') return { ...state, suspendedUpdate: { ...active, mode: 'expanded' } };
  // A reminder covers it for a while only: an unanswered reminder comes back, and a reply is still to be read.
  const mayReturn = to === 'personalReminder' && (kind === 'personalReminder' || chatKinds.includes(kind));
  // The covered bubble is not stored here. Its key merely stays unused, so that asking for it
  // again shows it.
  return mayReturn ? state : consume(state, sourceKey);
}

function pause(state: BubbleLifecycleState, now: number): BubbleLifecycleState {
  const { active } = state;
  // Without a soft deadline there is nothing to stop. The hard deadline is left alone and keeps
  // running.
  if (!active?.softDeadline || active.mode === 'paused') return state;
  const remainingMs = Math.max(0, active.softDeadline - now);
  return { ...state, active: { ...active, mode: 'paused', softDeadline: null, remainingMs } };
}

function resume(state: BubbleLifecycleState, now: number): BubbleLifecycleState {
  const { active } = state;
  if (active?.mode !== 'paused' || active.remainingMs === null) return state;
  // With 1000 ms left and a resume at 15,000, the new deadline is 16,000, or the expiry if that is
  // earlier.
  const softDeadline = earliest(now + active.remainingMs, active.descriptor.businessExpiresAt);
  return { ...state, active: { ...active, mode: 'expanded', softDeadline, remainingMs: null } };
}

function expandCompact(state: BubbleLifecycleState, now: number): BubbleLifecycleState {
  const { active, compactProactive } = state;
  // Only an answer ends a reminder.
  if (!compactProactive || kindOf(active) === 'personalReminder') return state;
  const { descriptor, generation } = compactProactive;
  // The expiry may have passed although the timer has not fired yet.
  if (isOver(descriptor, now)) return dropCompact(state);
  const makesRoom = active ? giveWay(state, active, descriptor.kind) : state;
  // Opening it again gives the question its full times, counted from now. The old generation keeps
  // its id the same.
  return { ...makesRoom, compactProactive: null, active: createEntry(descriptor, generation, now) };
}

function closeActive(state: BubbleLifecycleState): BubbleLifecycleState {
  const { active } = state;
  // The key is remembered before the place is cleared, and the update returns last, into the empty
  // place.
  return active ? restoreUpdate({ ...consume(state, active.descriptor.sourceKey), active: null }) : state;
}

function foldActive(state: BubbleLifecycleState): BubbleLifecycleState {
  const { active } = state;
  // Does nothing for other kinds, so it can be called whatever is in front.
  if (kindOf(active) !== 'proactiveSeed') return state;
  return restoreUpdate({ ...state, active: null, compactProactive: folded(active!) });
}

function dropCompact(state: BubbleLifecycleState): BubbleLifecycleState {
  const key = keyOf(state.compactProactive);
  return key === undefined ? state : { ...consume(state, key), compactProactive: null };
}

function restoreUpdate(state: BubbleLifecycleState): BubbleLifecycleState {
  const { suspendedUpdate } = state;
  return suspendedUpdate ? { ...state, active: suspendedUpdate, suspendedUpdate: null } : state;
}

function consume(state: BubbleLifecycleState, key: string): BubbleLifecycleState {
  // A key that is already known keeps its position, so repeats do not push out others.
  if (state.consumedSourceKeys.includes(key)) return state;
  return { ...state, consumedSourceKeys: [...state.consumedSourceKeys, key].slice(-rememberedKeys) };
}

function createEntry(descriptor: BubblePresentation, generation: number, now: number): BubbleEntry {
  return {
    id: `${descriptor.sourceKey}:${generation}`,
    generation,
    mode: 'expanded',
    descriptor,
    shownAt: now,
    ...deadlinesOf(descriptor, now),
    remainingMs: null,
  };
}

function deadlinesOf(descriptor: BubblePresentation, now: number) {
  // The expiry can bring a deadline forward but does not create one: a kind whose time is null
  // stays without it.
  const deadline = (after: number | null) =>
    after === null ? null : earliest(now + after, descriptor.businessExpiresAt);
  return {
    softDeadline: deadline(softTimeOf(descriptor)),
    hardDeadline: deadline(bubbleKinds[descriptor.kind].hardMs),
  };
}

const earliest = (time: number, limit = Number.POSITIVE_INFINITY) => Math.min(time, limit);

/**
 * Takes away both deadlines, while the expiry stays in the descriptor, where the timer still finds
 * it.
 */
const folded = (entry: BubbleEntry): BubbleEntry => ({
  ...entry,
  mode: 'expanded',
  softDeadline: null,
  hardDeadline: null,
  remainingMs: null,
});

/** Another kind under the same key is the same bubble with new deadlines. */
function reworded(entry: BubbleEntry, asked: BubblePresentation, now: number): BubbleEntry {
  // The same kind keeps its deadlines and its pause, so a growing reply does not prolong itself.
  if (entry.descriptor.kind === asked.kind) return { ...entry, descriptor: asked };
  // The id is put back after the new entry is made, so the bubble counts as the same one although
  // its times start afresh.
  return { ...createEntry(asked, entry.generation, now), id: entry.id, shownAt: entry.shownAt };
}

/** Returns the same state when nothing in the request has changed. */
function change(
  state: BubbleLifecycleState,
  place: 'active' | 'compactProactive' | 'suspendedUpdate',
  entry: BubbleEntry,
): BubbleLifecycleState {
  // Compares field by field with `===`: a new object or a new callback counts as a change even if
  // its content is equal. The number of fields is compared too, to notice one that was left out.
  const before: object = state[place]?.descriptor ?? {};
  const fields = Object.entries(entry.descriptor);
  const isSame =
    fields.length === Object.keys(before).length &&
    fields.every(([name, value]) => Reflect.get(before, name) === value);
  return isSame ? state : { ...state, [place]: entry };
}
