import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { isForInputMethod } from '../inputMethod.ts';

/** An Enter that comes sooner was not meant for the card. Many press it twice to send a text. */
const readingMs = 700;

interface CardKeys {
  /** Whatever changes when there is something new to read. */
  news: unknown;
  onEnter(): void;
  onEscape(): void;
}

/**
 * Enter and Escape act on the card, also from the composer as long as that is empty. It keeps the keyboard, since an input
 * method would miss the first letter that is typed on a button.
 */
export function useCardKeys<Card extends HTMLElement>({ news, onEnter, onEscape }: CardKeys) {
  const card = useRef<Card>(null);
  const seenAt = useRef(0);
  // The pet's window has to grow first, which takes long on a busy machine.
  const isSeen = () => card.current?.checkVisibility({ opacityProperty: true, visibilityProperty: true }) ?? false;

  // biome-ignore lint/correctness/useExhaustiveDependencies: only news have to be read
  useLayoutEffect(() => {
    const look = () => {
      seenAt.current = performance.now();
      if (isSeen()) changes.disconnect();
    };
    // Attributes hide the card. It may lie behind a bubble for hours, so nothing runs until one of them changes.
    const changes = new MutationObserver(look);
    changes.observe(document, { attributes: true, subtree: true });
    look();
    return () => changes.disconnect();
  }, [news]);

  const follow = useEffectEvent((event: KeyboardEvent) => {
    const { key, repeat, target } = event;
    if ((key !== 'Enter' && key !== 'Escape') || isForInputMethod(event) || !(target instanceof Element)) return;
    const isInside = card.current?.contains(target);
    if (!isInside && !(isSeen() && target.matches('body, :placeholder-shown'))) return;
    const isRead = !repeat && isSeen() && performance.now() - seenAt.current > readingMs;
    // The field or the button inside that has the keyboard knows what to do.
    if (key === 'Enter' && isInside && isRead) return;
    event.preventDefault();
    event.stopPropagation();
    if (key === 'Escape') onEscape();
    else if (isRead) onEnter();
  });
  useEffect(() => {
    addEventListener('keydown', follow, true);
    return () => removeEventListener('keydown', follow, true);
  }, []);
  return card;
}
