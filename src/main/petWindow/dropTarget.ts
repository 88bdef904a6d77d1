import type { Push } from '../../shared/channels/calls.ts';
import type { Clock } from '../../shared/clock.ts';
import { clamp } from '../../shared/curves.ts';
import type { DropTargetRect } from '../../shared/petWindow.ts';
import type { DesktopWindow, Rectangle } from '../../shell/desktop.ts';
import type { Log } from '../base/log.ts';
import type { PageWindows } from '../base/pageWindows.ts';
import { revivePage } from './revivePage.ts';
import type { PetWhereabouts } from './whereabouts.ts';
import { bottomOf, isSame, normalizeWindowBounds, rightOf } from './workAreas.ts';

/**
 * A window that cannot be seen and lies under the character. The pet's own window lets the mouse
 * through wherever nothing is drawn, and with it the files that are dropped there.
 */
export class DropTarget {
  readonly #pet: PetWhereabouts;
  readonly #windows: PageWindows;
  readonly #push: Push;
  readonly #clock: Clock;
  readonly #log: Log;
  /** Whether the archive feature is on and takes the files. */
  #isActive = false;
  #hasPetAppeared = false;
  #window: DesktopWindow | null = null;
  #character: DropTargetRect | null = null;
  #lastBounds: Rectangle | null = null;

  constructor(given: { pet: PetWhereabouts; windows: PageWindows; push: Push; clock: Clock; log: Log }) {
    this.#pet = given.pet;
    this.#windows = given.windows;
    this.#push = given.push;
    this.#clock = given.clock;
    this.#log = given.log;
    this.#pet.changes.on('placed', () => this.syncDropTarget());
  }

  get window(): DesktopWindow | null {
    return this.#window?.isDestroyed() ? null : this.#window;
  }

  /** Called when the pet is visible, so that creating this window does not delay it. */
  createDropTargetWindow(): void {
    this.#hasPetAppeared = true;
    if (!this.#isActive || this.window || !this.#pet.window) return;
    const window = this.#windows.open('pet-drop', {
      title: 'Vantrel Pal Drop Target',
      width: 96,
      height: 96,
      transparent: true,
      frame: false,
      resizable: false,
      minimizable: false,
      maximizable: false,
      fullscreenable: false,
      skipTaskbar: true,
      // Focusing this window, which lies under the pet, would end a drag of the pet.
      focusable: false,
      hasShadow: false,
      acceptFirstMouse: true,
    });
    this.#window = window;
    window.setAlwaysOnTop(true, 'floating');
    window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true });
    revivePage(window, this.#clock);
    window.on('closed', () => {
      if (this.#window !== window) return;
      this.#window = null;
      this.#lastBounds = null;
    });
    this.#windows.forwardRendererConsole(window, '[pet-drop]');
    this.#windows
      .loadRendererPage(window)
      .catch((error) => this.#log.logError('window.loadFailed', error, { role: 'pet-drop' }));
  }

  setDesktopArchiveActive(active: boolean): void {
    if (active === this.#isActive) return;
    this.#isActive = active;
    if (!active) {
      this.#push('pet:desktopArchiveDragActive', false);
      this.#closeWindow();
    } else if (this.#hasPetAppeared) {
      this.createDropTargetWindow();
      this.syncDropTarget();
    }
  }

  /** Where the character is drawn in the pet's window. */
  setDropTargetBounds(rect: DropTargetRect): void {
    this.#character = rect;
    this.syncDropTarget();
  }

  /** Follows the pet. A carried pet takes no files; it gets its target back when it is home. */
  syncDropTarget(): void {
    const pet = this.#pet.window;
    if (!pet || !this.window || !this.#character || this.#pet.isCarried) return;
    if (!pet.isVisible()) {
      this.hide();
      return;
    }
    const room = pet.getBounds();
    // Beyond an edge nothing of it is seen, and some window managers push a window back onto the screen, beside the pet.
    const x = clamp(room.x + this.#character.x, room.x, rightOf(room) - 1);
    const y = clamp(room.y + this.#character.y, room.y, bottomOf(room) - 1);
    const width = clamp(room.x + rightOf(this.#character), x + 1, rightOf(room)) - x;
    const height = clamp(room.y + bottomOf(this.#character), y + 1, bottomOf(room)) - y;
    const bounds = normalizeWindowBounds({ x, y, width, height });
    if (!this.#lastBounds || !isSame(this.#lastBounds, bounds)) this.window.setBounds(bounds);
    this.#lastBounds = bounds;
    if (!this.window.isVisible()) this.window.showInactive();
  }

  hide(): void {
    this.window?.hide();
  }

  /** Called when the pet's window has closed. */
  close(): void {
    this.#closeWindow();
    this.#character = null;
  }

  /** Forgets the window at once: the feature may be switched on again before it is gone. */
  #closeWindow(): void {
    const { window } = this;
    this.#window = null;
    this.#lastBounds = null;
    window?.close();
  }
}
