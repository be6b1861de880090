import { extname } from 'node:path';
import { smallTextOf } from '../../files/path-facts.ts';

/** Of what is said in a recording that a model imitates. */
export const MAX_REFERENCE_TEXT = 12_000;
const MAX_BYTES = 48_000;

/** What the text file beside a recording says of its words. */
export function referenceTextBeside(recording: string): string | undefined {
  const file = `${recording.slice(0, recording.length - extname(recording).length)}.txt`;
  // The mark of its encoding is a blank to `trim`.
  const text = smallTextOf(file, MAX_BYTES)?.trim();
  return text && text.length <= MAX_REFERENCE_TEXT ? text : undefined;
}
