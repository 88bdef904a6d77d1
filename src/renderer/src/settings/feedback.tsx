import { useCallback, useEffect, useState } from 'react';
import { describeFailure } from '../kit/errorMessages.ts';
import { useLanguage } from '../kit/language.tsx';
import { UiIcon } from '../kit/UiIcon.tsx';
import { settingsTexts } from './texts/settingsTexts.ts';

const successMs = 1600;

export interface Feedback {
  success: string;
  error: string;
  /** Tells for a moment that something worked. */
  flash: (text: string) => void;
  /** Stays until it is set to nothing, or something works. */
  setError: (text: string) => void;
}

/** In words, or as it was thrown: those words are found when they are shown. */
type Failure = { text: string } | { reason: unknown };

/** How the last action went. What an action does not catch ends here too. */
export function useFeedback(): Feedback {
  const { language } = useLanguage();
  const [success, setSuccess] = useState('');
  const [failure, setFailure] = useState<Failure>({ text: '' });

  const setError = useCallback((text: string) => setFailure({ text }), []);
  const flash = useCallback((text: string) => {
    setFailure({ text: '' });
    setSuccess(text);
    setTimeout(() => setSuccess(''), successMs);
  }, []);

  useEffect(() => {
    const report = (event: PromiseRejectionEvent) => {
      event.preventDefault();
      setFailure({ reason: event.reason });
    };
    window.addEventListener('unhandledrejection', report);
    return () => window.removeEventListener('unhandledrejection', report);
  }, []);

  const error =
    'text' in failure
      ? failure.text
      : describeFailure(failure.reason, language) || settingsTexts[language].genericError;
  return { success, error, flash, setError };
}

export function FeedbackStack({ success, error }: Pick<Feedback, 'success' | 'error'>) {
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
