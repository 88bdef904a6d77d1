import type { Push } from '../../shared/channels/calls.ts';
import { petWindowSizes } from '../../shared/characterPlace.ts';
import type { Clock } from '../../shared/clock.ts';
import type { Off } from '../../shared/emitter.ts';
import type {
  DockPatrolResult,
  DropTargetRect,
  LiftMoveRequest,
  LiftReleaseRequest,
  LiftReleaseResult,
  LiftStartRequest,
  LiftStartResult,
  PetDragStart,
  PetLayout,
  PetWindowOperations,
  PetWindowState,
  WindowPoint,
} from '../../shared/petWindow.ts';
import type { DesktopWindow, Display, Screen } from '../../shell/desktop.ts';
import type { Log } from '../base/log.ts';
import type { PageWindows } from '../base/pageWindows.ts';
import { DockPatrol } from './dockPatrol.ts';
import { DropTarget } from './dropTarget.ts';
import { PetDrag } from './petDrag.ts';
import { PetLift } from './petLift.ts';
import { restorePlace } from './remembering.ts';
import { revivePage } from './revivePage.ts';
import { type PetPositionStore, PetWhereabouts } from './whereabouts.ts';

export interface PetWindowGiven {
  screen: Screen;
  windows: PageWindows;
  push: Push;
  positions: PetPositionStore;
  log: Log;
  /** A monotonic clock: a flight must not freeze when the system time is changed. */
  clock: Clock;
  random: () => number;
  /** Overrides how long a lap of the dock patrol takes. */
  patrolDurationMs?: number | undefined;
}

/** The pet's window, from its opening to its closing. */
export class PetWindowController implements PetWindowOperations {
  readonly #given: PetWindowGiven;
  readonly #pet: PetWhereabouts;
  readonly #dropTarget: DropTarget;
  readonly #drag: PetDrag;
  readonly #patrol: DockPatrol;
  readonly #lift: PetLift;

  constructor(given: PetWindowGiven) {
    this.#given = given;
    const pet = new PetWhereabouts(given);
    this.#pet = pet;
    this.#dropTarget = new DropTarget({ ...given, pet });
    this.#drag = new PetDrag({ pet });
    this.#patrol = new DockPatrol({ ...given, pet, durationMs: given.patrolDurationMs });
    this.#lift = new PetLift({ ...given, pet });
  }

  getPetWindow(): DesktopWindow | null {
    return this.#pet.window;
  }

  getDropTargetWindow(): DesktopWindow | null {
    return this.#dropTarget.window;
  }

  currentPetWindowState(): PetWindowState {
    return this.#pet.state;
  }

  petWindowPosition(): WindowPoint {
    return this.#pet.position;
  }

  createPetWindow(): DesktopWindow {
    return this.#present((window) => window.show());
  }

  showPetInactive(): void {
    this.#present((window) => window.showInactive());
  }

  hidePetWindow(): void {
    this.#patrol.stop();
    this.#pet.window?.hide();
  }

  captureAndHidePet(): boolean {
    const wasVisible = this.#pet.window?.isVisible() ?? false;
    this.hidePetWindow();
    return wasVisible;
  }

  restorePet(wasVisible: boolean): void {
    if (wasVisible) this.showPetInactive();
  }

  togglePetWindow(): void {
    if (this.#pet.window?.isVisible()) this.hidePetWindow();
    else this.createPetWindow();
  }

  setPetExpanded(expanded: boolean): PetLayout {
    if (expanded) this.#patrol.stop();
    // A carried pet cannot make room for a bubble. The page asks again when the pet is home.
    if (!this.#pet.isCarried) this.#pet.reshape(expanded);
    return this.#pet.layout;
  }

  beginPetDrag(): PetDragStart {
    this.#patrol.stop();
    return this.#drag.begin();
  }

  movePetWindow(x: number, y: number): boolean {
    this.#patrol.stop();
    return this.#drag.move(x, y);
  }

  endPetDrag(): PetWindowState {
    this.#patrol.stop();
    return this.#drag.end();
  }

  runPetDockPatrol(): Promise<DockPatrolResult> {
    return this.#patrol.run();
  }

  stopPetDockPatrol(): void {
    this.#patrol.stop();
  }

  beginPetLift(request: LiftStartRequest): LiftStartResult {
    this.#patrol.stop();
    const result = this.#lift.begin(request);
    if (result.started) this.#dropTarget.hide();
    return result;
  }

  movePetLift(request: LiftMoveRequest): boolean {
    return this.#lift.move(request);
  }

  releasePetLift(request: LiftReleaseRequest): LiftReleaseResult {
    return this.#lift.release(request);
  }

  cancelPetLift(): void {
    this.#lift.cancel();
  }

  enterPetFullscreenStage(): boolean {
    return this.#lift.enterStage();
  }

  setDropTargetBounds(rect: DropTargetRect): void {
    this.#dropTarget.setDropTargetBounds(rect);
  }

  setDesktopArchiveActive(active: boolean): void {
    this.#dropTarget.setDesktopArchiveActive(active);
  }

  /** Shows the window, and creates it if there is none. */
  #present(show: (window: DesktopWindow) => void): DesktopWindow {
    const existing = this.#pet.window;
    if (existing) {
      show(existing);
      return existing;
    }
    const { windows, positions, log } = this.#given;
    const saved = positions.getPetPosition();
    const place = restorePlace(saved, this.#pet.workAreas(), this.#pet.primaryWorkArea());
    if (saved && saved.windowHeight !== petWindowSizes.compact.height)
      this.#pet.remember(place, '[window] 迁移宠物位置失败：');

    const window = windows.open('pet', {
      title: 'Vantrel Pal',
      x: place.x,
      y: place.y,
      ...petWindowSizes.compact,
      transparent: true,
      frame: false,
      resizable: false,
      minimizable: false,
      maximizable: false,
      fullscreenable: false,
      skipTaskbar: true,
      hasShadow: false,
      // The first click after one in another program must reach the page too.
      acceptFirstMouse: true,
    });
    this.#pet.enter(window, place);
    this.#wire(window);
    window.on('ready-to-show', () => {
      show(window);
      this.#dropTarget.createDropTargetWindow();
    });
    window.setAlwaysOnTop(true, 'screen-saver');
    window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true });
    windows.forwardRendererConsole(window, '[pet]');
    windows.loadRendererPage(window).catch((error) => log.logError('window.loadFailed', error, { role: 'pet' }));
    return window;
  }

  #wire(window: DesktopWindow): void {
    const { screen } = this.#given;
    const listening: Off[] = [
      screen.on('display-metrics-changed', (display) => this.#onPetDisplayMetricsChanged(display)),
      screen.on('display-removed', () => this.#onPetDisplayRemoved()),
      screen.on('display-added', () => this.#pet.findPlaceAgain()),
    ];
    const noticeMove = () => {
      this.#pet.schedulePetPositionSave();
      this.#dropTarget.syncDropTarget();
    };
    // A page that has died or was loaded again knows of no drag and no game, so both end.
    window.page.on('render-process-gone', () => this.#letGo());
    window.page.on('did-finish-load', () => this.#letGo());
    window.on('unresponsive', () => this.#letGo());
    revivePage(window, this.#given.clock);
    window.on('show', () => this.#dropTarget.syncDropTarget());
    window.on('hide', () => {
      this.#patrol.stop();
      this.#lift.cancel();
      this.#dropTarget.hide();
    });
    window.on('move', noticeMove);
    window.on('resize', noticeMove);
    window.on('closed', () => {
      for (const stop of listening) stop();
      // Another window may have been opened since this one was destroyed.
      if (this.#pet.window) return;
      this.#patrol.stop();
      this.#lift.forget();
      this.#dropTarget.close();
      this.#pet.leave();
    });
  }

  #letGo(): void {
    this.#lift.cancel();
    if (this.#pet.activity === 'dragged') this.#drag.end();
  }

  #onPetDisplayMetricsChanged(display: Display): void {
    this.#lift.cancel();
    this.#patrol.onDisplayChanged(display);
    this.#pet.findPlaceAgain();
  }

  #onPetDisplayRemoved(): void {
    this.#lift.cancel();
    this.#patrol.onDisplayRemoved();
    this.#pet.findPlaceAgain();
  }
}
