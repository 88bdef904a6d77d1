import type { MouseEvent } from 'react';

/**
 * Ignores the second click of a double click. For buttons that are replaced when pressed: the second click would hit
 * the new one before anybody has read it.
 */
export const onFirstClick =
  (press?: () => void) =>
  (event: MouseEvent): void => {
    if (event.detail < 2) press?.();
    else event.preventDefault();
  };
