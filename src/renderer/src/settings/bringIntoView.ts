/** Scrolls to something that has just appeared, which may be outside of a small window. Also works as a `ref`. */
export const bringIntoView = (element: HTMLElement | null): void => element?.scrollIntoView({ block: 'nearest' });
