import type { ActiveProvider } from '../base/providerRequest.ts';
import type { StoredMessage } from './conversationRepository.ts';
import type { ProviderMessage } from './providerStream.ts';

const contextWindowMessages = 40;
const contextWindowChars = 80_000;
const conversationTitleGraphemes = 36;

/** The fields that decide whether and how a message is sent to the model. */
export type HeardMessage = Pick<StoredMessage, 'role' | 'origin' | 'status' | 'content' | 'sourceContext'> &
  Partial<Pick<StoredMessage, 'errorCode' | 'providerId' | 'model'>>;

/** The newest messages within the limits, starting with one of the user. */
export function buildContextWindow(
  messages: readonly HeardMessage[],
  asked: Pick<ActiveProvider, 'id' | 'model'>,
): ProviderMessage[] {
  const window: ProviderMessage[] = [];
  let length = 0;
  for (const message of messages.toReversed()) {
    const isOfAsked = message.providerId === asked.id && message.model === asked.model;
    // This model refused the request, because of a filter or its length. Sent again, it would refuse every later one
    // too.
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

/** The text that the model gets. Unfinished replies are left out, the questions before them are not. */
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
