import { type ReactNode, useId } from 'react';
import { useKeptFocus } from './useKeptFocus.ts';

interface SectionProps {
  /** A word above the heading that says what it belongs to. */
  kicker?: string;
  heading: string;
  hint?: string;
  /** Stands beside the heading. */
  aside?: ReactNode;
  className?: string;
  children?: ReactNode;
}

/** One thing that can be set: what it is, what it does, and its controls. */
export function Section({ kicker, heading, hint, aside, className = '', children }: SectionProps) {
  const headingId = useId();
  const focus = useKeptFocus<HTMLElement>();
  return (
    <section className={`card ${className}`.trimEnd()} aria-labelledby={headingId} {...focus}>
      <header>
        {kicker && <p className="soft small">{kicker}</p>}
        <h2 id={headingId}>{heading}</h2>
        {aside}
        {hint && <p className="soft">{hint}</p>}
      </header>
      {children}
    </section>
  );
}
