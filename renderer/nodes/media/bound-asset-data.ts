// Puts media that the project has already into a node that has none.
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isFiniteNumber, type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { dataOf, type MediaSlot } from '../../../config/contracts/node-data/node-data.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';

export type BoundMediaKind = 'image' | 'video' | 'audio';
export type MediaSelection = Pick<ConnectedMediaReference, 'nodeId' | 'assetId' | 'kind' | 'derivedFrame'>;

export interface AssetBinding {
  /** Of the node's canvas. */
  backend: Pick<LocalBackend, 'projectOpen' | 'projectReadModels'>;
  projectId: string;
  kind: BoundMediaKind;
  /**
   * Only a claim about an earlier moment: it is compared with the document and the assets as they
   * are now before anything is built from it.
   */
  selection: MediaSelection;
}

/** Read anew: what the user chose may be gone or hold something else by now. */
export async function boundAssetNodeData({
  backend,
  projectId,
  kind,
  selection,
}: AssetBinding): Promise<JsonObject> {
  // Taken off the backend, both methods are called without it as `this`, so an implementation must
  // not rely on `this`.
  const { projectOpen: open, projectReadModels: readModels } = backend;
  if (!projectId) throw failure('bound_asset_project_required');
  // Neither read needs the other, so they run at once. If either rejects, its own error goes to
  // the caller and not `bound_asset_changed`.
  const [{ document }, { assets }] = await Promise.all([open({ projectId }), readModels({ projectId })]);
  const source = document.nodes.find(({ id }) => id === selection.nodeId);
  const asset = assets[selection.assetId] as ProjectAsset | undefined;
  if (!source || !asset || !isUsable(asset, source, kind, selection)) {
    throw failure('bound_asset_changed');
  }
  return assetNodeData(asset, source, kind);
}

function isUsable(
  asset: ProjectAsset,
  source: CanvasNode,
  kind: BoundMediaKind,
  selection: MediaSelection,
): boolean {
  // The source node must still hold the chosen asset, as it may have been given another since.
  // `available` has to be exactly true, so a missing value refuses, whereas a missing `hidden` or
  // `tombstoned` passes. A remote `https:` address is refused even if all else fits.
  return (
    currentProjectMediaAssetId(source) === selection.assetId &&
    asset.assetId === selection.assetId &&
    asset.kind === kind &&
    selection.kind === kind &&
    !selection.derivedFrame &&
    asset.available === true &&
    !asset.hidden &&
    !asset.tombstoned &&
    (asset.status === 'ready' || asset.status === 'saved') &&
    /^(file|web-asset):\/\//i.test(textOf(asset.url))
  );
}

function assetNodeData(asset: ProjectAsset, source: CanvasNode, kind: BoundMediaKind): JsonObject {
  const { assetId, url, artifactPath, mimeType } = asset;
  const { slots, currentSlotIndex = 0, duration: nodeDuration } = dataOf(source);
  // Without slots, or with an index past their end, the empty object stands in and the later reads
  // just find nothing.
  const slot: Partial<MediaSlot> = slots?.[currentSlotIndex] ?? {};
  // The first finite number that isn't negative wins: with none on the asset, -1 on the slot and
  // 7.5 on the node, the result is 7.5. A 0 on the asset counts as found and ends the search.
  const duration =
    [asset.duration, slot.duration, nodeDuration].find((each) => isFiniteNumber(each) && each >= 0) ?? 0;
  // A film gets `videoUrl` and a sound `audioUrl`, each with a duration; a picture gets neither.
  const bound = {
    assetId,
    assetSourceId: assetId,
    url,
    status: 'ready',
    available: true,
    progress: 100,
    ...(artifactPath && { artifactPath, path: artifactPath }),
    ...(mimeType && { mimeType }),
    ...(kind !== 'image' && { [`${kind}Url`]: url, duration }),
  };
  if (kind === 'audio') return bound;
  const { width, height } = slot;
  // The new node starts with one slot whatever the source had. If the source stood at index 3,
  // that slot gives the measures, but the new one is still `asset:film:slot:0` at index 0.
  const only = {
    id: `${assetId}:slot:0`,
    assetId,
    round: 0,
    status: 'ready',
    url,
    ...(kind === 'video'
      ? { duration }
      : { ...(width !== undefined && { width }), ...(height !== undefined && { height }) }),
  };
  return { ...bound, slots: [only], currentSlotIndex: 0 };
}
