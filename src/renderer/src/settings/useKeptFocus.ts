import { type FocusEvent, useLayoutEffect, useRef } from 'react';

/**
 * When the focused control is removed (often by its own success), the focus moves to this element. Otherwise the
 * browser would drop it, and Tab would start at the top of the page.
 */
export function useKeptFocus<Kept extends HTMLElement>() {
  const keeper = useRef<Kept>(null);
  const focused = useRef<Element | null>(null);

  useLayoutEffect(() => {
    if (!focused.current || focused.current.isConnected) return;
    focused.current = null;
    keeper.current?.focus({ preventScroll: true });
  });

  return {
    ref: keeper,
    tabIndex: -1,
    onFocus(event: FocusEvent) {
      focused.current = event.target;
    },
    onBlur(event: FocusEvent) {
      if (event.target.isConnected) focused.current = null;
    },
  };
}
