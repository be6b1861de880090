// Generates what a group holds, one node after another. Beside the canvas, so that nothing of it is stored.
import { childrenOf } from '../../../config/canvas-model/document/document-index.ts';
import { groupByLevel, internalSubgraph } from '../../../config/canvas-model/links/execution-plan.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { CanvasExecution } from '../../../config/contracts/canvas-requests.ts';
import { CANVAS_REQUEST } from '../../../config/contracts/comfy/comfy-run.ts';
import { failureOf, thrown } from '../../../config/contracts/failure.ts';
import { isNonBlank, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { Said } from '../../../config/contracts/messages/message-table.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { GenerationOptions } from '../../canvas-view/cards/canvas-cards.ts';
import { mediaKindOfNode, resolveNodeMediaRoute } from '../../model-routes/media-routes.ts';

export interface GroupRunState {
  readonly phase: 'queuing' | 'running' | 'failed';
  readonly message?: Said;
}

export interface GroupRunRequest {
  readonly projectId: string;
  readonly canvasId: string;
  readonly document: CanvasDocument;
  /** As it is by then: what one node has made feeds the next. */
  readDocument?(): Promise<CanvasDocument>;
  generate?(
    nodeId: string,
    node: undefined,
    document: CanvasDocument,
    options: GenerationOptions,
  ): Promise<unknown>;
  /** The server's own way to run the workflows of a group. It settles when all of them are under way. */
  executionRun?(request: Omit<CanvasExecution, 'expectedRevision'>): Promise<unknown>;
  /** Brings what comes of them to their nodes. */
  followRuns?(): Promise<unknown>;
  tellFailure(error: unknown): void;
}

const BUSY = [
  'pending',
  'loading',
  'generating',
  'running',
  'submitting',
  'queued',
  'status_unknown',
  'recoverable_error',
];
const ACTIVE = ['queuing', 'running'];
const TOGETHER = 2;
const NO_WORKFLOW = 'canvas_execution_no_comfy_task';

export function createGroupRuns() {
  const states = new Map<string, GroupRunState>();
  const running = new Set<string>();
  const listeners = new Set<() => void>();
  const set = (groupId: string, state?: GroupRunState) => {
    if (state) states.set(groupId, state);
    else states.delete(groupId);
    for (const listener of [...listeners]) listener();
  };

  async function runCanvasGroup(groupId: string, request: GroupRunRequest): Promise<void> {
    const { projectId, canvasId, document, generate } = request;
    const key = JSON.stringify([projectId, canvasId, groupId]);
    if (running.has(key) || ACTIVE.includes(states.get(groupId)?.phase ?? '')) return;
    const nodes = inTurn(document, groupId);
    const isPlain = nodes.length > 0 && !nodes.some(hasWorkflow);
    const runHere = generate && isPlain ? () => runInPage(groupId, key, nodes, request) : undefined;
    const isOfOneKind = nodes.every(({ type }) => type === nodes[0]!.type);
    return runHere && isOfOneKind ? runHere() : runInServer(groupId, request, runHere);
  }

  async function runInPage(
    groupId: string,
    key: string,
    nodes: readonly CanvasNode[],
    { projectId, canvasId, document, readDocument, generate, tellFailure }: GroupRunRequest,
  ): Promise<void> {
    running.add(key);
    set(groupId, { phase: 'running' });
    const isBatch = nodes.length > 1 && nodes.every((node) => mediaKindOfNode(node) === 'audio');
    const batchId = randomUUID();
    try {
      for (const [index, { id }] of nodes.entries()) {
        const audioBatch = { id: batchId, last: index === nodes.length - 1 };
        await generate!(id, undefined, (await readDocument?.()) ?? document, {
          scope: { projectId, canvasId },
          inBatch: nodes.length > 1,
          ...(isBatch && { audioBatch }),
        });
      }
    } catch (error) {
      tellFailure(error);
    } finally {
      running.delete(key);
      set(groupId);
    }
  }

  /** `otherwise` is for nodes that have no workflow. */
  async function runInServer(
    groupId: string,
    request: GroupRunRequest,
    otherwise?: () => Promise<void>,
  ): Promise<void> {
    set(groupId, { phase: 'queuing' });
    try {
      if (!request.executionRun) throw new Error('canvas_execution_unavailable');
      const answer = objectOf(
        await request.executionRun({
          projectId: request.projectId,
          groupId,
          agentRequestId: CANVAS_REQUEST + randomUUID(),
          maxConcurrency: TOGETHER,
        }),
      );
      if (answer.ok !== true) throw answer.error ? thrown(answer) : new Error('canvas_execution_failed');
      // From here on the nodes themselves say how far they are.
      set(groupId);
      request.followRuns?.().catch(request.tellFailure);
      const [refused] = listOf(answer.refused);
      if (refused) request.tellFailure(thrown(refused));
    } catch (error) {
      const message = failureOf(error);
      if (otherwise && message.code === NO_WORKFLOW) return otherwise();
      set(groupId, { phase: 'failed', message });
      request.tellFailure(error);
    }
  }

  return Object.freeze({
    runCanvasGroup,
    groupRunOf: (groupId: string): GroupRunState | undefined => states.get(groupId),
    subscribeGroupRuns(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  });
}

export const { runCanvasGroup, groupRunOf, subscribeGroupRuns } = createGroupRuns();

const hasWorkflow = (node: CanvasNode): boolean =>
  Boolean(dataOf(node).comfyWorkflowId || dataOf(node).workflowId);

/** A node stands after those that feed it, and otherwise where the canvas has it. */
function inTurn(document: CanvasDocument, groupId: string): CanvasNode[] {
  const nodes = runnableNodes(document, groupId);
  try {
    const levels = groupByLevel(internalSubgraph(document, groupId));
    const levelOf = new Map(levels.flatMap((level, index) => level.map(({ id }) => [id, index] as const)));
    return nodes.toSorted((one, other) => levelOf.get(one.id)! - levelOf.get(other.id)!);
  } catch {
    // They feed each other in a circle: any of them may begin.
    return nodes;
  }
}

/** Direct members that can make something and have something to make it from. */
export function runnableNodes(document: CanvasDocument, groupId: string): CanvasNode[] {
  const members = new Set(childrenOf(document, groupId).map(({ id }) => id));
  const fed = new Set(document.edges.map(({ targetNodeId }) => targetNodeId));
  return document.nodes.filter((node) => {
    if (!members.has(node.id)) return false;
    const { status = '', generationStatus = '', prompt, text } = dataOf(node);
    const kind = mediaKindOfNode(node);
    const isBusy = BUSY.includes(status) || BUSY.includes(generationStatus);
    const hasWords = isNonBlank(prompt) || (kind === 'audio' && isNonBlank(text));
    const hasProduct = Boolean(resolveNodeMediaRoute(node, objectOf(document.settings))?.productId);
    return kind !== undefined && !isBusy && (hasWords || fed.has(node.id) || hasProduct);
  });
}
