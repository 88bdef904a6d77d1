/** The few calls of GLib, GTK and WebKit that the host uses. */

declare module 'gi://GLib?version=2.0' {
  namespace GLib {
    const PRIORITY_DEFAULT: number;
    const SOURCE_REMOVE: false;
    const SOURCE_CONTINUE: true;
    // biome-ignore lint/suspicious/noShadowRestrictedNames: its name in GLib
    class Error extends globalThis.Error {
      constructor(domain: number, code: number, message: string);
      matches(domain: number, code: number): boolean;
    }
    class Bytes {
      constructor(data: Uint8Array);
      get_size(): number;
    }
    class Variant {
      constructor(signature: string, value: unknown);
      deepUnpack(): unknown;
      recursiveUnpack(): unknown;
    }
    function timeout_add(priority: number, milliseconds: number, run: () => boolean): number;
    function idle_add(priority: number, run: () => boolean): number;
    function source_remove(id: number): boolean;
    function base64_decode(text: string): Uint8Array;
    function base64_encode(data: Uint8Array): string;
    function get_monotonic_time(): number;
    function file_get_contents(path: string): [boolean, Uint8Array];
    function canonicalize_filename(path: string, relativeTo: null): string;
    function filename_from_uri(uri: string): [string, string | null];
    function log_set_writer_func(writer: null): void;
  }
  export default GLib;
}

declare module 'gi://Gio?version=2.0' {
  import type GLib from 'gi://GLib?version=2.0';

  namespace Gio {
    interface AsyncResult {}
    interface InputStream {}
    interface OutputStream {}
    class UnixInputStream implements InputStream {
      constructor(properties: { fd: number; close_fd: boolean });
    }
    class UnixOutputStream implements OutputStream {
      constructor(properties: { fd: number; close_fd: boolean });
    }
    class DataInputStream implements InputStream {
      constructor(properties: { base_stream: InputStream });
      read_line_async(priority: number, cancellable: null, done: (self: unknown, result: AsyncResult) => void): void;
      read_line_finish_utf8(result: AsyncResult): [string | null, number];
    }
    class DataOutputStream implements OutputStream {
      constructor(properties: { base_stream: OutputStream });
      put_string(text: string, cancellable: null): boolean;
    }
    const MemoryInputStream: { new_from_bytes(bytes: GLib.Bytes): InputStream };
    interface File {
      read(cancellable: null): InputStream;
      query_info(attributes: string, flags: number, cancellable: null): { get_size(): number };
      resolve_relative_path(path: string): File;
      has_prefix(folder: File): boolean;
      get_basename(): string;
    }
    const FileQueryInfoFlags: { NONE: number };
    const File: { new_for_path(path: string): File };
    function io_error_quark(): number;
    const IOErrorEnum: { NOT_FOUND: number; CANCELLED: number };
  }
  export default Gio;
}

declare module 'gi://Gdk?version=3.0' {
  namespace Gdk {
    interface Rectangle {
      x: number;
      y: number;
      width: number;
      height: number;
    }
    class RGBA {
      parse(color: string): boolean;
    }
    interface Visual {}
    interface Monitor {
      get_geometry(): Rectangle;
      get_workarea(): Rectangle;
      get_scale_factor(): number;
    }
    interface Device {
      get_position(): [screen: unknown, x: number, y: number];
    }
    interface Display {
      get_n_monitors(): number;
      get_monitor(index: number): Monitor;
      get_primary_monitor(): Monitor | null;
      get_default_seat(): { get_pointer(): Device };
    }
    const Display: { get_default(): Display | null };
    interface Window {
      get_origin(): [unknown, x: number, y: number];
      raise(): void;
    }
    interface Screen {
      get_rgba_visual(): Visual | null;
    }
  }
  export default Gdk;
}

declare module 'gi://Gtk?version=3.0' {
  import type Gdk from 'gi://Gdk?version=3.0';

  namespace Gtk {
    class Widget {
      connect<Details extends unknown[]>(
        signal: string,
        listener: (self: this, ...details: Details) => unknown,
      ): number;
      disconnect(id: number): void;
      show(): void;
      hide(): void;
      destroy(): void;
      get_window(): Gdk.Window | null;
      get_screen(): Gdk.Screen;
      set_visual(visual: Gdk.Visual): void;
      set_app_paintable(on: boolean): void;
      get_allocated_width(): number;
      get_allocated_height(): number;
      grab_focus(): void;
    }
    const WindowType: { TOPLEVEL: number; POPUP: number };
    class Window extends Widget {
      readonly is_active: boolean;
      constructor(properties?: Record<string, unknown>);
      add(child: Widget): void;
      move(x: number, y: number): void;
      resize(width: number, height: number): void;
      get_position(): [x: number, y: number];
      get_size(): [width: number, height: number];
      present(): void;
      close(): void;
      stick(): void;
      unstick(): void;
      set_title(title: string): void;
      set_keep_above(on: boolean): void;
      set_accept_focus(on: boolean): void;
      set_focus_on_map(on: boolean): void;
      input_shape_combine_region(region: unknown): void;
    }
    function init_check(args: null): [boolean, ...unknown[]];
    function main(): void;
    function main_quit(): void;
  }
  export default Gtk;
}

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

  namespace WebKit2 {
    const UserContentInjectedFrames: { TOP_FRAME: number };
    const UserScriptInjectionTime: { START: number };
    const HardwareAccelerationPolicy: { NEVER: number };
    const LoadEvent: { STARTED: number; REDIRECTED: number; COMMITTED: number; FINISHED: number };
    const PolicyDecisionType: { NAVIGATION_ACTION: number; NEW_WINDOW_ACTION: number; RESPONSE: number };
    interface UserScript {}
    const UserScript: {
      new_for_world(source: string, frames: number, time: number, world: string, allow: null, block: null): UserScript;
      'new'(source: string, frames: number, time: number, allow: null, block: null): UserScript;
    };
    interface JavascriptResult {
      get_js_value(): { to_string(): string };
    }
    class UserContentManager {
      add_script(script: UserScript): void;
      register_script_message_handler_in_world(name: string, world: string): boolean;
      connect(signal: string, listener: (self: this, result: JavascriptResult) => void): number;
    }
    class Settings {
      constructor(properties: Record<string, unknown>);
    }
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
    class WebContext {
      static new_ephemeral(): WebContext;
      set_sandbox_enabled(on: boolean): void;
      register_uri_scheme(scheme: string, serve: (request: URISchemeRequest) => void): void;
      get_security_manager(): {
        register_uri_scheme_as_secure(scheme: string): void;
        register_uri_scheme_as_cors_enabled(scheme: string): void;
      };
    }
    class WebView extends Gtk.Widget {
      constructor(properties: Record<string, unknown>);
      readonly title: string | null;
      get_uri(): string | null;
      load_uri(uri: string): void;
      reload(): void;
      set_background_color(color: Gdk.RGBA): void;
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

declare module 'cairo' {
  const cairo: { Region: new () => unknown };
  export default cairo;
}

declare module 'system' {
  const system: { exit(code: number): never; programArgs: string[] };
  export default system;
}

declare const printerr: (...values: unknown[]) => void;
declare class TextDecoder {
  decode(data: Uint8Array): string;
}
declare class TextEncoder {
  encode(text: string): Uint8Array;
}
