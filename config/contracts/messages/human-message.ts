// Which texts may be shown to a person as they are. The page writes them and the host shows them, so both must agree: a
// progress label that the host refused would let a window look as if it never answered.

import { callerText, failureOf } from '../failure.ts';

const MAX_LENGTH = 800;
const CHINESE = /[\u4e00-\u9fff]/;
const PLAIN = /^[\u4e00-\u9fffA-Za-z0-9\s._\-，。！？、…：；（）「」《》·]+$/;
const CODE_WORD = /\b[A-Z][A-Z0-9_]{4,}\b/;

/** The failure's own words when they are a plain Chinese sentence: no paths, no addresses, no codes. */
export function humanMessage(error: unknown, fallback: string): string {
  const text = callerText(failureOf(error)).trim();
  const shown = text.length <= MAX_LENGTH && CHINESE.test(text) && PLAIN.test(text) && !CODE_WORD.test(text);
  return shown ? text : fallback;
}
