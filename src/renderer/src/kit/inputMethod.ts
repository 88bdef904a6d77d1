/** Whether the input method takes this key. The last key of a word may come with `isComposing` false, but code 229. */
export const isForInputMethod = ({ isComposing, keyCode }: KeyboardEvent): boolean => isComposing || keyCode === 229;
