import Gdk from 'gi://Gdk?version=3.0';
import GdkX11 from 'gi://GdkX11?version=3.0';
import GLib from 'gi://GLib?version=2.0';
import Gtk from 'gi://Gtk?version=3.0';
import cairo from 'cairo';
import type { Rectangle, Size, TopLevel, WindowOptions } from '../desktop.ts';
import { ClearPage } from './clearPage.ts';
import { followScale, fromGtk, toGtk } from './density.ts';
import { readCursor } from './displays.ts';
import { Feeler } from './feeler.ts';
import { coverDisplay } from './fullScreen.ts';
import { contains, sameRectangle, sameSize } from './geometry.ts';
import { Outline } from './outline.ts';
import type { Page } from './page.ts';
import { isPointerKnown, lookUnderPointer } from './pointerTarget.ts';
import { PointerWatch } from './pointerWatch.ts';
import type { WindowState } from './protocol.ts';
import { Resizing } from './resizing.ts';
import { makeTransparent } from './transparent.ts';
import { slowWanderingPointer } from './wanderingPointer.ts';
import { limitSize, limitUser } from './windowLimits.ts';

/** A window that was moved is looked at when it rests. */
const settled = 100;
/** A busy window manager needs up to this time to do what it was told. */
const obeyed = 1000;

/** So much later, a window manager has carried out another size. */
const rescaled = 200;

export interface WindowEvents {
  /** The window is not where main put it. `turn` is the last change that it knows. */
  moved(turn: number, bounds: Rectangle): void;
  /** The window manager shows the window. */
  mapped(): void;
  focused(focused: boolean): void;
  /** The pointer has come here, or left. */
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
  /** Only what is clear needs care when it changes its size. */
  readonly #resizing: Resizing | undefined;
  readonly #feeler: Feeler | undefined;
  readonly #watch: PointerWatch;
  #turn = 0;
  #settling: number | null = null;
  #rescaling: number | null = null;
  #stirredAt = 0;
  /** Where it was put last: on its way to another size, it stands elsewhere than it shall. */
  #placed: Rectangle;
  #placedAt = 0;
  /** In GTK's pixels. Sixty moves a second need not tell it each time. */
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
        this.#feeler?.follow();
        outline.follow();
      });
      const outline = new Outline(window, page.view, clear);
      if (!isPointerKnown) this.#feeler = new Feeler(window, clear);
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
    window.connect('realize', () => {
      const own = window.get_window()!;
      limitUser(own, this.#options);
      // Who has a shadow of his own, even one without extent, gets none from the compositor.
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
      // The window manager puts a frame around the window, which would take the clicks that this one lets through.
      // It learns what the window takes only from changes after that.
      this.#setInput();
      this.#settle();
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

  /** The window itself, for what is shown on top of it. */
  get widget(): Gtk.Window {
    return this.#window;
  }

  /** Where it shall stand, in GTK's pixels. */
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
    own.set_transient_for(lower);
    own.raise();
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
    // A window manager heeds only a request that comes with the time of an input.
    if (own) this.#window.present_with_time(GdkX11.x11_get_server_time(own));
  }

  close(): void {
    // A hidden window is not there for the window manager, which is the one that closes.
    if (this.#state.visible) this.#window.close();
    else this.#end();
  }

  destroy(): void {
    this.#watch.stop();
    for (const timer of [this.#settling, this.#rescaling]) if (timer !== null) GLib.source_remove(timer);
    this.#feeler?.stop();
    this.#resizing?.stop();
    this.#window.destroy();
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
    // The window manager forgets it each time that the window is hidden.
    if (onAllWorkspaces !== undefined || visible === true) {
      if (this.#state.onAllWorkspaces) window.stick();
      else window.unstick();
    }
    if (visible === true) {
      // GTK forgets the place of a hidden window, and would show it where it stood before.
      this.#place(this.#state.bounds);
      this.#stand(this.#spot);
      this.#resizing?.appear(this.#state.bounds);
      window.show();
      // WebKit takes the pointer to be where it was when the window was hidden.
      if (!contains(this.#spot, readCursor())) this.page.tell({ pointer: null });
    }
    if (visible === false) {
      // Of a button that is released later WebKit never hears, and takes no press after that for a click.
      if (readCursor().buttons)
        this.page.view.emit('button-release-event', Gdk.Event.new(Gdk.EventType.BUTTON_RELEASE));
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
    return this.#state.mouse === 'forwarded' && !this.#feeler;
  }

  #setInput(): void {
    const { mouse } = this.#state;
    if (this.#feeler) {
      this.#feeler.set(mouse);
      return;
    }
    this.#window.input_shape_combine_region(mouse === 'taken' ? null : new cairo.Region());
    lookUnderPointer(this.#window);
  }

  #end(): void {
    this.destroy();
    this.#events.closed();
  }

  /**
   * A window that moves or grows under the pointer seems to lose and find it, at
   * places where the pointer never was. While a button is held it loses it never.
   */
  #isFalseCrossing(event: Gdk.Event): boolean {
    const cursor = readCursor();
    const [, x, y] = event.get_root_coords();
    return cursor.buttons !== 0 || (contains(this.#spot, cursor) && (x !== cursor.x || y !== cursor.y));
  }

  /**
   * GTK asks for the new pixels by itself. Mutter still goes by the old limits then, and takes the window to be as large
   * as it should from there on. Asked for another size, and without limits, it looks again.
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
      limitSize(this.#window, this.#options, place);
      // In one step: some window managers keep on the screen what would reach beyond it between two.
      this.#stand(place);
    }
    this.#window.move(place.x, place.y);
    if (!hasSize) this.#window.resize(place.width, place.height);
    this.#size = { width: place.width, height: place.height };
  }

  /** Puts the window itself there, past what GTK remembers of it. In GTK's pixels. */
  #stand({ x, y, width, height }: Rectangle): void {
    this.#window.get_window()?.move_resize(x, y, width, height);
  }

  /** Called for each of two hundred moves a second, so that one timer has to do for all. */
  #settle(): void {
    this.#stirredAt = Date.now();
    if (this.#settling !== null) return;
    this.#settling = GLib.timeout_add(GLib.PRIORITY_DEFAULT, settled, () => {
      if (Date.now() - this.#stirredAt < settled) return GLib.SOURCE_CONTINUE;
      this.#settling = null;
      // Where a hidden window stands is what it was told, not what GTK remembers.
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
   * A window manager may put its frame in place without a word to the window, which
   * then takes itself to be in the corner of the screen and finds nothing that is dropped on it.
   */
  #isMisplaced(): boolean {
    const own = this.#window.get_window()!;
    const [x, y] = own.get_position();
    const [, left, top] = own.get_origin();
    return x !== left || y !== top;
  }
}
