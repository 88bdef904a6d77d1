import type { KeyboardEvent } from 'react';

/** Also of the key that ends a composition, which may arrive after its end. */
export const isForInputMethod = ({ nativeEvent, keyCode }: KeyboardEvent): boolean =>
  nativeEvent.isComposing || keyCode === 229;
