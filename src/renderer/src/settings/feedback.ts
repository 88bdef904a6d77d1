import type { Clock } from '../../../shared/clock.ts';
import type { Off } from '../../../shared/emitter.ts';
import { Live } from '../kit/live.ts';

export interface FeedbackState {
  success: string;
  /** In words, or as it was thrown: those words are found when they are shown. */
  failure: { text: string } | { reason: unknown };
}

const successMs = 1600;

/** How the last action went. */
export class Feedback extends Live<FeedbackState> {
  readonly #clock: Clock;
  #keepShown: Off = () => {};

  constructor(clock: Clock) {
    super({ success: '', failure: { text: '' } });
    this.#clock = clock;
  }

  /** What an action does not catch ends here too. */
  start(): Off {
    const report = (event: PromiseRejectionEvent) => {
      event.preventDefault();
      this.patch({ failure: { reason: event.reason } });
    };
    window.addEventListener('unhandledrejection', report);
    return () => window.removeEventListener('unhandledrejection', report);
  }

  /** Tells for a moment that something worked. */
  readonly flash = (success: string): void => {
    // The moment of an earlier success must not cut this one short.
    this.#keepShown();
    this.become({ success, failure: { text: '' } });
    this.#keepShown = this.#clock.after(successMs, () => this.patch({ success: '' }));
  };

  /** Stays until it is set to nothing, or something works. */
  readonly setError = (text: string): void => this.patch({ failure: { text } });

  /** Does it and says what it answers, if anything; or these words when it fails. */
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
