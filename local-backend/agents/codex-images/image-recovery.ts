/*
 * Brings a picture that the Codex tool has made, and that never reached the canvas, into the project. The tool is not asked
 * again: everything is named by the record of the operation, and held against the project. A picture that came in another size
 * than was asked for gets a copy of the right size.
 */
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure, messageOf } from '../../../config/contracts/failure.ts';
import { requirePayload, requireProjectId } from '../../../config/contracts/identifiers.ts';
import {
  hasOnly,
  isFiniteNumber,
  isNonEmptyText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import { isSamePath } from '../../files/contained-path.ts';
import { hashInBlocks } from '../../files/metered-copy.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import { prepareImageOutputSize } from '../../media/recipes/output-size.ts';
import {
  type GeneratedOutputRepository,
  type GeneratedOutputSettlement,
  recoverableGeneratedOutputFailure,
} from '../../media/settlement/generated-output.ts';
import { isOperationId, isRevision, MAX_ID } from './image-request.ts';
import { isInterrupted } from './interrupted-operation.ts';
import {
  imageIdsOf,
  keptOutput,
  type OperationPlaces,
  type OperationRecord,
  operationPlaces,
  PROVIDER_ID,
  readOperationRecord,
  refusalOf,
  SOURCE,
  writeOperationRecord,
} from './operation-record.ts';
import { requireSameReferences } from './reference-images.ts';

/**
 * The recovery reads through repository and storage; what changes the project goes through
 * settlement, which captures a basis first and settles against it later.
 */
export interface CodexImageRecoveryCollaborators {
  readonly repository: Pick<GeneratedOutputRepository, 'openProject'> & {
    getAsset(projectId: string, assetId: string): Promise<ProjectAsset | null | undefined>;
  };
  readonly storage: Pick<ProjectFileStorage, 'roots' | 'resolveAsset'>;
  readonly settlement: GeneratedOutputSettlement;
  /** By project and operation. */
  readonly running: { has(key: string): boolean };
  readonly mediaProbe: Pick<MediaProbeService, 'inspect'>;
  readonly ffmpegCandidates?: readonly string[];
}

/**
 * What readAsked has let through. The expected revision counts only where something is still to be
 * placed on the canvas.
 */
interface Asked {
  readonly projectId: string;
  readonly canvasId?: string;
  readonly operationId: string;
  readonly sourceNodeId: string;
  readonly expectedRevision: number;
}

/** A finished picture whose size is not the one that was asked for. */
interface Correction {
  readonly asset: ProjectAsset;
  readonly file: string;
  readonly sha256: string;
}

interface Size {
  readonly width: number;
  readonly height: number;
}

/**
 * A request with a member outside this list is refused by readAsked as a whole.
 */
const MEMBERS = ['projectId', 'canvasId', 'operationId', 'sourceNodeId', 'expectedRevision'];
const PICTURES = ['image', 'image_edit'];
/**
 * The gap between the right edge of the source node and the recovered picture, in the units of the
 * canvas.
 */
const DISTANCE = 80;

const operationOf = (node: CanvasNode): unknown => dataOf(node).provenance?.operationId;
/**
 * Both members have to match: the source text alone doesn't prove that the picture came from this
 * provider.
 */
const isOfTool = ({ source, providerId }: JsonObject): boolean =>
  source === SOURCE && providerId === PROVIDER_ID;
const provenanceOf = (asset: ProjectAsset): JsonObject =>
  objectOf((asset as unknown as JsonObject).provenance);
/**
 * An asset that says nothing about its availability counts as available; an explicit false or a
 * tombstone rules it out.
 */
const isUsable = (asset: ProjectAsset): boolean => !asset.tombstoned && asset.available !== false;

/**
 * Returns one function that shares the map of running recoveries. Expected obstacles come back as
 * refusals with an error code, while invalid parameters and unexpected errors are thrown.
 */
export function createCodexImageRecovery(collaborators: CodexImageRecoveryCollaborators) {
  const { repository, storage, settlement, running, mediaProbe, ffmpegCandidates } = collaborators;
  // Recoveries under way, by the JSON text of their request, so that a second identical call waits
  // for the first and doesn't settle the same picture twice.
  const inFlight = new Map<string, Promise<JsonObject>>();

  async function recoverOnce(given: unknown): Promise<JsonObject> {
    const asked = readAsked(given);
    const { projectId, operationId, sourceNodeId, expectedRevision } = asked;
    const refused = (errorCode: string, fields: JsonObject = {}) =>
      refusalOf(operationId, { error: errorCode, errorCode, ...fields });
    // The key is built as project, colon, operation, and whoever fills the running collection has
    // to build it the same way. An operation still at work may yet change its record, so nothing
    // is read before this check.
    if (running.has(`${projectId}:${operationId}`)) return refused('CODEX_IMAGE_OPERATION_RUNNING');
    const places = operationPlaces(storage, projectId, operationId);
    const record = readOperationRecord(places);
    if (!record) return refused('CODEX_IMAGE_OPERATION_RECORD_UNAVAILABLE');
    if (!isSameOperation(record, asked)) return refused('CODEX_IMAGE_RECOVERY_IDENTITY_MISMATCH');

    const request = objectOf(record.request);
    // The canvas that was asked for wins over the recorded one. When neither is named, the project
    // is opened without a canvas and the later steps get undefined.
    const canvasId = asked.canvasId ?? (textOf(request.canvasId) || undefined);
    const { document, revision } = await repository.openProject(projectId, canvasId ? { canvasId } : {});
    const source = document.nodes.find(({ id }) => id === sourceNodeId);
    // The source has to be on the opened canvas and be a picture node, because its receipt and its
    // position are needed further down.
    if (!source || !PICTURES.includes(source.type)) return refused('GENERATED_MEDIA_SOURCE_MISSING');

    const size = sizeOf(request);
    // Looks for a picture that has landed already before the revision is compared, so that asking
    // again after a success is answered even though the canvas has moved on.
    const landed = await findLanded(asked, document.nodes);
    if (landed === 'mismatch') return refused('CODEX_IMAGE_RECOVERY_CANONICAL_MISMATCH');
    let correction: Correction | undefined;
    if (landed) {
      const { asset, node, file, sha256 } = landed;
      const shown = await mediaProbe.inspect(file, 'image');
      const result = objectOf(record.result);
      // A landed picture is corrected only if the record tells of a success on this very node with
      // this very digest, and a size was asked for. For example, 1024 by 1536 asked and 1024 by
      // 1024 measured gives a correction; without a recorded size the picture is accepted as it
      // is.
      const isWrongSize =
        record.status === 'succeeded' &&
        result.nodeId === sourceNodeId &&
        result.sha256 === sha256 &&
        size !== undefined &&
        (shown.width !== size.width || shown.height !== size.height);
      if (!isWrongSize) {
        // The path told by an earlier recovery comes first, then that of the first result, and the
        // file of the asset last, so that a repeated call names the same output as the call before
        // it.
        const outputPath = objectOf(objectOf(record.recovery).result).outputPath ?? result.outputPath ?? file;
        const { outputSizing } = asset as unknown as JsonObject;
        const { width, height, mimeType } = shown;
        const metadata = { width, height, mimeType, ...(outputSizing !== undefined && { outputSizing }) };
        const ids = { assetId: asset.assetId, nodeId: node.id };
        // Nothing is written on this way. The revision is the one the project has now, which may
        // differ from the expected one.
        return {
          ok: true,
          ...ids,
          outputPath,
          revision,
          sha256,
          reusedOperation: true,
          operationId,
          metadata,
        };
      }
      // From here on the landed picture is the material for a copy; it stays where it is and keeps
      // its own ids.
      correction = { asset, file, sha256 };
      const corrected = await findCorrected(asked, document.nodes, correction, size);
      if (corrected === 'mismatch') return refused('CODEX_IMAGE_RECOVERY_CANONICAL_MISMATCH');
      // A copy made by an earlier call is handed back, again without regard to the expected
      // revision.
      if (corrected) return { ...corrected, revision, operationId };
    }
    // Everything after this line leads to a change of the canvas, so the caller must have seen its
    // present state.
    if (revision !== expectedRevision) return refused('GENERATED_MEDIA_REVISION_CONFLICT');

    const { generationFailure: receipt = {} } = dataOf(source);
    // Who ended with the application could leave no receipt.
    if (!correction && !isReceiptOf(receipt, operationId) && !isInterrupted(places)) {
      return refused('CODEX_IMAGE_RECOVERY_RECEIPT_MISMATCH');
    }
    // For a correction the source is the file of the landed asset, otherwise the output that the
    // operation kept in its own places.
    const chosen = correction?.file ?? keptOutput(places, record);
    if (chosen === undefined) {
      return refused('CODEX_IMAGE_OPERATION_OUTPUT_UNCONFIRMED', { operationRecordPath: places.record });
    }
    const { recoverableOutputPath: receipted } = receipt;
    // When the receipt names a file, it has to be the one found through the record. A receipt
    // without a path is no obstacle.
    if (!correction && isNonEmptyText(receipted) && !isSamePath(receipted, chosen)) {
      return refused('CODEX_IMAGE_RECOVERY_RECEIPT_MISMATCH');
    }
    try {
      const references = listOf(request.referenceAssetIds).map(String);
      // Holds the references of the project against the conditioning that was recorded. If one has
      // changed, the picture no longer belongs to what the project shows as its origin, and that
      // single code becomes a refusal; other errors go on to the caller.
      await requireSameReferences(
        { repository, storage },
        projectId,
        references,
        listOf(record.conditioning),
      );
    } catch (error) {
      if (messageOf(error) !== 'CODEX_IMAGE_REFERENCE_CHANGED') throw error;
      return refused('CODEX_IMAGE_REFERENCE_CHANGED');
    }
    // Taken before the picture is resized, and handed to settle unchanged, so that settlement can
    // tell on what state the work was based. An error in this step is thrown, not turned into a
    // refusal.
    const basis = await settlement.capture(projectId, expectedRevision, sourceNodeId, canvasId);
    try {
      return await settle(asked, { places, record, source, size, chosen, correction, canvasId, basis });
    } catch (error) {
      // A code that settlement knows as recoverable is passed on, and any other error gets the
      // general one. Either way the refusal names the picture and the record, so that the file can
      // still be found.
      const errorCode =
        recoverableGeneratedOutputFailure(error)?.errorCode ?? 'CODEX_IMAGE_RECOVERY_SETTLEMENT_FAILED';
      return refused(errorCode, { recoverableOutputPath: chosen, operationRecordPath: places.record });
    }
  }

  /** The picture of the operation that the canvas shows already; a half of it is none that can be trusted. */
  async function findLanded({ projectId, operationId, sourceNodeId }: Asked, nodes: readonly CanvasNode[]) {
    const ids = imageIdsOf(operationId);
    // The node may be the one made for the picture or the source node itself, filled in place. In
    // both cases its provenance has to name this operation, or a later picture on the same node
    // would be taken for this one.
    const node = nodes.find(
      (each) => (each.id === ids.nodeId || each.id === sourceNodeId) && operationOf(each) === operationId,
    );
    const asset = await repository.getAsset(projectId, dataOf(node).assetId || ids.assetId);
    // No asset means that nothing has landed, and the recovery goes on with the kept output.
    if (!asset) return undefined;
    // An asset without its node, or one that is unusable or of another origin, stops the recovery.
    // Going on would settle a second time under ids that are partly taken.
    if (!node || !isUsable(asset) || !isOfTool(dataOf(node).provenance ?? {})) return 'mismatch';
    const file = storage.resolveAsset(projectId, String(asset.artifactPath));
    // The digest is computed from the file as it is now, so a file that was changed or replaced
    // after the import is noticed.
    const { sha256 } = await hashInBlocks(file);
    return sha256 === asset.sha256 ? { asset, node, file, sha256 } : 'mismatch';
  }

  async function findCorrected(
    { projectId, operationId }: Asked,
    nodes: readonly CanvasNode[],
    { asset: original, sha256: originalDigest }: Correction,
    { width, height }: Size,
  ) {
    // The ids follow from the operation and the size, so a repeated request for the same size
    // finds the same copy.
    const { assetId, nodeId } = correctionIdsOf(operationId, { width, height });
    const asset = await repository.getAsset(projectId, assetId);
    const node = nodes.find((each) => each.id === nodeId && each.data.assetId === assetId);
    // Both absent means that no copy was made yet; only one of them present is a mismatch.
    if (!asset && !node) return undefined;
    if (!asset || !node || !isUsable(asset)) return 'mismatch';
    const made = provenanceOf(asset);
    const { sourceAssetId, sourceSha256 } = objectOf(made.dimensionCorrection);
    const outputPath = storage.resolveAsset(projectId, String(asset.artifactPath));
    const { sha256 } = await hashInBlocks(outputPath);
    const shown = await mediaProbe.inspect(outputPath, 'image');
    // The copy has to come from the very picture that landed, by id and digest, belong to this
    // operation, match its recorded digest and really measure the size asked for.
    const isSound =
      sourceAssetId === original.assetId &&
      sourceSha256 === originalDigest &&
      made.operationId === operationId &&
      sha256 === asset.sha256 &&
      shown.width === width &&
      shown.height === height;
    if (!isSound) return 'mismatch';
    const metadata = { width, height, mimeType: asset.mimeType, outputSizing: made.outputSizing };
    return {
      ok: true,
      assetId,
      nodeId,
      outputPath,
      sha256,
      metadata,
      reusedOperation: true,
      dimensionCorrected: true,
    };
  }

  // Brings the chosen file to the wanted size, hands it to settlement and, unless it is a
  // correction, notes the outcome in the record.
  async function settle(
    { projectId, operationId, sourceNodeId }: Asked,
    found: {
      places: OperationPlaces;
      record: OperationRecord;
      source: CanvasNode;
      size: Size | undefined;
      chosen: string;
      correction: Correction | undefined;
      canvasId: string | undefined;
      basis: Awaited<ReturnType<GeneratedOutputSettlement['capture']>>;
    },
  ): Promise<JsonObject> {
    const { places, record, source, size, chosen, correction, canvasId, basis } = found;
    const request = objectOf(record.request);
    // Without a size nothing is spread in, and no target is named. The folder of the operation is
    // given as the working directory; the path that comes back is the one to import.
    const { sourcePath, outputSizing } = await prepareImageOutputSize({
      sourcePath: chosen,
      ...size,
      directory: places.folder,
      mediaProbe,
      ...(ffmpegCandidates && { ffmpegCandidates }),
    });
    const sized = outputSizing && { outputSizing };
    // A record without execution details still yields the model, from the request that was
    // resolved at the time.
    const execution = record.execution ? objectOf(record.execution) : { modelId: request.resolvedModelId };
    // The recorded execution comes first, so that source, provider and operation written after it
    // win over members of the same name. findLanded relies on these three when it recognises the
    // picture later.
    const provenance: JsonObject = {
      ...execution,
      source: SOURCE,
      providerId: PROVIDER_ID,
      operationId,
      conditioning: listOf(record.conditioning),
      recoveredFromOriginalOperation: true,
      ...sized,
      ...(correction && {
        dimensionCorrection: { sourceAssetId: correction.asset.assetId, sourceSha256: correction.sha256 },
      }),
    };
    // A correction gets ids of its own, or it would collide with the landed picture. It also
    // ignores the recorded position, where the first picture may lie, and goes beside the source.
    const settled = await settlement.settle({
      projectId,
      canvasId,
      basis,
      sourceNodeId,
      sourcePath,
      preserved: true,
      kind: 'image',
      provenance,
      outputName: places.outputName,
      ...(correction && size ? correctionIdsOf(operationId, size) : imageIdsOf(operationId)),
      position: (correction ? undefined : pointOf(request.position)) ?? besideOf(source),
    });
    const answer = {
      ...settled,
      metadata: { ...settled.metadata, ...sized },
      operationId,
      providerId: PROVIDER_ID,
      modelId: provenance.modelId,
      historyRef: `project-ledger:${settled.ledgerId}`,
      recoveredOperation: true,
      ...(correction && { dimensionCorrected: true }),
    };
    // A correction leaves the record alone: its unchanged result is what recognises the wrong size
    // next time and leads to findCorrected. An ordinary recovery is noted, which also keeps
    // takeInterrupted from offering the picture again.
    if (!correction) {
      writeOperationRecord(places, { ...record, recovery: { status: 'succeeded', result: answer } });
    }
    return answer;
  }

  return async function recover(request: unknown): Promise<JsonObject> {
    // The text depends on the order of the members, so the same request written in another order
    // counts as a different one.
    const key = JSON.stringify(request) ?? '';
    // The entry goes away on success and on failure alike, so a failed recovery can be tried
    // again. There is no await between looking up and storing, hence two calls can't both start.
    const answer = inFlight.get(key) ?? recoverOnce(request).finally(() => inFlight.delete(key));
    inFlight.set(key, answer);
    return answer;
  };
}

function readAsked(given: unknown): Asked {
  const request = requirePayload(given);
  const projectId = requireProjectId(request.projectId);
  const { operationId, sourceNodeId, expectedRevision, canvasId } = request;
  const isNode = isNonEmptyText(sourceNodeId) && sourceNodeId.length <= MAX_ID;
  // One code covers each of these faults; only the payload and the project id are checked
  // beforehand by their own helpers.
  if (!hasOnly(request, MEMBERS) || !isOperationId(operationId) || !isNode || !isRevision(expectedRevision)) {
    throw failure('CODEX_IMAGE_RECOVERY_PARAMS_INVALID');
  }
  return {
    projectId,
    operationId,
    sourceNodeId,
    expectedRevision,
    ...(isNonEmptyText(canvasId) && { canvasId }),
  };
}

function isSameOperation(record: OperationRecord, asked: Asked): boolean {
  const request = objectOf(record.request);
  // The caller may name the node the picture was asked from or the node the result went to.
  const isOfNode = [request.sourceNodeId, objectOf(record.result).nodeId].includes(asked.sourceNodeId);
  // Canvases are compared only if both sides name one; a record without a canvas doesn't rule out
  // the request.
  const isOfCanvas = !asked.canvasId || !request.canvasId || asked.canvasId === request.canvasId;
  return (
    record.operationId === asked.operationId &&
    record.projectId === asked.projectId &&
    record.providerId === PROVIDER_ID &&
    isOfNode &&
    isOfCanvas
  );
}

/**
 * The operation may stand at the top of the receipt or in its node failure. The flag has to be
 * exactly false; a receipt without it doesn't count.
 */
const isReceiptOf = (receipt: JsonObject, operationId: string): boolean =>
  [receipt.operationId, objectOf(receipt.nodeFailure).operationId].includes(operationId) &&
  receipt.retryGeneration === false;

/**
 * A size of 1024 by 1536 gives the suffix _size_1024_1536, so each size of an operation has its
 * own asset and node.
 */
const correctionIdsOf = (operationId: string, { width, height }: Size) =>
  imageIdsOf(operationId, `_size_${width}_${height}`);

/**
 * Half a size is no size: with only one finite side the result is undefined, and neither a
 * correction nor a resize to a target takes place.
 */
function sizeOf({ width, height }: JsonObject): Size | undefined {
  return isFiniteNumber(width) && isFiniteNumber(height) ? { width, height } : undefined;
}

function pointOf(value: unknown): { x: number; y: number } | undefined {
  const { x, y } = objectOf(value);
  return isFiniteNumber(x) && isFiniteNumber(y) ? { x, y } : undefined;
}

/**
 * A source at x 100 with a width of 300 puts the picture at x 480, on the same upper edge.
 */
const besideOf = ({ position, size }: CanvasNode) => ({
  x: position.x + size.width + DISTANCE,
  y: position.y,
});
