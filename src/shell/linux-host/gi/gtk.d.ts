/** The few calls of GTK and what lies under it that the host uses. */

declare module 'cairo' {
  namespace cairo {
    class Region {}
    class Context {
      scale(x: number, y: number): void;
      setOperator(operator: number): void;
      paint(): void;
      $dispose(): void;
    }
    const Operator: { SOURCE: number };
  }
  export default cairo;
}

declare module 'gi://GdkPixbuf?version=2.0' {
  namespace GdkPixbuf {
    interface Pixbuf {
      get_width(): number;
    }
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
    class RGBA {
      parse(color: string): boolean;
    }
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
    interface Visual {}
    interface Screen {
      get_rgba_visual(): Visual | null;
      is_composited(): boolean;
    }
    interface Event {
      get_root_coords(): [known: boolean, x: number, y: number];
    }
    const WMFunction: Record<'RESIZE' | 'MOVE' | 'MINIMIZE' | 'MAXIMIZE' | 'CLOSE', number>;
    const WindowHints: Record<'MIN_SIZE' | 'MAX_SIZE', number>;
    interface Window {
      set_functions(functions: number): void;
      set_transient_for(parent: Window): void;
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
    ): GdkPixbuf.Pixbuf;
    function cairo_set_source_pixbuf(context: cairo.Context, pixbuf: GdkPixbuf.Pixbuf, x: number, y: number): void;
  }
  export default Gdk;
}

declare module 'gi://GdkX11?version=3.0' {
  import type Gdk from 'gi://Gdk?version=3.0';

  const GdkX11: { x11_get_server_time(window: Gdk.Window): number };
  export default GdkX11;
}

declare module 'gi://Gtk?version=3.0' {
  import type Gdk from 'gi://Gdk?version=3.0';
  import type cairo from 'cairo';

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
      get_visible(): boolean;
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
    const WindowType: { TOPLEVEL: number; POPUP: number };
    class Window extends Widget {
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
      set_title(title: string): void;
      set_keep_above(on: boolean): void;
      set_geometry_hints(widget: null, geometry: Gdk.Geometry, mask: number): void;
      input_shape_combine_region(region: cairo.Region | null): void;
    }
    function init_check(args: null): [worked: boolean, ...unknown[]];
    function main(): void;
  }
  export default Gtk;
}
