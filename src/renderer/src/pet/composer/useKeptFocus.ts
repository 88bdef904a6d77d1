import { type FocusEvent, useLayoutEffect, useRef } from 'react';

/**
 * A field that is disabled or folded away drops the keyboard's focus. This
 * gives it to what can take it next, as soon as `state` has changed.
 */
export function useKeptFocus(state: string) {
  const last = useRef<Element | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the state decides what can have the focus
  useLayoutEffect(() => {
    const isLost = document.activeElement === document.body;
    if (last.current && isLost) last.current.querySelector<HTMLElement>('input:enabled, .dock-launcher')?.focus();
  }, [state]);
  return {
    onFocus: ({ currentTarget }: FocusEvent) => {
      last.current = currentTarget;
    },
    // Without a next element the focus did not go, it was lost; and a dialog only borrows it.
    onBlur: ({ relatedTarget }: FocusEvent) => {
      if (relatedTarget && !relatedTarget.closest('[aria-modal]')) last.current = null;
    },
  };
}
