import type { ComponentProps } from 'react';

interface ButtonProps extends ComponentProps<'button'> {
  look?: 'primary' | 'danger' | 'quiet' | 'link';
  /** The action that it started still runs. */
  busy?: boolean;
}

/** Disabled by `aria-disabled`: the `disabled` attribute would drop the keyboard focus when an action starts. */
export function Button({ look, busy, disabled, className = '', onClick, ...rest }: ButtonProps) {
  return (
    <button
      type="button"
      {...rest}
      className={`button ${look ?? ''} ${className}`.trimEnd()}
      aria-busy={busy || undefined}
      aria-disabled={disabled || undefined}
      onClick={disabled ? undefined : onClick}
    />
  );
}
