// What a service says itself of a request that it has refused: nobody else knows which word or picture it minds.

import type { Failure } from '../failure.ts';
import { isNonBlank, isObject, parsedJson } from '../json-values.ts';

const NAMES = [
  ...['failure', 'failure_reason', 'failureReason', 'fail_reason', 'failReason', 'reason'],
  ...['message', 'msg', 'error', 'detail', 'task_status_msg', 'status_msg', 'base_resp'],
];
const AROUND = ['data', 'output', 'task', 'Resp'];
const DEEPEST = 4;
const LONGEST = 300;
/** Codes and addresses say nothing to people. */
const SENTENCE = /\p{L}\s+\p{L}|\p{Script=Han}{2}/u;
const REFUSALS = /^media_provider_(?:rejected|http_4(?:00|22))$/i;

/** Services name their reason in different places. Empty where none of them holds a text that counts. */
export function reasonIn(answer: unknown, counts: (text: string) => boolean, depth = 0): string {
  if (isNonBlank(answer)) return counts(answer) ? answer.trim() : '';
  if (depth > DEEPEST) return '';
  const inner = (part: unknown) => reasonIn(part, counts, depth + 1);
  // Of a list, each says what is wrong with one thing.
  if (Array.isArray(answer)) return answer.map(inner).filter(Boolean).join('; ');
  if (!isObject(answer)) return '';
  for (const name of [...NAMES, ...AROUND]) {
    const words = inner(answer[name]);
    if (words) return words;
  }
  return '';
}

/** Empty where it gives no reason that a person could read. */
export const providerWords = (answer: unknown): string =>
  reasonIn(answer, (text) => SENTENCE.test(text)).slice(0, LONGEST);

/** Of an order that was refused at once: its text is a code, a colon and the answer. */
export function wordsOfRefusal({ code, values }: Failure): string {
  if (!REFUSALS.test(code) || typeof values.text !== 'string') return '';
  const answer = values.text.slice(values.text.indexOf(':') + 1);
  return values.text.includes(':') ? providerWords(parsedJson(answer) ?? answer) : '';
}
