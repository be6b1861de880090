// Generates the media of one node at a time: from what is on the screen to the result on the canvas.

import { placeDerived } from '../../config/canvas-model/geometry/node-placement.ts';
import { readyStatus, restingStatus } from '../../config/canvas-model/kinds/resting-status.ts';
import type { CanvasDocument, CanvasNode } from '../../config/contracts/canvas-document.ts';
import type { CloudMediaTask } from '../../config/contracts/cloud-media/provider-requests.ts';
import { failure } from '../../config/contracts/failure.ts';
import { isNonEmptyText, listOf, objectOf, textOf } from '../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import { keptOutputPathOfNode } from '../../config/contracts/media/kept-output.ts';
import {
  type GenerationOperation,
  isGenerationOperation,
} from '../../config/contracts/models/generation-operations.ts';
import { dataOf, readNodeData } from '../../config/contracts/node-data/node-data.ts';
import type { ProjectSnapshot } from '../../config/contracts/project-answers.ts';
import type { CanvasScope } from '../backend/canvas-scope.ts';
import type { GenerationOptions } from '../canvas-view/cards/canvas-cards.ts';
import { generationOperationId, pageUpdate } from '../media-generation/executor/generation-run.ts';
import { FINISHED, failedNode, type NodePatch } from '../media-generation/failures/failed-node.ts';
import { hasPendingCloudTask, isOutdatedResult } from '../media-generation/failures/node-failure.ts';
import type {
  MediaGenerationRequest,
  MediaGenerationResult,
  MediaOperationUpdate,
} from '../media-generation/generation-request.ts';
import { mediaKindOfNode, resolveNodeMediaRoute } from '../model-routes/media-routes.ts';

type Scope = CanvasScope & { projectId: string; canvasId: string };

export interface NodeGenerationCollaborators {
  /** The canvas that the window shows, with what is written on it. */
  openCanvas(): Scope & { document: CanvasDocument };
  prepareDocument(document: CanvasDocument): Promise<CanvasDocument>;
  /** The node as its model can make it. */
  fitted(scope: Scope, node: CanvasNode, document: CanvasDocument): Promise<CanvasNode>;
  /** Writes what is connected to the node into it. */
  bindInputs(document: CanvasDocument, request: MediaGenerationRequest): Promise<MediaGenerationRequest>;
  execute(request: MediaGenerationRequest): Promise<MediaGenerationResult>;
  /** Rejects while another window has something made for the node; answers how to give it free. */
  claim(node: Scope & { nodeId: string }): Promise<() => unknown>;
  /** The node says by now that nobody knows what became of the order. */
  settleOrder(scope: Scope, orderId: string): Promise<void>;
  /** For what fails before the executor has it. */
  recordFailure(request: MediaGenerationRequest, error: unknown, phase: 'preparation'): void;
  describeFailure(error: unknown): Record<string, unknown> | undefined;
  backend(scope: Scope): Pick<LocalBackend, 'offers' | 'projectOpen'>;
  commitResult(scope: Scope, nodeId: string, patch: NodePatch): Promise<void>;
  /** Hears of a failure that its node tells of, or that needs no telling. */
  onTold?(scope: Scope, description: Record<string, unknown> | undefined): unknown;
  /** The canvas may show results soon that this window has ordered; the answer ends that. */
  expectResults(scope: Scope): () => void;
  /** Several results of one edit may belong side by side. Never fails. */
  arrange(scope: Scope, sourceId: string, nodeIds: readonly string[]): Promise<void>;
  /** Takes over a result that is on the canvas already. */
  onCanonicalResult(result: { document: CanvasDocument; revision: number; canvasId: string }): void;
  publishOperation(nodeId: string, scope: Scope, update: MediaOperationUpdate): void;
  clearOperation(nodeId: string, operationId: string): void;
}

/** A generation at work. Each result of several changes the canvas for the others: none of them is outdated by that. */
interface Work {
  readonly canvas: string;
  isOneOfSeveral: boolean;
  /** Its card may show the result already. */
  isMade: boolean;
  /** A cloud service has taken it, and its card says so. */
  isNoted: boolean;
  readonly ended: Promise<void>;
}

export function createNodeGeneration(collaborators: NodeGenerationCollaborators) {
  const { openCanvas, backend, commitResult } = collaborators;
  const running = new Map<string, Work>();

  /** Resolves when the result has landed; rejects with an error that can be shown as it is. */
  async function handleGenerateMedia(
    nodeId: string,
    replacement?: CanvasNode,
    given?: CanvasDocument,
    options: GenerationOptions = {},
  ): Promise<MediaGenerationResult> {
    const {
      signal,
      recoveryOnly,
      clip,
      audioBatch,
      scope: wanted,
      inBatch = false,
      agentRequestId,
      paidTo,
      forPhone,
    } = options;
    const { document, ...open } = openCanvas();
    const { projectId, canvasId } = wanted ?? open;
    const scope = { projectId, canvasId };
    const isOpen = projectId === open.projectId && canvasId === open.canvasId;
    const canvas = JSON.stringify([projectId, canvasId]);
    const key = JSON.stringify([canvas, nodeId]);
    const before = running.get(key);
    // Whoever only fetches looks again at what is there by then.
    if (before && (recoveryOnly || !before.isMade)) throw failure('generation_already_running');
    const { promise: ended, resolve: end } = Promise.withResolvers<void>();
    const work: Work = { canvas, isOneOfSeveral: inBatch, isMade: false, isNoted: false, ended };
    for (const other of running.values()) {
      if (other.canvas === canvas) other.isOneOfSeveral = work.isOneOfSeveral = true;
    }
    running.set(key, work);
    const leave = () => {
      if (running.get(key) === work) running.delete(key);
    };
    if (before) await before.ended;
    const release = await collaborators.claim({ ...scope, nodeId }).catch((error) => {
      leave();
      end();
      throw error;
    });
    const isOver = collaborators.expectResults(scope);
    let operationId = generationOperationId(nodeId);
    const actionId = toolOf(replacement ?? document.nodes.find(({ id }) => id === nodeId));
    const onOperation = (update: MediaOperationUpdate) => {
      if (update.operationId !== operationId) collaborators.clearOperation(nodeId, operationId);
      operationId = update.operationId;
      collaborators.publishOperation(nodeId, scope, { ...(actionId && { actionId }), ...update });
    };
    try {
      onOperation(pageUpdate(nodeId, 'preparation'));
      // Another canvas is stored as it is.
      const prepared = given && !isOpen ? given : await collaborators.prepareDocument(given ?? document);
      const stored = prepared.nodes.find(({ id }) => id === nodeId);
      // A card knows its node at another place than the canvas does.
      const asked = stored && replacement ? { ...stored, data: replacement.data } : (replacement ?? stored);
      if (!asked) throw failure('MEDIA_SOURCE_NODE_NOT_FOUND');
      const node = recoveryOnly ? asked : await collaborators.fitted(scope, asked, prepared);
      const onCloudTask = async (cloudTask: CloudMediaTask) => {
        const generationFailure = collaborators.describeFailure({ cloudTask });
        work.isNoted = true;
        return commitResult(scope, node.id, { generationFailure }).then(
          () => true,
          (reason) => {
            console.error('[generation] the cloud task could not be noted in the node', reason);
            return false;
          },
        );
      };
      const told = {
        signal,
        recoveryOnly,
        onOperation,
        onCloudTask,
        ...(clip && { clip }),
        ...(audioBatch && { audioBatch }),
        ...(agentRequestId && { requestSource: 'agent', agentRequestId }),
        ...(paidTo && { paidTo }),
        ...(forPhone && { forPhone }),
      };
      const request = requestOf(scope, node, prepared, told);
      return await generate(scope, node, prepared, request, work);
    } finally {
      collaborators.clearOperation(nodeId, operationId);
      leave();
      isOver();
      // Who waits for it would find the card taken before.
      void Promise.resolve(release()).then(() => end());
    }
  }

  async function generate(
    scope: Scope,
    node: CanvasNode,
    document: CanvasDocument,
    request: MediaGenerationRequest,
    work: Work,
  ): Promise<MediaGenerationResult> {
    let result: MediaGenerationResult;
    try {
      result = await collaborators.execute(await bound(document, request));
    } catch (error) {
      const description = collaborators.describeFailure(error);
      const failed = failedNode(node, error, description);
      // What was kept before has just been tried.
      const wasTried = request.recoveryOnly && keptOutputPathOfNode(node.data) !== undefined;
      const isKept = description?.status === 'recoverable-output' && !wasTried;
      const comesByItself = isKept && (work.isOneOfSeveral || !isForUser(request, failed));
      if (comesByItself) request.onOperation?.(pageUpdate(node.id, 'committing'));
      // What can't be noted in the node must not hide why there is no result.
      if (!leavesNodeAlone(node, request.operation, description)) {
        const { orderId } = description ?? {};
        await commitResult(scope, node.id, failed)
          .then(() => (isNonEmptyText(orderId) ? collaborators.settleOrder(scope, orderId) : undefined))
          .catch((reason) =>
            console.error('[generation] the failure could not be written into the node', reason),
          );
      } else if (work.isNoted || hasPendingCloudTask(dataOf(node))) {
        // Or it would be looked for at each start.
        await commitResult(scope, node.id, { generationFailure: undefined }).catch((reason) =>
          console.error('[generation] the ended task is still noted in the node', reason),
        );
      }
      void collaborators.onTold?.(scope, description);
      const kept = comesByItself ? await bringIn(request, failed) : undefined;
      if (!kept) throw error;
      result = kept;
    }
    work.isMade = true;
    if (result.status !== 'submitted') await land(scope, node, result);
    const made = listOf(objectOf(result.response).outputs).map((output) => textOf(objectOf(output).nodeId));
    if (made.length > 1) await collaborators.arrange(scope, node.id, made);
    return result;
  }

  /** What was only kept is brought in, unless its user has to decide about it. */
  async function bringIn(
    request: MediaGenerationRequest,
    failed: NodePatch,
  ): Promise<MediaGenerationResult | undefined> {
    const node = { ...request.node, data: { ...request.node.data, ...failed } };
    return collaborators.execute({ ...request, node, recoveryOnly: true }).catch((reason) => {
      console.warn('[generation] the kept result could not be brought in', reason);
      return undefined;
    });
  }

  async function bound(
    document: CanvasDocument,
    request: MediaGenerationRequest,
  ): Promise<MediaGenerationRequest> {
    try {
      return await collaborators.bindInputs(document, request);
    } catch (error) {
      collaborators.recordFailure(request, error, 'preparation');
      throw error;
    }
  }

  async function land(scope: Scope, source: CanvasNode, result: MediaGenerationResult): Promise<void> {
    const resultId = result.nodeId ?? source.id;
    const snapshot = await confirmedSnapshot(scope, result.canonicalRevision);
    const written = snapshot?.document.nodes.find(({ id }) => id === resultId);
    if (snapshot && result.canonicalRevision !== undefined && written && isFinal(written)) {
      const { projectId, canvasId } = openCanvas();
      const isCurrent = projectId === scope.projectId && canvasId === scope.canvasId;
      if (isCurrent) collaborators.onCanonicalResult({ ...snapshot, canvasId });
    } else if (!snapshot || written) {
      const status = readyStatus(written ?? source);
      await commitResult(scope, resultId, { status, ...FINISHED, progress: 100 });
    }
    if (resultId === source.id) return;
    const stored = snapshot?.document.nodes.find(({ id }) => id === source.id);
    // Either may have been deleted meanwhile: that is no failure of the generation.
    if (snapshot && !(stored && hasTrace(stored))) return;
    const status = restingStatus(stored ?? source);
    await commitResult(scope, source.id, { status, ...FINISHED, progress: 0 });
  }

  /** The canvas with the result on it. The store may still be writing when it is asked for the first time. */
  async function confirmedSnapshot(
    scope: Scope,
    canonicalRevision: number | undefined,
  ): Promise<ProjectSnapshot | undefined> {
    if (!backend(scope).offers('projectOpen')) return undefined;
    const read = () => backend(scope).projectOpen({ projectId: scope.projectId });
    if (canonicalRevision === undefined) return read();
    const isConfirmed = (snapshot: ProjectSnapshot | undefined) =>
      snapshot?.projectId === scope.projectId &&
      snapshot.revision >= canonicalRevision &&
      snapshot.document.canonicalCanvasId === scope.canvasId;
    for (let attempt = 0; attempt < 2; attempt += 1) {
      const snapshot = await read().catch(() => undefined);
      if (isConfirmed(snapshot)) return snapshot;
    }
    throw failure('MEDIA_CANVAS_RESULT_SNAPSHOT_UNCONFIRMED');
  }

  return handleGenerateMedia;
}

/** The tool that the node is given to; a generation has none. */
function toolOf(node: CanvasNode | undefined): string | undefined {
  const { operation, mediaActionId } = dataOf(node);
  return operation === 'edit' ? mediaActionId : undefined;
}

function requestOf(
  scope: Scope,
  node: CanvasNode,
  document: CanvasDocument,
  options: Pick<
    MediaGenerationRequest,
    | 'signal'
    | 'recoveryOnly'
    | 'clip'
    | 'audioBatch'
    | 'onOperation'
    | 'onCloudTask'
    | 'requestSource'
    | 'agentRequestId'
    | 'paidTo'
    | 'forPhone'
  >,
): MediaGenerationRequest {
  const kind = mediaKindOfNode(node);
  if (!kind) throw failure('MEDIA_NODE_KIND_UNSUPPORTED');
  const { operation } = dataOf(node);
  return {
    ...scope,
    ...options,
    node,
    place: placeDerived(document, node),
    kind,
    operation: isGenerationOperation(operation) ? operation : 'generate',
    route: resolveNodeMediaRoute(node, objectOf(document.settings), kind),
  };
}

const isFinal = (node: CanvasNode): boolean => {
  const data = dataOf(node);
  const isReady = data.status === readyStatus(node) && data.progress === 100;
  return isReady && !data.errorMessage && !data.generationFailure;
};

/** Something of an earlier attempt is left in the node. */
const hasTrace = (node: CanvasNode): boolean => {
  const { errorMessage, generationFailure, status = '' } = dataOf(node);
  return (
    Boolean(errorMessage || generationFailure) ||
    ![readyStatus(node), restingStatus(node), 'idle'].includes(status)
  );
};

/**
 * The canvas was edited while a model of this machine worked. What a provider has made is judged as it arrives: only an edit
 * at that very moment can have kept it out.
 */
const isForUser = ({ route }: MediaGenerationRequest, failed: NodePatch): boolean =>
  isOutdatedResult(readNodeData(failed)) && route?.source !== 'cloud';

const TO_FOLLOW_UP: readonly unknown[] = ['recoverable-output', 'outcome-unknown', 'submitted'];

/** The medium that a tool worked on is as good as before, unless there is something to fetch or to look into. */
const leavesNodeAlone = (
  node: CanvasNode,
  operation: GenerationOperation,
  description: Record<string, unknown> | undefined,
): boolean =>
  operation === 'edit' && Boolean(dataOf(node).assetId) && !TO_FOLLOW_UP.includes(description?.status);
