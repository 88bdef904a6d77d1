/*
 * Turns the shared feedback state into success and error toasts in a polite live region. The error
 * text is also available as a hook, for a screen without the stack.
 */
import { describeFailure } from '../kit/errorMessages.ts';
import { usePart } from '../kit/live.ts';
import { UiIcon } from '../kit/UiIcon.tsx';
import { feedback, useTexts } from './shell.ts';

export function useErrorText(): string {
  const { language, genericError } = useTexts();
  const failure = usePart(feedback, (state) => state.failure);
  // The fallback covers only a reason without a description. A failure's own text passes
  // unchanged, so an empty one shows no toast.
  return 'text' in failure ? failure.text : describeFailure(failure.reason, language) || genericError;
}

export function FeedbackStack() {
  const success = usePart(feedback, (state) => state.success);
  const error = useErrorText();
  return (
    <div className="feedback" aria-live="polite">
      {success && (
        <p className="toast">
          <UiIcon name="check" size={16} />
          {success}
        </p>
      )}
      {error && (
        <p className="toast bad">
          <UiIcon name="warning" size={16} />
          {error}
        </p>
      )}
    </div>
  );
}
