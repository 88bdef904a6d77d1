import fc from 'fast-check';
import { expect, test } from 'vitest';
import { maxPendingSseChars, readServerSentEvents } from './serverSentEvents.ts';

type Event = [data: string, name: string | undefined];

async function read(chunks: Iterable<string | Uint8Array>): Promise<Event[]> {
  const events: Event[] = [];
  const encoder = new TextEncoder();
  async function* body() {
    for (const chunk of chunks) yield typeof chunk === 'string' ? encoder.encode(chunk) : chunk;
  }
  await readServerSentEvents(body(), (...event) => events.push(event));
  return events;
}

test('however the bytes are cut, the same events arrive', async () => {
  const stream =
    ': hello\r\n\r\nevent: first \r\ndata: 绒绒团\r\ndata:🌱\r\n\r\n\r\nid: 7\nretry: 9\n\ndata:  two spaces\n\n' +
    'data: the last one has no blank line';
  const expected: Event[] = [
    ['绒绒团\n🌱', 'first'],
    [' two spaces', undefined],
    ['the last one has no blank line', undefined],
  ];
  const bytes = new TextEncoder().encode(stream);
  expect(await read(Array.from(bytes, (byte) => Uint8Array.of(byte)))).toEqual(expected);
  const cuts = fc.uniqueArray(fc.nat(bytes.length), { maxLength: 12 });
  await fc.assert(
    fc.asyncProperty(cuts, async (places) => {
      const edges = [0, ...places.sort((a, b) => a - b), bytes.length];
      expect(await read(edges.slice(1).map((end, index) => bytes.subarray(edges[index], end)))).toEqual(expected);
    }),
  );
});

test('an event may be long, but not go on without an end', async () => {
  const longest = `data:${'x'.repeat(maxPendingSseChars - 5)}`;
  const pieces = longest.match(/.{1,16}/g) ?? [];
  expect((await read([...pieces, '\n', '\n']).catch((error) => error)).code).toBe('STREAM_EVENT_TOO_LARGE');
  expect(await read([...pieces, '\n\n', 'data:after'])).toHaveLength(2);
  expect(await read([`data:${'x'.repeat(2_000_000)}\n\n`])).toHaveLength(1);
});
