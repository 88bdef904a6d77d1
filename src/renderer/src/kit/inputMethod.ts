/** Whether the input method takes this key. The last key of a word may come with `isComposing` false, but code 229. */
export const isForInputMethod = ({ isComposing, keyCode }: KeyboardEvent): boolean => isComposing || keyCode === 229;

/** Whether this key types a character. Not the space, which presses the focused button. */
export const isLetter = ({
  key,
  ctrlKey,
  altKey,
  metaKey,
}: Pick<KeyboardEvent, 'key' | 'ctrlKey' | 'altKey' | 'metaKey'>): boolean =>
  key.length === 1 && key !== ' ' && !ctrlKey && !altKey && !metaKey;
