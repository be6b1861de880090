// Texts that appear bit by bit.
import { type SequenceTiming, sequenceItemProgress } from '../timing/sequence-timing.ts';

export type TextUnit = 'character' | 'word' | 'line';

/** The parts of a text; together they are the text again. Blanks and marks belong to the word before them. */
export function segmentText(text: string, unit: TextUnit = 'character'): string[] {
  if (unit === 'line') return text.match(/[^\n]*\n|[^\n]+$/g) ?? [];
  const granularity = unit === 'word' ? 'word' : 'grapheme';
  const parts: string[] = [];
  // Not the language of the machine: the same film has to come out everywhere.
  for (const { segment, isWordLike } of new Intl.Segmenter('zh', { granularity }).segment(text)) {
    if (unit === 'word' && !isWordLike && parts.length > 0) parts.push(`${parts.pop()}${segment}`);
    else parts.push(segment);
  }
  return parts;
}

/** What can be read of the text, from nothing at 0 to all of it at 1. */
export function revealText(text: string, progress: number, unit?: TextUnit): string {
  const parts = segmentText(text, unit);
  return parts.slice(0, Math.floor(Math.max(0, progress) * parts.length + 0.0000001)).join('');
}

export interface RevealedPart {
  text: string;
  /** From 0 to 1. */
  progress: number;
}

/** Each part with its own progress, to be drawn as the project likes. */
export function textReveal(
  text: string,
  progress: number,
  { unit, ...timing }: SequenceTiming & { unit?: TextUnit } = {},
): RevealedPart[] {
  const parts = segmentText(text, unit);
  const staggered = { stagger: 1, ...timing };
  return parts.map((part, index) => ({
    text: part,
    progress: sequenceItemProgress(progress, index, parts.length, staggered),
  }));
}
