/*
 * Represents the page in one window, while the host does the loading and showing. Commands go out
 * with the window's id; the host's reports come back through `loaded`, `said` and `mayNavigate`.
 * The address is remembered here, so that `restore` can load it again in a new host. At most one
 * load is pending at a time, and `loaded` settles it.
 */
import { Emitter } from '../../shared/emitter.ts';
import { packArguments, type ToPage } from '../../shared/pageMessages.ts';
import type { Page, PageEvents } from '../desktop.ts';
import { pageFolder } from '../pageAddresses.ts';
import type { PageMessages } from '../pageMessages.ts';
import type { HostProcess } from './hostProcess.ts';

export interface LinuxPageGiven {
  windowId: number;
  host: HostProcess;
  messages: PageMessages;
}

export class LinuxPage extends Emitter<PageEvents> implements Page {
  readonly #given: LinuxPageGiven;
  #url = '';
  #loading: PromiseWithResolvers<void> | undefined;
  /**
   * Until `guardNavigation` sets a rule, navigation is refused.
   */
  #mayNavigate: (url: string) => boolean = () => false;

  constructor(given: LinuxPageGiven) {
    super();
    this.#given = given;
  }

  /** Makes the host load the page, also a new host after a restart. */
  restore(): void {
    const { host, windowId } = this.#given;
    if (this.#url) host.tell('loadPage', windowId, this.#url);
  }

  loadFile(file: string, { query = {} }: { query?: Record<string, string> } = {}): Promise<void> {
    const parameters = String(new URLSearchParams(query));
    // The question mark appears only with parameters: `{ view: 'a' }` adds `?view=a`, an empty
    // query adds nothing.
    return this.loadURL(pageFolder + file + (parameters && `?${parameters}`));
  }

  loadURL(url: string): Promise<void> {
    // A newer load replaces a pending one, whose caller would otherwise wait forever. This must
    // come before `#url` changes, because the message names the old address.
    this.#loading?.reject(new Error(`${this.#url} gave way to ${url}`));
    this.#loading = Promise.withResolvers();
    this.#url = url;
    this.restore();
    return this.#loading.promise;
  }

  reload(): void {
    this.#given.host.tell('reloadPage', this.#given.windowId);
  }

  getURL(): string {
    return this.#url;
  }

  guardNavigation(isAllowed: (url: string) => boolean): void {
    this.#mayNavigate = isAllowed;
  }

  send(channel: string, ...payload: unknown[]): void {
    this.#tell({ push: channel, args: packArguments(payload) });
  }

  // What the host reports.

  mayNavigate(url: string): boolean {
    return this.#mayNavigate(url);
  }

  loaded(url: string, error: string | null): void {
    const loading = this.#loading;
    // Cleared before anything is emitted: a listener may start the next load, and that one must
    // stay pending.
    this.#loading = undefined;
    if (error === null) {
      // The page may have ended up at another address than the requested one. `restore` should
      // return to where it really is. The event also fires when no `loadURL` is pending, as after
      // a reload.
      this.#url = url;
      loading?.resolve();
      this.emit('did-finish-load');
    } else loading?.reject(new Error(`${url} cannot be loaded: ${error}`));
  }

  said(message: string): void {
    // `PageMessages` gets the page as the sender, a way to answer it and a way to report console
    // output. Answers and pushed messages leave through the same `#tell`.
    this.#given.messages.receive(
      this,
      message,
      (answer) => this.#tell(answer),
      (text, level) => this.emit('console-message', text, level),
    );
  }

  #tell(message: ToPage): void {
    this.#given.host.tell('tellPage', this.#given.windowId, JSON.stringify(message));
  }
}
