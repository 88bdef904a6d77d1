import type Gtk from 'gi://Gtk?version=3.0';
import type cairo from 'cairo';
import type { ClearPage } from './clearPage.ts';
import { difference } from './drawing.ts';
import { pause } from './pause.ts';
import type { TellingView } from './tellingView.ts';

/** Width and height of what remains of an empty window. */
const spot = 40;

/**
 * Without a compositor the transparent parts of a window are black. So this cuts the window out along its picture. GTK
 * then draws nothing outside of that shape, and only the view can tell that the page shows more.
 */
export class Outline {
  readonly #window: Gtk.Window;
  readonly #page: ClearPage;
  /** Null while there is a compositor. */
  #outline: cairo.Region | null = null;
  #isRenewing = false;

  constructor(window: Gtk.Window, view: TellingView, page: ClearPage) {
    this.#window = window;
    this.#page = page;
    const screen = window.get_screen();
    const listener = screen.connect('composited-changed', () => {
      this.follow();
      page.renew();
    });
    window.connect('destroy', () => screen.disconnect(listener));
    view.changes = () => void this.#renew();
  }

  /** Call it for each new picture of the page. */
  follow(): void {
    const outline = this.#window.get_screen().is_composited() ? null : this.#visible();
    if (outline && this.#outline ? !difference(outline, this.#outline) : outline === this.#outline) return;
    this.#page.isOnWhite = outline !== null;
    this.#outline = outline;
    this.#window.shape_combine_region(outline);
    // GTK applies the shape only when it draws, be it a single pixel.
    const { x, y } = outline?.getRectangle(0) ?? { x: 0, y: 0 };
    this.#window.queue_draw_area(x, y, 1, 1);
  }

  /** An empty window keeps a spot in its middle, hidden by the window above it, to take what is dropped there. */
  #visible(): cairo.Region {
    const { drawn } = this.#page;
    if (drawn.numRectangles()) return drawn;
    const [width, height] = this.#window.get_size();
    drawn.unionRectangle({ x: (width - spot) / 2, y: (height - spot) / 2, width: spot, height: spot });
    return drawn;
  }

  async #renew(): Promise<void> {
    if (!this.#outline || this.#isRenewing) return;
    this.#isRenewing = true;
    await pause(0);
    this.#isRenewing = false;
    this.#page.renew();
  }
}
