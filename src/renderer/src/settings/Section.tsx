import { type FocusEvent, type ReactNode, useId, useLayoutEffect, useRef } from 'react';

interface SectionProps {
  /** A word above the heading that says what it belongs to. */
  kicker?: string;
  heading: string;
  hint?: string;
  className?: string;
  children?: ReactNode;
}

/** One thing that can be set: what it is, what it does, and its controls. */
export function Section({ kicker, heading, hint, className = '', children }: SectionProps) {
  const headingId = useId();
  const card = useRef<HTMLElement>(null);
  const focused = useRef<Element | null>(null);

  // A control that goes away with its own success leaves the keyboard where it was.
  useLayoutEffect(() => {
    if (!focused.current || focused.current.isConnected) return;
    focused.current = null;
    card.current?.focus();
  });

  return (
    <section
      ref={card}
      className={`card ${className}`.trimEnd()}
      aria-labelledby={headingId}
      tabIndex={-1}
      onFocus={(event: FocusEvent) => {
        focused.current = event.target;
      }}
      onBlur={(event: FocusEvent) => {
        if (event.target.isConnected) focused.current = null;
      }}
    >
      <header>
        {kicker && <p className="soft small">{kicker}</p>}
        <h2 id={headingId}>{heading}</h2>
        {hint && <p className="soft">{hint}</p>}
      </header>
      {children}
    </section>
  );
}
