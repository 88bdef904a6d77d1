import type { ActiveRequestSummary, ConversationMessage, RequestEndEvent } from '../../../shared/conversation.ts';

export interface MessagePages {
  /** Oldest first. */
  messages: readonly ConversationMessage[];
  /** Cursor for the previous page; null at the beginning. */
  nextBeforeOrdinal: number | null;
}

export const isUnfinished = ({ status }: ConversationMessage): boolean =>
  status === 'pending' || status === 'streaming';

/** Puts the newest page behind the older ones that are loaded. Drops those when messages are missing in between. */
export function continued({ messages, nextBeforeOrdinal }: MessagePages, newest: MessagePages): MessagePages {
  const first = newest.messages[0]?.ordinal ?? 0;
  const earlier = messages.filter(({ ordinal }) => ordinal < first);
  if (earlier.at(-1)?.ordinal !== first - 1) return newest;
  return { messages: [...earlier, ...newest.messages], nextBeforeOrdinal };
}

interface Turn {
  request: ActiveRequestSummary;
  /** The question; empty when it was sent from another window. */
  words: string;
  now: number;
}

/** Adds a question and its pending reply, until the stored messages are read. Never adds a second pending one. */
export function withTurn(messages: readonly ConversationMessage[], { request, words, now }: Turn) {
  const last = messages.at(-1);
  if (last && isUnfinished(last)) return messages;
  const question: ConversationMessage = {
    ...{ id: `question ${request.id}`, ordinal: Number.POSITIVE_INFINITY, role: 'user', status: 'complete' },
    ...{ content: words, contentUnreadable: false, sourceContext: null, sourceContextUnreadable: false },
    ...{ errorCode: null, createdAt: now, updatedAt: now },
  };
  const reply: ConversationMessage = { ...question, id: request.id, role: 'assistant', status: 'pending', content: '' };
  return [...messages, ...(words ? [question] : []), reply];
}

const endings = {
  'request-completed': 'complete',
  'request-cancelled': 'cancelled',
  'request-failed': 'failed',
} as const;

/** Ends the pending reply with its final text, until the stored message replaces it. */
export function withEnd(messages: readonly ConversationMessage[], { type, content }: RequestEndEvent) {
  const last = messages.at(-1);
  if (!last || !isUnfinished(last)) return messages;
  return [...messages.slice(0, -1), { ...last, content, status: endings[type] }];
}
