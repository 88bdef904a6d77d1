import type { ActiveProvider } from '../base/providerRequest.ts';
import type { StoredMessage } from './conversationRepository.ts';
import type { ProviderMessage } from './providerStream.ts';

const contextWindowMessages = 40;
const contextWindowChars = 80_000;
const conversationTitleGraphemes = 36;

/** What of a message decides whether and how the model hears it. */
export type HeardMessage = Pick<StoredMessage, 'role' | 'origin' | 'status' | 'content' | 'sourceContext'> &
  Partial<Pick<StoredMessage, 'errorCode' | 'providerId' | 'model'>>;

/** The newest part of a conversation that this model is told, beginning with the user. */
export function buildContextWindow(
  messages: readonly HeardMessage[],
  asked: Pick<ActiveProvider, 'id' | 'model'>,
): ProviderMessage[] {
  const window: ProviderMessage[] = [];
  let length = 0;
  for (const message of messages.toReversed()) {
    const isOfAsked = message.providerId === asked.id && message.model === asked.model;
    // What a model has refused, a filter or its length, it would refuse with every later question too.
    if (isOfAsked && message.errorCode === 'HTTP_BAD_REQUEST') break;
    const content = heard(message);
    if (content === undefined) continue;
    length += content.length;
    if (window.length === contextWindowMessages || length > contextWindowChars) break;
    window.unshift({ role: message.role, content });
  }
  while (window[0]?.role === 'assistant') window.shift();
  return window;
}

/** Replies that did not come to their end are passed over, the questions before them are not. */
function heard({ role, origin, status, content, sourceContext }: HeardMessage): string | undefined {
  if (content === null) return undefined;
  if (role === 'assistant') return origin === 'model' && status === 'complete' ? content : undefined;
  if (origin !== 'user') return undefined;
  if (!sourceContext) return content;
  return ['【关联的主动互动】', `你此前主动说：“${sourceContext.text}”`, '【用户回复】', content].join('\n');
}

/** The beginning of the first message, on one line. */
export function deriveConversationTitle(text: string): string {
  const line = text.trim().replace(/\s+/g, ' ');
  const title: string[] = [];
  for (const { segment } of new Intl.Segmenter().segment(line)) {
    if (title.push(segment) === conversationTitleGraphemes) break;
  }
  return title.join('');
}
