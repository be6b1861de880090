// Requests that came through the phones' door are marked as such: what a phone was given, or has stored, isn't the desktop's.
import { hash } from 'node:crypto';
import type { IncomingMessage } from 'node:http';

export const PHONE_MARK = 'x-quillion-phone';

/** Changes with the phones' token, so that a phone without the new one is a stranger. */
export const phoneMarkOf = (sessionToken: string): string => hash('sha256', `phone:${sessionToken}`);

/** Nothing for a request of this machine. */
export function phoneOf({ headers }: IncomingMessage): string | undefined {
  const mark = headers[PHONE_MARK];
  return typeof mark === 'string' ? mark : undefined;
}
