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
/** The time in which a dislike can be undone. */
const dislikedMs = 5000;

interface ProactiveFeedbackGiven {
  api: Pick<PetApi, 'setProactiveFeedback'>;
  clock: Clock;
  /** Closes the bubble of a disliked prompt. */
  close(promptId: string): void;
}

/** The user's like or dislike of the last prompt. */
export class ProactiveFeedback extends Live<ProactiveFeedbackState> {
  readonly #given: ProactiveFeedbackGiven;
  #forgetClosing: Off = () => {};

  constructor(given: ProactiveFeedbackGiven) {
    super({ promptId: null, ...unasked });
    this.#given = given;
  }

  start(): Off {
    return () => this.#forgetClosing();
  }

  /** The feedback for this prompt. Empty for any but the last one. */
  of(promptId: string): ProactiveFeedbackState {
    return this.state.promptId === promptId ? this.state : { promptId, ...unasked };
  }

  readonly give = async (promptId: string, feedback: Feedback | null): Promise<void> => {
    const { api, clock, close } = this.#given;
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
