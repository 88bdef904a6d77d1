export interface RestScreenShortcutLabel {
  display: string;
  compact: string;
  platform: 'mac' | 'other';
}

/** The rest screen's shortcut, as it is written on this system. */
export function formatRestScreenShortcut(
  userAgent: string = globalThis.navigator?.userAgent ?? '',
): RestScreenShortcutLabel {
  return /Macintosh|Mac OS X/.test(userAgent)
    ? { display: '⌘ + ⌥ + L', compact: '⌘⌥L', platform: 'mac' }
    : { display: 'Ctrl + Alt + L', compact: 'Ctrl+Alt+L', platform: 'other' };
}
