// What is said in the sound of a card: one whose line was spoken still has its words.
import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { isNonBlank } from '../../contracts/json-values.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';

/** Music and noises are described by words, and don't say them. */
const SPEAKING = ['native', 'clone'];

export function wordsOfSound(card: CanvasNode): string | undefined {
  const { text, prompt, speakerVoice, voiceGenerationMode: mode } = dataOf(card);
  if (mode && !SPEAKING.includes(mode)) return undefined;
  return [text, speakerVoice && prompt].find(isNonBlank);
}

/** A line, or a whole dialogue: its end must be heard, too. */
export const isSpoken = (card: CanvasNode): boolean =>
  wordsOfSound(card) !== undefined || dataOf(card).audioDialogueMix !== undefined;
