import { AppError } from '../../shared/errors.ts';

/** Most text that may wait for the end of its event, in UTF-16 units. */
export const maxPendingSseChars = 1_048_576;

/** Reads the body to its end and calls `onEvent` for each event. */
export async function readServerSentEvents(
  body: AsyncIterable<Uint8Array>,
  onEvent: (data: string, name: string | undefined) => void,
): Promise<void> {
  const decoder = new TextDecoder();
  let pending = '';
  let endsWithLineFeed = false;

  const append = (text: string) => {
    const piece = text.replaceAll('\r', '');
    if (!piece) return;
    // Only the new piece is searched: a long event that comes byte by byte would be searched over and over.
    const isComplete = piece.includes('\n\n') || (endsWithLineFeed && piece.startsWith('\n'));
    pending += piece;
    endsWithLineFeed = piece.endsWith('\n');
    if (isComplete) {
      const blocks = pending.split('\n\n');
      pending = blocks.pop() ?? '';
      endsWithLineFeed = pending.endsWith('\n');
      for (const block of blocks) handleBlock(block, onEvent);
    }
    if (pending.length > maxPendingSseChars) throw new AppError('STREAM_EVENT_TOO_LARGE');
  };

  for await (const chunk of body) append(decoder.decode(chunk, { stream: true }));
  append(decoder.decode());
  if (pending.trim()) handleBlock(pending, onEvent);
}

function handleBlock(block: string, onEvent: (data: string, name: string | undefined) => void): void {
  const data: string[] = [];
  let name: string | undefined;
  for (const line of block.split('\n')) {
    if (line.startsWith('data:')) data.push(line.slice(line.startsWith(' ', 5) ? 6 : 5));
    else if (line.startsWith('event:')) name = line.slice(6).trim();
  }
  if (data.length > 0) onEvent(data.join('\n'), name);
}
