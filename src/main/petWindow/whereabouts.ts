import type { Push } from '../../shared/channels/calls.ts';
import { petWindowSizes } from '../../shared/characterPlace.ts';
import type { Clock } from '../../shared/clock.ts';
import { Emitter, type Off } from '../../shared/emitter.ts';
import {
  idleTossVisual,
  type PetLayout,
  type PetPosition,
  type PetWindowState,
  type WindowPoint,
} from '../../shared/petWindow.ts';
import type { DockEdge } from '../../shared/values.ts';
import type { DesktopWindow, Rectangle, Screen } from '../../shell/desktop.ts';
import type { Log } from '../base/log.ts';
import { computeLayoutBounds, type LayoutPlace } from './layouts.ts';
import { describePlace, isReachable, type RememberedPlace, restorePlace } from './remembering.ts';
import { createSafeWindowMover } from './windowMover.ts';
import { isSame, isSide, listWorkAreas, normalizeWindowBounds, type WorkArea, workAreaOf } from './workAreas.ts';

const savePauseMs = 400;

export interface PetPositionStore {
  getPetPosition(): PetPosition | null;
  setPetPosition(
    x: number,
    y: number,
    windowHeight: number,
    extra: Omit<PetPosition, 'x' | 'y' | 'windowHeight'>,
  ): void;
}

/** What moves the pet at the moment. Each of these ends in `settle`. */
export type PetActivity = 'dragged' | 'patrolling' | 'lifted' | 'tossed';

/** The one record of where the pet is, shared by everything that moves it. */
export class PetWhereabouts {
  layout: PetLayout = 'compact';
  edge: DockEdge = 'free';
  activity: PetActivity | null = null;
  readonly changes = new Emitter<{ placed: [] }>();
  readonly #screen: Screen;
  readonly #clock: Clock;
  readonly #push: Push;
  readonly #store: PetPositionStore;
  readonly #moveSafely: ReturnType<typeof createSafeWindowMover>;
  #window: DesktopWindow | null = null;
  /** Where the pet was put last. While a display is away or smaller it may have to rest elsewhere. */
  #home: RememberedPlace | null = null;
  /** The last stored record, as JSON. */
  #written = '';
  #forgetSave: Off = () => {};

  constructor(given: { screen: Screen; clock: Clock; push: Push; positions: PetPositionStore; log: Log }) {
    this.#screen = given.screen;
    this.#clock = given.clock;
    this.#push = given.push;
    this.#store = given.positions;
    this.#moveSafely = createSafeWindowMover(given);
  }

  /** Null when the window is destroyed. */
  get window(): DesktopWindow | null {
    return this.#window?.isDestroyed() ? null : this.#window;
  }

  get state(): PetWindowState {
    return { layout: this.layout, edge: this.edge, patrolling: this.activity === 'patrolling' };
  }

  get position(): WindowPoint {
    const bounds = this.window?.getBounds();
    return bounds ? [bounds.x, bounds.y] : [0, 0];
  }

  /** In the hand of the user, on a stage as large as the screen, or flying. */
  get isCarried(): boolean {
    return this.activity === 'lifted' || this.activity === 'tossed';
  }

  workAreas(): WorkArea[] {
    return listWorkAreas(this.#screen);
  }

  /** Of the display that shows most of the rectangle. */
  workAreaMatching(bounds: Rectangle): WorkArea {
    return workAreaOf(this.#screen.getDisplayMatching(bounds));
  }

  primaryWorkArea(): WorkArea {
    return workAreaOf(this.#screen.getPrimaryDisplay());
  }

  enter(window: DesktopWindow, place: RememberedPlace): void {
    this.#window = window;
    this.#home = place;
    this.edge = place.edge;
  }

  leave(): void {
    this.#forgetSave();
    this.#window = null;
    this.#home = null;
    this.layout = 'compact';
    this.edge = 'free';
    this.activity = null;
  }

  move(x: number, y: number): boolean {
    const isMoved = this.#moveSafely(this.window, x, y);
    if (isMoved) this.changes.emit('placed');
    return isMoved;
  }

  setBounds(bounds: Rectangle): void {
    this.window?.setBounds(normalizeWindowBounds(bounds));
    this.changes.emit('placed');
  }

  publishPetWindowState(): void {
    this.#push('pet:windowStateChanged', this.state);
  }

  /** Makes or takes back the room for a bubble. */
  reshape(expand: boolean): void {
    if (!this.window) return;
    const next = this.#shaped(this.window.getBounds(), expand);
    this.layout = next.layout;
    this.setBounds(next.bounds);
    this.publishPetWindowState();
  }

  /** The pet's current place, as it is stored. */
  describe(): RememberedPlace | null {
    if (!this.window) return null;
    return describePlace(this.#shaped(this.window.getBounds(), false).bounds, this.edge, this.workAreas());
  }

  /**
   * Every activity ends here. The pet rests at the place, or, when no display shows that any more, where a launch would
   * put it.
   */
  settle(place: RememberedPlace, options: { expanded?: boolean } = {}): void {
    const { window, isCarried } = this;
    this.activity = null;
    if (!window) return;
    const { x, y, edge } = this.#placeNow(place);
    if (isCarried) window.setIgnoreMouseEvents(false);
    this.layout = 'compact';
    this.edge = edge;
    this.setBounds({ x, y, ...petWindowSizes.compact });
    if (options.expanded) this.reshape(true);
    else this.publishPetWindowState();
    if (isCarried) this.#push('pet:tossStateChanged', idleTossVisual);
    this.savePetPosition();
  }

  /** After a change of the displays: the pet goes home, or as near as it can. */
  findPlaceAgain(): void {
    const { window, edge, layout } = this;
    if (!window || this.activity || !this.#home) return;
    const expanded = layout !== 'compact';
    const compact = { ...this.#placeNow(this.#home), ...petWindowSizes.compact };
    const area = this.workAreaMatching(compact);
    const wanted = expanded
      ? computeLayoutBounds({ bounds: compact, layout: 'compact', edge }, true, area).bounds
      : compact;
    if (!isSame(window.getBounds(), wanted)) this.settle(this.#home, { expanded });
  }

  savePetPosition(): void {
    this.#forgetSave();
    const place = this.describe();
    if (!place) return;
    const left = this.#home && this.#placeNow(this.#home);
    // A place that only a change of displays has forced on the pet is no new home, or the pet would drift with every
    // change.
    const isThere = left?.x === place.x && left.y === place.y && left.edge === place.edge;
    if (!isThere) this.#home = place;
    this.remember(isThere ? left : place, '[window] 保存宠物位置失败：');
  }

  remember(place: RememberedPlace, complaint: string): void {
    // The window also moves and grows for each bubble while the pet stays where it is: then there is nothing to store.
    const record = JSON.stringify(place);
    if (record === this.#written) return;
    const { x, y, windowHeight, edge, edgeOffsetRatio, displayId } = place;
    const ratio = edgeOffsetRatio === undefined ? {} : { edgeOffsetRatio };
    try {
      this.#store.setPetPosition(x, y, windowHeight, { edge, ...ratio, displayId });
      this.#written = record;
    } catch (error) {
      console.error(complaint, error);
    }
  }

  /** Saves after a pause, since the move may go on. Patrol, lift and toss save when they end. */
  schedulePetPositionSave(): void {
    if (this.activity && this.activity !== 'dragged') return;
    this.#forgetSave();
    this.#forgetSave = this.#clock.after(savePauseMs, () => {
      if (!this.activity || this.activity === 'dragged') this.savePetPosition();
    });
  }

  /** A free pet may stay where it can be reached. Docked, or on no display any more, it goes where a launch would put it. */
  #placeNow(place: RememberedPlace): RememberedPlace {
    const areas = this.workAreas();
    const mayStay = !isSide(place.edge) && isReachable({ ...place, ...petWindowSizes.compact }, areas);
    return mayStay ? place : restorePlace(place, areas, this.primaryWorkArea());
  }

  #shaped(bounds: Rectangle, expand: boolean): LayoutPlace {
    const { layout, edge } = this;
    return computeLayoutBounds({ bounds, layout, edge }, expand, this.workAreaMatching(bounds));
  }
}
