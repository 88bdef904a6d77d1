import type { PetApi } from '../../../../shared/channels/pages.ts';
import type { ScreenPoint } from '../../../../shared/petWindow.ts';
import { type CarriedWindow, carriedTo } from './carriedWindow.ts';
import type { Turn } from './turns.ts';

export type WindowDragApi = Pick<PetApi, 'beginPetWindowDrag' | 'moveWindow' | 'endPetWindowDrag'>;

/** Moves the pet's window with the pointer. In the end main snaps it to a near edge. */
export class WindowDrag {
  readonly #api: WindowDragApi;
  readonly #giveUp: () => void;
  #pointer: ScreenPoint;
  /** Undefined until main has answered. The last move waits for it. */
  #window?: CarriedWindow;

  constructor(api: WindowDragApi, turn: Turn, from: ScreenPoint, giveUp: () => void) {
    this.#api = api;
    this.#giveUp = giveUp;
    this.#pointer = from;
    turn.when(
      api.beginPetWindowDrag(),
      ({ position }) => {
        this.#window = { origin: position, from };
        this.move(this.#pointer);
      },
      giveUp,
    );
  }

  move(pointer: ScreenPoint): void {
    this.#pointer = pointer;
    if (!this.#window) return;
    const place = carriedTo(this.#window, pointer);
    if (place) this.#api.moveWindow(...place);
    else this.#giveUp();
  }

  end(): void {
    this.#api.endPetWindowDrag().catch(() => {});
  }
}
