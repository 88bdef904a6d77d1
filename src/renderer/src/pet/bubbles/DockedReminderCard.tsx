import type { ReactNode } from 'react';

/** A due reminder while the pet sits at an edge of the screen. */
export function DockedReminderCard({
  heading,
  text,
  actions,
}: {
  heading: ReactNode;
  text: string;
  actions: ReactNode;
}) {
  return (
    <section className="docked-reminder-card" data-reminder-presentation="docked" role="alert" aria-live="assertive">
      {heading}
      <p>{text}</p>
      <div className="bubble-actions">{actions}</div>
    </section>
  );
}
