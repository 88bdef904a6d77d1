import { type Off, together } from '../../../shared/emitter.ts';
import type { Point, Rectangle, Size } from '../../../shared/geometry.ts';
import { parseJson } from '../../../shared/json.ts';
import { Live } from '../kit/live.ts';
import type { Memory } from './preferences.ts';

const key = 'vantrel-pal:overlay-position:v1';
const margin = 8;
const dragSlopPx = 5;
const smallestSize = { width: 278, height: 42 };
/** Of the dock with the pet above it. */
const usualHeight = 154;

export interface PlaceState {
  /** Null in the default corner. */
  position: Point | null;
  isDragging: boolean;
  /** `height` is the maximum. */
  panel: { side: 'above' | 'below'; align: 'right' | 'left'; height: number };
}

export interface PlaceGiven {
  memory: Memory;
  page: () => Size;
  /** Undefined while the overlay is not in the page. */
  measure: () => Rectangle | undefined;
  /** The page or the overlay has changed its size. */
  onResize: (listener: () => void) => Off;
  /** Another tab has stored something under the key, or cleared the storage: then the key is null. */
  onStored: (listener: (key: string | null) => void) => Off;
}

function readPosition(memory: Memory): Point | null {
  const { x, y } = (parseJson(memory.read(key) ?? '') ?? {}) as Partial<Point>;
  return Number.isFinite(x) && Number.isFinite(y) ? { x: Number(x), y: Number(y) } : null;
}

/** Where a panel of this size finds room beside the overlay. */
export function placePanel(overlay: Rectangle, page: Size, panel: Size): PlaceState['panel'] {
  const above = overlay.y - margin;
  const below = page.height - overlay.y - overlay.height - margin;
  const side = panel.height <= above || above >= below ? 'above' : 'below';
  const toLeft = overlay.x + overlay.width - margin;
  const toRight = page.width - overlay.x - margin;
  const align = panel.width <= toLeft || toLeft >= toRight ? 'right' : 'left';
  return { side, align, height: (side === 'above' ? above : below) - margin };
}

/** The overlay's position in the page, which all tabs share. */
export class Place extends Live<PlaceState> {
  readonly #given: PlaceGiven;
  #press: { at: Point; grip: Point; tap: () => void } | undefined;
  /** The position is from another tab, whose page may be larger: what fits in here is not stored. */
  #isFromOtherTab = false;
  /** The panel's size when nothing limits it. */
  #panel: Size = { width: 0, height: 0 };

  constructor(given: PlaceGiven) {
    const panel = { side: 'above', align: 'right', height: usualHeight } as const;
    super({ position: readPosition(given.memory), isDragging: false, panel });
    this.#given = given;
  }

  start(): Off {
    const { onResize, onStored, memory } = this.#given;
    this.settle();
    return together(
      onResize(() => {
        this.settle();
        this.makeRoom();
      }),
      onStored((stored) => {
        if (stored !== key && stored !== null) return;
        this.#set(readPosition(memory));
        this.#isFromOtherTab = true;
        this.settle();
      }),
    );
  }

  /** Keeps the overlay within the page after either has changed its size. */
  settle(): void {
    const { position } = this.state;
    if (!position) return;
    if (this.#isFromOtherTab) this.#set(this.#withinPage(position));
    else this.moveTo(position);
  }

  moveTo(point: Point): void {
    const position = this.#withinPage(point);
    this.#isFromOtherTab = false;
    this.#set(position);
    this.#given.memory.write(key, JSON.stringify(position));
  }

  nudge(x: number, y: number): void {
    const now = this.#given.measure();
    if (now) this.moveTo({ x: now.x + x, y: now.y + y });
  }

  moveToCorner(side: 'left' | 'right'): void {
    const { page, measure } = this.#given;
    const { width, height } = measure() ?? { ...smallestSize, height: usualHeight };
    this.moveTo({ x: side === 'left' ? margin : page().width - width - margin, y: page().height - height - margin });
  }

  reset(): void {
    this.#given.memory.write(key, null);
    this.#set(null);
  }

  /** A press that does not move is a tap. */
  press(at: Point, tap: () => void): void {
    const { x, y } = this.#given.measure() ?? at;
    this.#press = { at, grip: { x: at.x - x, y: at.y - y }, tap };
  }

  drag({ x, y }: Point): void {
    if (!this.#press) return;
    const { at, grip } = this.#press;
    if (!this.state.isDragging) {
      if (Math.hypot(x - at.x, y - at.y) < dragSlopPx) return;
      this.patch({ isDragging: true });
    }
    this.moveTo({ x: x - grip.x, y: y - grip.y });
  }

  release(isCancelled = false): void {
    const press = this.#press;
    const wasDragged = this.state.isDragging;
    this.#press = undefined;
    if (wasDragged) this.patch({ isDragging: false });
    else if (!isCancelled) press?.tap();
  }

  /** Places a panel of this size, or the last one again. */
  makeRoom(panel = this.#panel): void {
    this.#panel = panel;
    const overlay = this.#given.measure();
    if (!overlay) return;
    const next = placePanel(overlay, this.#given.page(), panel);
    if (JSON.stringify(next) !== JSON.stringify(this.state.panel)) this.patch({ panel: next });
  }

  #withinPage({ x, y }: Point): Point {
    const { page, measure } = this.#given;
    const { width, height } = measure() ?? smallestSize;
    const within = (value: number, room: number) => Math.max(margin, Math.min(value, Math.max(margin, room - margin)));
    return { x: within(x, page().width - width), y: within(y, page().height - height) };
  }

  #set(position: Point | null): void {
    const now = this.state.position;
    if (now?.x !== position?.x || now?.y !== position?.y) this.patch({ position });
  }
}
