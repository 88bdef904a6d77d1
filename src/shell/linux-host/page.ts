import Gdk from 'gi://Gdk?version=3.0';
import GLib from 'gi://GLib?version=2.0';
import WebKit2 from 'gi://WebKit2?version=4.1';
import { pageScheme } from './addresses.ts';
import { servePages } from './servePages.ts';

const bridgeWorld = 'vantrel';

const read = (path: string): string => new TextDecoder().decode(GLib.file_get_contents(path)[1]);

/** The web context and settings that all pages share. */
export class Web {
  readonly #context = WebKit2.WebContext.new_ephemeral();
  readonly #settings = new WebKit2.Settings({
    // A moving transparent picture takes a seventh of the processor time this way.
    hardware_acceleration_policy: WebKit2.HardwareAccelerationPolicy.NEVER,
    enable_page_cache: false,
    enable_back_forward_navigation_gestures: false,
    enable_webgl: false,
    enable_media_stream: false,
  });
  readonly #programFolder: string;

  /** `programFolder` holds this program and the scripts that run inside of pages. */
  constructor(options: { programFolder: string; pages: string }) {
    this.#programFolder = options.programFolder;
    this.#context.set_sandbox_enabled(true);
    const security = this.#context.get_security_manager();
    security.register_uri_scheme_as_secure(pageScheme);
    security.register_uri_scheme_as_cors_enabled(pageScheme);
    this.#context.register_uri_scheme(pageScheme, servePages(options.pages));
  }

  createPage(bridge: string, events: PageEvents): Page {
    const content = new WebKit2.UserContentManager();
    const { TOP_FRAME } = WebKit2.UserContentInjectedFrames;
    const { START } = WebKit2.UserScriptInjectionTime;
    for (const script of [`${this.#programFolder}/bridgeWorld.js`, bridge])
      content.add_script(WebKit2.UserScript.new_for_world(read(script), TOP_FRAME, START, bridgeWorld, null, null));
    const pageScript = read(`${this.#programFolder}/pageWorld.js`);
    content.add_script(WebKit2.UserScript.new(pageScript, TOP_FRAME, START, null, null));
    content.register_script_message_handler_in_world('main', bridgeWorld);
    content.connect('script-message-received::main', (_, result) => events.said(result.get_js_value().to_string()));
    const view = new WebKit2.WebView({
      web_context: this.#context,
      user_content_manager: content,
      settings: this.#settings,
    });
    return new Page(view, events);
  }
}

export interface PageEvents {
  said(message: string): void;
  loaded(url: string, error: string | null): void;
  gone(reason: string): void;
}

export class Page {
  readonly view: WebKit2.WebView;

  constructor(view: WebKit2.WebView, events: PageEvents) {
    this.view = view;
    view.connect('load-changed', (_, event: number) => {
      if (event === WebKit2.LoadEvent.FINISHED) events.loaded(view.get_uri() ?? '', null);
    });
    view.connect('load-failed', (_, _event: number, url: string, error: GLib.Error) => {
      events.loaded(url, error.message);
      return true;
    });
    view.connect('web-process-terminated', (_, reason: number) => events.gone(String(reason)));
  }

  load(url: string): void {
    this.view.load_uri(url);
  }

  reload(): void {
    this.view.reload();
  }

  /** `message` is JSON. */
  tell(message: string): void {
    this.view.evaluate_javascript(`vantrelReceive(${message})`, -1, bridgeWorld, null, null, null);
  }

  makeTransparent(): void {
    const clear = new Gdk.RGBA();
    clear.parse('rgba(0,0,0,0)');
    this.view.set_background_color(clear);
  }
}
