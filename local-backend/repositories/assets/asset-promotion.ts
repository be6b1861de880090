// Puts an asset that only the catalogue knows on the canvas, as a node of its own.
import { pathToFileURL } from 'node:url';
import { isTheirs } from '../../../config/canvas-model/document/words-of-others.ts';
import { canvasModeOf } from '../../../config/canvas-model/geometry/node-geometry.ts';
import { findPlaceOfResult, rectsInMode } from '../../../config/canvas-model/geometry/node-placement.ts';
import type { AssetPromotion, CanvasWriteAnswer } from '../../../config/contracts/asset-operations.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { IDENTIFIER, NODE_ID } from '../../../config/contracts/identifiers.ts';
import {
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { isPlace } from '../../../config/contracts/values/place.ts';
import { noteArrival } from '../canvases/canvas-history.ts';
import { lastingForm } from '../database/canonical-form.ts';
import { Unchanged } from '../database/saved-write.ts';
import { mediaNodeData } from '../imports/media-node-data.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { syncReadModels } from '../writes/read-models.ts';
import { revisionedWrite } from '../writes/revisioned-write.ts';
import { unchanged } from './asset-folders.ts';
import { readAssetRow, writeAssetRow } from './asset-rows.ts';
import { usableArtifact } from './own-files.ts';

/**
 * Stands in when a request gives no size; it lies within the bounds that requirePromotion checks.
 */
const DEFAULT_SIZE = { width: 280, height: 180 };
const MAX_SIDE = 2000;
const NODE_TYPES = ['image', 'video', 'audio', 'file', 'text'];

/**
 * Runs its checks before the first write, so a refused promotion throws with canvas and catalogue
 * untouched. The asset row and the new node point at each other afterwards: the row through
 * promotedNodeId, the node through its asset ids.
 */
export function promoteAsset(store: ProjectStore, request: AssetPromotion): CanvasWriteAnswer {
  return revisionedWrite<object, CanvasWriteAnswer>(store, request.expectedRevision, ({ current, now }) => {
    const before = current.stored.document;
    const promotion = requirePromotion(request);
    const { assetId, nodeId, nodeType } = promotion;
    const asset = readAssetRow(store.image.db, assetId);
    if (!asset) throw new Error('asset_not_found');
    requirePromotable(store, asset, nodeType, before);
    const existing = before.nodes.find(({ id }) => id === nodeId);
    // An asset has at most one node of its own. With promotedNodeId n1 and a request for n2, the
    // answer depends on whether n1 is still on the canvas. A request for n1 itself passes, and
    // puts the node back if it has gone.
    if (asset.promotedNodeId && asset.promotedNodeId !== nodeId) {
      const isThere = before.nodes.some(({ id }) => id === asset.promotedNodeId);
      throw new Error(isThere ? 'asset_already_promoted' : 'asset_promotion_root_missing');
    }
    // Repeating a promotion that already succeeded is no error: the node is there with the same
    // type and asset ids, so nothing is written. A node that differs in one of these belongs to
    // something else and must not be taken over.
    if (existing) {
      const { type, data } = existing;
      const isSame = type === nodeType && data.assetId === assetId && data.assetSourceId === assetId;
      if (!isSame) throw new Error('node_identity_already_exists');
      return new Unchanged(unchanged(store, current));
    }
    const nodes = [...before.nodes, promotedNode(before, promotion, asset)];
    const document = lastingForm(store, { ...before, nodes, lastModified: now }, before);
    noteArrival(store, before);
    syncReadModels(store, document, now);
    // The row is read again instead of reusing asset, so that a change made to it by
    // syncReadModels would not be overwritten with the earlier state.
    const record = { ...readAssetRow(store.image.db, assetId), promotedNodeId: nodeId, updatedAt: now };
    writeAssetRow(store.image.db, assetId, record, now);
    return {
      document,
      ledger: { action: 'asset.promote', summary: `晋升资产 ${assetId}`, payload: { assetId, nodeId } },
    };
  });
}

/**
 * Defaults stand in for undefined alone; a null is kept and meets the checks as null.
 */
function requirePromotion(request: AssetPromotion): Required<AssetPromotion> {
  const { assetId, nodeId, nodeType = 'image', position = { x: 0, y: 0 }, size = DEFAULT_SIZE } = request;
  // With 1 and 2000 as bounds, 280 passes while 0, 280.5, 2001 and the string '280' fail.
  const isWhole = (value: unknown, least: number, most: number) =>
    Number.isInteger(value) && (value as number) >= least && (value as number) <= most;
  // The order counts: typeof comes before the patterns because test would turn a number into text,
  // and isObject comes before the sides are read. Coordinates must be whole but have no bounds
  // here, so they may be negative.
  const isValid =
    typeof assetId === 'string' &&
    IDENTIFIER.test(assetId) &&
    typeof nodeId === 'string' &&
    NODE_ID.test(nodeId) &&
    isNonBlank(nodeType) &&
    isPlace(position) &&
    [position.x, position.y].every(Number.isInteger) &&
    isObject(size) &&
    [size.width, size.height].every((value) => isWhole(value, 1, MAX_SIDE));
  if (!isValid) throw new Error('asset_promotion_invalid');
  return { assetId, nodeId, nodeType, position, size, expectedRevision: request.expectedRevision };
}

function requirePromotable(
  store: ProjectStore,
  asset: JsonObject,
  nodeType: string,
  document: CanvasDocument,
): void {
  const { lifecycle, tombstoned, status, available, kind, artifactPath, assetId } = asset;
  // Availability must be stated: a 'saved' record without the available field is refused, whereas
  // asset recovery treats a record as unavailable only when the field is false.
  const isReady = (status === 'ready' || status === 'saved') && available === true;
  if (lifecycle !== 'independent' || tombstoned || !isReady) throw new Error('asset_not_promotable');
  // A record without a kind can become a node of any listed type; one of kind 'video' can only
  // become a video node.
  if (!NODE_TYPES.includes(nodeType) || (kind && kind !== nodeType)) {
    throw new Error('asset_promotion_type_invalid');
  }
  // Whatever a record says of itself, a node shows only files of the project.
  if (!usableArtifact(store, artifactPath)) throw new Error('asset_artifact_unavailable');
  if (listOf(document.hiddenAssetIds).includes(assetId)) throw new Error('asset_hidden');
}

function promotedNode(
  document: CanvasDocument,
  promotion: Required<AssetPromotion>,
  asset: JsonObject,
): CanvasNode {
  const { assetId, nodeId, nodeType, position, size } = promotion;
  // The other nodes may lie differently in the two modes, so one requested position can lead to
  // two different places.
  const placeIn = (mode: 'freeform' | 'workflow') =>
    findPlaceOfResult(position, size, rectsInMode(document, mode));
  const places = { freeform: placeIn('freeform'), workflow: placeIn('workflow') };
  // Relies on requirePromotable having accepted the path: String would turn a missing one into the
  // word undefined, and that would still give an address.
  const url = pathToFileURL(String(asset.artifactPath)).href;
  const { width, height, label, artifactPath, provenance } = asset;
  // The top-level position has to equal the entry of the mode the canvas is in. Within data,
  // mediaNodeData is spread last and wins over fields of the same name.
  return {
    id: nodeId,
    assetId,
    type: nodeType,
    position: places[canvasModeOf(document)],
    positionsByMode: places,
    size,
    sizesByMode: { freeform: size, workflow: size },
    data: {
      title: label || assetId,
      assetId,
      assetSourceId: assetId,
      artifactPath,
      url,
      // The name of what came from a page is its maker's.
      ...(objectOf(provenance).sourceUrl !== undefined && { provenance }),
      ...(isTheirs({ type: nodeType as CanvasNode['type'], data: asset }) && { ofOthers: true }),
      ...mediaNodeData(nodeType, { assetId, url, width, height }),
    },
  };
}
