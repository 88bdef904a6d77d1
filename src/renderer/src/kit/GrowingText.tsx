import { useLayoutEffect, useRef } from 'react';

/** Text that grows while it streams in. New text is appended, so that a selection in the old text survives. */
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
