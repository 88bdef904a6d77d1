import { useEffect, useState } from 'react';
import type { ReminderDelivery } from '../../../../shared/reminders.ts';
import type { Language } from '../../../../shared/values.ts';
import { UiIcon } from '../../kit/UiIcon.tsx';

const minuteMs = 60_000;
const units = [
  ['day', 24 * 60],
  ['hour', 60],
  ['minute', 1],
] as const;

/** "12 minutes ago", in the largest whole unit; nothing within the first minute. */
function agoText(minutes: number, language: Language): string {
  const [unit, length] = units.find(([, length]) => minutes >= length) ?? [];
  if (!unit) return '';
  return new Intl.RelativeTimeFormat(language).format(-Math.floor(minutes / length), unit);
}

interface ReminderHeadingProps extends Pick<ReminderDelivery, 'scheduledForUtc'> {
  title: string;
  language: Language;
}

/** Says that this is a reminder, and since when it has been due. */
export function ReminderHeading({ title, language, scheduledForUtc }: ReminderHeadingProps) {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), minuteMs);
    return () => clearInterval(timer);
  }, []);
  const ago = agoText((now - Date.parse(scheduledForUtc)) / minuteMs, language);
  return (
    <h3 className="reminder-heading">
      <UiIcon name="clock" size={16} />
      {title}
      {ago && <span className="soft small">{ago}</span>}
    </h3>
  );
}
