import type { Clock } from '../../../shared/clock.ts';
import type { Off } from '../../../shared/emitter.ts';
import { Live } from '../kit/live.ts';

export interface FeedbackState {
  success: string;
  /** A text, or a thrown error whose text is looked up when it is shown, in the language of that moment. */
  failure: { text: string } | { reason: unknown };
}

const successMs = 1600;

/** The success or error message at the edge of the window. */
export class Feedback extends Live<FeedbackState> {
  readonly #clock: Clock;
  #keepShown: Off = () => {};

  constructor(clock: Clock) {
    super({ success: '', failure: { text: '' } });
    this.#clock = clock;
  }

  /** Also shows errors that nobody has caught. */
  start(): Off {
    const report = (event: PromiseRejectionEvent) => {
      event.preventDefault();
      this.patch({ failure: { reason: event.reason } });
    };
    window.addEventListener('unhandledrejection', report);
    return () => window.removeEventListener('unhandledrejection', report);
  }

  /** Shows a success for a moment. */
  readonly flash = (success: string): void => {
    // Otherwise the timer of an earlier message would hide this one too early.
    this.#keepShown();
    this.become({ success, failure: { text: '' } });
    this.#keepShown = this.#clock.after(successMs, () => this.patch({ success: '' }));
  };

  /** Shows an error until it is set to '' or an action succeeds. */
  readonly setError = (text: string): void => this.patch({ failure: { text } });

  /** Runs the action and flashes the text that it returns (none for false), or shows `failed` when it throws. */
  readonly attempt = async (
    failed: string | ((reason: unknown) => string),
    action: () => Promise<string | false>,
  ): Promise<void> => {
    this.setError('');
    try {
      const success = await action();
      if (success) this.flash(success);
    } catch (reason) {
      this.setError(typeof failed === 'string' ? failed : failed(reason));
    }
  };
}
