/** The few calls of GLib and its system services that the host uses. */

declare module 'gi://GLib?version=2.0' {
  namespace GLib {
    const PRIORITY_DEFAULT: number;
    const SpawnFlags: Record<'SEARCH_PATH' | 'STDOUT_TO_DEV_NULL' | 'STDERR_TO_DEV_NULL', number>;
    const SOURCE_REMOVE: false;
    const SOURCE_CONTINUE: true;
    // biome-ignore lint/suspicious/noShadowRestrictedNames: its name in GLib
    class Error extends globalThis.Error {
      constructor(domain: number, code: number, message: string);
      matches(domain: number, code: number): boolean;
    }
    class Variant {
      constructor(signature: string, value: unknown);
      recursiveUnpack(): unknown;
    }
    class Bytes {
      constructor(data: Uint8Array);
      get_size(): number;
    }
    function dgettext(domain: string, text: string): string;
    function markup_escape_text(text: string, length: number): string;
    const UserDirectory: Record<'DIRECTORY_DOCUMENTS', number>;
    function get_user_special_dir(directory: number): string | null;
    function get_home_dir(): string;
    const FileTest: Record<'IS_DIR', number>;
    function file_test(path: string, test: number): boolean;
    function path_get_basename(path: string): string;
    function path_get_dirname(path: string): string;
    /** In microseconds, whatever the user does to the clock. */
    function get_monotonic_time(): number;
    function timeout_add(priority: number, milliseconds: number, run: () => boolean): number;
    function source_remove(id: number): boolean;
    function base64_encode(data: Uint8Array): string;
    function base64_decode(text: string): Uint8Array;
    function set_prgname(name: string): void;
    function set_application_name(name: string): void;
    function setenv(variable: string, value: string, overwrite: boolean): boolean;
    function getenv(variable: string): string | null;
    function unsetenv(variable: string): void;
    function file_get_contents(path: string): [boolean, Uint8Array];
    function canonicalize_filename(path: string, relativeTo: null): string;
    function filename_to_uri(path: string, host: null): string;
    function filename_from_uri(uri: string): [path: string, host: string | null];
  }
  export default GLib;
}

declare module 'gi://Gio?version=2.0' {
  import type GLib from 'gi://GLib?version=2.0';

  namespace Gio {
    interface AsyncResult {}
    interface Task extends AsyncResult {
      had_error(): boolean;
    }
    interface InputStream {}
    interface OutputStream {}
    class UnixInputStream implements InputStream {
      constructor(properties: { fd: number; close_fd: boolean });
      close(cancellable: null): void;
    }
    const UnixFDList: { new: () => { append(fd: number): number; get(index: number): number } };
    class UnixOutputStream implements OutputStream {
      constructor(properties: { fd: number; close_fd: boolean });
    }
    class DataInputStream implements InputStream {
      constructor(properties: { base_stream: InputStream });
      read_line_async(priority: number, cancellable: null, done: (self: unknown, result: AsyncResult) => void): void;
      read_line_finish_utf8(result: AsyncResult): [line: string | null, length: number];
    }
    class DataOutputStream implements OutputStream {
      constructor(properties: { base_stream: OutputStream });
      put_string(text: string, cancellable: null): boolean;
    }
    interface DBusConnection {
      call(
        name: string,
        path: string,
        face: string,
        method: string,
        args: GLib.Variant | null,
        answer: null,
        flags: number,
        timeout: number,
        cancellable: null,
        done: (self: DBusConnection, result: AsyncResult) => void,
      ): void;
      call_finish(result: AsyncResult): GLib.Variant;
      signal_subscribe(
        sender: string | null,
        face: string | null,
        signal: string,
        path: string | null,
        first: null,
        flags: number,
        listener: (...details: SignalDetails) => void,
      ): number;
    }
    type SignalDetails = [
      connection: DBusConnection,
      sender: string,
      path: string,
      face: string,
      signal: string,
      details: GLib.Variant,
    ];
    interface DBusExportedObject {
      export(connection: DBusConnection, path: string): void;
      unexport(): void;
      emit_signal(name: string, details: GLib.Variant | null): void;
    }
    function bus_get(type: number, cancellable: null, done: (source: unknown, result: AsyncResult) => void): void;
    function bus_get_finish(result: AsyncResult): DBusConnection;
    const DBusExportedObject: { wrapJSObject(face: string, implementation: object): DBusExportedObject };
    const DBusCallFlags: { NONE: number };
    const DBusSignalFlags: { NONE: number };
    const BusType: Record<'SESSION' | 'SYSTEM', number>;
    const BusNameOwnerFlags: { NONE: number };
    const BusNameWatcherFlags: { NONE: number };
    function bus_own_name_on_connection(
      connection: DBusConnection,
      name: string,
      flags: number,
      acquired: null,
      lost: null,
    ): number;
    function bus_unown_name(id: number): void;
    function bus_watch_name_on_connection(
      connection: DBusConnection,
      name: string,
      flags: number,
      appeared: () => void,
      vanished: null,
    ): number;
    function bus_unwatch_name(id: number): void;
    class Credentials {
      get_unix_pid(): number;
    }
    interface Subprocess {
      wait(cancellable: null): boolean;
      get_successful(): boolean;
    }
    const Subprocess: { new: (command: string[], flags: number) => Subprocess };
    const SubprocessFlags: { STDERR_SILENCE: number };
    interface DesktopAppInfo {
      launch_uris_as_manager(uris: string[], context: object, flags: number, setUp: null, started: null): boolean;
    }
    const MemoryInputStream: { new_from_bytes(bytes: GLib.Bytes): InputStream };
    interface File {
      read(cancellable: null): InputStream;
      query_info(attributes: string, flags: number, cancellable: null): { get_size(): number };
      resolve_relative_path(path: string): File;
      has_prefix(folder: File): boolean;
      get_basename(): string;
      query_default_handler_async(
        priority: number,
        cancellable: null,
        done: (source: unknown, result: AsyncResult) => void,
      ): void;
      query_default_handler_finish(result: AsyncResult): DesktopAppInfo;
    }
    const File: { new_for_path(path: string): File; new_for_uri(uri: string): File };
    const FileQueryInfoFlags: { NONE: number };
    function io_error_quark(): number;
    const IOErrorEnum: { NOT_FOUND: number };
  }
  export default Gio;
}

declare module 'system' {
  const system: { exit(code: number): never; gc(): void; programArgs: string[] };
  export default system;
}

declare const printerr: (...values: unknown[]) => void;

declare class TextDecoder {
  decode(data: Uint8Array): string;
}
