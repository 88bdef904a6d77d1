import { type ReactNode, useId } from 'react';
import { useKeptFocus } from './useKeptFocus.ts';

interface SectionProps {
  /** A small line above the heading: the group or program that this belongs to. */
  kicker?: string;
  heading: string;
  hint?: string;
  aside?: ReactNode;
  className?: string;
  children?: ReactNode;
}

/** A card for one setting: heading, explanation and controls. */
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
