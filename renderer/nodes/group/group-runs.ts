// Generates what a group lacks, one node after another. Beside the canvas, so that nothing of it is stored.
import { childrenOf } from '../../../config/canvas-model/document/document-index.ts';
import { groupByLevel, internalSubgraph } from '../../../config/canvas-model/links/execution-plan.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { CanvasExecution } from '../../../config/contracts/canvas-requests.ts';
import { CANVAS_REQUEST } from '../../../config/contracts/comfy/comfy-run.ts';
import { failureOf, thrown } from '../../../config/contracts/failure.ts';
import { isNonBlank, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { GenerationOptions } from '../../canvas-view/cards/canvas-cards.ts';
import { planBatch } from '../../media-generation/batches/batch-plan.ts';
import { batchFailure, type NodeBatches } from '../../media-generation/batches/node-batches.ts';
import { mediaKindOfNode, resolveNodeMediaRoute } from '../../model-routes/media-routes.ts';

export interface GroupRunRequest {
  readonly projectId: string;
  readonly canvasId: string;
  readonly document: CanvasDocument;
  /** Asks which of the nodes are made. */
  readonly choose: Parameters<typeof planBatch>[2];
  /** As it is by then: what one node has made feeds the next. */
  readDocument(): Promise<CanvasDocument>;
  generate(
    nodeId: string,
    node: CanvasNode | undefined,
    document: CanvasDocument,
    options: GenerationOptions,
  ): Promise<unknown>;
  /**
   * The server's own way to run the workflows of a group. It settles when all of them are under way. Where it can't be
   * reached, as from a phone, each is generated like the others.
   */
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
const TOGETHER = 2;

export async function runCanvasGroup(
  groupId: string,
  request: GroupRunRequest,
  { runNodeBatch }: Pick<NodeBatches, 'runNodeBatch'>,
): Promise<void> {
  const { projectId, canvasId, document, readDocument, generate, tellFailure } = request;
  const nodes = inTurn(document, groupId);
  const plan = await planBatch(document, nodes, request.choose);
  if (!plan) return;
  const wanted = nodes.filter(({ id }) => plan.nodeIds.includes(id));
  const { executionRun } = request;
  const inServer = executionRun ? wanted.filter(hasWorkflow) : [];
  const here = wanted.filter((node) => !inServer.includes(node));
  if (executionRun && inServer.length > 0) {
    try {
      await runInServer(groupId, inServer, request, executionRun);
    } catch (error) {
      // Who stopped it knows, and means the whole group.
      if (failureOf(error).code === 'canvas_execution_cancelled') return;
      tellFailure(error);
    }
  }
  if (here.length === 0) return;

  const isBatch = here.length > 1 && here.every((node) => mediaKindOfNode(node) === 'audio');
  const batchId = randomUUID();
  const faults = await runNodeBatch({
    id: groupId,
    projectId,
    nodeIds: here.map(({ id }) => id),
    again: plan.again,
    routes: plan.routes,
    readDocument,
    generate: (nodeId, node, now, isLast) =>
      generate(nodeId, node, now, {
        scope: { projectId, canvasId },
        inBatch: here.length > 1,
        ...(isBatch && { audioBatch: { id: batchId, last: isLast } }),
      }),
  });
  const failed = batchFailure(faults);
  if (failed) tellFailure(failed);
}

/** From then on the nodes themselves say how far they are. */
async function runInServer(
  groupId: string,
  nodes: readonly CanvasNode[],
  { projectId, followRuns, tellFailure }: GroupRunRequest,
  executionRun: NonNullable<GroupRunRequest['executionRun']>,
): Promise<void> {
  const answer = objectOf(
    await executionRun({
      projectId,
      groupId,
      nodeIds: nodes.map(({ id }) => id),
      agentRequestId: CANVAS_REQUEST + randomUUID(),
      maxConcurrency: TOGETHER,
    }),
  );
  if (answer.ok !== true) throw answer.error ? thrown(answer) : new Error('canvas_execution_failed');
  followRuns?.().catch(tellFailure);
  const [refused] = listOf(answer.refused);
  if (refused) tellFailure(thrown(refused));
}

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
