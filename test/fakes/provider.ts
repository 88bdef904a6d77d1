import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as pause } from 'node:timers/promises';

/** What the fake provider answers to one chat request. */
export interface FakeReply {
  /** Pieces of the reply, one event each, in the format of the request. Read one by one, so a generator can wait. */
  text?: Iterable<string>;
  /** The raw response body, instead of `text`. */
  body?: string;
  status?: number;
  headers?: Record<string, string>;
  /** Splits the response into chunks of at most this size. */
  bytesAtOnce?: number;
  /** Pause between two events of `text`. */
  pauseMs?: number;
  /** After the last byte the response ends (default), stays open ("stall"), or the connection breaks ("die"). */
  end?: 'close' | 'stall' | 'die';
}

export interface ReceivedChatRequest {
  path: string;
  headers: IncomingHttpHeaders;
  body: { model: string; system?: string; messages: { role: string; content: string }[]; [field: string]: unknown };
}

/** A model provider on loopback that speaks both request formats. */
export interface FakeProvider {
  /** Base URL without a trailing slash, as `VANTREL_E2E_LOCAL_PROVIDER_URL` takes it. */
  readonly url: string;
  /** Oldest first. */
  readonly requests: readonly ReceivedChatRequest[];
  /** Answers every request from now on; by default the pet says "Hello!" in two pieces. */
  reply: FakeReply | ((request: ReceivedChatRequest) => FakeReply);
  close(): Promise<void>;
}

export async function startFakeProvider(): Promise<FakeProvider> {
  const requests: ReceivedChatRequest[] = [];
  const server = createServer(async (incoming, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of incoming) chunks.push(chunk);
    const request: ReceivedChatRequest = {
      path: incoming.url ?? '',
      headers: incoming.headers,
      body: JSON.parse(Buffer.concat(chunks).toString() || '{}'),
    };
    requests.push(request);
    await answer(request, typeof provider.reply === 'function' ? provider.reply(request) : provider.reply, response);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));

  const provider: FakeProvider = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    reply: { text: ['Hel', 'lo!'] },
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
  return provider;
}

async function answer(request: ReceivedChatRequest, reply: FakeReply, response: ServerResponse): Promise<void> {
  response.writeHead(reply.status ?? 200, { 'Content-Type': 'text/event-stream', ...reply.headers });
  response.flushHeaders();
  const events = reply.body === undefined ? eventsFor(request, reply.text ?? []) : [reply.body];
  for (const event of events) {
    const bytes = Buffer.from(event);
    const size = reply.bytesAtOnce ?? Math.max(1, bytes.length);
    for (let start = 0; start < bytes.length && !response.destroyed; start += size) {
      await new Promise((sent) => response.write(bytes.subarray(start, start + size), sent));
    }
    if (reply.pauseMs) await pause(reply.pauseMs);
  }
  if (reply.end === 'die') response.destroy();
  else if (reply.end !== 'stall') response.end();
}

function* eventsFor(request: ReceivedChatRequest, text: Iterable<string>): Generator<string> {
  const event = (payload: object) => `data: ${JSON.stringify(payload)}\n\n`;
  const isAnthropic = request.path.endsWith('/v1/messages');
  if (isAnthropic) yield event({ type: 'message_start' });
  for (const piece of text) {
    yield isAnthropic
      ? event({ type: 'content_block_delta', delta: { type: 'text_delta', text: piece } })
      : event({ choices: [{ delta: { content: piece } }] });
  }
  yield isAnthropic ? event({ type: 'message_stop' }) : 'data: [DONE]\n\n';
}
