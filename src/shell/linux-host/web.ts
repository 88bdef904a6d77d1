import GLib from 'gi://GLib?version=2.0';
import WebKit2 from 'gi://WebKit2?version=4.1';
import type { SchemePrivileges, SchemeRequest, WindowOptions } from '../desktop.ts';
import { emptyPage, pageScheme } from '../pageAddresses.ts';
import { withoutCard } from './launcher.ts';
import { Page, type PageEvents } from './page.ts';
import type { SchemeReply } from './protocol.ts';
import { answer, refuse } from './schemeAnswers.ts';
import { servePages } from './servePages.ts';
import { TellingView } from './tellingView.ts';

const read = (path: string): string => new TextDecoder().decode(GLib.file_get_contents(path)[1]);

// Without this WebKit sets up the graphics card even if it never uses it, and takes twice as long to start.
GLib.setenv(withoutCard, '1', true);

interface Sheet {
  view: TellingView;
  content: WebKit2.UserContentManager;
}

/** Creates pages, which share settings and schemes. WebKit stores nothing of them on the disk. */
export class Web {
  readonly #context = WebKit2.WebContext.new_ephemeral();
  readonly #settings = new WebKit2.Settings({
    // For the few shapes of a pet the way to a graphics card costs more than drawing them here, above all if it is emulated.
    hardware_acceleration_policy: WebKit2.HardwareAccelerationPolicy.NEVER,
    enable_page_cache: false,
    enable_webgl: false,
    enable_media_stream: false,
  });
  readonly #programFolder: string;
  /** An empty page for the first window, created at the start because its process takes a while to come up. */
  #spare: Sheet | undefined;
  /** The page of the last transparent window. */
  #clear: WebKit2.WebView | undefined;

  /** `programFolder` holds this program and the scripts that run inside of pages. */
  constructor(given: { programFolder: string; pages: string; hasSandbox: boolean }) {
    const { programFolder, pages, hasSandbox } = given;
    this.#programFolder = programFolder;
    this.#context.set_sandbox_enabled(hasSandbox);
    this.#trust(pageScheme, { secure: true, supportFetchAPI: true });
    this.#context.register_uri_scheme(pageScheme, servePages(pages));
    this.#spare = this.#createSheet();
    this.#spare.view.load_uri(emptyPage);
  }

  createPage({ bridge, devTools = false, transparent = false }: WindowOptions, events: PageEvents): Page {
    // Transparent windows are small: one process for all of them takes half the memory.
    const { view, content } = this.#spare ?? this.#createSheet(transparent ? this.#clear : undefined);
    this.#spare = undefined;
    if (transparent) this.#rememberClear(view);
    const { TOP_FRAME } = WebKit2.UserContentInjectedFrames;
    const { START } = WebKit2.UserScriptInjectionTime;
    const own = (name: string) => read(`${this.#programFolder}/${name}.js`);
    content.add_script(WebKit2.UserScript.new(own('pageWorld'), TOP_FRAME, START, null, null));
    for (const script of [own('bridgeWorld'), read(bridge)])
      content.add_script(WebKit2.UserScript.new_for_world(script, TOP_FRAME, START, Page.bridgeWorld, null, null));
    const page = new Page(view, content, events);
    // The developer tools open from WebKit's own context menu. Users never see that.
    if (devTools) this.#settings.enable_developer_extras = true;
    else view.connect('context-menu', () => true);
    return page;
  }

  /** The page lives in the process of the related one, if there is one. */
  #createSheet(related?: WebKit2.WebView): Sheet {
    const content = new WebKit2.UserContentManager();
    const view = new TellingView({
      ...(related ? { related_view: related } : { web_context: this.#context }),
      user_content_manager: content,
      settings: this.#settings,
    });
    return { view, content };
  }

  #rememberClear(view: WebKit2.WebView): void {
    this.#clear = view;
    view.connect('destroy', () => {
      if (this.#clear === view) this.#clear = undefined;
    });
  }

  /** Has `serve` answer all requests to this scheme. */
  addScheme(
    scheme: string,
    privileges: SchemePrivileges,
    serve: (request: SchemeRequest) => Promise<SchemeReply>,
  ): void {
    this.#trust(scheme, privileges);
    this.#context.register_uri_scheme(scheme, async (request) => {
      try {
        answer(request, await serve({ method: request.get_http_method(), url: request.get_uri() }));
      } catch (error) {
        refuse(request, error);
      }
    });
  }

  #trust(scheme: string, { secure, supportFetchAPI }: SchemePrivileges): void {
    const security = this.#context.get_security_manager();
    if (secure) security.register_uri_scheme_as_secure(scheme);
    if (supportFetchAPI) security.register_uri_scheme_as_cors_enabled(scheme);
  }
}
