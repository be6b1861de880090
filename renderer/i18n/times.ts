// Days and hours as people read them. With the month as a word nobody takes it for the day.
import type { Language } from '../../config/contracts/messages/message-table.ts';

/** Making one takes longer than drawing a whole row. */
const formats = (options: Intl.DateTimeFormatOptions) => ({
  zh: new Intl.DateTimeFormat('zh-CN', options),
  en: new Intl.DateTimeFormat('en-GB', options),
});
const HOUR: Intl.DateTimeFormatOptions = { hour: '2-digit', minute: '2-digit' };
const TODAY = formats(HOUR);
const THIS_YEAR = formats({ month: 'short', day: 'numeric', ...HOUR });
const DAY = formats({ dateStyle: 'medium' });
const MINUTE = formats({ dateStyle: 'medium', timeStyle: 'short' });
const SECOND = formats({ dateStyle: 'medium', timeStyle: 'medium' });

type Time = number | string;

export const dayText = (time: Time, language: Language): string => DAY[language].format(new Date(time));

export const minuteText = (time: Time, language: Language): string => MINUTE[language].format(new Date(time));

/** For what may change several times within a minute. */
export const secondText = (time: Time, language: Language): string => SECOND[language].format(new Date(time));

/** The hour today, with its day before. */
export function recentText(time: number, language: Language, now = new Date()): string {
  const date = new Date(time);
  if (date.toDateString() === now.toDateString()) return TODAY[language].format(date);
  return (date.getFullYear() === now.getFullYear() ? THIS_YEAR : MINUTE)[language].format(date);
}
