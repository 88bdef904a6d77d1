import { type RefObject, useEffect } from 'react';

/**
 * Whoever clicks a button types on. The keyboard stays in the field that has it, and buttons beside the composer's field
 * bring it there. Only a form's own buttons take it from the fields of that form, since Enter should press them again.
 */
export function useTypingOn(composer: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const follow = (event: MouseEvent) => {
      const button = event.target instanceof Element && event.target.closest('button');
      if (!button) return;
      const { activeElement } = document;
      if (activeElement?.matches('input, textarea')) {
        if (!button.form?.contains(activeElement)) event.preventDefault();
      } else if (composer.current?.parentElement?.contains(button)) {
        event.preventDefault();
        composer.current.focus();
      }
    };
    addEventListener('mousedown', follow);
    return () => removeEventListener('mousedown', follow);
  }, [composer]);
}
