import { type FocusEvent, useLayoutEffect, useRef } from 'react';

/** Takes the focus when the focused control inside is removed. Tab would start at the top of the page otherwise. */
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
