// The text of a card as a file, taken out of the program.
import { nameOfResult } from '../../../config/canvas-model/kinds/result-name.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { plainFileName } from '../../media/file-archive.ts';

const HAS_ENDING = /\.(?:txt|md)$/i;

/** Called as its card, or by its first words; by `title` where it has neither. */
export function textFileOf(card: CanvasNode, title: string): File {
  const name = plainFileName(nameOfResult(card) || title);
  const { text } = card.data;
  return new File([`${text ?? ''}`], HAS_ENDING.test(name) ? name : `${name}.txt`, { type: 'text/plain' });
}
