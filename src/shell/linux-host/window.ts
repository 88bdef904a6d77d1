import type Gdk from 'gi://Gdk?version=3.0';
import Gtk from 'gi://Gtk?version=3.0';
import cairo from 'cairo';
import type { Rectangle, WindowOptions } from '../desktop.ts';
import type { Page } from './page.ts';
import type { WindowState } from './protocol.ts';

export interface WindowEvents {
  moved(turn: number, bounds: Rectangle): void;
  focused(focused: boolean): void;
  closed(): void;
}

/** A window of the desktop with one page in it. */
export class HostWindow {
  readonly page: Page;
  readonly #window: Gtk.Window;
  #turn = 0;

  constructor(options: WindowOptions, state: WindowState, page: Page, events: WindowEvents) {
    this.page = page;
    const window = new Gtk.Window({
      decorated: options.frame ?? true,
      skip_taskbar_hint: options.skipTaskbar ?? false,
      skip_pager_hint: options.skipTaskbar ?? false,
    });
    this.#window = window;
    // Only `focus` gives the focus.
    window.set_focus_on_map(false);
    if (options.transparent) this.#makeTransparent();
    window.add(page.view);
    page.view.show();
    window.connect('delete-event', () => {
      this.destroy();
      events.closed();
      return true;
    });
    window.connect('configure-event', () => {
      events.moved(this.#turn, this.bounds);
      return false;
    });
    window.connect('notify::is-active', () => events.focused(window.is_active));
    this.change(0, state);
  }

  get bounds(): Rectangle {
    const [x, y] = this.#window.get_position();
    const [width, height] = this.#window.get_size();
    return { x, y, width, height };
  }

  change(turn: number, change: Partial<WindowState>): void {
    this.#turn = turn;
    const window = this.#window;
    if (change.title !== undefined) window.set_title(change.title);
    if (change.bounds) {
      window.move(change.bounds.x, change.bounds.y);
      window.resize(change.bounds.width, change.bounds.height);
    }
    if (change.level !== undefined) window.set_keep_above(change.level !== null);
    if (change.onAllWorkspaces !== undefined) change.onAllWorkspaces ? window.stick() : window.unstick();
    if (change.mouse) window.input_shape_combine_region(change.mouse === 'taken' ? null : new cairo.Region());
    if (change.visible !== undefined) change.visible ? window.show() : window.hide();
  }

  focus(): void {
    this.#window.present();
  }

  close(): void {
    this.#window.close();
  }

  destroy(): void {
    this.#window.destroy();
  }

  #makeTransparent(): void {
    const visual: Gdk.Visual | null = this.#window.get_screen().get_rgba_visual();
    if (visual) this.#window.set_visual(visual);
    this.#window.set_app_paintable(true);
    this.page.makeTransparent();
  }
}
