import { hasControlCharacter } from '../ui/controls/title-text.ts';

export type CheckRequest = { reason?: string; [detail: string]: unknown };
export type CheckOutcome = { status: string; message: string; code?: string };

/** Non-empty, without blanks at its ends and without control characters. */
export function isShortLabel(text: unknown, maxLength: number): text is string {
  return (
    typeof text === 'string' &&
    text !== '' &&
    text === text.trim() &&
    text.length <= maxLength &&
    !hasControlCharacter(text)
  );
}

/** Tells the page how a check ended. Checks of the environment have an event of their own. */
export function announceCheckOutcome(
  request: CheckRequest,
  { status, message, code }: CheckOutcome,
  events: { environment: string; other: string },
): void {
  const name = request.reason === 'environment-check' ? events.environment : events.other;
  const detail = { ...request, status, message, ...(code === undefined ? {} : { code }) };
  window.dispatchEvent(new CustomEvent(name, { detail }));
}
