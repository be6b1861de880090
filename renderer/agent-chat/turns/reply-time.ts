/*
 * Turns the creation time of a reply into a short label in the reader's language, which grows by
 * the day and then by the year the further back it lies.
 */
import type { Language } from '../../../config/contracts/messages/message-table.ts';

const HOUR: Intl.DateTimeFormatOptions = { hour: '2-digit', minute: '2-digit' };
const DAY: Intl.DateTimeFormatOptions = { month: 'short', day: 'numeric' };

/** Making one takes longer than drawing a whole turn. */
const formatsFor = (locale: string) => ({
  today: new Intl.DateTimeFormat(locale, HOUR),
  thisYear: new Intl.DateTimeFormat(locale, { ...DAY, ...HOUR }),
  earlier: new Intl.DateTimeFormat(locale, { ...DAY, ...HOUR, year: 'numeric' }),
});
const FORMATS = { zh: formatsFor('zh-CN'), en: formatsFor('en-GB') };

/** The hour today, with its day before. */
export function replyTime(createdAt: number, language: Language, now = new Date()): string {
  const date = new Date(createdAt);
  const { today, thisYear, earlier } = FORMATS[language];
  // Compares local calendar days and not a span of 24 hours: at 00:10, a reply from 23:50 already
  // gets its day.
  if (date.toDateString() === now.toDateString()) return today.format(date);
  return (date.getFullYear() === now.getFullYear() ? thisYear : earlier).format(date);
}
