import { appTexts } from '../../shared/i18n/app.ts';
import type { Language } from '../../shared/values.ts';
import type { Desktop, DesktopWindow } from '../../shell/desktop.ts';

/** Hides the pet. Without a tray icon the user is told, before the first time, how to bring it back. */
export function petHider(given: {
  desktop: Pick<Desktop, 'dialog' | 'tray'>;
  getLanguage(): Language;
  hidePetWindow(): void;
}): (window: DesktopWindow) => Promise<void> {
  const { desktop, getLanguage, hidePetWindow } = given;
  let isTold = false;
  return async (window) => {
    if (!isTold && !(await desktop.tray.isShown())) {
      isTold = true;
      const { petMenuHide: title, petComesBack: message, actionHide } = appTexts[getLanguage()];
      await desktop.dialog.showMessageBox(window, { type: 'info', title, message, buttons: [actionHide] });
    }
    hidePetWindow();
  };
}
