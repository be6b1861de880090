import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { nodeMediaReference } from '../../media/connected-media-inputs.ts';

/** A grid of shots names its picture itself; other edits work on what the node shows. Empty when there is none. */
export function imageActionSourceAssetId(node: CanvasNode): string {
  const { mediaActionId, sourceAssetId: named = '' } = dataOf(node);
  const shown = nodeMediaReference(node)?.assetId ?? '';
  return mediaActionId === 'image.storyboard-grid' ? named || shown : shown || named;
}
