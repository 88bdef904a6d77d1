import { clamp } from '../shared/curves.ts';
import { Emitter } from '../shared/emitter.ts';
import type { Display, DisplayMetric, Point, Rectangle, Screen, ScreenEvents, WindowOptions } from './desktop.ts';

/** The length that two ranges share. A negative one is the gap between them. */
const overlap = (a: number, aLength: number, b: number, bLength: number): number =>
  Math.min(a + aLength, b + bLength) - Math.max(a, b);

const sharedArea = (a: Rectangle, b: Rectangle): number =>
  Math.max(0, overlap(a.x, a.width, b.x, b.width)) * Math.max(0, overlap(a.y, a.height, b.y, b.height));

const distance = (a: Rectangle, b: Rectangle): number =>
  Math.hypot(Math.max(0, -overlap(a.x, a.width, b.x, b.width)), Math.max(0, -overlap(a.y, a.height, b.y, b.height)));

interface Displays {
  all: Display[];
  /** An id. */
  primary: number;
}

/** Height that is kept free for the title bar of the window manager. */
const titleBar = 40;

const metrics: DisplayMetric[] = ['bounds', 'workArea', 'scaleFactor', 'rotation'];

/** The displays of the machine as they were last reported. */
export class DisplayList extends Emitter<ScreenEvents> implements Screen {
  readonly #askCursor: () => Promise<Point>;
  #displays: Displays = { all: [], primary: 0 };

  constructor(askCursor: () => Promise<Point>) {
    super();
    this.#askCursor = askCursor;
  }

  getAllDisplays(): Display[] {
    return structuredClone(this.#displays.all);
  }

  getPrimaryDisplay(): Display {
    const { all, primary } = this.#displays;
    const display = all.find(({ id }) => id === primary) ?? all[0];
    if (!display) throw new Error('No display is attached');
    return structuredClone(display);
  }

  getDisplayNearestPoint(point: Point): Display {
    return this.getDisplayMatching({ ...point, width: 0, height: 0 });
  }

  getDisplayMatching(rectangle: Rectangle): Display {
    let best = this.getPrimaryDisplay();
    for (const display of this.getAllDisplays()) {
      const more = sharedArea(display.bounds, rectangle) - sharedArea(best.bounds, rectangle);
      const nearer = distance(display.bounds, rectangle) < distance(best.bounds, rectangle);
      if (more > 0 || (more === 0 && nearer)) best = display;
    }
    return best;
  }

  getCursorScreenPoint(): Promise<Point> {
    return this.#askCursor();
  }

  /** Bounds of a new window, which stands in the middle of the primary display unless the options say where. */
  place({ x, y, width, height, frame = true }: WindowOptions): Rectangle {
    const { workArea } = this.getPrimaryDisplay();
    const bounds = {
      x: x ?? Math.round(workArea.x + (workArea.width - width) / 2),
      y: y ?? Math.round(workArea.y + (workArea.height - height) / 2),
      width,
      height,
    };
    return frame ? this.fit(bounds) : bounds;
  }

  /** Moves and shrinks the bounds of a framed window as little as needed to have it whole in the work area. */
  fit(bounds: Rectangle): Rectangle {
    const { x, y, ...room } = this.getDisplayMatching(bounds).workArea;
    const width = Math.min(bounds.width, room.width);
    const height = Math.min(bounds.height, room.height - titleBar);
    return {
      x: clamp(bounds.x, x, x + room.width - width),
      y: clamp(bounds.y, y, y + room.height - titleBar - height),
      width,
      height,
    };
  }

  /** Takes over what the desktop reports and emits what has changed. */
  update(displays: Displays): void {
    // While the user changes the cable there is no display. The old ones stay, since every window needs a place.
    if (!displays.all.length) return;
    const before = this.#displays.all;
    this.#displays = displays;
    const among = (list: Display[], { id }: Display) => list.find((display) => display.id === id);
    for (const display of before) if (!among(displays.all, display)) this.emit('display-removed', display);
    for (const display of displays.all) {
      const old = among(before, display);
      if (!old) {
        this.emit('display-added', display);
        continue;
      }
      const changed = metrics.filter((name) => JSON.stringify(old[name]) !== JSON.stringify(display[name]));
      if (changed.length) this.emit('display-metrics-changed', display, changed);
    }
  }
}
