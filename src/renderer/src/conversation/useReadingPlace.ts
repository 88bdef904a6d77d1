import { useCallback, useEffect, useLayoutEffect, useRef } from 'react';
import type { ConversationCenterState } from './conversationCenter.ts';

/** Closer to the end than this counts as being at the end. */
const nearPx = 40;

/** Scrolls along with new messages if the user is at the end, and otherwise keeps the place in the text. */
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
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs when older messages were added above
  useLayoutEffect(() => {
    if (list.current && !place.current.isAtEnd) {
      list.current.scrollTop = list.current.scrollHeight - place.current.fromEnd;
    }
  }, [oldest]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs when a conversation opens or a message is sent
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
    // Growing content can fire scroll events too. Only scrolling up leaves the end.
    const isAtEnd = fromEnd - clientHeight < nearPx || (place.current.isAtEnd && top >= place.current.top);
    place.current = { isAtEnd, top, fromEnd };
  };
  return { ref: list, onScroll };
}
