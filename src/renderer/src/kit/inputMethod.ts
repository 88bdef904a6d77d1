import type { KeyboardEvent } from 'react';

/** Whether the input method takes this key. The one that ends a composition may arrive after its end. */
export const isForInputMethod = ({ nativeEvent, keyCode }: KeyboardEvent): boolean =>
  nativeEvent.isComposing || keyCode === 229;

/** Whether this key writes. A space presses the button that has the focus. */
export const isLetter = ({
  key,
  ctrlKey,
  altKey,
  metaKey,
}: Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'altKey' | 'metaKey'>): boolean =>
  key.length === 1 && key !== ' ' && !ctrlKey && !altKey && !metaKey;
