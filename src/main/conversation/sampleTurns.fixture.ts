import type { ProactiveSourceContext } from '../../shared/proactive.ts';
import type { AppendTurnInput } from './conversationRepository.ts';

/** Sample messages for tests. */

export const companionLine: ProactiveSourceContext = {
  contentId: 'q_0123456789abcdef',
  packId: 'fallback-2026-01-02-0123456789ab',
  source: 'builtin',
  kind: 'conversation_seed',
  primaryCategory: 'rest',
  moment: 'tea',
  language: 'zh',
  text: '喝杯茶吧',
};

/** A turn at a moment; the first one opens the conversation. Ids follow from the conversation and the number. */
export function turn(
  conversationId: string,
  number: number,
  at: number,
  more: Partial<AppendTurnInput> = {},
): AppendTurnInput {
  return {
    conversationId,
    newConversation: number === 1 ? { title: `About ${conversationId}`, createdAt: at } : undefined,
    user: { id: `${conversationId}.q${number}`, content: `Question ${number}`, createdAt: at },
    assistant: {
      id: `${conversationId}.a${number}`,
      requestId: `r${number}`,
      providerId: 'p',
      model: 'm',
      createdAt: at,
    },
    ...more,
  };
}
