import './chatField.css';
import { type KeyboardEvent, useEffect, useRef } from 'react';
import { petTexts } from '../../../../shared/i18n/pet.ts';
import type { Language } from '../../../../shared/values.ts';
import { useDraft } from '../../kit/draft.ts';
import { isForInputMethod } from '../../kit/inputMethod.ts';
import { UiIcon } from '../../kit/UiIcon.tsx';
import { useTypingOn } from '../../kit/useTypingOn.ts';
import type { Composer } from './composer.ts';
import { useKeptFocus } from './useKeptFocus.ts';

interface ChatFieldProps {
  /** False hides the field, but keeps the draft. */
  isOffered: boolean;
  composer: Composer;
  language: Language;
  petName: string;
  /** Nothing can be sent now. What is typed meanwhile stays in the field. */
  isBusy: boolean;
  /** Resolves to true when the text was taken. */
  onSend(text: string): Promise<boolean>;
  onFocusChange(isFocused: boolean): void;
}

/** The chat input below the pet. */
export function ChatField({ isOffered, composer, language, petName, isBusy, onSend, onFocusChange }: ChatFieldProps) {
  const texts = petTexts[language];
  const draft = useDraft();
  const { mode, phase } = composer.state;
  const { visual } = composer;
  const isFolded = visual === 'launcher';
  const input = useRef<HTMLInputElement>(null);
  useTypingOn(input);
  const keyboard = useKeptFocus(`${isOffered} ${visual} ${isBusy}`);

  useEffect(() => composer.setDraft(draft.state !== ''), [composer, draft.state]);
  useEffect(() => {
    if (phase === 'expanded') input.current?.focus();
  }, [phase]);

  // A focused field that is folded or removed fires no blur event.
  const isOpen = isOffered && visual === 'composer';
  useEffect(() => {
    onFocusChange(isOpen && document.activeElement === input.current);
  }, [isOpen, onFocusChange]);

  const send = async () => {
    if (!isBusy && (await draft.send(onSend))) composer.notifySent();
  };
  const setComposing = (isComposing: boolean) => {
    if (isComposing) composer.open();
    composer.setComposing(isComposing);
    draft.setComposing(isComposing);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (composer.state.composing || isForInputMethod(event.nativeEvent)) return;
    if (isFolded && (event.key === 'Enter' || event.key === ' ')) {
      event.preventDefault();
      composer.open();
    } else if (event.key === 'Enter') void send();
    else if (event.key === 'Escape') composer.close();
  };

  if (!isOffered || visual === 'hidden') return null;
  return (
    <div className="dock" data-dock-visual={visual} {...keyboard}>
      {isFolded && (
        <button
          type="button"
          className="dock-launcher"
          // The folded field takes the focus, and Enter opens it.
          tabIndex={-1}
          title={texts.openComposer}
          aria-label={texts.openComposer}
          onClick={composer.open}
        >
          <UiIcon name="chat" size={17} />
        </button>
      )}
      <div className={isFolded ? 'dock-folded' : 'dock-composer'}>
        {isOpen && mode === 'compact' && (
          <button
            type="button"
            className="dock-button"
            title={texts.closeComposer}
            aria-label={texts.closeComposer}
            onClick={composer.close}
          >
            <UiIcon name="chat" size={15} />
          </button>
        )}
        <input
          ref={input}
          value={draft.state}
          placeholder={texts.inputPlaceholder(petName)}
          onChange={({ target }) => {
            // The field may have folded while the user was typing.
            composer.open();
            draft.write(target.value);
            onFocusChange(true);
          }}
          onKeyDown={onKeyDown}
          // Keeps a field open that was about to fold.
          onPointerDown={composer.open}
          onCompositionStart={() => setComposing(true)}
          onCompositionEnd={() => setComposing(false)}
          onFocus={() => onFocusChange(isOpen)}
          onBlur={() => {
            // An unfinished word gets no compositionend event.
            setComposing(false);
            onFocusChange(false);
          }}
        />
        {isOpen && (
          <button
            type="button"
            className="dock-button dock-send"
            title={texts.sendTitle}
            aria-label={texts.sendTitle}
            // The `disabled` attribute would drop the keyboard focus.
            aria-disabled={isBusy}
            onClick={send}
          >
            <UiIcon name="send" size={15} />
          </button>
        )}
      </div>
    </div>
  );
}
