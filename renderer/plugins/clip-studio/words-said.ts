// What is said in the sounds of the canvas: a card whose line was spoken still has its words.
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { isNonBlank } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';

export function wordsSaid({ nodes }: Pick<CanvasDocument, 'nodes'>, assetId: string): string | undefined {
  const card = nodes.find((node) => node.type === 'audio' && currentProjectMediaAssetId(node) === assetId);
  if (!card) return undefined;
  const { text, prompt, speakerVoice } = dataOf(card);
  return [text, speakerVoice && prompt].find(isNonBlank);
}
