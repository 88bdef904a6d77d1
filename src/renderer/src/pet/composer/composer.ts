import { type Clock, systemClock } from '../../../../shared/clock.ts';
import type { Off } from '../../../../shared/emitter.ts';
import type { DockMode } from '../../../../shared/values.ts';
import { Live, useLive } from '../../kit/live.ts';
import { type ComposerEvent, type ComposerState, composerReducer, createComposer } from './composerState.ts';

export class Composer extends Live<ComposerState> {
  readonly #clock: Clock;
  #disarm: Off = () => {};

  constructor(clock: Clock, mode?: DockMode) {
    super(createComposer(mode));
    this.#clock = clock;
  }

  start(): Off {
    const endComposition = () => this.#apply({ type: 'window-blur' });
    addEventListener('blur', endComposition);
    return () => {
      removeEventListener('blur', endComposition);
      this.#disarm();
    };
  }

  get visual(): 'hidden' | 'composer' | 'launcher' {
    const { dragging, mode, phase } = this.state;
    if (dragging) return 'hidden';
    return mode === 'always' || phase === 'expanded' ? 'composer' : 'launcher';
  }

  /** The user has opened it, and can close it. */
  get isOpened(): boolean {
    return this.state.mode === 'compact' && this.state.phase === 'expanded';
  }

  readonly open = (): void => this.#apply({ type: 'open' });
  readonly close = (): void => this.#apply({ type: 'close' });
  readonly setDraft = (hasDraft: boolean): void => this.#apply({ type: 'draft-changed', hasDraft });
  readonly setComposing = (composing: boolean): void => this.#apply({ type: 'composition-changed', composing });
  readonly setDragging = (dragging: boolean): void => this.#apply({ type: 'drag-changed', dragging });
  readonly setMode = (mode: DockMode): void => this.#apply({ type: 'mode-changed', mode });
  readonly notifySent = (): void => this.#apply({ type: 'sent', now: this.#clock.now() });

  #apply(event: ComposerEvent): void {
    const { generation } = this.state;
    this.become(composerReducer(this.state, event));
    if (this.state.generation !== generation) this.#arm();
  }

  #arm(): void {
    this.#disarm();
    const { collapseDeadline, generation } = this.state;
    if (collapseDeadline === null) return;
    const left = Math.max(0, collapseDeadline - this.#clock.now());
    // `now` is the deadline itself, since the system's clock may have been changed.
    this.#disarm = this.#clock.after(left, () =>
      this.#apply({ type: 'collapse-deadline', generation, now: collapseDeadline }),
    );
  }
}

export const useComposer = (mode?: DockMode) => useLive(() => new Composer(systemClock, mode));
