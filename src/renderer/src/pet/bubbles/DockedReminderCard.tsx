import type { ReactNode } from 'react';
import { UiIcon } from '../../kit/UiIcon.tsx';

/** How a pet at an edge of the screen tells of a reminder. */
export function DockedReminderCard({ title, text, actions }: { title: string; text: string; actions: ReactNode }) {
  return (
    <section className="docked-reminder-card" data-reminder-presentation="docked" role="alert" aria-live="assertive">
      <h3>
        <UiIcon name="clock" size={16} />
        {title}
      </h3>
      <p>{text}</p>
      <div className="bubble-actions">{actions}</div>
    </section>
  );
}
