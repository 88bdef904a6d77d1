/*
 * Wraps one controlled text input in a form, so that the button and Enter go through the same
 * submit handler; the caller holds the draft text.
 */
import type { InputHTMLAttributes } from 'react';
import { Button } from '../kit/Button.tsx';

interface SavedFieldProps extends Pick<InputHTMLAttributes<HTMLInputElement>, 'placeholder' | 'maxLength'> {
  label: string;
  value: string;
  saveLabel: string;
  onEdit: (text: string) => void;
  onSave: () => Promise<void>;
}

/** A text field that is saved with its button or with Enter. */
export function SavedField({ label, saveLabel, onEdit, onSave, ...input }: SavedFieldProps) {
  return (
    <form
      className="saved-field"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void onSave();
      }}
    >
      <label className="field">
        {label}
        <input className="input" {...input} onChange={({ target }) => onEdit(target.value)} />
      </label>
      <Button type="submit">{saveLabel}</Button>
    </form>
  );
}
