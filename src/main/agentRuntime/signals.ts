import type {
  AgentActivitySignal,
  AgentPetActionSignal,
  AgentPreviewSignal,
  AgentRuntimeOverview,
} from '../../shared/agentRuntime.ts';
import type { Clock } from '../../shared/clock.ts';
import type { Off } from '../../shared/emitter.ts';
import type { AgentRuntimeId, PetAction } from '../../shared/values.ts';

const readyAfterMs = 1200;
const shownForMs = 3600;

export type Signals = Pick<AgentRuntimeOverview, 'activitySignal' | 'previewSignal' | 'petActionSignal'>;

/** The one activity, preview and pet action that the pet shows now. */
export class AgentSignals {
  readonly #clock: Pick<Clock, 'after'>;
  readonly #changed: () => void;
  #activity: AgentActivitySignal | null = null;
  #preview: AgentPreviewSignal | null = null;
  #petAction: AgentPetActionSignal | null = null;
  #previews = 0;
  #previewTimers: Off[] = [];
  #petActionTimer: Off = () => {};

  constructor(given: { clock: Pick<Clock, 'after'>; changed: () => void }) {
    this.#clock = given.clock;
    this.#changed = given.changed;
  }

  get current(): Signals {
    return { activitySignal: this.#activity, previewSignal: this.#preview, petActionSignal: this.#petAction };
  }

  /** Unlike the others it does not call `changed`: the caller publishes. */
  setActivity(signal: AgentActivitySignal): void {
    this.#activity = signal;
  }

  /** Plays "running", then "ready", as an example for the settings. */
  preview(runtime: AgentRuntimeId): void {
    this.#clearPreview();
    this.#previews += 1;
    const name = `preview:${runtime}:${this.#previews}`;
    const show = (activity: AgentPreviewSignal['activity']) => {
      this.#preview = { eventId: `${name}:${activity}`, runtime, activity };
      this.#changed();
    };
    this.#previewTimers = [
      this.#clock.after(readyAfterMs, () => show('ready')),
      this.#clock.after(shownForMs, () => {
        this.#clearPreview();
        this.#changed();
      }),
    ];
    show('running');
  }

  askPet(requestId: string, action: PetAction): void {
    this.clearPetAction();
    this.#petAction = { eventId: requestId, runtime: 'dsh', action };
    this.#petActionTimer = this.#clock.after(shownForMs, () => {
      this.#petAction = null;
      this.#changed();
    });
    this.#changed();
  }

  clearPetAction(): void {
    this.#petActionTimer();
    this.#petAction = null;
  }

  clearActivity(runtime: AgentRuntimeId): void {
    if (this.#activity?.source.runtime === runtime) this.#activity = null;
  }

  clearPreview(runtime: AgentRuntimeId): void {
    if (this.#preview?.runtime === runtime) this.#clearPreview();
  }

  dispose(): void {
    this.#clearPreview();
    this.clearPetAction();
  }

  #clearPreview(): void {
    for (const end of this.#previewTimers) end();
    this.#previewTimers = [];
    this.#preview = null;
  }
}
