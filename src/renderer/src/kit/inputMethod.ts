import type { KeyboardEvent } from 'react';

/**
 * Whether this key belongs to the input method. The key that ends a composition may arrive after `isComposing` is false
 * again; its code is 229.
 */
export const isForInputMethod = ({ nativeEvent, keyCode }: KeyboardEvent): boolean =>
  nativeEvent.isComposing || keyCode === 229;

/** Whether this key types a character. Not the space, which presses the focused button. */
export const isLetter = ({
  key,
  ctrlKey,
  altKey,
  metaKey,
}: Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'altKey' | 'metaKey'>): boolean =>
  key.length === 1 && key !== ' ' && !ctrlKey && !altKey && !metaKey;
