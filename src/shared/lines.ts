interface TextStream {
  setEncoding(encoding: 'utf8'): { on(event: 'data', receive: (text: string) => void): unknown };
}

/**
 * Hands on every line of a stream as it ends. Node's own reader would also break a text at U+2028, which users do paste.
 * What is longer than `longest` comes in pieces, so that nobody fills our memory with a line that never ends.
 */
export function readLines(
  stream: TextStream,
  receive: (line: string) => void,
  longest = Number.POSITIVE_INFINITY,
): void {
  let rest = '';
  stream.setEncoding('utf8').on('data', (text) => {
    const [first = '', ...more] = text.split('\n');
    rest += first;
    for (const next of more) {
      receive(rest);
      rest = next;
    }
    if (rest.length > longest) {
      receive(rest);
      rest = '';
    }
  });
}
