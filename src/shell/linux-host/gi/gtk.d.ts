/** The few calls of GTK and what lies under it that the host uses. */

declare module 'cairo' {
  namespace cairo {
    class Region {
      unionRectangle(rectangle: { x: number; y: number; width: number; height: number }): void;
      union(other: Region): void;
      xor(other: Region): void;
      numRectangles(): number;
      getRectangle(index: number): { x: number; y: number; width: number; height: number };
    }
    class Context {
      constructor(surface: Surface);
      setOperator(operator: number): void;
      setSourceRGBA(red: number, green: number, blue: number, alpha: number): void;
      rectangle(x: number, y: number, width: number, height: number): void;
      fill(): void;
      setSourceSurface(surface: Surface, x: number, y: number): void;
      paint(): void;
      $dispose(): void;
    }
    const Operator: Record<'SOURCE' | 'CLEAR' | 'OVER' | 'DEST_OVER', number>;
    interface Surface {}
    const Format: { A8: number };
    class ImageSurface implements Surface {
      constructor(format: number, width: number, height: number);
      setDeviceScale(x: number, y: number): void;
      getWidth(): number;
      getHeight(): number;
    }
  }
  export default cairo;
}

declare module 'gi://GObject?version=2.0' {
  const GObject: { registerClass<Class>(about: { GTypeName: string }, widget: Class): Class };
  export default GObject;
}

declare module 'gi://GdkPixbuf?version=2.0' {
  import type Gio from 'gi://Gio?version=2.0';

  namespace GdkPixbuf {
    interface Pixbuf {
      get_width(): number;
      get_height(): number;
      get_rowstride(): number;
      get_pixels(): Uint8Array;
      save_to_bufferv(type: string, keys: string[], values: string[]): [saved: boolean, data: Uint8Array];
      add_alpha(replace: boolean, red: number, green: number, blue: number): Pixbuf;
    }
    const Pixbuf: { new_from_stream(stream: Gio.InputStream, cancellable: null): Pixbuf };
  }
  export default GdkPixbuf;
}

declare module 'gi://Gdk?version=3.0' {
  import type GdkPixbuf from 'gi://GdkPixbuf?version=2.0';
  import type cairo from 'cairo';

  namespace Gdk {
    interface Rectangle {
      x: number;
      y: number;
      width: number;
      height: number;
    }
    const Rectangle: new (properties: Rectangle) => Rectangle;
    const Gravity: Record<'NORTH_WEST' | 'SOUTH_EAST', number>;
    class RGBA {
      parse(color: string): boolean;
    }
    interface Monitor {
      get_geometry(): Rectangle;
      get_workarea(): Rectangle;
      get_scale_factor(): number;
      get_model(): string | null;
      is_primary(): boolean;
    }
    interface Device {}
    interface DragContext {
      get_selected_action(): number;
    }
    function drag_status(drag: DragContext, action: number, time: number): void;
    const ModifierType: Record<
      'BUTTON1_MASK' | 'BUTTON2_MASK' | 'BUTTON3_MASK' | 'CONTROL_MASK' | 'SHIFT_MASK' | 'MOD1_MASK',
      number
    >;
    interface Display {
      get_n_monitors(): number;
      get_monitor(index: number): Monitor;
      get_default_screen(): Screen;
      get_app_launch_context(): { setenv(variable: string, value: string): void; unsetenv(variable: string): void };
      get_default_seat(): { get_pointer(): Device };
    }
    const Display: { get_default(): Display | null };
    interface Visual {}
    interface Screen {
      get_rgba_visual(): Visual | null;
      is_composited(): boolean;
      get_window_manager_name(): string;
      get_resolution(): number;
      connect(signal: string, listener: () => void): number;
      disconnect(id: number): void;
    }
    interface Event {
      get_root_coords(): [known: boolean, x: number, y: number];
      get_state(): [known: boolean, keysAndButtons: number];
      get_keyval(): [known: boolean, key: number];
      set_device(device: Device): void;
      copy(): Event;
    }
    const EventType: { BUTTON_RELEASE: number };
    const Event: { new: (type: number) => Event };
    const WMFunction: Record<'RESIZE' | 'MOVE' | 'MINIMIZE' | 'MAXIMIZE' | 'CLOSE', number>;
    function set_allowed_backends(names: string): void;
    const EventMask: { PROPERTY_CHANGE_MASK: number };
    function get_default_root_window(): Window;
    const WindowHints: Record<'MIN_SIZE' | 'MAX_SIZE', number>;
    const WindowState: { FULLSCREEN: number };
    const WindowTypeHint: { DOCK: number };
    interface DrawingContext {
      get_cairo_context(): cairo.Context;
    }
    interface Window {
      get_state(): number;
      get_origin(): [known: number, x: number, y: number];
      get_position(): [x: number, y: number];
      get_device_position(device: Device): [child: Window | null, x: number, y: number, state: number];
      get_width(): number;
      get_height(): number;
      get_events(): number;
      set_events(events: number): void;
      set_user_data(widget: object): void;
      begin_draw_frame(region: cairo.Region): DrawingContext;
      end_draw_frame(frame: DrawingContext): void;
      set_functions(functions: number): void;
      set_geometry_hints(hints: Geometry, mask: number): void;
      move_resize(x: number, y: number, width: number, height: number): void;
      resize(width: number, height: number): void;
      set_transient_for(parent: Window): void;
      set_group(leader: Window): void;
      set_type_hint(hint: number): void;
      raise(): void;
      restack(sibling: Window, above: boolean): void;
      set_shadow_width(left: number, right: number, top: number, bottom: number): void;
    }
    class Geometry {
      min_width: number;
      min_height: number;
      max_width: number;
      max_height: number;
    }
    function pixbuf_get_from_window(
      window: Window,
      x: number,
      y: number,
      width: number,
      height: number,
    ): GdkPixbuf.Pixbuf | null;
    function pixbuf_get_from_surface(
      surface: cairo.ImageSurface,
      x: number,
      y: number,
      width: number,
      height: number,
    ): GdkPixbuf.Pixbuf;
    function cairo_region_create_from_surface(surface: cairo.Surface): cairo.Region;
    function cairo_get_clip_rectangle(context: cairo.Context): [anything: boolean, place: Rectangle];
    function cairo_surface_create_from_pixbuf(pixbuf: GdkPixbuf.Pixbuf, scale: number, window: null): cairo.Surface;
  }
  export default Gdk;
}

declare module 'gi://GdkX11?version=3.0' {
  import type Gdk from 'gi://Gdk?version=3.0';

  namespace GdkX11 {
    interface X11Window extends Gdk.Window {
      set_user_time(time: number): void;
    }
    function x11_get_server_time(window: Gdk.Window): number;
  }
  export default GdkX11;
}

declare module 'gi://Gtk?version=3.0' {
  import type Gdk from 'gi://Gdk?version=3.0';
  import type GdkPixbuf from 'gi://GdkPixbuf?version=2.0';
  import type cairo from 'cairo';

  namespace Gtk {
    class Widget {
      connect<Details extends unknown[]>(
        signal: string,
        listener: (self: this, ...details: Details) => unknown,
      ): number;
      /** Runs when the widget itself has done what belongs to the signal. */
      connect_after(signal: string, listener: () => void): number;
      emit(signal: string, ...details: unknown[]): unknown;
      /** Sends the event to the widget. */
      event(event: Gdk.Event): boolean;
      disconnect(id: number): void;
      show(): void;
      show_all(): void;
      hide(): void;
      destroy(): void;
      queue_draw_area(x: number, y: number, width: number, height: number): void;
      get_visible(): boolean;
      get_mapped(): boolean;
      get_toplevel(): Widget;
      get_allocated_width(): number;
      get_allocated_height(): number;
      get_window(): Gdk.Window | null;
      get_screen(): Gdk.Screen;
      get_scale_factor(): number;
      set_visual(visual: Gdk.Visual): void;
      set_app_paintable(on: boolean): void;
      set_opacity(opacity: number): void;
    }
    interface SelectionData {
      get_uris(): string[] | null;
    }
    class Invisible extends Widget {
      realize(): void;
    }
    const WindowType: { TOPLEVEL: number; POPUP: number };
    class Window extends Widget {
      static set_default_icon(icon: GdkPixbuf.Pixbuf): void;
      readonly is_active: boolean;
      constructor(properties?: Record<string, unknown>);
      add(child: Widget): void;
      move(x: number, y: number): void;
      resize(width: number, height: number): void;
      get_position(): [x: number, y: number];
      get_size(): [width: number, height: number];
      present_with_time(time: number): void;
      close(): void;
      stick(): void;
      unstick(): void;
      fullscreen_on_monitor(screen: Gdk.Screen, monitor: number): void;
      set_title(title: string): void;
      readonly accept_focus: boolean;
      readonly decorated: boolean;
      set_keep_above(on: boolean): void;
      set_geometry_hints(widget: null, geometry: Gdk.Geometry, mask: number): void;
      shape_combine_region(region: cairo.Region | null): void;
      input_shape_combine_region(region: cairo.Region | null): void;
    }
    const Settings: {
      get_default(): { connect(signal: string, listener: () => void): number; disconnect(id: number): void };
    };
    class WindowGroup {
      add_window(window: Window): void;
    }
    class Dialog extends Window {
      add_button(label: string, answer: number): Widget;
      response(answer: number): void;
      stop_emission_by_name(signal: string): void;
      set_default_response(answer: number): void;
      set_modal(on: boolean): void;
      set_transient_for(parent: Window | null): void;
    }
    class MessageDialog extends Dialog {}
    const MessageType: Record<'OTHER' | 'INFO' | 'WARNING' | 'ERROR' | 'QUESTION', number>;
    const ResponseType: Record<'ACCEPT' | 'CANCEL', number>;
    const FileChooserAction: Record<'SAVE' | 'SELECT_FOLDER', number>;
    class FileFilter {
      set_name(name: string): void;
      add_pattern(pattern: string): void;
    }
    class FileChooserDialog extends Dialog {
      add_filter(filter: FileFilter): void;
      get_current_name(): string;
      get_filename(): string | null;
      set_create_folders(on: boolean): void;
      set_current_folder(path: string): boolean;
      set_current_name(name: string): void;
      set_do_overwrite_confirmation(on: boolean): void;
      set_extra_widget(widget: Widget): void;
    }
    class Label extends Widget {
      constructor(properties: { label: string; wrap: boolean });
    }
    class MenuItem extends Widget {
      constructor(properties: { label: string; sensitive: boolean });
    }
    class SeparatorMenuItem extends Widget {}
    class Menu extends Widget {
      append(item: Widget): void;
      attach_to_widget(widget: Widget, detached: null): void;
      popup_at_rect(
        window: Gdk.Window,
        place: Gdk.Rectangle,
        corner: number,
        menuCorner: number,
        event: Gdk.Event | null,
      ): void;
    }
    interface Clipboard {
      set_text(text: string, length: number): void;
      set_can_store(targets: null): void;
      store(): void;
    }
    const Clipboard: { get_default(display: Gdk.Display): Clipboard };
    const STOCK_CANCEL: string;
    const STOCK_OPEN: string;
    const STOCK_SAVE: string;
    function init_check(args: null): [worked: boolean, ...unknown[]];
    function main(): void;
  }
  export default Gtk;
}
