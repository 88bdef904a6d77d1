import type { DesktopWindow, Dialog, FileFilter, MessageBoxOptions } from '../desktop.ts';
import type { HostProcess } from './hostProcess.ts';

const idOf = (window: DesktopWindow | null): number | null => window?.id ?? null;

/** A dialog that goes down with its host counts as closed by the user. */
export class LinuxDialog implements Dialog {
  readonly #host: HostProcess;

  constructor(host: HostProcess) {
    this.#host = host;
  }

  showMessageBox(window: DesktopWindow | null, options: MessageBoxOptions): Promise<number> {
    return this.#host.ask('showMessageBox', idOf(window), options).catch(() => options.cancelId ?? 0);
  }

  showSaveDialog(
    window: DesktopWindow | null,
    options: { title?: string; defaultPath?: string; filters?: FileFilter[] },
  ): Promise<string | null> {
    return this.#host.ask('showSaveDialog', idOf(window), options).catch(() => null);
  }

  showOpenFolderDialog(
    window: DesktopWindow | null,
    options: { title?: string; message?: string; defaultPath?: string; createDirectory?: boolean },
  ): Promise<string | null> {
    return this.#host.ask('showOpenFolderDialog', idOf(window), options).catch(() => null);
  }
}
