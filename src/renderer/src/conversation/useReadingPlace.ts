import { useEffect, useLayoutEffect, useRef } from 'react';
import type { ConversationMessage } from '../../../shared/conversation.ts';

/** How near to the end counts as being there. */
const nearPx = 40;

/** For a list that scrolls: whoever reads stays at the same words, and at the end while words are added there. */
export function useReadingPlace(conversationId: string | null, messages: readonly ConversationMessage[]) {
  const list = useRef<HTMLDivElement>(null);
  const place = useRef({ isAtEnd: true, top: 0, fromEnd: 0 });

  const oldest = messages[0]?.id;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the words move when older ones come above them
  useLayoutEffect(() => {
    const { isAtEnd, fromEnd } = place.current;
    if (list.current && !isAtEnd) list.current.scrollTop = list.current.scrollHeight - fromEnd;
  }, [oldest]);

  const ownWords = messages.findLast(({ role }) => role === 'user')?.id;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a conversation opens at its end, and so does an answer
  useLayoutEffect(() => {
    place.current.isAtEnd = true;
  }, [conversationId, ownWords]);

  useEffect(() => {
    const { current } = list;
    if (!current) return;
    const observer = new ResizeObserver(() => {
      if (place.current.isAtEnd) current.scrollTop = current.scrollHeight;
    });
    for (const element of [current, ...current.children]) observer.observe(element);
    return () => observer.disconnect();
  }, []);

  const onScroll = () => {
    const { current } = list;
    if (!current) return;
    const { scrollTop: top, scrollHeight, clientHeight } = current;
    const fromEnd = scrollHeight - top;
    const isNear = fromEnd - clientHeight < nearPx;
    // Words that were added since the last picture lead nobody away from the end; only scrolling up does.
    const hasStayed = place.current.isAtEnd && top >= place.current.top;
    place.current = { isAtEnd: isNear || hasStayed, top, fromEnd };
  };
  return { ref: list, onScroll };
}
