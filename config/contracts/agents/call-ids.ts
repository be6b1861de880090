// Services count their calls anew in each reply, call them all alike, or give them no names. So each call gets one of ours where its
// reply is read, and is known by that everywhere; the service goes on hearing its own.
import { isText } from '../json-values.ts';
import { randomUUID } from '../values/random-uuid.ts';

const PLAIN = /^[A-Za-z0-9][A-Za-z0-9:_-]{0,59}$/;

/** Begins with the one that was given, for whoever compares two logs. */
export const ownCallId = (given?: unknown): string =>
  `${isText(given) && PLAIN.test(given) ? given : 'call'}_${randomUUID().slice(-12)}`;
