// A text is changed by the passages that its writer has read: the rest stays as it is, to the letter.
import { failure } from '../failure.ts';
import { closed, list, type Of, optional, textUpTo, wholeBetween } from '../schema.ts';

const REPLACEMENT = closed({
  oldText: textUpTo(200_000, 1),
  newText: textUpTo(200_000),
  /** One when absent. */
  expectedOccurrences: optional(wholeBetween(1, 100)),
});
export const REPLACEMENTS = list(REPLACEMENT, 1, 50);

/** One after another: all of them, or none. */
export const replacedPassages = (text: string, replacements: Of<typeof REPLACEMENTS>): string =>
  replacements.reduce((before, { oldText, newText, expectedOccurrences: expected = 1 }) => {
    const parts = before.split(oldText);
    const found = parts.length - 1;
    if (found !== expected) throw failure('WORKSPACE_PATCH_OCCURRENCE_CONFLICT', { found, expected });
    return parts.join(newText);
  }, text);
