import type { MouseEvent } from 'react';

/** For a button that another one replaces: the second half of a double click would press that unread. */
export const onFirstClick =
  (press?: () => void) =>
  (event: MouseEvent): void => {
    if (event.detail < 2) press?.();
    else event.preventDefault();
  };
