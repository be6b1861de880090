import type { Language } from '../../../config/contracts/messages/message-table.ts';

/** The hour today, with its day before. */
export function replyTime(createdAt: number, language: Language, now = Date.now()): string {
  const locale = language === 'en' ? 'en-GB' : 'zh-CN';
  const date = new Date(createdAt);
  const hour = date.toLocaleTimeString(locale, { hour: '2-digit', minute: '2-digit' });
  if (date.toDateString() === new Date(now).toDateString()) return hour;
  const isThisYear = date.getFullYear() === new Date(now).getFullYear();
  const day = date.toLocaleDateString(locale, {
    month: 'short',
    day: 'numeric',
    ...(!isThisYear && { year: 'numeric' }),
  });
  return `${day} ${hour}`;
}
