/*
 * Names the day of a time as today, yesterday or a written date, comparing local calendar days
 * rather than hours passed.
 */
import { formatDate } from '../../../shared/i18n/language.ts';
import { conversationToday, conversationYesterday } from '../../../shared/i18n/messages.ts';

/** The day of a time, as seen from now. */
export function dayWords(time: number, now: number): string {
  const day = new Date(time);
  const yesterday = new Date(now);
  // Day 0 rolls back into the month before, so on 1 March this gives the last day of February.
  yesterday.setDate(yesterday.getDate() - 1);
  if (day.toDateString() === new Date(now).toDateString()) return conversationToday();
  if (day.toDateString() === yesterday.toDateString()) return conversationYesterday();
  const isThisYear = day.getFullYear() === new Date(now).getFullYear();
  return formatDate(time, {
    weekday: 'long',
    day: 'numeric',
    month: 'long',
    ...(!isThisYear && { year: 'numeric' }),
  });
}
