/*
 * Renders a labelled checkbox whose state belongs to the caller: a click only reports the wanted
 * value through onChange.
 */
import { useId } from 'react';

interface ToggleProps {
  label: string;
  children?: string;
  checked: boolean;
  disabled?: boolean;
  onChange: (checked: boolean) => void;
}

/** A switch with its label and an explanation below. */
export function Toggle({ label, children, checked, disabled = false, onChange }: ToggleProps) {
  // Unique per instance, so several toggles on a page keep their label and explanation tied to
  // their own checkbox.
  const id = useId();
  return (
    <div className="row toggle">
      <div>
        <label htmlFor={id}>{label}</label>
        {children && (
          <p id={`${id}-more`} className="soft">
            {children}
          </p>
        )}
      </div>
      <input
        id={id}
        className="switch"
        type="checkbox"
        aria-describedby={children ? `${id}-more` : undefined}
        checked={checked}
        disabled={disabled}
        onChange={({ target }) => onChange(target.checked)}
      />
    </div>
  );
}
