// Whether a file may go into a node that stands on the canvas already: only into an empty one.
import type { CanvasNode } from '../../contracts/canvas-document.ts';
import { dataOf, type NodeData } from '../../contracts/node-data/node-data.ts';
import { emptyMediaUploadKind } from './media-references.ts';

const MEDIA_MEMBERS: readonly (keyof NodeData)[] = [
  'assetId',
  'assetSourceId',
  'webAssetKey',
  'artifactPath',
  'fileUrl',
  'imageUrl',
  'videoUrl',
  'audioUrl',
  'url',
];
const OCCUPIED_STATUS = ['queued', 'generating', 'ready', 'completed'];

/** `generates` is for a result that goes back into the node which asked for it. */
export function replaceableEmptyMediaNode(
  node: CanvasNode,
  kind: string,
  { generates = false }: { generates?: boolean } = {},
): boolean {
  if (emptyMediaUploadKind(node) !== kind) return false;
  const data = dataOf(node);
  const isPlaceholder = node.isEmpty === true && node.assetId === node.id;
  if (node.assetId && !isPlaceholder) return false;
  if (MEDIA_MEMBERS.some((member) => data[member])) return false;
  const status = (kind === 'file' && data.generationStatus) || data.status;
  if (!generates && OCCUPIED_STATUS.includes(status ?? '')) return false;
  return !data.slots?.some((slot) => slot.assetId || slot.url);
}
