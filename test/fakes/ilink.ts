import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

export interface ReceivedIlinkRequest {
  /** Last part of the path, such as "getupdates". */
  call: string;
  query: Record<string, string>;
  headers: IncomingHttpHeaders;
  body: Record<string, unknown>;
}

/** A message that the phone receives. */
export interface IlinkReply {
  to: string;
  text: string;
  contextToken: string;
}

/** Answer that completes the pairing: the bot, and the user who has scanned the QR code. */
export const ilinkPaired = {
  status: 'confirmed',
  bot_token: 'bot-token-5e1f',
  ilink_bot_id: 'pet@im.bot',
  ilink_user_id: 'owner@im.wechat',
};

/** WeChat's bot service on loopback, and the phone behind it. */
export interface FakeIlink {
  readonly url: string;
  readonly requests: readonly ReceivedIlinkRequest[];
  readonly replies: readonly IlinkReply[];
  /** Answers to the next questions for the state of the QR code. When it is empty, the state is "wait". */
  readonly pairing: object[];
  /** How long a request stays open (long polling) while there is nothing new. */
  holdMs: number;
  /** Replaces the answer to a request; "gone" breaks the connection, and `undefined` changes nothing. */
  misbehave: (
    request: ReceivedIlinkRequest,
  ) => { status?: number; headers?: object; body?: string } | 'gone' | undefined;
  /** Sends a message from the phone to the bot. `fields` replace those of an ordinary message. */
  write(text: string, fields?: object): void;
  close(): Promise<void>;
}

export async function startFakeIlink(): Promise<FakeIlink> {
  const requests: ReceivedIlinkRequest[] = [];
  const replies: IlinkReply[] = [];
  const messages: object[] = [];
  const pairing: object[] = [];

  const answers: Record<string, (request: ReceivedIlinkRequest) => object | undefined> = {
    get_bot_qrcode: () => ({
      qrcode: 'code-81c2',
      qrcode_img_content: 'https://liteapp.weixin.qq.com/q/81c2?bot_type=3',
    }),
    get_qrcode_status: () => pairing.shift(),
    getupdates({ body }) {
      const seen = Number(body.get_updates_buf) || 0;
      return messages.length > seen
        ? { ret: 0, msgs: messages.slice(seen), get_updates_buf: String(messages.length) }
        : undefined;
    },
    sendmessage({ body }) {
      const {
        to_user_id: to,
        item_list: items,
        context_token: contextToken,
      } = body.msg as {
        to_user_id: string;
        item_list: { text_item: { text: string } }[];
        context_token: string;
      };
      replies.push({ to, text: items[0]?.text_item.text ?? '', contextToken });
      return {};
    },
  };
  const quiet: Record<string, object> = { get_qrcode_status: { status: 'wait' }, getupdates: { ret: 0, msgs: [] } };

  const server = createServer(async (incoming, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of incoming) chunks.push(chunk);
    const { pathname, searchParams } = new URL(incoming.url ?? '', 'http://localhost');
    const call = pathname.replace('/ilink/bot/', '');
    const request: ReceivedIlinkRequest = {
      call,
      query: Object.fromEntries(searchParams),
      headers: incoming.headers,
      body: JSON.parse(Buffer.concat(chunks).toString() || '{}'),
    };
    requests.push(request);
    const until = Date.now() + ilink.holdMs;
    const tryToAnswer = () => {
      if (response.destroyed) return;
      const other = ilink.misbehave(request);
      if (other === 'gone') return void response.destroy();
      if (other) return void end(response, other);
      const answer = answers[call]?.(request) ?? (Date.now() >= until ? quiet[call] : undefined);
      if (answer) end(response, { body: JSON.stringify(answer) });
      else setTimeout(tryToAnswer, 20);
    };
    tryToAnswer();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));

  const ilink: FakeIlink = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    replies,
    pairing,
    holdMs: 30_000,
    misbehave: () => undefined,
    write(text, fields = {}) {
      messages.push({
        message_id: messages.length + 1,
        from_user_id: ilinkPaired.ilink_user_id,
        to_user_id: ilinkPaired.ilink_bot_id,
        create_time_ms: Date.now(),
        message_type: 1,
        message_state: 2,
        item_list: [{ type: 1, text_item: { text } }],
        context_token: `context-${messages.length + 1}`,
        ...fields,
      });
    },
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
  return ilink;
}

function end(
  response: ServerResponse,
  { status = 200, headers = {}, body = '' }: { status?: number; headers?: object; body?: string },
) {
  response.writeHead(status, { 'Content-Type': 'application/json', ...headers });
  response.end(body);
}
