import { useLayoutEffect, useRef } from 'react';

/** A text that may go on. What stands there already is left alone, or nobody could select it meanwhile. */
export function GrowingText({ text }: { text: string }) {
  const place = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => {
    const { current } = place;
    if (!current) return;
    const shown = current.textContent;
    if (text.startsWith(shown)) current.append(text.slice(shown.length));
    else current.textContent = text;
    current.normalize();
  }, [text]);
  return <span ref={place} />;
}
