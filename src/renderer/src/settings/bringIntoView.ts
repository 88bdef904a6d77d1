/** What appears may lie beyond the edge of a small window. Also to be used as a ref. */
export const bringIntoView = (element: HTMLElement | null): void => element?.scrollIntoView({ block: 'nearest' });
