import './chatField.css';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { petTexts } from '../../../../shared/i18n/pet.ts';
import type { Language } from '../../../../shared/values.ts';
import { isForInputMethod } from '../../kit/inputMethod.ts';
import { UiIcon } from '../../kit/UiIcon.tsx';
import type { Composer } from './useComposer.ts';
import { useKeptFocus } from './useKeptFocus.ts';

interface ChatFieldProps {
  /** Without its place the composer keeps what was begun. */
  isOffered: boolean;
  composer: Composer;
  language: Language;
  petName: string;
  /** The pet is answering, or asks something first. */
  disabled: boolean;
  /** True when the text was taken. */
  onSend(text: string): Promise<boolean>;
  onFocusChange(isFocused: boolean): void;
}

/** The place below the pet where the user speaks to it. */
export function ChatField({ isOffered, composer, language, petName, disabled, onSend, onFocusChange }: ChatFieldProps) {
  const texts = petTexts[language];
  const [text, setText] = useState('');
  const { mode, phase } = composer.state;
  const { visual } = composer;
  const input = useRef<HTMLInputElement>(null);
  const keyboard = useKeptFocus(`${isOffered} ${visual} ${disabled}`);

  useEffect(() => composer.setDraft(text !== ''), [composer, text]);
  useEffect(() => {
    if (phase === 'expanded') input.current?.focus();
  }, [phase]);

  // A field that goes away under the cursor never says that it has lost the keyboard.
  const isUsable = isOffered && visual === 'composer' && !disabled;
  useEffect(() => {
    if (!isUsable) onFocusChange(false);
  }, [isUsable, onFocusChange]);

  const send = async () => {
    const trimmed = text.trim();
    if (!trimmed || !(await onSend(trimmed))) return;
    setText((now) => (now === text ? '' : now));
    composer.notifySent();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (composer.state.composing || isForInputMethod(event)) return;
    if (event.key === 'Enter') void send();
    if (event.key === 'Escape') composer.close();
  };

  // The field may fold under the hands of somebody who writes on: it comes back, and the letter goes into it.
  const writeOn = ({ key, ctrlKey, altKey, metaKey }: KeyboardEvent) => {
    if (key.length === 1 && key !== ' ' && !ctrlKey && !altKey && !metaKey) composer.open();
  };

  if (!isOffered || visual === 'hidden') return null;
  return (
    <div className="dock" data-dock-visual={visual} {...keyboard}>
      {visual === 'launcher' ? (
        <button
          type="button"
          className="dock-launcher"
          title={texts.openComposer}
          aria-label={texts.openComposer}
          onClick={composer.open}
          onKeyDown={writeOn}
        >
          <UiIcon name="chat" size={17} />
        </button>
      ) : (
        <div className="dock-composer">
          {mode === 'compact' && (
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
            value={text}
            placeholder={texts.inputPlaceholder(petName)}
            disabled={disabled}
            onChange={({ target }) => {
              setText(target.value);
              onFocusChange(true);
            }}
            onKeyDown={onKeyDown}
            // It was about to fold, and is wanted again.
            onPointerDown={composer.open}
            onCompositionStart={() => composer.setComposing(true)}
            onCompositionEnd={() => composer.setComposing(false)}
            onFocus={() => onFocusChange(true)}
            onBlur={() => onFocusChange(false)}
          />
          <button
            type="button"
            className="dock-button dock-send"
            title={texts.sendTitle}
            aria-label={texts.sendTitle}
            disabled={disabled}
            onClick={send}
          >
            <UiIcon name="send" size={15} />
          </button>
        </div>
      )}
    </div>
  );
}
