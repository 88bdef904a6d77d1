import type { WebContents } from 'electron';
import { Emitter } from '../../shared/emitter.ts';
import { packArguments, type ToPage } from '../../shared/pageMessages.ts';
import type { Page, PageEvents } from '../desktop.ts';
import { pageFolder } from '../pageAddresses.ts';
import type { PageMessages } from '../pageMessages.ts';

export class ElectronPage extends Emitter<PageEvents> implements Page {
  readonly #native: WebContents;

  constructor(native: WebContents, messages: PageMessages) {
    super();
    this.#native = native;
    native.setWindowOpenHandler(() => ({ action: 'deny' }));
    native.on('did-finish-load', () => this.emit('did-finish-load'));
    native.on('console-message', ({ message, level }) => this.emit('console-message', message, level));
    native.on('render-process-gone', (_, { reason }) => this.emit('render-process-gone', reason));
    native.ipc.on('vantrel', (_, message: string) =>
      messages.receive(
        this,
        message,
        (answer) => this.#tell(answer),
        () => {},
      ),
    );
  }

  loadFile(file: string, { query = {} }: { query?: Record<string, string> } = {}): Promise<void> {
    const parameters = String(new URLSearchParams(query));
    return this.loadURL(pageFolder + file + (parameters && `?${parameters}`));
  }

  loadURL(url: string): Promise<void> {
    return this.#native.loadURL(url);
  }

  reload(): void {
    if (!this.#native.isDestroyed()) this.#native.reload();
  }

  getURL(): string {
    return this.#native.isDestroyed() ? '' : this.#native.getURL();
  }

  guardNavigation(isAllowed: (url: string) => boolean): void {
    const guard = (event: { url: string; preventDefault(): void }) => {
      if (!isAllowed(event.url)) event.preventDefault();
    };
    this.#native.on('will-navigate', guard);
    this.#native.on('will-redirect', guard);
  }

  send(channel: string, ...payload: unknown[]): void {
    this.#tell({ push: channel, args: packArguments(payload) });
  }

  #tell(message: ToPage): void {
    if (!this.#native.isDestroyed()) this.#native.send('vantrel', JSON.stringify(message));
  }
}
