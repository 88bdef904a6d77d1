import type { ActiveRequestSummary, ConversationMessage, RequestEndEvent } from '../../../shared/conversation.ts';

export interface MessagePages {
  /** Oldest first. */
  messages: readonly ConversationMessage[];
  /** Asks for the page before them. */
  nextBeforeOrdinal: number | null;
}

export const isUnfinished = ({ status }: ConversationMessage): boolean =>
  status === 'pending' || status === 'streaming';

/** The newest page, and before it what was read earlier, unless something is missing between them. */
export function continued({ messages, nextBeforeOrdinal }: MessagePages, newest: MessagePages): MessagePages {
  const first = newest.messages[0]?.ordinal ?? 0;
  const earlier = messages.filter(({ ordinal }) => ordinal < first);
  if (earlier.at(-1)?.ordinal !== first - 1) return newest;
  return { messages: [...earlier, ...newest.messages], nextBeforeOrdinal };
}

interface Turn {
  request: ActiveRequestSummary;
  /** Empty when they were said elsewhere. */
  words: string;
  now: number;
}

/** With a question and its reply that main has just begun. The stored ones take their place, perhaps after a quick reply. */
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

/** The words of a reply stay until the stored ones are there. */
export function withEnd(messages: readonly ConversationMessage[], { type, content }: RequestEndEvent) {
  const last = messages.at(-1);
  if (!last || !isUnfinished(last)) return messages;
  return [...messages.slice(0, -1), { ...last, content, status: endings[type] }];
}
