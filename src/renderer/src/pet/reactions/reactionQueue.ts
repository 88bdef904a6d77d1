import type { CharacterReactionId } from '../../../../shared/characterResources/catalog.ts';

/** Chooses the sticker that the pet plays when something happens, at most one at a time. */

const hour = 3_600_000;

/** A higher priority replaces what plays; a sticker does not come again before its cooldown is over. */
export const semanticReactionTriggers = {
  'chat-request-started': { sticker: 'please-wait', priority: 60, cooldownMs: 5000 },
  'reminder-created': { sticker: 'received', priority: 80, cooldownMs: 2000 },
  'reminder-completed': { sticker: 'great-job', priority: 70, cooldownMs: 30_000 },
  'bedtime-routine-presented': { sticker: 'good-night', priority: 40, cooldownMs: 6 * hour },
  'proactive-prompt-received': { sticker: 'are-you-there', priority: 40, cooldownMs: 60_000 },
  'agent-running': { sticker: 'start-work', priority: 50, cooldownMs: 5000 },
  'agent-ready': { sticker: 'great-job', priority: 75, cooldownMs: 30_000 },
  'agent-blocked': { sticker: 'please-wait', priority: 85, cooldownMs: 30_000 },
  'agent-needs-input': { sticker: 'are-you-there', priority: 90, cooldownMs: 30_000 },
  'agent-action-greet': { sticker: 'received', priority: 95, cooldownMs: 2000 },
  'agent-action-start-work': { sticker: 'start-work', priority: 95, cooldownMs: 2000 },
  'agent-action-celebrate': { sticker: 'great-job', priority: 95, cooldownMs: 2000 },
  'agent-action-check-in': { sticker: 'are-you-there', priority: 95, cooldownMs: 2000 },
  'agent-action-rest': { sticker: 'good-night', priority: 95, cooldownMs: 2000 },
} as const satisfies Record<string, { sticker: CharacterReactionId; priority: number; cooldownMs: number }>;

export type SemanticEventKind = keyof typeof semanticReactionTriggers;

export interface SemanticEvent {
  kind: SemanticEventKind;
  /** Identifies the occurrence, which gets a sticker only once. */
  key: string;
}

export interface ReactionRequest {
  id: CharacterReactionId;
  nonce: number;
}

export interface ReactionQueueState {
  active: {
    request: ReactionRequest;
    eventKind: SemanticEventKind;
    eventIdentity: string;
    priority: number;
    startedAt: number;
  } | null;
  nextNonce: number;
  lastStartedAt: number | null;
  lastStartedByReaction: Partial<Record<CharacterReactionId, number>>;
  /** The oldest first. */
  seenEventIdentities: readonly string[];
}

export const emptyReactionQueue: ReactionQueueState = {
  active: null,
  nextNonce: 1,
  lastStartedAt: null,
  lastStartedByReaction: {},
  seenEventIdentities: [],
};

export type ReactionQueueAction =
  | { type: 'offer'; event: SemanticEvent; now: number }
  | { type: 'finish'; nonce: number }
  | { type: 'withdraw'; event: SemanticEvent }
  | { type: 'interrupt' };

const gapMs = 1500;
const rememberedEvents = 64;

const identityOf = ({ kind, key }: SemanticEvent): string | null => (key.trim() ? `${kind}:${key.trim()}` : null);

function offer(state: ReactionQueueState, event: SemanticEvent, now: number): ReactionQueueState {
  const identity = identityOf(event);
  if (!identity || !Number.isFinite(now) || state.seenEventIdentities.includes(identity)) return state;
  const seen = { ...state, seenEventIdentities: [...state.seenEventIdentities, identity].slice(-rememberedEvents) };
  const { sticker, priority, cooldownMs } = semanticReactionTriggers[event.kind];
  // `since` may lie in the future when the clock was set back. It must not block stickers until then.
  const isWithin = (milliseconds: number, since: number | null | undefined) =>
    since != null && now >= since && now - since < milliseconds;
  if (state.active) {
    if (priority <= state.active.priority) return seen;
  } else if (isWithin(gapMs, state.lastStartedAt) || isWithin(cooldownMs, state.lastStartedByReaction[sticker])) {
    return seen;
  }
  return {
    ...seen,
    active: {
      request: { id: sticker, nonce: state.nextNonce },
      eventKind: event.kind,
      eventIdentity: identity,
      priority,
      startedAt: now,
    },
    nextNonce: state.nextNonce + 1,
    lastStartedAt: now,
    lastStartedByReaction: { ...state.lastStartedByReaction, [sticker]: now },
  };
}

/** The same state when nothing changes. */
export function semanticReactionReducer(state: ReactionQueueState, action: ReactionQueueAction): ReactionQueueState {
  if (action.type === 'offer') return offer(state, action.event, action.now);
  const { active } = state;
  const isOver =
    action.type === 'interrupt' ||
    (action.type === 'finish' && active?.request.nonce === action.nonce) ||
    (action.type === 'withdraw' && active?.eventIdentity === identityOf(action.event));
  return active && isOver ? { ...state, active: null } : state;
}
