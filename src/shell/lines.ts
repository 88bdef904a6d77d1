import type { Readable } from 'node:stream';

/** Hands on every line of a stream as it ends. Node's own reader would also break a text at U+2028, which users do paste. */
export function readLines(stream: Readable, receive: (line: string) => void): void {
  let rest = '';
  stream.setEncoding('utf8').on('data', (text: string) => {
    const [first = '', ...more] = text.split('\n');
    rest += first;
    for (const next of more) {
      receive(rest);
      rest = next;
    }
  });
}
