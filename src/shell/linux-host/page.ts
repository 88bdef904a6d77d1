import Gdk from 'gi://Gdk?version=3.0';
import GLib from 'gi://GLib?version=2.0';
import WebKit2 from 'gi://WebKit2?version=4.1';
import { messageOf } from '../../shared/messageOf.ts';
import type { ToPage } from '../../shared/pageMessages.ts';
import type { Size } from '../desktop.ts';
import { emptyPage } from '../pageAddresses.ts';
import { followAnimationSetting } from './animations.ts';
import { zoomPage } from './density.ts';
import { followFileDrags } from './fileDrags.ts';
import { pause } from './pause.ts';
import type { TellingView } from './tellingView.ts';
import { followUndoKeys } from './undoKeys.ts';

export interface PageEvents {
  /** A message for main, as JSON. */
  said(message: string): void;
  /** The page has drawn itself at a new size. */
  drawn(size: Size): void;
  loaded(url: string, error: string | null): void;
  gone(reason: string): void;
  /** The user has clicked, and the page does not answer. */
  hangs(): void;
  mayNavigate(url: string): Promise<boolean>;
  /** The page has called `alert` or `confirm`. True for the last button. */
  asks(message: string, buttons: string[]): Promise<boolean>;
}

/** Milliseconds for which a page may be busy after a click. */
const patience = 5000;

/** WebKit may report a page as loaded before its scripts have run. Messages from main would be lost then. */
const whenLoaded = `document.readyState === 'complete' || new Promise((resolve) => addEventListener('load', () => resolve()))`;

const endings: Record<number, string> = { 0: 'crashed', 1: 'memory' };
/** WebKit's word for a process that `end` has ended. */
const wanted = 2;

export class Page {
  static readonly bridgeWorld = 'vantrel';
  readonly view: TellingView;
  /** The address that main has asked for. `mayNavigate` is not called for it. */
  #wanted = emptyPage;
  #failed = false;
  #hasCome = false;
  #isChecking = false;

  constructor(view: TellingView, content: WebKit2.UserContentManager, events: PageEvents) {
    this.view = view;
    const hear = (name: string, listener: (message: string) => void) => {
      content.connect(`script-message-received::${name}`, (_, result) => listener(result.get_js_value().to_string()));
      content.register_script_message_handler_in_world(name, Page.bridgeWorld);
    };
    hear('main', events.said);
    hear('drawn', (size) => events.drawn(JSON.parse(size)));
    view.connect('load-changed', (_, event: number) => {
      if (event === WebKit2.LoadEvent.STARTED) this.#failed = false;
      const url = view.get_uri() ?? emptyPage;
      if (event !== WebKit2.LoadEvent.FINISHED || this.#failed || url === emptyPage) return;
      this.#hasCome = true;
      void this.evaluate(whenLoaded).then(() => events.loaded(url, null));
    });
    view.connect('load-failed', (_, _event: number, url: string, error: GLib.Error) => {
      this.#failed = true;
      // A load that was replaced by another one has not failed.
      if (!error.matches(WebKit2.network_error_quark(), WebKit2.NetworkError.CANCELLED))
        events.loaded(url, error.message);
      return true;
    });
    view.connect('web-process-terminated', (_, reason: number) => {
      if (reason !== wanted) events.gone(endings[reason] ?? 'crashed');
    });
    view.connect('decide-policy', (_, decision: WebKit2.PolicyDecision, type: number) => {
      if (type === WebKit2.PolicyDecisionType.NAVIGATION_ACTION) void this.#decide(decision, events);
      else if (type === WebKit2.PolicyDecisionType.NEW_WINDOW_ACTION) decision.ignore();
      else return false;
      return true;
    });
    view.connect('permission-request', (_, request: { deny(): void }) => {
      request.deny();
      return true;
    });
    view.connect('query-permission-state', (_, query: { finish(state: number): void }) => {
      query.finish(WebKit2.PermissionState.DENIED);
      return true;
    });
    followAnimationSetting(view);
    zoomPage(view, content);
    view.connect('button-press-event', () => {
      void this.#checkAnswer(events);
      return false;
    });
    view.connect('script-dialog', (_, dialog: WebKit2.ScriptDialog) => {
      void this.#showScriptDialog(dialog.ref(), events);
      return true;
    });
    followUndoKeys(view);
    followFileDrags(view, (dragged) => this.tell({ dragged }));
  }

  load(url: string): void {
    this.#wanted = url;
    this.view.load_uri(url);
  }

  reload(): void {
    if (this.#hasCome) this.view.reload();
    // The process died before the page was loaded: WebKit has nothing to reload.
    else this.view.load_uri(this.#wanted);
  }

  /** Since version 2.54 WebKit lets the process of a closed page live on. */
  end(): void {
    this.view.terminate_web_process();
  }

  /** What is seen until the page has drawn itself. */
  setBackground(colour: string): void {
    const background = new Gdk.RGBA();
    background.parse(colour);
    this.view.set_background_color(background);
  }

  /** `message` is JSON. */
  pass(message: string): void {
    this.view.evaluate_javascript(`vantrelReceive(${message})`, -1, Page.bridgeWorld, null, null, null);
  }

  tell(message: ToPage): void {
    this.pass(JSON.stringify(message));
  }

  /** Runs in the page's own world. */
  evaluate(expression: string): Promise<{ value?: unknown; error?: string }> {
    const script = `try { return JSON.stringify({ value: await (${expression}) }); }
      catch (error) { return JSON.stringify({ error: String(error?.message ?? error) }); }`;
    return new Promise((resolve) => {
      this.view.call_async_javascript_function(script, -1, null, null, null, null, (view, result) => {
        try {
          resolve(JSON.parse(view.call_async_javascript_function_finish(result).to_string()));
        } catch (error) {
          resolve({ error: messageOf(error) });
        }
      });
    });
  }

  /**
   * WebKit itself notices only a page that leaves a press of a button unanswered. But it holds the press back while an
   * earlier move is unanswered, and then never notices.
   */
  async #checkAnswer(events: PageEvents): Promise<void> {
    if (this.#isChecking) return;
    this.#isChecking = true;
    const answer = this.evaluate('true').then(() => true);
    const isAlive = await Promise.race([answer, pause(patience)]);
    this.#isChecking = false;
    if (!isAlive) events.hangs();
  }

  async #showScriptDialog(dialog: WebKit2.ScriptDialog, events: PageEvents): Promise<void> {
    const { ALERT, CONFIRM } = WebKit2.ScriptDialogType;
    const type = dialog.get_dialog_type();
    const [ok, cancel] = ['_OK', '_Cancel'].map((label) => GLib.dgettext('gtk30', label).replace('_', ''));
    if (type === ALERT) await events.asks(dialog.get_message(), [ok!]);
    if (type === CONFIRM) dialog.confirm_set_confirmed(await events.asks(dialog.get_message(), [cancel!, ok!]));
    dialog.close();
  }

  async #decide(decision: WebKit2.PolicyDecision, events: PageEvents): Promise<void> {
    const url = decision.get_navigation_action().get_request().get_uri();
    if (url === this.#wanted || (await events.mayNavigate(url))) decision.use();
    else decision.ignore();
  }
}
