import Gdk from 'gi://Gdk?version=3.0';
import GdkX11 from 'gi://GdkX11?version=3.0';
import GLib from 'gi://GLib?version=2.0';
import Gtk from 'gi://Gtk?version=3.0';
import cairo from 'cairo';
import type { Rectangle, Size, TopLevel, WindowOptions } from '../desktop.ts';
import { ClearPage } from './clearPage.ts';
import { followScale, fromGtk, toGtk } from './density.ts';
import { readCursor } from './displays.ts';
import { regionOf } from './drawing.ts';
import { coverDisplay } from './fullScreen.ts';
import { contains, sameRectangle, sameSize } from './geometry.ts';
import { InputRegion } from './inputRegion.ts';
import { Outline } from './outline.ts';
import type { Page } from './page.ts';
import { isPointerKnown, lookUnderPointer } from './pointerTarget.ts';
import { PointerWatch } from './pointerWatch.ts';
import type { WindowState } from './protocol.ts';
import { Resizing } from './resizing.ts';
import { makeTransparent } from './transparent.ts';
import { slowWanderingPointer } from './wanderingPointer.ts';
import { limitSize, limitUser } from './windowLimits.ts';

/** Milliseconds without a move after which a window rests, and its place is read. */
const settled = 100;
/** Milliseconds that a busy window manager may need to place a window. */
const obeyed = 1000;
/** Milliseconds after which a window manager has usually resized a window. */
const rescaled = 200;
/** Larger than any window. */
const everywhere = regionOf({ x: 0, y: 0, width: 10_000, height: 10_000 });

export interface WindowEvents {
  /** The user or the window manager has moved the window. `turn` is the last change by main that it had carried out. */
  moved(turn: number, bounds: Rectangle): void;
  /** The window manager shows the window. */
  mapped(): void;
  focused(focused: boolean): void;
  /** The pointer has entered the window or left it. */
  crossed(): void;
  closed(): void;
}

/** A window of the desktop with one page in it. */
export class HostWindow {
  readonly page: Page;
  /** The last press of a button or key. */
  lastInput: Gdk.Event | null = null;
  readonly #window: Gtk.Window;
  readonly #options: WindowOptions;
  readonly #events: WindowEvents;
  readonly #state: WindowState;
  /** Only for transparent windows. The others change their size in one step. */
  readonly #resizing: Resizing | undefined;
  /** Only for transparent windows in a Wayland session. */
  readonly #inputRegion: InputRegion | undefined;
  readonly #watch: PointerWatch;
  #turn = 0;
  #settling: number | null = null;
  #rescaling: number | null = null;
  #movedAt = 0;
  /** Where the window was placed last. During a resize this is not yet what `#state` says. */
  #placed: Rectangle;
  #placedAt = 0;
  /** The last size in GTK's pixels. It is not set again with each of sixty moves a second. */
  #size: Size | undefined;

  constructor(options: WindowOptions, state: WindowState, page: Page, events: WindowEvents) {
    this.page = page;
    this.#state = state;
    this.#events = events;
    const window = new Gtk.Window({
      decorated: options.frame ?? true,
      skip_taskbar_hint: options.skipTaskbar ?? false,
      skip_pager_hint: options.skipTaskbar ?? false,
      accept_focus: options.focusable ?? true,
      // Only `focus` gives the focus.
      focus_on_map: false,
    });
    this.#window = window;
    this.#options = coverDisplay(window, options, state.bounds);
    if (options.transparent) {
      makeTransparent(window);
      const clear = new ClearPage(page.view, () => {
        this.#inputRegion?.follow();
        outline.follow();
      });
      const outline = new Outline(window, page.view, clear);
      if (!isPointerKnown) this.#inputRegion = new InputRegion(window, clear);
      slowWanderingPointer(page.view);
      this.#resizing = new Resizing({
        window,
        page: clear,
        bounds: state.bounds,
        place: (bounds) => this.#place(bounds),
        tellPage: (message) => page.tell(message),
      });
    }
    if (options.backgroundColor) page.setBackground(options.backgroundColor);
    window.add(page.view);
    page.view.show();
    if (this.#isLikePanel) window.set_type_hint(Gdk.WindowTypeHint.DOCK);
    window.connect('realize', () => {
      const own = window.get_window()!;
      limitUser(own, this.#options);
      // When a window closes, Marco gives the keyboard to the topmost one or to another of the program, but to no panel.
      if (this.#isLikePanel) own.set_group(own);
      // A window with a shadow of its own, even one of width 0, gets none from the compositor.
      if (options.hasShadow === false) own.set_shadow_width(0, 0, 0, 0);
    });
    window.connect('delete-event', () => {
      this.#end();
      return true;
    });
    for (const crossing of ['enter-notify-event', 'leave-notify-event'])
      page.view.connect(crossing, (_, event: Gdk.Event) => {
        events.crossed();
        return this.#isFalseCrossing(event);
      });
    for (const press of ['button-press-event', 'key-press-event'])
      page.view.connect(press, (_, event: Gdk.Event) => {
        this.lastInput = event.copy();
        // Marco leaves the focus to panels themselves.
        if (this.#isLikePanel && press === 'button-press-event' && window.accept_focus) this.focus();
        return false;
      });
    window.connect('map-event', () => {
      events.mapped();
      // KWin puts a window that comes back onto the workspace of its parent, and onto one only while that is hidden.
      if (this.#state.onAllWorkspaces) window.stick();
      // The window manager has put a frame around the window, which takes the clicks that this one lets through.
      // The frame follows the input region of the window only when that is set again.
      this.#setInput();
      this.#settle();
    });
    // Marco moves a window with a parent onto the current workspace when it gets the keyboard, and the parent along.
    window.connect('window-state-event', () => {
      const isEverywhere = (window.get_window()!.get_state() & Gdk.WindowState.STICKY) !== 0;
      if (this.#isLikePanel && this.#state.onAllWorkspaces && !isEverywhere) window.stick();
      return false;
    });
    window.connect('notify::is-active', () => events.focused(window.is_active));
    window.connect('configure-event', () => {
      this.#settle();
      return false;
    });

    this.#watch = new PointerWatch(
      () => this.#spot,
      (pointer) => page.tell({ pointer }),
    );
    this.#placed = state.bounds;
    followScale(window, () => this.#place(this.#placed));
    window.connect('notify::scale-factor', () => this.#rescale());
    this.#show(state);
  }

  /** For menus and dialogs, which belong to the window. */
  get widget(): Gtk.Window {
    return this.#window;
  }

  /** Where the window should be, in GTK's pixels. */
  get #spot(): Rectangle {
    return toGtk(this.#state.bounds);
  }

  get level(): TopLevel | null {
    return this.#state.level;
  }

  /** Keeps this window above another one that the window manager has on the same level. */
  stayAbove(other: HostWindow): void {
    const own = this.#window.get_window();
    const lower = other.widget.get_window();
    if (!own || !lower) return;
    // xfwm4 gives the keyboard to a window that asks to lie above all others; KWin heeds no other request.
    if (this.#isInXfwm4) own.restack(lower, true);
    else own.raise();
    // Last, or IceWM leaves it below.
    own.set_transient_for(lower);
  }

  lookForPointer(): void {
    this.#watch.wake();
  }

  change(turn: number, change: Partial<WindowState>): void {
    this.#turn = turn;
    Object.assign(this.#state, change);
    if (change.bounds) {
      if (this.#resizing) this.#resizing.to(change.bounds);
      else this.#place(change.bounds);
    }
    this.#show(change);
  }

  focus(): void {
    const own = this.#window.get_window();
    // A window manager ignores requests that are older than the last input, or have no time at all.
    if (own) this.#window.present_with_time(GdkX11.x11_get_server_time(own));
  }

  close(): void {
    // GTK closes a window through the window manager, which does not know hidden ones.
    if (this.#state.visible) this.#window.close();
    else this.#end();
  }

  destroy(): void {
    this.#watch.stop();
    for (const timer of [this.#settling, this.#rescaling]) if (timer !== null) GLib.source_remove(timer);
    this.#inputRegion?.stop();
    this.#resizing?.stop();
    // Clear pages share a process.
    if (!this.#options.transparent) this.page.end();
    this.#window.destroy();
  }

  /**
   * WebKit misses a button that is released over a menu or after the window is hidden. It would take the next press for a
   * second button, which the page does not hear of.
   */
  releaseButtons(): void {
    const release = Gdk.Event.new(Gdk.EventType.BUTTON_RELEASE);
    release.set_device(Gdk.Display.get_default()!.get_default_seat().get_pointer());
    this.page.view.emit('button-release-event', release);
  }

  /** `message` is JSON. */
  tellPage(message: string): void {
    if (this.#resizing) this.#resizing.whenPlaced(() => this.page.pass(message));
    else this.page.pass(message);
  }

  drawn(size: Size): void {
    this.#resizing?.drawn(size);
  }

  #show({ title, level, onAllWorkspaces, mouse, visible }: Partial<WindowState>): void {
    const window = this.#window;
    if (title !== undefined) window.set_title(title);
    if (level !== undefined) window.set_keep_above(level !== null);
    // Window managers forget this whenever the window is hidden.
    if (onAllWorkspaces !== undefined || visible === true) {
      if (this.#state.onAllWorkspaces) window.stick();
      else window.unstick();
    }
    if (visible === true) {
      // GTK forgets the place of a hidden window, and would show it where it stood before.
      this.#place(this.#state.bounds);
      this.#stand(this.#spot);
      this.#resizing?.appear(this.#state.bounds);
      // GTK says only of a new window that it wants no keyboard. Some window managers give it to one that comes back.
      (window.get_window() as GdkX11.X11Window | null)?.set_user_time(0);
      window.show();
      // WebKit believes the pointer to be where it was when the window was hidden.
      if (!contains(this.#spot, readCursor())) this.page.tell({ pointer: null });
    }
    if (visible === false) {
      if (readCursor().buttons) this.releaseButtons();
      window.hide();
      this.#resizing?.to(this.#state.bounds);
    }
    if (mouse !== undefined) {
      this.#setInput();
      this.page.tell({ forwarding: this.#isForwarding });
    }
    if (this.#isForwarding && this.#state.visible) this.#watch.start();
    else this.#watch.stop();
  }

  get #isInXfwm4(): boolean {
    return this.#window.get_screen().get_window_manager_name() === 'Xfwm4';
  }

  get #isLikePanel(): boolean {
    const isInMarco = this.#window.get_screen().get_window_manager_name() === 'Metacity (Marco)';
    return isInMarco && this.#options.transparent === true;
  }

  get #isForwarding(): boolean {
    return this.#state.mouse === 'forwarded' && !this.#inputRegion;
  }

  #setInput(): void {
    const { mouse } = this.#state;
    if (this.#inputRegion) {
      this.#inputRegion.set(mouse);
      return;
    }
    // The frame of xfwm4 copies the region when that is set, and would let clicks through where the window grows later.
    const all = this.#resizing && this.#isInXfwm4 ? everywhere : null;
    this.#window.input_shape_combine_region(mouse === 'taken' ? all : new cairo.Region());
    lookUnderPointer(this.#window);
  }

  #end(): void {
    this.destroy();
    this.#events.closed();
  }

  /**
   * When a window moves or grows under the pointer, the pointer seems to leave and
   * enter it, at places where it never was. While a button is held it never leaves.
   */
  #isFalseCrossing(event: Gdk.Event): boolean {
    const cursor = readCursor();
    const [, x, y] = event.get_root_coords();
    return cursor.buttons !== 0 || (contains(this.#spot, cursor) && (x !== cursor.x || y !== cursor.y));
  }

  /**
   * After a change of the scale GTK asks for the new size by itself. But Mutter still applies the old limits then, and
   * believes from there on that the window has its new size. So this lifts the limits and asks for a slightly different
   * size, and a moment later for the right one.
   */
  #rescale(): void {
    const own = this.#window.get_window();
    if (!own || this.#rescaling !== null) return;
    const { width, height } = toGtk(this.#placed);
    this.#placedAt = Date.now();
    own.set_geometry_hints(new Gdk.Geometry(), 0);
    own.resize(width + 1, height + 1);
    this.#rescaling = GLib.timeout_add(GLib.PRIORITY_DEFAULT, rescaled, () => {
      this.#rescaling = null;
      this.#size = undefined;
      this.#place(this.#placed);
      return GLib.SOURCE_REMOVE;
    });
  }

  #place(bounds: Rectangle): void {
    this.#placed = bounds;
    this.#placedAt = Date.now();
    const place = toGtk(bounds);
    const hasSize = this.#size && sameSize(this.#size, place);
    if (!hasSize) {
      // Some window managers take a window as large as the display for full screen. Only strict limits make it small again.
      const isFull = ((this.#window.get_window()?.get_state() ?? 0) & Gdk.WindowState.FULLSCREEN) !== 0;
      limitSize(this.#window, this.#options, place, isFull ? undefined : this.#size);
      // Place and size in one step: between two, some window managers would push the window back onto the screen.
      this.#stand(place);
    }
    this.#window.move(place.x, place.y);
    if (!hasSize) this.#window.resize(place.width, place.height);
    this.#size = { width: place.width, height: place.height };
  }

  /** Places the X window itself, also when GTK believes that it is there already. In GTK's pixels. */
  #stand({ x, y, width, height }: Rectangle): void {
    this.#window.get_window()?.move_resize(x, y, width, height);
  }

  /** Called for each of two hundred moves a second, so that one timer has to do for all. */
  #settle(): void {
    this.#movedAt = Date.now();
    if (this.#settling !== null) return;
    this.#settling = GLib.timeout_add(GLib.PRIORITY_DEFAULT, settled, () => {
      if (Date.now() - this.#movedAt < settled) return GLib.SOURCE_CONTINUE;
      this.#settling = null;
      // GTK does not know where a hidden window is; `#state` does.
      if (this.#state.visible && this.#resizing?.resting !== false) this.#look();
      return GLib.SOURCE_REMOVE;
    });
  }

  #look(): void {
    const [x, y] = this.#window.get_position();
    const [width, height] = this.#window.get_size();
    const place = { x, y, width, height };
    if (sameRectangle(place, this.#spot)) {
      if (this.#isMisplaced()) this.#stand(place);
    } else if (Date.now() - this.#placedAt < obeyed) this.#settle();
    else {
      const bounds = fromGtk(place);
      this.#state.bounds = bounds;
      this.#placed = bounds;
      this.#size = place;
      this.#events.moved(this.#turn, bounds);
    }
  }

  /**
   * A window manager may move its frame without telling the window. GTK then believes the window to be in the corner of
   * the screen, and misses what is dropped on it.
   */
  #isMisplaced(): boolean {
    const own = this.#window.get_window()!;
    const [x, y] = own.get_position();
    const [, left, top] = own.get_origin();
    return x !== left || y !== top;
  }
}
