import { execFile } from 'node:child_process';
import { setTimeout as pause } from 'node:timers/promises';
import { promisify } from 'node:util';
import type { Point } from '../../src/shell/desktop.ts';
import { until } from './until.ts';

const run = promisify(execFile);

export type Button = 'left' | 'middle' | 'right';
const buttons: Record<Button, string> = { left: '1', middle: '2', right: '3' };

/** Two clicks within less time count as a double click. */
const betweenClicksMs = 500;
/** With shorter steps, xdotool falls behind. */
const stepMs = 20;

/** Moves the mouse and presses keys, through xdotool. Places are in application pixels. */
export class Hand {
  readonly #environment: Record<string, string>;
  /** Screen pixels per application pixel. */
  density: number;
  #at: Point = { x: 0, y: 0 };
  #clickedAt = 0;
  readonly #made = new Set<string>();

  constructor(environment: Record<string, string>, density = 1) {
    this.#environment = environment;
    this.density = density;
  }

  /** Moves the pointer there in small steps, as a hand does. */
  move(place: Point, milliseconds = 100): Promise<void> {
    return this.follow([place], milliseconds);
  }

  /** Moves from place to place without a stop, `milliseconds` for each. */
  async follow(places: Point[], milliseconds: number): Promise<void> {
    const path: string[] = [];
    const steps = Math.ceil(milliseconds / stepMs);
    for (const { x, y } of places) {
      const from = this.#at;
      for (let step = 1; step <= steps; step++) {
        const part = step / steps;
        const place = [from.x + (x - from.x) * part, from.y + (y - from.y) * part];
        path.push('mousemove', ...place.map((number) => String(Math.round(number * this.density))));
        path.push('sleep', String(milliseconds / steps / 1000));
      }
      this.#at = { x, y };
    }
    await this.#do(...path);
  }

  /** Whether a click would reach a window here, and not the desktop. */
  async touchesWindow(): Promise<boolean> {
    const { stdout } = await run('xdotool', ['getmouselocation', '--shell'], { env: this.#environment });
    // The root window belongs to the server, whose ids are lower than those of any program.
    return Number(/WINDOW=(\d+)/.exec(stdout)?.[1]) >= 0x200000;
  }

  /** Counts the visible windows of a program, menus included. 0 also when a window closes while they are counted. */
  countWindows(program: string): Promise<number> {
    const search = ['search', '--onlyvisible', '--class', program];
    return run('xdotool', search, { env: this.#environment }).then(
      ({ stdout }) => stdout.trim().split('\n').length,
      () => 0,
    );
  }

  press(button: Button = 'left'): Promise<void> {
    return this.#do('mousedown', buttons[button]);
  }

  release(button: Button = 'left'): Promise<void> {
    return this.#do('mouseup', buttons[button]);
  }

  /** One command for both halves keeps it short on a busy machine: a context menu takes a long click for a choice. */
  async click(button: Button = 'left'): Promise<void> {
    await pause(Math.max(0, this.#clickedAt + betweenClicksMs - Date.now()));
    await this.#do('mousedown', buttons[button], 'sleep', '0.03', 'mouseup', buttons[button]);
    this.#clickedAt = Date.now();
  }

  /** Slow enough that the page can put something else under the pointer before the second click. */
  doubleClick(): Promise<void> {
    return this.#do('click', '--repeat', '2', '--delay', '200', buttons.left);
  }

  async drag(from: Point, to: Point, milliseconds = 300): Promise<void> {
    await this.move(from);
    await this.press();
    await this.move(to, milliseconds);
    await this.release();
  }

  /** Waits for a window with a title that matches, and gives it the focus. */
  async takeUp(title: string): Promise<void> {
    const search = ['search', '--sync', '--onlyvisible', '--name', title, 'windowactivate', '--sync'];
    // The search fails when a window closes while it looks at it.
    await until(`"${title}" to have the keyboard`, () =>
      this.#do(...search).then(
        () => true,
        () => false,
      ),
    );
  }

  /** Id of the window with the focus; null while that changes. */
  heldWindow(): Promise<string | null> {
    const answer = run('xdotool', ['getactivewindow'], { env: this.#environment });
    return answer.then(
      ({ stdout }) => stdout,
      () => null,
    );
  }

  goToWorkspace(workspace: number): Promise<void> {
    return this.#do('set_desktop', String(workspace));
  }

  /** Keys by their X names: "Return", "ctrl+a". */
  key(...keys: string[]): Promise<void> {
    return this.#do('key', ...keys);
  }

  async type(text: string): Promise<void> {
    await this.#makeKeys([...new Set(text)].filter((letter) => letter > '~' && !this.#made.has(letter)));
    await this.#do('type', '--delay', '10', '--', text);
  }

  /**
   * Puts letters that the keyboard lacks on unused keys, and leaves them there. xdotool does the same for a moment
   * only, which is over before a busy program has read the key.
   */
  async #makeKeys(letters: string[]): Promise<void> {
    if (!letters.length) return;
    const { stdout } = await run('xmodmap', ['-pke'], { env: this.#environment });
    const free = [...stdout.matchAll(/^keycode +(\d+) =(?:\s*| XF86.*)$/gm)].map(([, key]) => key);
    if (free.length < letters.length) throw new Error('The keyboard has no room for more letters');
    const changes = letters.flatMap((letter, index) => {
      const name = `U${letter.codePointAt(0)!.toString(16).padStart(4, '0')}`;
      return ['-e', `keycode ${free[index]} = ${name} ${name}`];
    });
    await run('xmodmap', changes, { env: this.#environment });
    for (const letter of letters) this.#made.add(letter);
  }

  async #do(...command: string[]): Promise<void> {
    await run('xdotool', command, { env: this.#environment });
  }
}
