import type { DesktopWindow, Dialog, MessageBoxOptions } from '../desktop.ts';

type Shown = { window: DesktopWindow | null; title?: string | undefined };

/** Dialogs that a test answers beforehand. Without an answer they are cancelled. */
export class MemoryDialogs implements Dialog {
  /** The next answers: the index of a button, a path, or null for cancel. */
  readonly answers: (number | string | null)[] = [];
  /** What was asked, the oldest first. */
  readonly shown: (Shown & Partial<MessageBoxOptions> & { defaultPath?: string })[] = [];

  async showMessageBox(window: DesktopWindow | null, options: MessageBoxOptions): Promise<number> {
    const answer = this.#ask(window, options);
    return typeof answer === 'number' ? answer : (options.cancelId ?? 0);
  }

  async showSaveDialog(window: DesktopWindow | null, options: { defaultPath?: string }): Promise<string | null> {
    return this.#askPath(window, options);
  }

  async showOpenFolderDialog(window: DesktopWindow | null, options: { defaultPath?: string }): Promise<string | null> {
    return this.#askPath(window, options);
  }

  #askPath(window: DesktopWindow | null, options: object): string | null {
    const answer = this.#ask(window, options);
    return typeof answer === 'string' ? answer : null;
  }

  #ask(window: DesktopWindow | null, options: object): number | string | null {
    this.shown.push({ window, ...options });
    return this.answers.shift() ?? null;
  }
}
