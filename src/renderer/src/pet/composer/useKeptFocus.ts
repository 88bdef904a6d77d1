import { type FocusEvent, useLayoutEffect, useRef } from 'react';

/**
 * A field that was away for a moment, or one of its buttons, has dropped the
 * keyboard's focus. It comes to the field as soon as `state` has changed.
 */
export function useKeptFocus(state: string) {
  const ref = useRef<HTMLDivElement>(null);
  const isOurs = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the state decides what can have the focus
  useLayoutEffect(() => {
    const isLost = document.activeElement === document.body;
    if (isOurs.current && isLost) ref.current?.querySelector('input')?.focus();
  }, [state]);
  return {
    ref,
    onFocus: () => {
      isOurs.current = true;
    },
    // Without a next element the focus did not go, it was lost; and a dialog only borrows it.
    onBlur: ({ relatedTarget }: FocusEvent) => {
      if (relatedTarget && !relatedTarget.closest('[aria-modal]')) isOurs.current = false;
    },
  };
}
