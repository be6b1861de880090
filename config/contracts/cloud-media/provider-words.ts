// What a service says itself of an order that it has refused: nobody else knows which word or picture it minds.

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

/** Empty where it gives no reason that a person could read. */
export function providerWords(answer: unknown, depth = 0): string {
  if (isNonBlank(answer)) return SENTENCE.test(answer) ? answer.trim().slice(0, LONGEST) : '';
  if (!isObject(answer) || depth > DEEPEST) return '';
  for (const name of [...NAMES, ...AROUND]) {
    const words = providerWords(answer[name], depth + 1);
    if (words) return words;
  }
  return '';
}

/** Of an order that was refused at once: its text is a code, a colon and the answer. */
export function wordsOfRefusal({ code, values }: Failure): string {
  if (!REFUSALS.test(code) || typeof values.text !== 'string') return '';
  const answer = values.text.slice(values.text.indexOf(':') + 1);
  return values.text.includes(':') ? providerWords(parsedJson(answer) ?? answer) : '';
}
