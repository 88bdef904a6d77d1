import fc from 'fast-check';
import { expect, test } from 'vitest';
import type { Rectangle } from '../desktop.ts';
import { sameSize } from './geometry.ts';
import { ResizeStages } from './resizeStages.ts';

const small: Rectangle = { x: 100, y: 300, width: 200, height: 200 };
const large: Rectangle = { x: 100, y: 80, width: 200, height: 420 };

/** A window that takes each step only when it is told to go on. */
class SlowWindow {
  at = small;
  wanted = small;
  isTidy = false;
  isClear = false;
  isCovered = false;
  told = 0;
  readonly heard: number[] = [];
  #ends: (() => void)[] = [];
  readonly #stages = new ResizeStages(small, {
    place: (bounds) => {
      expect(this.isCovered).toBe(this.isClear);
      this.at = bounds;
    },
    tidy: () => {
      this.isTidy = true;
      this.#ends.push(() => this.#stages.tidied());
    },
    cover: () => {
      expect(this.isTidy).toBe(true);
      this.isCovered = true;
      this.#ends.push(() => this.#stages.covered());
    },
    // At any other time the pet would be seen twice.
    moveCover: () => expect(this).toMatchObject({ isCovered: true, isClear: true }),
    clear: () => {
      this.isClear = true;
    },
    askPage: () => void this.#ends.push(() => this.#stages.drawn()),
    uncover: () => {
      this.isClear = false;
      this.#ends.push(() => {
        this.isCovered = false;
        this.#stages.uncovered();
      });
    },
    rest: () => {
      this.isTidy = false;
    },
    cancel: () => {
      this.#ends = [];
      this.isTidy = false;
      this.isClear = false;
      this.isCovered = false;
    },
  });

  to(bounds: Rectangle): void {
    this.wanted = bounds;
    this.#stages.to(bounds);
  }

  jumpTo(bounds: Rectangle): void {
    this.wanted = bounds;
    this.#stages.jumpTo(bounds);
  }

  tellPage(): void {
    const message = this.told++;
    this.#stages.whenPlaced(() => {
      expect(sameSize(this.at, this.wanted)).toBe(true);
      this.heard.push(message);
    });
  }

  /** False when nothing is under way. */
  goOn(): boolean {
    const end = this.#ends.shift();
    end?.();
    return end !== undefined;
  }
}

test('a window is covered before it is clear, and the page hears what belongs to a size when it has it', () => {
  const window = new SlowWindow();
  window.to(large);
  window.tellPage();
  expect(window).toMatchObject({ at: small, isTidy: true, isCovered: false });
  window.goOn();
  expect(window).toMatchObject({ at: small, isCovered: true, isClear: false, heard: [] });
  window.goOn();
  expect(window).toMatchObject({ at: large, isCovered: true, isClear: true, heard: [0] });
  window.goOn();
  expect(window).toMatchObject({ at: large, isCovered: true, isClear: false });
  window.goOn();
  expect(window).toMatchObject({ at: large, isCovered: false, isClear: false });
});

test('a window on its way back stays clear until it has been where it was sent first', () => {
  const window = new SlowWindow();
  window.to(large);
  window.goOn();
  window.goOn();
  // The page still has its small size, and would report it at once.
  window.to(small);
  window.tellPage();
  expect(window).toMatchObject({ at: large, isClear: true, heard: [] });
  window.goOn();
  expect(window).toMatchObject({ at: small, isClear: true, heard: [0] });
  window.goOn();
  expect(window).toMatchObject({ at: small, isClear: false });
});

test('whatever is wanted on the way, the window ends where it was last wanted and the page has heard all in order', () => {
  const bounds = fc.record({
    x: fc.constantFrom(0, 50),
    y: fc.constantFrom(0, 70),
    width: fc.constantFrom(200, 400),
    height: fc.constant(200),
  });
  const act = fc.oneof(
    bounds.map((to) => (window: SlowWindow) => window.to(to)),
    bounds.map((to) => (window: SlowWindow) => window.jumpTo(to)),
    fc.constant((window: SlowWindow) => window.tellPage()),
    fc.constant((window: SlowWindow) => void window.goOn()),
  );
  fc.assert(
    fc.property(fc.array(act, { maxLength: 30 }), (acts) => {
      const window = new SlowWindow();
      for (const each of acts) each(window);
      for (let steps = 0; window.goOn(); steps++) expect(steps).toBeLessThan(60);
      expect(window).toMatchObject({ at: window.wanted, isTidy: false, isCovered: false, isClear: false });
      expect(window.heard).toEqual([...Array(window.told).keys()]);
    }),
    { numRuns: 1000 },
  );
});
