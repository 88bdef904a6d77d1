import { useCallback, useEffect, useLayoutEffect, useRef } from 'react';
import type { ConversationCenterState } from './conversationCenter.ts';

/** How near to the end counts as being there. */
const nearPx = 40;

/** For a list that scrolls: whoever reads stays at the same words, and at the end while words are added there. */
export function useReadingPlace({ viewedConversationId, messages, starting }: ConversationCenterState) {
  const list = useRef<HTMLDivElement>(null);
  const place = useRef({ isAtEnd: true, top: 0, fromEnd: 0 });

  const keep = useCallback(() => {
    const { current } = list;
    if (!current) return;
    if (place.current.isAtEnd) current.scrollTop = current.scrollHeight;
    const { scrollTop: top, scrollHeight } = current;
    place.current = { ...place.current, top, fromEnd: scrollHeight - top };
  }, []);

  const oldest = messages[0]?.id;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the words move when older ones come above them
  useLayoutEffect(() => {
    if (list.current && !place.current.isAtEnd) {
      list.current.scrollTop = list.current.scrollHeight - place.current.fromEnd;
    }
  }, [oldest]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a conversation opens at its end, where its answers come
  useLayoutEffect(() => {
    place.current.isAtEnd = true;
    keep();
  }, [viewedConversationId, starting, keep]);

  useEffect(() => {
    const observer = new ResizeObserver(keep);
    for (const element of [list.current, list.current?.firstElementChild]) if (element) observer.observe(element);
    return () => observer.disconnect();
  }, [keep]);

  const onScroll = () => {
    const { current } = list;
    if (!current) return;
    const { scrollTop: top, scrollHeight, clientHeight } = current;
    const fromEnd = scrollHeight - top;
    // Words that were added since the last picture lead nobody away from the end; only scrolling up does.
    const isAtEnd = fromEnd - clientHeight < nearPx || (place.current.isAtEnd && top >= place.current.top);
    place.current = { isAtEnd, top, fromEnd };
  };
  return { ref: list, onScroll };
}
