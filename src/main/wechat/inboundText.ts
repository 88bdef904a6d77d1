/*
 * Decides which raw messages get an answer and cuts replies to size, without keeping any state. A
 * message has to pass the checks of kind, sender, receiver, time and content, and must yield an id
 * by which a repeat can be recognised; whatever fails gives undefined.
 */
import type { WechatInboundMessage } from './ilinkAnswers.ts';
import type { WechatConnectionState } from './wechatStateStore.ts';

const isText = 1;
const isFromUser = 1;
const maxReplyCharacters = 4000;
export const wechatFallbackReply = '这次没能完成回复，请稍后再试。';

/** A message that the pet answers. */
export interface WechatInboundText {
  /** Unique to the message. */
  dedupeId: string;
  text: string;
  fromUserId: string;
  contextToken: string;
  runId: string | undefined;
}

/** Accepts only plain text that the paired user sent to the bot directly, after the pairing. */
export function acceptWechatMessage(
  message: WechatInboundMessage,
  { pairedAt, userId, accountId }: Pick<WechatConnectionState, 'pairedAt' | 'userId' | 'accountId'>,
): WechatInboundText | undefined {
  const {
    from_user_id: fromUserId,
    to_user_id: toUserId,
    context_token: contextToken,
    item_list: items = [],
  } = message;
  if (message.message_type !== isFromUser || message.group_id) return undefined;
  if (fromUserId !== userId || (toUserId && toUserId !== accountId) || !contextToken) return undefined;
  // A missing time becomes NaN, for which every comparison is false. The negated `>=` refuses it,
  // while a plain `<` would let it through.
  if (!(Number(message.create_time_ms) >= Date.parse(pairedAt))) return undefined;
  const texts = items.flatMap(({ type, text_item }) => (type === isText ? (text_item?.text ?? []) : []));
  // An item without a type is tolerated, but a single item of another type refuses the whole
  // message, even beside a text.
  const hasOther = items.some(({ type }) => type !== undefined && type !== isText);
  const dedupeId = wechatDedupeId(message);
  const text = texts[0]?.trim();
  if (texts.length !== 1 || hasOther || !dedupeId || !text) return undefined;
  return { dedupeId, text, fromUserId, contextToken, runId: message.run_id };
}

/**
 * The prefix keeps equal values of different fields apart. A `message_id` of 0 counts, hence the
 * comparison with undefined.
 */
export function wechatDedupeId({ message_id, client_id, item_list = [] }: WechatInboundMessage): string | undefined {
  if (message_id !== undefined) return `message:${message_id}`;
  if (client_id) return `client:${client_id}`;
  const itemId = item_list.find(({ msg_id }) => msg_id)?.msg_id;
  return itemId && `item:${itemId}`;
}

/** Shortens the reply to the length that WeChat accepts. An emoji counts as one character. */
export function fitWechatReply(reply: string): string {
  const text = reply.trim() || wechatFallbackReply;
  // Spreading splits by code points, so the cut never halves a surrogate pair. 4001 characters
  // become 3999 and the ellipsis, 4000 in all.
  const characters = [...text];
  return characters.length > maxReplyCharacters ? `${characters.slice(0, maxReplyCharacters - 1).join('')}…` : text;
}
