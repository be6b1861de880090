// What the cards of the open canvas may ask of the workspace beyond editing.
import type { StoreApi } from 'zustand/vanilla';
import { nodesById } from '../../config/canvas-model/document/document-index.ts';
import { withNodeData } from '../../config/canvas-model/edits/node-data-patch.ts';
import type { CanvasDocument, CanvasNode } from '../../config/contracts/canvas-document.ts';
import { failureOf, finding } from '../../config/contracts/failure.ts';
import { CLAIM_RENEWAL_MS } from '../../config/contracts/generation-claim.ts';
import { objectOf } from '../../config/contracts/json-values.ts';
import { dataOf, withData } from '../../config/contracts/node-data/node-data.ts';
import type { CanvasScope } from '../backend/canvas-scope.ts';
import { getLocalBackend, type LocalBackend } from '../backend/local-backend.ts';
import type { CardHostOperations } from '../canvas-view/cards/canvas-cards.ts';
import { cardName } from '../media-generation/batches/batch-plan.ts';
import { pageNodeBatches } from '../media-generation/batches/node-batches.ts';
import { readStored } from '../media-generation/batches/video-queue.ts';
import type { Clip } from '../media-generation/clips/clip-order.ts';
import { withSharedModel } from '../media-generation/clips/shared-model.ts';
import { compileConnectedMediaExecution } from '../media-generation/connected/connected-execution.ts';
import { failedNode, type NodePatch } from '../media-generation/failures/failed-node.ts';
import {
  describeGenerationFailure,
  recordGenerationFailure,
} from '../media-generation/failures/generation-failures.ts';
import { hasPendingCloudTask } from '../media-generation/failures/node-failure.ts';
import {
  clearMediaOperation,
  publishMediaOperation,
} from '../media-generation/operations/media-operations.ts';
import type { CanvasStore } from '../model/canvas-store.ts';
import { editStoredCanvas, type StoredPlace } from '../model/saving/edit-stored-canvas.ts';
import { wishedLengthPatch } from '../model-routes/capabilities/wished-length.ts';
import { resolveNodeMediaRoute } from '../model-routes/media-routes.ts';
import { pause } from '../persistence/pause.ts';
import {
  flushPersistenceScope,
  isPersistencePreparing,
  withExitGuard,
} from '../persistence/persistence-registry.ts';
import { announceTaskCompletion } from '../settings/completion-notices.ts';
import { chooseFrom } from '../ui/notices/alerts.ts';
import { showToast } from '../ui/notices/toasts.ts';
import { arranged, cellPlaces, withNodesAt } from './cell-places.ts';
import { type ClipRuns, createClipRuns, isPendingClip } from './clip-runs.ts';
import { createExecutionManagerHolder } from './execution-manager-holder.ts';
import { canPrepareGeneration, createGenerationDocuments } from './generation-document.ts';
import { claimNode } from './node-claim.ts';
import { createNodeGeneration } from './node-generation.ts';
import { type CommitNodeResult, createNodeResults } from './node-result.ts';
import { createWebAsyncLifecycle } from './web-async-lifecycle.ts';

/**
 * Refusals that are expected: the change says nothing of the work, or the backend is not one for
 * these records. Other refusals are logged.
 */
const NOTHING_TO_NOTE = ['NOT_ASYNC_LIFECYCLE', 'WEB_LIFECYCLE_UNAVAILABLE'];
const EXIT_GUARD = 'window_work_under_way';

/**
 * The one part of the workspace needed here. The canvas is read from the store at each use,
 * because the user may switch while work is under way.
 */
interface OpenCanvas {
  readonly open: StoreApi<{ canvas: CanvasStore }>;
}

const backend = (scope: CanvasScope) => getLocalBackend(scope);

/**
 * Gives the open canvas if both ids match, otherwise undefined. Those who write results use this
 * to tell a working copy on screen from a canvas that exists just in storage.
 */
function shownCanvasOf({ open }: OpenCanvas, { projectId, canvasId }: CanvasScope) {
  const { canvas } = open.getState();
  return canvas.projectId === projectId && canvas.canvasId === canvasId ? canvas : undefined;
}

/**
 * Changes the working copy of the open canvas. The false for a canvas that is not open matters:
 * after a failed write to storage, the result writer then rethrows the failure, since nobody else
 * keeps the result.
 */
const updateNodeOf =
  (workspace: OpenCanvas) =>
  (scope: CanvasScope, nodeId: string, patch: NodePatch): boolean =>
    shownCanvasOf(workspace, scope)?.updateCanvas((document) => withNodeData(document, nodeId, patch), {
      action: 'media.node.result',
      summary: '媒体生成结果已回填',
      payload: { nodeId },
    }) ?? false;

const placeOf =
  (workspace: OpenCanvas) =>
  ({ projectId, canvasId }: CanvasScope & { projectId: string }): StoredPlace => ({
    projectId,
    canvasId,
    // An open canvas runs the write through its own store; for another one the work runs directly.
    // The lookup happens when the write begins and not when the place is made, so a canvas that
    // was opened or left in between is treated as it is by then.
    storing: (work) => shownCanvasOf(workspace, { projectId, canvasId })?.storing(work) ?? work(),
  });

/** Writes into the node of any canvas, the open one or not. */
function createResultWriter({ open }: OpenCanvas): CommitNodeResult {
  // The stored canvas is tried first and the working copy is the fallback. Whether the exit guard
  // is added is decided anew for each result: a write made while persistence is already preparing
  // goes without it.
  const commitResult = createNodeResults({
    placeOf: placeOf({ open }),
    updateOpenNode: updateNodeOf({ open }),
  });
  // The work itself goes on without this window; what it says of the node does not.
  return (...result) =>
    (isPersistencePreparing() ? commitResult : withExitGuard(commitResult, EXIT_GUARD))(...result);
}

/**
 * The two halves call each other: a card's request for a clip may go to the clip runs, and the
 * clip runs can ask for a card. They have to come from the same call, so that both share one
 * result writer and one generation function.
 */
export interface WorkspaceGeneration {
  readonly cardHost: CardHostOperations;
  readonly clips: ClipRuns;
}

export function createWorkspaceGeneration({ open }: OpenCanvas): WorkspaceGeneration {
  const persistLifecycle = createWebAsyncLifecycle();
  // Gives the canvas of this moment. Work that lasts longer must carry its own scope, or its
  // result could land in a canvas that the user opened later.
  const shownCanvas = () => open.getState().canvas;
  const openCanvas = () => {
    const canvas = shownCanvas();
    const { projectId, canvasId } = canvas;
    return { projectId, canvasId, document: canvas.getDocument() };
  };
  const prepareDocument = createGenerationDocuments({
    openCanvas: shownCanvas,
    backend,
    // The texts are flushed before the canvas, and a rejected text flush keeps the canvas flush
    // from starting. What is returned is the answer of the canvas flush.
    async flushDrafts(projectId) {
      // A text that is still open feeds the generation too.
      await flushPersistenceScope({ projectId, resource: 'text-document' }, { checkpointDrafts: true });
      return flushPersistenceScope({ projectId, resource: 'canvas' }, { checkpointDrafts: true });
    },
  });
  const commitResult = createResultWriter({ open });
  const handleGenerateMedia = createNodeGeneration({
    openCanvas,
    prepareDocument,
    backend,
    commitResult,
    async onTold(scope, description) {
      const { noteToldFailure } = await import('../media-generation/recovery/awaited-runs.ts');
      await noteToldFailure(backend(scope), scope.projectId, description);
    },
    // Adjusts the length of a new clip to what its model route can make. Other node types and
    // other operations pass through untouched, as do clips for which no length is found.
    async fitted(scope, node, document) {
      const { operation = 'generate' } = dataOf(node);
      if (node.type !== 'clip' || operation !== 'generate') return node;
      const clip = node as Clip;
      const route = resolveNodeMediaRoute(clip, objectOf(document.settings), 'video');
      const { shotLength } = await import('../media-generation/clips/shot-length.ts');
      const length = await shotLength(backend(scope), clip, route);
      if (!length) return node;
      const { wished, seconds } = length;
      const patch = wishedLengthPatch(seconds);
      // If a clip wishes for 7 seconds and 5 is the answer, the user is told and the patch is
      // stored before the work goes on; a failed store ends it. If both are equal nothing is
      // stored.
      if (wished !== seconds) {
        // Who has paid for several at once was told before.
        const isTold = route?.source === 'cloud' && isInBatch(node.id);
        if (!isTold) showToast(finding('clip_length_fitted', { name: cardName(node), wished, seconds }));
        await commitResult(scope, node.id, patch);
      }
      // The patched node is returned in both cases, so the request uses the fitted length without
      // reading the canvas again.
      return withData(node, patch);
    },
    // Resolves what is connected to the node into the request. The compiled fields are spread last
    // and replace those of the same name; the tail is passed on for a clip that has one.
    async bindInputs(document, request) {
      const { node, kind, operation, route, projectId, clip } = request;
      const execution = await compileConnectedMediaExecution(
        document,
        node,
        kind,
        operation,
        route,
        projectId,
        false,
        clip?.tail,
      );
      return { ...request, ...execution };
    },
    async execute(request) {
      const { executeMediaGeneration } = await import('../media-generation/media-generation.ts');
      return executeMediaGeneration(request);
    },
    claim: (node) => claimNode(backend(node), node),
    // A backend that does not offer this has nothing to settle, and the call ends quietly.
    async settleOrder({ projectId, canvasId }, orderId) {
      const authority = backend({ projectId, canvasId });
      if (authority.offers('cloudOrderSettle')) await authority.cloudOrderSettle({ projectId, orderId });
    },
    recordFailure: recordGenerationFailure,
    describeFailure: describeGenerationFailure,
    // Placing the cells is the last touch and not part of the result: a failure is logged as a
    // warning and the cells keep the positions they have.
    async arrange(scope, sourceId, nodeIds) {
      await editStoredCanvas(
        placeOf({ open })(scope),
        (document) => withNodesAt(document, cellPlaces(document, sourceId, nodeIds)),
        arranged(nodeIds),
      ).catch((reason) => console.warn('[generation] the cells stay where they came in', reason));
    },
    // For a canvas that is not open the caller gets a function that does nothing, so it can call
    // what it received without a check.
    expectResults: (scope) => shownCanvasOf({ open }, scope)?.expectResults() ?? (() => {}),
    onCanonicalResult: (result) => shownCanvas().applyProjectChange({ ...result, kind: 'document' }),
    publishOperation: (nodeId, { projectId, canvasId }, update) =>
      publishMediaOperation(nodeId, projectId, { ...update, canvasId }),
    clearOperation: clearMediaOperation,
  });
  const clips = createClipRuns({
    openCanvas: shownCanvas,
    prepareDocument,
    commitResult,
    canPrepareGeneration: () => canPrepareGeneration(shownCanvas()),
    updateNode(nodeId, patch) {
      updateNodeOf({ open })(openCanvas(), nodeId, patch);
    },
    alert: (text) => showToast(text),
    choose: chooseFrom,
    shareModel() {
      shownCanvas().updateCanvas(withSharedModel, {
        action: 'canvas.clip.share-model',
        summary: '全部镜头使用同一模型',
      });
    },
    lengthOf: (document) => async (node) => {
      const { shotLength } = await import('../media-generation/clips/shot-length.ts');
      const route = resolveNodeMediaRoute(node, objectOf(document.settings), 'video');
      return shotLength(backend(shownCanvas()), node as Clip, route);
    },
    batches: pageNodeBatches,
    // Reads the stored document of the given scope, whichever canvas is open. A backend that can't
    // open projects leaves the working copy on screen as the source.
    async readDocument({ projectId, canvasId }) {
      const authority = backend({ projectId, canvasId });
      if (!authority.offers('projectOpen')) return shownCanvas().getDocument();
      return readStored(projectId, async () => (await authority.projectOpen({ projectId })).document);
    },
    // The wrapper is needed because onGenerateMedia is a constant declared further down; naming it
    // here directly would throw before it is initialised.
    generateCard: (...asked) => onGenerateMedia(...asked),
    manager: createExecutionManagerHolder(async () => {
      // Imported inside the callback, so the clip execution code is not loaded together with the
      // workspace.
      const { createExecutionManager } = await import('../media-generation/clips/execution-manager.ts');
      return createExecutionManager({
        backendOf: getLocalBackend,
        announce: announceTaskCompletion,
        // Goes straight to the generation and not through onGenerateMedia, which would send a
        // ComfyUI clip back to the clip runs in a circle. The scope is passed explicitly, so the
        // clip stays with its own project when the user moves on; without a canvas id the project
        // id serves as one.
        generate: ({ projectId, canvasId = projectId }, clip, document, run) =>
          handleGenerateMedia(clip.id, clip, document, {
            clip: run,
            scope: { projectId, canvasId },
            forPhone: run.forPhone,
          }),
      });
    }),
  });
  /** What was ordered at a cloud before this window came, and hasn't reached its card. Nothing new is ordered. */
  async function takeUpCloudWork(scope: CanvasScope, authority: LocalBackend): Promise<void> {
    const { projectId, canvasId, document } = openCanvas();
    if (!authority.offers('cloudOrders')) return;
    // Recovery takes its nodes from the open document, so it stops when another canvas is open.
    // The same check ends the repeated rounds once the user has left.
    if (projectId !== scope.projectId || canvasId !== scope.canvasId) return;
    const orders = await authority.cloudOrders({ projectId });
    const ordered = new Set(
      orders.filter((order) => order.canvasId === canvasId).map(({ nodeId }) => nodeId),
    );
    // A node waits if the cloud has an order for it on this canvas or if its own data tells of a
    // pending task. With an order for a and a pending task in b, both are taken up, and a node
    // with both signs is still handled once.
    const waiting = document.nodes.filter(
      (node) => ordered.has(node.id) || hasPendingCloudTask(dataOf(node)),
    );
    // Each recovery is turned into a yes or no, so one failure does not cut off the others. Yes
    // means that somebody still holds the node; a failure of another kind counts as finished here.
    const areHeld = await Promise.all(
      waiting.map(({ id }) =>
        handleGenerateMedia(id, undefined, undefined, { recoveryOnly: true }).then(
          () => false,
          (error) => {
            if (failureOf(error).code === 'generation_already_running') return true;
            // Its card says why.
            console.warn('[generation] what was ordered before was not brought in', error);
            return false;
          },
        ),
      ),
    );
    if (!areHeld.includes(true)) return;
    // This window or another one is at it, or one that is gone: its claim ends by itself.
    await pause(CLAIM_RENEWAL_MS);
    // The new round reads the orders and the document again, so nodes that were brought in
    // meanwhile can drop out and a change of canvas is noticed.
    await takeUpCloudWork(scope, authority);
  }
  // Chooses the way of a card's request. A recovery of a pending clip goes to the clip runs, a new
  // ComfyUI clip is run as a single clip, and the rest goes to the general generation. Document
  // and node are optional; what is missing is looked up in the open canvas.
  const onGenerateMedia: NonNullable<CardHostOperations['onGenerateMedia']> = async (
    nodeId,
    node,
    document,
    options = {},
  ) => {
    const canvas = document ?? shownCanvas().getDocument();
    const clip = node ?? canvas.nodes.find(({ id }) => id === nodeId);
    // Its film belongs into the clip, and its task knows of it.
    if (options.recoveryOnly && clip && isPendingClip(clip)) return clips.takeUpPendingClips();
    // Recovery is kept off the clip path below, because that path starts a new generation.
    if (!clip || options.recoveryOnly || !isMadeAsClip(canvas, clip)) {
      return handleGenerateMedia(nodeId, node, document, options);
    }
    // The card tells what goes wrong, so it has to hear of it.
    const shown = shownCanvas();
    // The scope in the options wins over the open canvas. A scope without a canvas id means the
    // canvas named like its project, the same rule that the execution manager's callback follows.
    const { projectId, canvasId = projectId } = options.scope ?? shown;
    // Another canvas is stored as it is.
    const isShown = projectId === shown.projectId && canvasId === shown.canvasId;
    // Preparing concerns the open canvas, with its drafts and unsaved edits, so it is skipped for
    // a document that comes from elsewhere.
    const prepared = isShown ? await prepareDocument(canvas) : canvas;
    // What the card asks with may not be stored yet.
    const nodes = prepared.nodes.map((each) => (node?.id === each.id ? { ...each, data: node.data } : each));
    const { forPhone } = options;
    return clips.handleGenerateSingleClip(nodeId, {
      projectId,
      document: { ...prepared, nodes },
      ...(forPhone && { forPhone }),
    });
  };
  return Object.freeze<WorkspaceGeneration>({
    clips,
    cardHost: Object.freeze<CardHostOperations>({
      onGenerateMedia,
      // Picks up work that outlived the last visit to this canvas. Cloud orders and awaited runs
      // are followed side by side: the cloud part starts before the import and is awaited at the
      // end, so its failure reaches the caller as well.
      async followRuns(scope) {
        const authority = backend(scope);
        const { projectId } = scope;
        const cloudWork = takeUpCloudWork(scope, authority);
        const { noteToldFailure, settleAwaitedRuns } = await import(
          '../media-generation/recovery/awaited-runs.ts'
        );
        await settleAwaitedRuns(scope, {
          backend: authority,
          onSettled: (taskId) => void announceTaskCompletion({ kind: 'media', projectId, taskId }),
          // The failure is written into the node first and noted as told after that; if the write
          // fails it is logged and not noted, since the card never showed it. The callback returns
          // nothing, so followRuns can finish before the write does.
          onFailure(node, error) {
            const description = describeGenerationFailure(error);
            commitResult(scope, node.id, failedNode(node, error, description)).then(
              () => noteToldFailure(authority, projectId, description),
              (reason) =>
                console.error('[generation] the failure could not be written into the node', reason),
            );
          },
        });
        await cloudWork;
      },
      // Looks the node up in the open canvas. Clips are left out of this record keeping, and so is
      // an id that the canvas no longer holds. Refusals come back as results and not as
      // exceptions, which is why the answer is inspected.
      async onNodeUpdate(nodeId, partial) {
        const { projectId, canvasId, document } = openCanvas();
        const node = nodesById(document).get(nodeId);
        const authority = backend({ projectId, canvasId });
        if (!node || node.type === 'clip') return;
        const result = await persistLifecycle(authority, { projectId, nodeId, nodeType: node.type, partial });
        if (result.ok || NOTHING_TO_NOTE.includes(result.error)) return;
        console.error('Web async lifecycle persistence failed', result.error);
      },
    }),
  });
}

/**
 * Looks through all batches of the page, not just that of the open canvas.
 */
const isInBatch = (id: string): boolean =>
  pageNodeBatches.nodeBatches().some(({ nodeIds }) => nodeIds.includes(id));

/** On ComfyUI, clips go on from each other; other models know nothing of that. */
function isMadeAsClip(document: CanvasDocument, node: CanvasNode): boolean {
  // True for a clip with the operation "generate", which is also the default, if its route leads
  // to ComfyUI or no route is found. A clip without a model thus takes the clip path too. Another
  // node type or operation makes the route false, and a route to another provider fails the
  // comparison.
  const { type } = node;
  const { operation = 'generate' } = dataOf(node);
  const isNew = operation === 'generate';
  const route = type === 'clip' && isNew && resolveNodeMediaRoute(node, objectOf(document.settings), 'video');
  return route !== false && (route === undefined || route.providerId === 'comfyui');
}
