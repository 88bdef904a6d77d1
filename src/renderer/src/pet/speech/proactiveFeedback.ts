import type { PetApi } from '../../../../shared/channels/pages.ts';
import type { Clock } from '../../../../shared/clock.ts';
import type { Off } from '../../../../shared/emitter.ts';
import type { ProactiveFeedback as Feedback } from '../../../../shared/proactive.ts';
import { Live } from '../../kit/live.ts';

export interface ProactiveFeedbackState {
  promptId: string | null;
  feedback: Feedback | null;
  busy: boolean;
  failed: boolean;
}

const unasked = { feedback: null, busy: false, failed: false };
/** Time to take a dislike back. */
const dislikedMs = 5000;

interface Surroundings {
  api: Pick<PetApi, 'setProactiveFeedback'>;
  clock: Clock;
  /** Closes the line that the user does not like. */
  close(promptId: string): void;
}

/** What the user thinks of the line that the pet said last. */
export class ProactiveFeedback extends Live<ProactiveFeedbackState> {
  readonly #around: Surroundings;
  #forgetClosing: Off = () => {};

  constructor(around: Surroundings) {
    super({ promptId: null, ...unasked });
    this.#around = around;
  }

  start(): Off {
    return () => this.#forgetClosing();
  }

  /** What the user thinks of this line; of any other nothing is known any more. */
  of(promptId: string): ProactiveFeedbackState {
    return this.state.promptId === promptId ? this.state : { promptId, ...unasked };
  }

  readonly give = async (promptId: string, feedback: Feedback | null): Promise<void> => {
    const { api, clock, close } = this.#around;
    if (this.of(promptId).busy) return;
    this.become({ ...this.of(promptId), busy: true, failed: false });
    const answer = await api.setProactiveFeedback(promptId, feedback).catch(() => null);
    if (this.state.promptId !== promptId) return;
    this.patch({ busy: false, failed: !answer?.ok });
    if (!answer?.ok) return;
    this.patch({ feedback: answer.feedback });
    this.#forgetClosing();
    if (answer.feedback === 'dislike') this.#forgetClosing = clock.after(dislikedMs, () => close(promptId));
  };
}
