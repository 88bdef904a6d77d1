import { writeFile } from 'node:fs/promises';
import type { Point, Rectangle } from '../../src/shell/desktop.ts';
import type { Driver, WindowReport } from './driver.ts';
import { findInPage } from './findInPage.ts';
import type { Button, Hand } from './hand.ts';
import { newFocus } from './senses.ts';
import { until } from './until.ts';

/** Something on a page: its whole text or label, a pattern for that, or a CSS selector for what has none. */
export type Target = string | RegExp | { css: string };

const describe = (target: Target): string =>
  typeof target === 'object' && 'css' in target
    ? target.css
    : target instanceof RegExp
      ? String(target)
      : `"${target}"`;

const middle = ({ x, y, width, height }: Rectangle): Point => ({ x: x + width / 2, y: y + height / 2 });

const framedRoles = ['settings', 'chat'];

/** A window of the application, seen and used as by a user. */
export class AppWindow {
  readonly role: string;
  readonly #driver: Driver;
  readonly #hand: Hand;
  /** Offset of the page within the window, whose frame the window manager adds. */
  #frame: Promise<Point> | undefined;

  constructor(role: string, driver: Driver, hand: Hand) {
    this.role = role;
    this.#driver = driver;
    this.#hand = hand;
  }

  /** Waits until the target can be seen, and returns its place on the screen. */
  see(target: Target): Promise<Rectangle> {
    return until(`${describe(target)} in the ${this.role} window`, () => this.#find(target));
  }

  /** Waits until it is gone. */
  async miss(target: Target): Promise<void> {
    await until(
      `${describe(target)} to leave the ${this.role} window`,
      async () => (await this.#find(target)) === null,
    );
  }

  /** Moves the pointer to the target, and waits until that stands still, is enabled and would get a click. */
  async pointAt(target: Target): Promise<void> {
    let before = '';
    let pointed = '';
    await until(`${describe(target)} to be ready for a click in the ${this.role} window`, async () => {
      const place = await this.#find(target, true);
      const now = JSON.stringify(place);
      if (place && now === pointed) return this.takesMouse();
      // The target can move on while the pointer is on its way, so the next round checks again.
      if (place && now === before) {
        await this.#hand.move(middle(place));
        pointed = now;
      }
      before = now;
      return false;
    });
  }

  /** Whether clicks reach the window. The application asks for them a little before the desktop delivers them. */
  async takesMouse(): Promise<boolean> {
    return !(await this.report()).clickThrough && (await this.#hand.touchesWindow());
  }

  async click(target: Target, button: Button = 'left'): Promise<void> {
    await this.pointAt(target);
    const before = await this.#heard(button);
    await this.#hand.click(button);
    if (before === null) return;
    // On a busy page, the next call would overtake the click, and could scroll its target away.
    await until('the page to hear the click', async () => (await this.#heard(button)) !== before);
    // Something else came under the pointer in the last moment.
    const isMissed = await this.evaluate<boolean>('window.heard?.isMeant === false').catch(() => false);
    if (isMissed) await this.click(target, button);
  }

  /** Clicks that the page has got, or null after it was replaced. Of a right click, the menu gets the release. */
  #heard(button: Button): Promise<number | null> {
    return this.evaluate<number | null>(`window.heard?.${button === 'left' ? 'pointerup' : 'pointerdown'}`).catch(
      () => null,
    );
  }

  /** Replaces the text of a field. */
  async fill(target: Target, text: string): Promise<void> {
    await this.click(target);
    await this.#hand.key('ctrl+a');
    await this.#hand.type(text);
    // A page handles keys one by one, and the next click would overtake them.
    await until(`"${text}" to stand there`, () =>
      this.evaluate(`document.activeElement.value === ${JSON.stringify(text)}`),
    );
  }

  /** Presses a key that moves the focus, at once or a moment later, and returns the control that gets it. */
  async moveFocus(key: string) {
    await this.#hand.key(key);
    return until(`${key} to move the focus`, () => this.evaluate<ReturnType<typeof newFocus>>(`(${newFocus})()`));
  }

  /** Evaluates JavaScript in the page. Promises are awaited, and the result comes as JSON. */
  evaluate<Answer>(expression: string): Promise<Answer> {
    return this.#driver.call('evaluate', { window: this.role, expression }) as Promise<Answer>;
  }

  async report(): Promise<WindowReport> {
    const windows = await this.#driver.call('windows', {});
    const report = windows.find(({ role }) => role === this.role);
    if (!report) throw new Error(`The ${this.role} window is not open`);
    return report;
  }

  async bounds(): Promise<Rectangle> {
    return (await this.report()).bounds;
  }

  async savePicture(path: string): Promise<void> {
    const { png } = await this.#driver.call('screenshot', { window: this.role });
    await writeFile(path, Buffer.from(png, 'base64'));
  }

  /** Its place on the screen, or null. Undefined while the window is resized and its page has the old layout. */
  async #find(target: Target, isForClick = false): Promise<Rectangle | null | undefined> {
    const wanted = target instanceof RegExp ? { pattern: target.source, flags: target.flags } : target;
    const { found, size } = await this.evaluate<{ found: Rectangle | null; size: [number, number] }>(
      `({ found: (${findInPage})(${JSON.stringify(wanted)}, ${isForClick}), size: [innerWidth, innerHeight] })`,
    );
    if (!found) return null;
    const { x, y, width, height } = await this.bounds();
    if (!framedRoles.includes(this.role) && (size[0] !== width || size[1] !== height)) return undefined;
    this.#frame ??= this.#measureFrame();
    const frame = await this.#frame;
    return { ...found, x: found.x + x + frame.x, y: found.y + y + frame.y };
  }

  /** Nothing but a mouse event tells where the page begins within a framed window. */
  async #measureFrame(): Promise<Point> {
    if (!framedRoles.includes(this.role)) return { x: 0, y: 0 };
    let heard: Point | undefined;
    void this.evaluate<Point>(
      `new Promise((tell) => addEventListener('mousemove', ({ screenX, screenY, clientX, clientY }) =>
        tell({ x: screenX - clientX, y: screenY - clientY }), { once: true }))`,
    ).then(
      (origin) => {
        heard = origin;
      },
      () => {},
    );
    let part = 0.4;
    // Moves to and fro, since a busy page starts to listen only after a while.
    const page = await until(`the ${this.role} window to feel the pointer`, async () => {
      const { x, y, width, height } = await this.bounds();
      part = 1 - part;
      await this.#hand.move({ x: x + width * part, y: y + height / 2 });
      return heard;
    });
    const { x, y } = await this.bounds();
    return { x: page.x - x, y: page.y - y };
  }
}
