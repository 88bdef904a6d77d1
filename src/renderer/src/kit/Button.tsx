import type { ComponentProps } from 'react';

interface ButtonProps extends ComponentProps<'button'> {
  look?: 'primary' | 'danger' | 'quiet' | 'link';
  /** Its own work is going on. */
  busy?: boolean;
}

/**
 * A button that keeps the keyboard's focus while it cannot be pressed: one
 * that the browser disables would drop it in the middle of its own work.
 */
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
