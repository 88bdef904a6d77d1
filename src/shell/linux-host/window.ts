import Gdk from 'gi://Gdk?version=3.0';
import GdkX11 from 'gi://GdkX11?version=3.0';
import Gtk from 'gi://Gtk?version=3.0';
import cairo from 'cairo';
import type { Rectangle, Size, TopLevel, WindowOptions } from '../desktop.ts';
import { ClearPage } from './clearPage.ts';
import { toGtk } from './density.ts';
import { readCursor } from './displays.ts';
import { coverDisplay } from './fullScreen.ts';
import { contains } from './geometry.ts';
import { InputRegion } from './inputRegion.ts';
import { Outline } from './outline.ts';
import type { Page } from './page.ts';
import { Placement } from './placement.ts';
import { PointerWatch } from './pointerWatch.ts';
import type { WindowState } from './protocol.ts';
import { Resizing } from './resizing.ts';
import { makeTransparent } from './transparent.ts';
import { slowWanderingPointer } from './wanderingPointer.ts';
import { limitUser } from './windowLimits.ts';
import { allClicks, isPointerKnown, keepAbove, lookUnderPointer, waitForClick } from './windowManager.ts';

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
  readonly #placement: Placement;
  /** Only for transparent windows. The others change their size in one step. */
  readonly #resizing: Resizing | undefined;
  /** Only for transparent windows in a Wayland session. */
  readonly #inputRegion: InputRegion | undefined;
  readonly #watch: PointerWatch;
  #turn = 0;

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
    this.#placement = new Placement({
      window,
      options: this.#options,
      bounds: state.bounds,
      isChanging: () => this.#resizing?.resting === false,
      moved: (bounds) => {
        state.bounds = bounds;
        events.moved(this.#turn, bounds);
      },
    });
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
        place: (bounds) => this.#placement.to(bounds),
        tellPage: (message) => page.tell(message),
      });
    }
    if (options.backgroundColor) page.setBackground(options.backgroundColor);
    window.add(page.view);
    page.view.show();
    window.connect('realize', () => {
      const own = window.get_window()!;
      limitUser(own, this.#options);
      if (options.transparent) waitForClick(window, page.view, () => this.focus());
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
        return false;
      });
    window.connect('map-event', () => {
      events.mapped();
      // The window manager has put a frame around the window, which takes the clicks that this one lets through.
      // The frame follows the input region of the window only when that is set again.
      this.#setInput();
      return false;
    });
    // Some window managers put a window onto a single workspace when it comes back or gets the keyboard.
    for (const change of ['map-event', 'window-state-event'])
      window.connect(change, () => {
        if (state.onAllWorkspaces) window.stick();
        return false;
      });
    window.connect('notify::is-active', () => events.focused(window.is_active));

    this.#watch = new PointerWatch(
      () => this.#spot,
      (pointer) => page.tell({ pointer }),
    );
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

  stayAbove(other: HostWindow): void {
    keepAbove(this.#window, other.widget);
  }

  lookForPointer(): void {
    this.#watch.wake();
  }

  change(turn: number, change: Partial<WindowState>): void {
    this.#turn = turn;
    Object.assign(this.#state, change);
    if (change.bounds) {
      if (this.#resizing) this.#resizing.to(change.bounds);
      else this.#placement.to(change.bounds);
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
    this.#placement.stop();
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
      this.#placement.appear(this.#state.bounds);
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

  get #isForwarding(): boolean {
    return this.#state.mouse === 'forwarded' && !this.#inputRegion;
  }

  #setInput(): void {
    const { mouse } = this.#state;
    if (this.#inputRegion) this.#inputRegion.set(mouse);
    else {
      this.#window.input_shape_combine_region(mouse === 'taken' ? allClicks(this.#window) : new cairo.Region());
      lookUnderPointer(this.#window);
    }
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
}
