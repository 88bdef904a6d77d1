import type { Display, Point, Rectangle } from '../desktop.ts';
import { DisplayList } from '../displayList.ts';

/** A display with a panel at the bottom, 40 pixels high. */
export const display = (id: number, { x, y, width, height }: Rectangle, more: Partial<Display> = {}): Display => ({
  id,
  bounds: { x, y, width, height },
  workArea: { x, y, width, height: height - 40 },
  scaleFactor: 1,
  rotation: 0,
  ...more,
});

export class MemoryScreen extends DisplayList {
  cursor: Point = { x: 0, y: 0 };

  constructor(displays: Display[]) {
    super(async () => ({ ...this.cursor }));
    this.attach(displays);
  }

  /** Replaces all displays. The first becomes the primary one. */
  attach(displays: Display[]): void {
    this.update({ all: displays, primary: displays[0]?.id ?? 0 });
  }

  detach(id: number): void {
    this.attach(this.getAllDisplays().filter((one) => one.id !== id));
  }

  /** Replaces the display with the same id. */
  change(changed: Display): void {
    this.attach(this.getAllDisplays().map((one) => (one.id === changed.id ? changed : one)));
  }
}
