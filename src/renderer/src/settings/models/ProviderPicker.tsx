/*
 * Lets the user choose a provider from a drop-down list with badges, built from a button and a
 * listbox. Two positions matter: `current` is the selected provider, owned by the parent, and
 * `pointed` is the highlighted option, kept here. Mouse and keyboard both move `pointed`, and
 * `choose` reports the id through `onSelect` and closes the list. Positions refer to the sorted
 * list, not to `providers` as passed in.
 */
import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react';
import type { ProviderPreset, ProviderView } from '../../../../shared/config.ts';
import { useTexts } from '../shell.ts';
import { ProviderBadges } from './ProviderBadges.tsx';
import { providerDisplayLabel } from './providerCopy.ts';

type PresetOf = (id: string) => ProviderPreset | undefined;

/** Recommended providers first. */
export function inPickerOrder(providers: readonly ProviderView[], presetOf: PresetOf): ProviderView[] {
  // Sorting is stable and works on a copy, so providers of equal rank keep their given order and
  // the caller's array is untouched.
  const rank = ({ id }: ProviderView) => (presetOf(id)?.recommended ? 0 : 1);
  return providers.toSorted((one, other) => rank(one) - rank(other));
}

interface ProviderPickerProps {
  providers: readonly ProviderView[];
  presetOf: PresetOf;
  /**
   * Decides which provider wears the active badge. `currentId` is the one shown on the button and
   * ticked, and the two can differ.
   */
  activeId: string | null;
  currentId: string | null;
  onSelect: (id: string) => void;
}

/** A custom select. The focus stays on its button, and the arrow keys move through the list. */
export function ProviderPicker({ providers, presetOf, activeId, currentId, onSelect }: ProviderPickerProps) {
  const { models: texts, language } = useTexts();
  const [isOpen, setIsOpen] = useState(false);
  const [pointed, setPointed] = useState(0);
  const picker = useRef<HTMLDivElement>(null);
  const listId = useId();
  const ordered = inPickerOrder(providers, presetOf);
  // Is -1 when nothing is selected, and the button then shows the placeholder.
  const current = ordered.findIndex(({ id }) => id === currentId);
  const labelOf = (provider: ProviderView) => (
    <>
      <span>{providerDisplayLabel(provider, language)}</span>
      <ProviderBadges provider={provider} preset={presetOf(provider.id)} active={provider.id === activeId} />
    </>
  );

  // Listens on the window only while the list is open. The cleanup runs on closing and on
  // unmounting.
  useEffect(() => {
    if (!isOpen) return;
    const closeOutside = ({ target }: MouseEvent) => {
      // A press on the button lies inside the picker and is left to `toggle`. Closing here as well
      // would let the following click open the list again.
      if (target instanceof Node && !picker.current?.contains(target)) setIsOpen(false);
    };
    const closeOnEscape = ({ key }: globalThis.KeyboardEvent) => {
      if (key === 'Escape') setIsOpen(false);
    };
    window.addEventListener('mousedown', closeOutside);
    window.addEventListener('keydown', closeOnEscape);
    return () => {
      window.removeEventListener('mousedown', closeOutside);
      window.removeEventListener('keydown', closeOnEscape);
    };
  }, [isOpen]);

  const toggle = () => {
    // Starts at the selected provider each time, or at the first option when `current` is -1.
    setPointed(Math.max(0, current));
    setIsOpen(!isOpen);
  };
  const choose = (provider: ProviderView | undefined) => {
    if (provider) onSelect(provider.id);
    setIsOpen(false);
  };

  // Picks a table of keys by whether the list is open. Closed, the arrows open it, while Enter and
  // Space keep their usual effect on a button, a click that calls `toggle`.
  const followKey = (event: KeyboardEvent) => {
    const last = ordered.length - 1;
    const ways: Readonly<Record<string, () => void>> = isOpen
      ? {
          // Stops at the ends instead of wrapping: with nine providers `last` is 8, and from 8 the
          // next step is min(8, 9) = 8.
          ArrowDown: () => setPointed(Math.min(last, pointed + 1)),
          ArrowUp: () => setPointed(Math.max(0, pointed - 1)),
          Home: () => setPointed(0),
          End: () => setPointed(last),
          Enter: () => choose(ordered[pointed]),
          ' ': () => choose(ordered[pointed]),
        }
      : { ArrowDown: toggle, ArrowUp: toggle };
    const way = ways[event.key];
    // Keys without an entry, such as Tab, keep their normal behaviour.
    if (!way) return;
    // Without this, Enter would choose an option and also click the button, which toggles the list
    // again, and the arrows would scroll the page.
    event.preventDefault();
    way();
  };

  // Losing focus closes the list. An option that took the focus on mouse down would thus vanish
  // before its click arrived, which is why the options prevent that default.
  return (
    <div ref={picker} className="picker">
      <button
        type="button"
        className="input"
        role="combobox"
        aria-label={texts.pickerPlaceholder}
        aria-haspopup="listbox"
        aria-expanded={isOpen}
        aria-controls={listId}
        aria-activedescendant={isOpen ? `${listId}-${pointed}` : undefined}
        onClick={toggle}
        onKeyDown={followKey}
        onBlur={() => setIsOpen(false)}
      >
        {ordered[current] ? labelOf(ordered[current]) : texts.pickerPlaceholder}
      </button>
      {isOpen && (
        <div
          ref={(list) => list?.scrollIntoView({ block: 'nearest' })}
          id={listId}
          className="picker-list"
          role="listbox"
          aria-label={texts.pickerPlaceholder}
        >
          {ordered.map((provider, index) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the button above handles the keyboard
            <div
              key={provider.id}
              ref={(option) => {
                // This function is new on each render, so React calls it each time and the
                // highlighted option stays in view as `pointed` moves.
                if (index === pointed) option?.scrollIntoView({ block: 'nearest' });
              }}
              id={`${listId}-${index}`}
              role="option"
              tabIndex={-1}
              aria-selected={index === current}
              data-pointed={index === pointed || undefined}
              // Keeps the focus on the button.
              onMouseDown={(event) => event.preventDefault()}
              // Scrolling by keyboard also fires mouse moves under a resting pointer. Those have no movement.
              onMouseMove={({ movementX, movementY }) => {
                if (movementX || movementY) setPointed(index);
              }}
              onClick={() => choose(provider)}
            >
              {labelOf(provider)}
              {index === current && (
                <span className="apart" aria-hidden="true">
                  ✓
                </span>
              )}
            </div>
          ))}
        </div>
      )}
    </div>
  );
}
