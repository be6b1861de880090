// Puts an asset of the project on the open canvas, with a node of its own.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { computeNodeSize } from '../../../config/canvas-model/geometry/node-sizing.ts';
import type { Point, Size } from '../../../config/contracts/canvas-document.ts';
import { failureOf, finding } from '../../../config/contracts/failure.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';
import { showAlert } from '../../ui/notices/alerts.ts';

interface Places {
  freePlace(size: Size): Point;
  show(nodeId: string): void;
}

/** A card asks for the asset that it shows to be kept on the canvas by itself. */
export const PROMOTE_NODE_ASSET_EVENT = 'quillion:promote-node-asset';

const SIZE: Size = { width: 280, height: 180 };
const SOUND_SIZE: Size = { width: 350, height: 150 };
const NODE_TYPES = ['image', 'video', 'audio', 'file', 'text'];
const MAX_ID_STEM = 90;

/**
 * Answers true once the node is shown. A failure on the way ends in an alert and false, so callers
 * have nothing to catch.
 */
export async function placeAsset(places: Places, editing: CanvasEditing, assetId: string): Promise<boolean> {
  const { projectId, promoteAsset } = editing;
  try {
    const models = await getLocalBackend().projectReadModels({ projectId });
    // The asset is read from the backend at each call, so its kind, size and promoted node are
    // those stored now.
    const asset = objectOf(models?.assets)[assetId] as ProjectAsset | undefined;
    if (!asset || !promoteAsset) throw new Error('asset_promotion_unavailable');
    // Other characters become underscores, one for one: asset:A gives the stem asset_A, and so a
    // node id of asset_asset_A_ followed by the time in milliseconds.
    const stem = assetId.replaceAll(/[^A-Za-z0-9_-]/g, '_').slice(0, MAX_ID_STEM);
    // An asset that already has a node keeps that id. If the node is on the canvas it is only
    // shown, not added twice; if it is gone, it is made again under the same id.
    const nodeId = textOf(asset.promotedNodeId) || `asset_${stem}_${Date.now()}`;
    if (!nodesById(editing.getDocument()).has(nodeId)) {
      // A kind that has no node type of its own becomes a file node.
      const nodeType = NODE_TYPES.find((type) => type === asset.kind) ?? 'file';
      const size = sizeOf(asset);
      const { x, y } = places.freePlace(size);
      const position = { x: Math.round(x), y: Math.round(y) };
      await promoteAsset({ assetId, nodeId, nodeType, position, size });
    }
    // Comes after the promotion was awaited, so a new node is asked to be shown only once that has
    // succeeded.
    places.show(nodeId);
    return true;
  } catch (error) {
    void showAlert(finding('asset_promotion_failed', { reason: failureOf(error) }));
    return false;
  }
}

export async function placeAssetOfNode(
  places: Places,
  editing: CanvasEditing,
  nodeId: string,
): Promise<boolean> {
  const assetId = dataOf(nodesById(editing.getDocument()).get(nodeId)).assetId;
  if (assetId) return placeAsset(places, editing, assetId);
  void showAlert('该节点还没有可保存的资产。');
  return false;
}

/**
 * Sound ignores any width and height of the asset. Others get a size computed from theirs, or 280
 * by 180 when none can be computed.
 */
const sizeOf = ({ kind, width, height }: ProjectAsset): Size =>
  kind === 'audio' ? SOUND_SIZE : (computeNodeSize(width, height) ?? SIZE);
