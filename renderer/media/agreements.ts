// What its user has let run, by its text: with another one he is asked again. Each question has a list of its own: whoever has
// agreed to a page has agreed to nothing else that happens to say the same.
import { sha256Hex } from '../../config/contracts/values/sha256.ts';
import { recallTexts, remember } from '../backend/stored-text.ts';

const MOST = 200;

export function createAgreements(key: string) {
  const without = (digest: string) => recallTexts(key).filter((each) => each !== digest);
  return Object.freeze({
    has: (text: string): boolean => recallTexts(key).includes(sha256Hex(text)),
    add(text: string): void {
      const digest = sha256Hex(text);
      remember(key, JSON.stringify([digest, ...without(digest)].slice(0, MOST)));
    },
    remove: (text: string): void => remember(key, JSON.stringify(without(sha256Hex(text)))),
  });
}
