/** Schemas for the answers of WeChat's bot service ("iLink"). */

import { z } from 'zod';

const text = (maximum: number) => z.string().max(maximum);
const someText = (maximum: number) => text(maximum).min(1);

const pairingStatuses = [
  ...(['wait', 'scaned', 'confirmed', 'expired', 'scaned_but_redirect', 'need_verifycode'] as const),
  ...(['verify_code_blocked', 'binded_redirect'] as const),
] as const;

/** Keeps unknown fields. An invalid message becomes an empty one, so that it does not hold up the others. */
const inboundMessage = z
  .looseObject({
    message_id: z.union([z.int(), z.string().regex(/^\d{1,40}$/)]).optional(),
    from_user_id: text(512).optional(),
    to_user_id: text(512).optional(),
    client_id: text(512).optional(),
    group_id: text(512).optional(),
    create_time_ms: z.int().min(0).optional(),
    message_type: z.int().optional(),
    message_state: z.int().optional(),
    item_list: z
      .array(
        z.looseObject({
          type: z.int().optional(),
          msg_id: text(512).optional(),
          text_item: z.object({ text: text(131_072).optional() }).optional(),
        }),
      )
      .max(64)
      .optional(),
    context_token: text(131_072).optional(),
    run_id: text(512).optional(),
  })
  .catch({});
export type WechatInboundMessage = z.infer<typeof inboundMessage>;

export const wechatAnswers = {
  'pair-start': z.object({ qrcode: someText(131_072), qrcode_img_content: z.url().max(131_072) }),
  'pair-poll': z.object({
    status: z
      .string()
      // The service also sends it as a part of longer words.
      .transform((status) => (status.includes('need_verifycode') ? 'need_verifycode' : status))
      .pipe(z.enum(pairingStatuses)),
    bot_token: someText(16_384).optional(),
    ilink_bot_id: someText(512).optional(),
    ilink_user_id: someText(512).optional(),
    baseurl: text(2048).optional(),
    redirect_host: someText(512).optional(),
  }),
  updates: z.object({
    ret: z.int().optional(),
    errcode: z.int().optional(),
    msgs: z.array(inboundMessage).max(1024).nullish(),
    get_updates_buf: text(1_048_576).nullish(),
    longpolling_timeout_ms: z.int().min(0).max(120_000).nullish(),
  }),
  send: z.object({ ret: z.int().optional() }),
};
export type WechatOperation = keyof typeof wechatAnswers;
export type WechatAnswer<Operation extends WechatOperation> = z.infer<(typeof wechatAnswers)[Operation]>;

/** Parses JSON, but keeps a number as text when JavaScript would change it, as it does with large ids. */
export function parseWechatJson(text: string): unknown {
  return JSON.parse(text, (_key, value: unknown, { source = '' }: { source?: string } = {}) => {
    if (typeof value !== 'number') return value;
    const isKept = /^-?\d+$/.test(source)
      ? Number.isSafeInteger(value)
      : significantDigits(source) === significantDigits(String(value));
    return isKept ? value : source;
  });
}

/** Of a decimal number, however it is written. */
const significantDigits = (number: string): string =>
  number
    .replace(/e.*$/i, '')
    .replace(/[-.]/g, '')
    .replace(/^0+|0+$/g, '');

/** Where the answer is wrong and how, without its content. */
export function describeIssues(operation: WechatOperation, issues: readonly z.core.$ZodIssue[]): string {
  const shown = issues.slice(0, 4).map(({ path, code }) => {
    const place = path.map((segment) => (typeof segment === 'number' ? '[]' : String(segment))).join('.');
    return `${place || 'root'}:${code}`;
  });
  return `${operation}:${shown.join('|')}`.slice(0, 256);
}
