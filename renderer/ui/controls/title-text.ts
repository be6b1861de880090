import { hasControlCharacter } from '../../../config/contracts/json-values.ts';

export const MAX_TITLE = 120;

export function normalizeTitle(text: string): string {
  return text.normalize('NFC').trim();
}

/** The text to save after an edit, or nothing when it changes nothing or can't be a title. */
export function editedTitle(
  draft: string,
  { before, current, maxLength }: { before: string; current: string; maxLength: number },
): string | undefined {
  const text = normalizeTitle(draft);
  const unchanged = text === normalizeTitle(before) || text === current;
  if (!text || text.length > maxLength || hasControlCharacter(text) || unchanged) return undefined;
  return text;
}
