interface TextStream {
  setEncoding(encoding: 'utf8'): { on(event: 'data', receive: (text: string) => void): unknown };
}

/**
 * Reads line by line. Node's readline also splits at U+2028, which occurs in pasted text. Lines longer than `longest`
 * arrive in pieces, so that an endless line cannot fill the memory.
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
