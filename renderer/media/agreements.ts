// What its user has let run, by its text: with another one he is asked again. Each question has a list of its own: whoever has
// agreed to a page has agreed to nothing else that happens to say the same.
import { isText, listOf, parsedJson } from '../../config/contracts/json-values.ts';
import { sha256Hex } from '../../config/contracts/values/sha256.ts';
import { recall, remember } from '../backend/stored-text.ts';

const MOST = 200;

export function createAgreements(key: string) {
  const known = (): string[] => listOf(parsedJson(recall(key) ?? '[]')).filter(isText);
  return Object.freeze({
    has: (text: string): boolean => known().includes(sha256Hex(text)),
    add(text: string): void {
      const digest = sha256Hex(text);
      remember(key, JSON.stringify([digest, ...known().filter((each) => each !== digest)].slice(0, MOST)));
    },
  });
}
