import type { KeyboardEvent } from 'react';

/** Whether the input method takes this key. The one that ends a composition may arrive after its end. */
export const isForInputMethod = ({ nativeEvent, keyCode }: KeyboardEvent): boolean =>
  nativeEvent.isComposing || keyCode === 229;
