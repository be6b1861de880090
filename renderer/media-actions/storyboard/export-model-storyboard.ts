// Photographs a 3D model of the project after a plan, without showing it. The same pictures of the same model come into the
// project once.
import { computeNodeSize } from '../../../config/canvas-model/geometry/node-sizing.ts';
import type { Point, Size } from '../../../config/contracts/canvas-document.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { isFiniteNumber, type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import { sha256BytesHex, sha256Hex } from '../../../config/contracts/values/sha256.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { resourceModelCamera, resourceModelRotation } from '../../media/resources/model-view.ts';
import { readProjectAssetBlob } from '../../media/resources/read-project-asset.ts';
import {
  canImportPictures,
  importModelPicture,
  MODEL_PICTURE_SOURCE,
  type ModelPicture,
  pngOf,
} from './import-model-picture.ts';
import type { ModelStand } from './photograph-model.ts';
import type { StoryboardSettings } from './storyboard-grid.ts';
import { buildStoryboardPlan, type StoryboardPlan, storyboardSheetSize } from './storyboard-plan.ts';

/**
 * Of these, the position and the signal don't enter the identity of an export: the same request
 * for another place finds the earlier picture.
 */
export interface ModelStoryboardOptions {
  projectId: string;
  /** Of the model's node. */
  canvasId?: string;
  modelAssetId: string;
  sourceNodeId?: string;
  settings: StoryboardSettings;
  /** Where the picture goes; it moves aside for what stands there. */
  position: Point;
  modelRotation?: unknown;
  /** One picture as the user looks at the model, in place of the plan's cameras. */
  currentView?: { camera?: unknown };
  signal?: AbortSignal;
  /** Looks for what an earlier export has left, and makes nothing. */
  recoverOnly?: boolean;
}

export interface ModelStoryboardResult {
  readonly backend: 'native-runtime';
  readonly status: 'succeeded';
  readonly assetId: string;
  readonly nodeId: string;
  readonly canonicalRevision: number;
  readonly response: {
    readonly source: typeof MODEL_PICTURE_SOURCE;
    readonly geometryAssetId: string;
    readonly dimensions: Size;
    readonly samplerCount: 0;
    /** It was found rather than made now. */
    readonly recovered: boolean;
  };
}

/**
 * Thrown when the import got no answer and no node with the picture could be found afterwards. It
 * carries the ids that were asked for, so that a caller can look for them later.
 */
export class ModelStoryboardImportUncertainError extends Error {
  readonly code = 'MODEL_STORYBOARD_IMPORT_OUTCOME_UNKNOWN';
  /**
   * The picture may be in the project already, so the way on is to read the project, not to make
   * it again.
   */
  readonly retryGeneration = false;
  readonly assetId: string;
  readonly nodeId: string;
  readonly operationId: string;

  constructor({ assetId, nodeId, operationId }: ExportIdentity, options?: ErrorOptions) {
    super(
      `分镜导入结果尚未确认，保留资产 ${assetId} 和节点 ${nodeId} 的身份；请读取工程恢复，不要再次生成。`,
      options,
    );
    this.assetId = assetId;
    this.nodeId = nodeId;
    this.operationId = operationId;
  }
}

interface ExportIdentity {
  assetId: string;
  nodeId: string;
  operationId: string;
}

/** A reference picture shows more than the cell of a sheet. */
const SINGLE_VIEW: Size = { width: 1280, height: 720 };
/** The call may have done its work although no answer came. */
const UNANSWERED = /^(?:import_outcome_unknown|ECONNRESET|AGENT_BRIDGE_CHILD_EXIT|.*TIMEOUT.*)$/i;

/**
 * Looks for the result up to three times: without a picture when just recovering, after
 * photographing by the picture's hash, and once more when the import gave no clear answer. The
 * import is attempted at most once by this function itself, and an abort is no longer heeded once
 * it has begun.
 */
export async function exportModelStoryboard(options: ModelStoryboardOptions): Promise<ModelStoryboardResult> {
  const { projectId, canvasId, modelAssetId, sourceNodeId, settings, signal } = options;
  const backend = getLocalBackend({ projectId, canvasId });
  // Asked first, so that no model is read and drawn for a picture that can't be stored.
  if (!canImportPictures(backend)) throw failure('model_pictures_unsavable');
  const plan = buildStoryboardPlan(settings);
  const view = viewOf(options);
  const dimensions = view.referenceMode ? SINGLE_VIEW : storyboardSheetSize(plan);
  // The same model, source node, plan and view give the same id, cut to 40 of the hash's 64 hex
  // digits. It is kept in the asset's metadata and is what a later run searches for. A field added
  // to the plan or the view changes it, and earlier exports are then no longer found.
  const operationId = `storyboard_${sha256Hex(JSON.stringify([modelAssetId, sourceNodeId, plan, view])).slice(0, 40)}`;
  const result = (found: Found, recovered: boolean): ModelStoryboardResult => ({
    backend: 'native-runtime',
    status: 'succeeded',
    assetId: found.assetId,
    nodeId: found.nodeId,
    canonicalRevision: found.revision,
    response: {
      source: MODEL_PICTURE_SOURCE,
      geometryAssetId: modelAssetId,
      dimensions,
      samplerCount: 0,
      recovered,
    },
  });
  // No picture exists here to compare, so the operation id alone decides. This comes before the
  // model is read, which keeps a recovery cheap.
  if (options.recoverOnly) {
    const earlier = await findExport(backend, projectId, { operationId });
    if (!earlier) throw failure('MEDIA_RECOVERY_NOT_AVAILABLE');
    return result(earlier, true);
  }

  const content = await readProjectAssetBlob({ projectId, assetKey: modelAssetId });
  // Checked between the slow steps, because they aren't given the signal themselves.
  signal?.throwIfAborted();
  const bytes = await content.arrayBuffer();
  const asset = await assetOf(backend, projectId, modelAssetId);
  // Loaded on demand, so a mere recovery never pulls in the drawing code.
  const { photographModel } = await import('./photograph-model.ts');
  const sheet = await photographModel({
    bytes,
    name: textOf(asset?.label),
    mimeType: content.type,
    plan,
    view,
    dimensions,
  });
  signal?.throwIfAborted();
  const file = await pngOf(sheet, 'storyboard.png');
  // The operation id names the model by its asset id, not by its content. The hash of the finished
  // picture tells whether what was found still shows the same thing; if not, a new picture is
  // imported.
  const sha256 = await sha256BytesHex(new Uint8Array(await file.arrayBuffer()));
  const same = await findExport(backend, projectId, { operationId, sha256 });
  if (same) return result(same, true);

  // Chosen before the call so that the outcome can be looked up under known names if no answer
  // comes. Asset and node share the 32 hex digits that are left of the UUID without its hyphens.
  const id = randomUUID().replaceAll('-', '');
  const identity = { assetId: `asset:storyboard_${id}`, nodeId: `storyboard_${id}`, operationId };
  // findExport recognises the picture by storyboardOperationId and provenance.source in this
  // metadata. Without either of them a repeated export would not find it.
  const picture: ModelPicture = {
    projectId,
    assetId: identity.assetId,
    nodeId: identity.nodeId,
    file,
    position: options.position,
    ...(sourceNodeId && { sourceNodeId }),
    label: `${view.referenceMode ? '当前机位' : '分镜'} · ${textOf(asset?.label) || '3D 模型'}`,
    size: computeNodeSize(dimensions.width, dimensions.height) ?? dimensions,
    metadata: {
      storyboardOperationId: operationId,
      provenance: {
        source: MODEL_PICTURE_SOURCE,
        sourceProjectId: projectId,
        sourceAssetId: modelAssetId,
        sourceSha256: await sha256BytesHex(new Uint8Array(bytes)),
      },
      storyboardPlan: planRecord(plan, view),
      storyboardSource: {
        kind: textOf(settings.storyboardSourceKind) || 'model',
        assetId: textOf(settings.storyboardSourceAssetId) || modelAssetId,
        geometryAssetId: modelAssetId,
      },
    },
  };
  // Last chance to stop without leaving anything in the project.
  signal?.throwIfAborted();
  try {
    return result(await importModelPicture(backend, picture), false);
  } catch (error) {
    // Any other code is taken as a definite failure and passed on as it is.
    if (!UNANSWERED.test(failureOf(error).code)) throw error;
    // A failing lookup counts as nothing found, so that the caller gets the error with the ids and
    // the first cause instead of the lookup's own error.
    const landed = await findExport(backend, projectId, { ...identity, sha256 }).catch(() => undefined);
    // Reported as recovered although this call made it, because it was found by looking and not
    // confirmed by the import.
    if (landed) return result(landed, true);
    throw new ModelStoryboardImportUncertainError(identity, { cause: error });
  }
}

/**
 * A heading that is no finite number becomes 0. Giving currentView switches to the single picture
 * even if its camera can't be read; currentCamera is then left out.
 */
function viewOf({ settings, modelRotation, currentView }: ModelStoryboardOptions): ModelStand {
  const heading = settings.storyboardFrontHeadingDegrees;
  const currentCamera = resourceModelCamera(currentView?.camera);
  return {
    modelRotationDegrees: resourceModelRotation(modelRotation),
    frontHeadingDegrees: isFiniteNumber(heading) ? heading : 0,
    ...(currentView && { referenceMode: 'current-view' }),
    ...(currentCamera && { currentCamera }),
  };
}

/**
 * The stand is spread last, so its fields win over fields of the plan with the same name.
 */
const planRecord = (plan: StoryboardPlan, stand: ModelStand): JsonObject => ({ ...plan, ...stand });

interface Found {
  assetId: string;
  nodeId: string;
  revision: number;
}

/** An export is done when a node of the canvas holds its picture. */
async function findExport(
  backend: LocalBackend,
  projectId: string,
  wanted: { operationId: string; sha256?: string; assetId?: string },
): Promise<Found | undefined> {
  // The nodes come from the snapshot and the asset metadata from the read models, so both are
  // needed for one answer.
  const [snapshot, models] = await Promise.all([
    backend.projectOpen({ projectId }),
    backend.projectReadModels({ projectId }),
  ]);
  // A project without a document looks the same to the caller as one without the export.
  if (!snapshot?.document) return undefined;
  const isWanted = ([, asset]: [string, JsonObject]) =>
    asset.storyboardOperationId === wanted.operationId &&
    objectOf(asset.provenance).source === MODEL_PICTURE_SOURCE &&
    (wanted.sha256 === undefined || asset.sha256 === wanted.sha256);
  const marked = Object.entries(models?.assets ?? {}).filter(isWanted);
  // The asset id is a fallback for when no asset carries the marks. It may be undefined, which
  // gives a list holding undefined.
  const assetIds = marked.length > 0 ? marked.map(([assetId]) => assetId) : [wanted.assetId];
  for (const node of snapshot.document.nodes) {
    const { assetId } = dataOf(node);
    // The first check keeps a node without an asset from matching that undefined entry. The first
    // fitting node in document order wins, and its id may differ from the one the export had
    // chosen.
    if (assetId && assetIds.includes(assetId))
      return { assetId, nodeId: node.id, revision: snapshot.revision };
  }
  return undefined;
}

async function assetOf(
  backend: LocalBackend,
  projectId: string,
  assetId: string,
): Promise<Partial<ProjectAsset> | undefined> {
  // Undefined when there are no read models or no such asset; the export then falls back to a
  // general label.
  return (await backend.projectReadModels({ projectId }))?.assets[assetId];
}
