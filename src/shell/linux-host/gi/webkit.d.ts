/** The few calls of WebKit that the host uses. */

declare module 'gi://Soup?version=3.0' {
  namespace Soup {
    const MessageHeadersType: { RESPONSE: number };
    class MessageHeaders {
      constructor(type: number);
      append(name: string, value: string): void;
    }
  }
  export default Soup;
}

declare module 'gi://WebKit2?version=4.1' {
  import type Gdk from 'gi://Gdk?version=3.0';
  import type Gio from 'gi://Gio?version=2.0';
  import type GLib from 'gi://GLib?version=2.0';
  import type Gtk from 'gi://Gtk?version=3.0';
  import type Soup from 'gi://Soup?version=3.0';
  import type cairo from 'cairo';

  namespace WebKit2 {
    const UserContentInjectedFrames: { TOP_FRAME: number };
    const UserScriptInjectionTime: { START: number };
    const HardwareAccelerationPolicy: { NEVER: number };
    const LoadEvent: { STARTED: number; FINISHED: number };
    const NetworkError: { CANCELLED: number };
    const SnapshotRegion: { VISIBLE: number };
    const SnapshotOptions: Record<'TRANSPARENT_BACKGROUND' | 'INCLUDE_SELECTION_HIGHLIGHTING', number>;
    const PermissionState: { DENIED: number };
    const PolicyDecisionType: { NAVIGATION_ACTION: number; NEW_WINDOW_ACTION: number };
    function network_error_quark(): number;

    interface UserScript {}
    const UserScript: {
      new_for_world(source: string, frames: number, time: number, world: string, allow: null, block: null): UserScript;
      new: (source: string, frames: number, time: number, allow: null, block: null) => UserScript;
    };
    const UserStyleLevel: { USER: number };
    interface UserStyleSheet {}
    const UserStyleSheet: {
      new: (source: string, frames: number, level: number, allow: null, block: null) => UserStyleSheet;
    };
    interface ScriptValue {
      to_string(): string;
    }
    class UserContentManager {
      connect(signal: string, listener: (self: this, result: { get_js_value(): ScriptValue }) => void): number;
      add_script(script: UserScript): void;
      add_style_sheet(sheet: UserStyleSheet): void;
      remove_all_style_sheets(): void;
      register_script_message_handler_in_world(name: string, world: string): boolean;
    }
    class Settings {
      enable_developer_extras: boolean;
      constructor(properties: Record<string, unknown>);
    }
    interface PolicyDecision {
      use(): void;
      ignore(): void;
      get_navigation_action(): { get_request(): { get_uri(): string } };
    }
    interface ScriptDialog {
      ref(): ScriptDialog;
      close(): void;
      get_dialog_type(): number;
      get_message(): string;
      confirm_set_confirmed(confirmed: boolean): void;
    }
    const ScriptDialogType: Record<'ALERT' | 'CONFIRM' | 'PROMPT' | 'BEFORE_UNLOAD_CONFIRM', number>;
    interface URISchemeRequest {
      get_uri(): string;
      get_path(): string;
      get_http_method(): string;
      finish_with_response(response: URISchemeResponse): void;
      finish_error(error: GLib.Error): void;
    }
    class URISchemeResponse {
      constructor(properties: { stream: Gio.InputStream; stream_length: number });
      set_status(status: number, reason: string | null): void;
      set_content_type(type: string): void;
      set_http_headers(headers: Soup.MessageHeaders): void;
    }
    interface WebContext {
      set_sandbox_enabled(on: boolean): void;
      register_uri_scheme(scheme: string, serve: (request: URISchemeRequest) => void): void;
      get_security_manager(): {
        register_uri_scheme_as_secure(scheme: string): void;
        register_uri_scheme_as_cors_enabled(scheme: string): void;
      };
    }
    const WebContext: { new_ephemeral(): WebContext };
    class WebView extends Gtk.Widget {
      constructor(properties: Record<string, unknown>);
      get_uri(): string | null;
      load_uri(uri: string): void;
      reload(): void;
      terminate_web_process(): void;
      get_zoom_level(): number;
      set_zoom_level(level: number): void;
      set_background_color(color: Gdk.RGBA): void;
      execute_editing_command(command: string): void;
      /** What the view draws by itself, also when a handler of `draw` has taken over. */
      vfunc_draw(context: cairo.Context): boolean;
      vfunc_queue_draw_region(region: cairo.Region): void;
      call_async_javascript_function(
        body: string,
        length: number,
        args: null,
        world: string | null,
        source: string | null,
        cancellable: null,
        done: (self: WebView, result: Gio.AsyncResult) => void,
      ): void;
      call_async_javascript_function_finish(result: Gio.AsyncResult): { to_string(): string };
      get_snapshot(
        region: number,
        options: number,
        cancellable: null,
        done: (self: WebView, result: Gio.Task) => void,
      ): void;
      get_snapshot_finish(result: Gio.Task): cairo.ImageSurface;
      evaluate_javascript(
        script: string,
        length: number,
        world: string | null,
        source: string | null,
        cancellable: null,
        done: ((self: WebView, result: Gio.AsyncResult) => void) | null,
      ): void;
    }
  }
  export default WebKit2;
}
