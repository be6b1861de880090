// No model takes a 3D model as a reference: each one that is connected to a picture is photographed first, and the new picture
// takes its place.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument, CanvasNode, Point } from '../../../config/contracts/canvas-document.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { equalJson } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { collectConnectedMediaInputs, nodeMediaReference } from '../../media/connected-media-inputs.ts';
import { isUncertainImport } from '../../media/models/model-pictures.ts';
import type { ModelStoryboardOptions } from '../../media-actions/storyboard/export-model-storyboard.ts';
import type { StoryboardSettings } from '../../media-actions/storyboard/storyboard-grid.ts';

export interface ConnectedModelViews {
  /** With the pictures on it. */
  document: CanvasDocument;
  /** By the model's node, the node of the picture that was taken of it now. */
  views: ReadonlyMap<string, string>;
}

export interface ModelViewServices {
  projectOpen: LocalBackend['projectOpen'];
  photograph(options: ModelStoryboardOptions): Promise<{ nodeId: string }>;
}

const GAP = 40;
const SIDES = [0, 90, 180, 270];
/** How the model is seen: turning it while it is photographed makes the picture an old one. */
const LOOK = ['modelPreviewCamera', 'modelRotation', 'modelReferenceMode'] as const;

export function prepareConnectedModelViews(
  document: CanvasDocument,
  node: CanvasNode,
  projectId: string,
  services: ModelViewServices = servicesOf(document, projectId),
): Promise<ConnectedModelViews> {
  const { references } = collectConnectedMediaInputs(document, node.id);
  const models = new Set(
    references
      .filter(({ upstreamNodeId, modelViewRequired }) => upstreamNodeId || modelViewRequired)
      .map(({ upstreamNodeId, nodeId }) => upstreamNodeId ?? nodeId),
  );
  if (models.size === 0) return Promise.resolve({ document, views: new Map() });
  return photographAll(document, [...models], projectId, services).catch((error) => {
    // The picture may be there: nobody may take another one.
    if (isUncertainImport(error)) throw error;
    const reason = failureOf(error);
    throw failure('MEDIA_GRAPH_MODEL_VIEW_REQUIRED', { reason }, { cause: error });
  });
}

async function photographAll(
  given: CanvasDocument,
  modelIds: readonly string[],
  projectId: string,
  { projectOpen, photograph }: ModelViewServices,
): Promise<ConnectedModelViews> {
  if (!projectId) throw failure('model_view_project_missing');
  const views = new Map<string, string>();
  let document = given;
  for (const modelId of modelIds) {
    const model = nodesById(document).get(modelId);
    const modelAssetId = model && nodeMediaReference(model)?.assetId;
    if (!model || !modelAssetId) throw failure('model_view_source_changed');
    const { modelReferenceMode, modelRotation, modelPreviewCamera, modelPreviewCameraAssetId } =
      dataOf(model);
    const isFourView = modelReferenceMode === 'four-view';
    const isOwnCamera = modelPreviewCameraAssetId === modelAssetId;
    const { nodeId } = await photograph({
      projectId,
      canvasId: document.canonicalCanvasId,
      modelAssetId,
      sourceNodeId: modelId,
      settings: viewSettings(modelAssetId, isFourView),
      modelRotation,
      position: besideCorner(model),
      ...(!isFourView && { currentView: { camera: isOwnCamera ? modelPreviewCamera : undefined } }),
    });
    ({ document } = await projectOpen({ projectId }));
    const now = nodesById(document).get(modelId);
    const isSame =
      now !== undefined &&
      nodeMediaReference(now)?.assetId === modelAssetId &&
      LOOK.every((field) => equalJson(dataOf(now)[field], dataOf(model)[field]));
    if (!isSame) throw failure('model_view_changed_meanwhile');
    views.set(modelId, nodeId);
  }
  return { document, views };
}

const besideCorner = ({ position, size }: CanvasNode): Point => ({
  x: position.x + size.width + GAP,
  y: position.y + size.height + GAP,
});

/** Four sides in a square, or one picture. */
function viewSettings(modelAssetId: string, isFourView: boolean): StoryboardSettings {
  const side = isFourView ? 2 : 1;
  return {
    storyboardSourceKind: 'model',
    storyboardSourceAssetId: modelAssetId,
    rows: side,
    columns: side,
    storyboardRatio: '16:9',
    storyboardShots: SIDES.slice(0, side * side).map((angle, index) => ({
      row: Math.floor(index / side) + 1,
      column: (index % side) + 1,
      description: '模型参考',
      angle,
      verticalAngle: 0,
      shotSize: 'medium',
    })),
  };
}

const servicesOf = (document: CanvasDocument, projectId: string): ModelViewServices => ({
  projectOpen: getLocalBackend({ projectId, canvasId: document.canonicalCanvasId }).projectOpen,
  photograph: async (options) =>
    (await import('../../media-actions/storyboard/export-model-storyboard.ts')).exportModelStoryboard(
      options,
    ),
});
