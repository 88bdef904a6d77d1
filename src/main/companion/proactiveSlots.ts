import { clockTimeOf, type ProactiveMoment, proactiveMoments, proactiveMomentWindows } from '../../shared/proactive.ts';
import { resolveLocalDateTime, shiftLocalDate, toZonedParts } from '../base/zonedTime.ts';

const spacingMinutes = 30;

/** One of the times of a day at which the pet may speak first. */
export interface ProactiveSlot {
  at: number;
  /** Stays the same when the clock jumps over the slot's time, which can move the slot past midnight. */
  moment: ProactiveMoment;
  timeZone: string;
}

export const slotsOfADay = proactiveMoments.flatMap((moment) => {
  const { startMinute, endMinute } = proactiveMomentWindows[moment];
  const length = (endMinute - startMinute) / spacingMinutes + 1;
  return Array.from({ length }, (_, index) => ({ moment, time: clockTimeOf(startMinute + index * spacingMinutes) }));
});

/** The first slot at or after `from`. */
export function nextProactiveSlot(from: number, timeZone: string): ProactiveSlot {
  for (let { date } = toZonedParts(from, timeZone); ; date = shiftLocalDate(date, 1)) {
    for (const { moment, time } of slotsOfADay) {
      const { instant: at } = resolveLocalDateTime(date, time, timeZone);
      if (at >= from) return { at, moment, timeZone };
    }
  }
}
