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
export function isSpoken(card: CanvasNode): boolean {
  const { voiceGenerationMode: mode, audioDialogueMix } = dataOf(card);
  return SPEAKING.includes(mode ?? '') || wordsOfSound(card) !== undefined || audioDialogueMix !== undefined;
}
