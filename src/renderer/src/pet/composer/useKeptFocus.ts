import { type FocusEvent, useLayoutEffect, useRef } from 'react';

/**
 * Returns the focus to the field when the focused element was removed or disabled. Checked whenever `state` changes,
 * which has to name everything that can cause it.
 */
export function useKeptFocus(state: string) {
  const ref = useRef<HTMLDivElement>(null);
  const isOurs = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a change of the state can lose the focus
  useLayoutEffect(() => {
    const isLost = document.activeElement === document.body;
    if (isOurs.current && isLost) ref.current?.querySelector('input')?.focus();
  }, [state]);
  return {
    ref,
    onFocus: () => {
      isOurs.current = true;
    },
    // Without `relatedTarget` the focus was lost, not moved. A dialog only borrows it.
    onBlur: ({ relatedTarget }: FocusEvent) => {
      if (relatedTarget && !relatedTarget.closest('[aria-modal]')) isOurs.current = false;
    },
  };
}
