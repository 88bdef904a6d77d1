import type { DesktopWindow, Dialog } from '../../shell/desktop.ts';

export interface ConfirmationRequest {
  title: string;
  message: string;
  confirmLabel: string;
  cancelLabel: string;
}

/** Asks before something that cannot be undone. Only a press on the confirming button counts as yes. */
export async function confirmDialog(
  dialog: Pick<Dialog, 'showMessageBox'>,
  window: DesktopWindow | null,
  { title, message, confirmLabel, cancelLabel }: ConfirmationRequest,
): Promise<boolean> {
  const answer = await dialog.showMessageBox(window, {
    type: 'warning',
    title,
    message,
    buttons: [cancelLabel, confirmLabel],
    defaultId: 0,
    cancelId: 0,
  });
  return answer === 1;
}
