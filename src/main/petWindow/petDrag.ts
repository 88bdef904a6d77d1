import { petWindowSizes } from '../../shared/characterPlace.ts';
import type { PetDragStart, PetLayout, PetWindowState } from '../../shared/petWindow.ts';
import type { DockEdge } from '../../shared/values.ts';
import { validateScreenPoint } from '../../shared/values.ts';
import type { Point } from '../../shell/desktop.ts';
import { resolveDragPosition, type SnapCandidate } from './dragging.ts';
import { describePlace } from './remembering.ts';
import type { PetWhereabouts } from './whereabouts.ts';
import { flushWith, nearestWorkArea } from './workAreas.ts';

interface Drag {
  startPosition: Point;
  startEdge: DockEdge;
  startLayout: PetLayout;
  displayId: number;
  candidate: SnapCandidate | null;
}

/** Drags the pet's window. The page asks for positions, which sticky edges and the ends of the screen may change. */
export class PetDrag {
  readonly #pet: PetWhereabouts;
  #drag: Drag | null = null;

  constructor({ pet }: { pet: PetWhereabouts }) {
    this.#pet = pet;
  }

  begin(): PetDragStart {
    const pet = this.#pet;
    if (pet.window && !pet.isCarried) {
      const startLayout = pet.layout;
      pet.reshape(false);
      this.#note(startLayout);
    }
    return { position: pet.position, state: pet.state };
  }

  move(x: number, y: number): boolean {
    const pet = this.#pet;
    const requested = validateScreenPoint(x, y);
    if (!requested || !pet.window || pet.isCarried) return false;
    const drag = this.#current ?? this.#note(pet.layout);
    const { position, edge, candidate } = resolveDragPosition({
      requested,
      size: pet.window.getBounds(),
      startEdge: drag.startEdge,
      startPosition: drag.startPosition,
      startDisplayId: drag.displayId,
      workAreas: pet.workAreas(),
    });
    drag.candidate = candidate;
    const hasNewEdge = edge !== pet.edge;
    pet.edge = edge;
    const isMoved = pet.move(position.x, position.y);
    if (hasNewEdge) pet.publishPetWindowState();
    return isMoved;
  }

  end(): PetWindowState {
    const pet = this.#pet;
    const drag = this.#current;
    if (!pet.window || pet.isCarried) return pet.state;
    if (!drag) {
      if (pet.edge === 'free') pet.reshape(true);
      else pet.publishPetWindowState();
      pet.savePetPosition();
      return pet.state;
    }
    // A bubble may have enlarged the window during the drag.
    if (pet.layout !== 'compact') pet.reshape(false);
    const areas = pet.workAreas();
    const bounds = pet.window.getBounds();
    const snapArea = areas.find(({ id }) => id === drag.candidate?.displayId);
    const edge = drag.candidate && snapArea ? drag.candidate.edge : pet.edge;
    // Sliding along its edge a docked pet may have come to a display that ends elsewhere.
    const place = flushWith(bounds, edge, snapArea ?? nearestWorkArea(bounds, areas));
    pet.settle(describePlace(place, edge, areas), { expanded: edge === 'free' && drag.startLayout !== 'compact' });
    return pet.state;
  }

  get #current(): Drag | null {
    return this.#pet.activity === 'dragged' ? this.#drag : null;
  }

  #note(startLayout: PetLayout): Drag {
    const pet = this.#pet;
    const [x, y] = pet.position;
    const area = nearestWorkArea({ x, y, ...petWindowSizes[pet.layout] }, pet.workAreas());
    pet.activity = 'dragged';
    this.#drag = { startPosition: { x, y }, startEdge: pet.edge, startLayout, displayId: area.id, candidate: null };
    return this.#drag;
  }
}
