import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import { nodeMediaReference } from '../../media/connected-media-inputs.ts';

/** A grid of shots names its picture itself; other edits work on what the node shows. Empty when there is none. */
export function imageActionSourceAssetId(node: CanvasNode): string {
  const { mediaActionId, sourceAssetId } = node.data;
  const named = textOf(sourceAssetId);
  const shown = nodeMediaReference(node)?.assetId ?? '';
  return mediaActionId === 'image.storyboard-grid' ? named || shown : shown || named;
}
