/*
 * Finds the first audio card whose current media asset is the given one and returns the words of
 * its sound, or undefined where no card has it.
 */
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import { wordsOfSound } from '../../../config/canvas-model/kinds/spoken-sound.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';

/** In a sound of the canvas. */
export function wordsSaid({ nodes }: Pick<CanvasDocument, 'nodes'>, assetId: string): string | undefined {
  const card = nodes.find((node) => node.type === 'audio' && currentProjectMediaAssetId(node) === assetId);
  return card && wordsOfSound(card);
}
