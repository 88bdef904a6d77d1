export interface RestScreenShortcutLabel {
  display: string;
  compact: string;
  platform: 'mac' | 'other';
}

/** How the keys of the rest screen are written on this system. */
export function formatRestScreenShortcut(
  userAgent: string = globalThis.navigator?.userAgent ?? '',
): RestScreenShortcutLabel {
  return /Macintosh|Mac OS X/.test(userAgent)
    ? { display: '⌘ + ⌥ + L', compact: '⌘⌥L', platform: 'mac' }
    : { display: 'Ctrl + Alt + L', compact: 'Ctrl+Alt+L', platform: 'other' };
}
