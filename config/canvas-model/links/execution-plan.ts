// The workflow nodes of a group as levels: what a node needs from the others is done one level earlier, so the
// tasks of a level can run side by side.
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import { failure } from '../../contracts/failure.ts';
import { isNonBlank, textOf } from '../../contracts/json-values.ts';
import { dataOf, type NodeData } from '../../contracts/node-data/node-data.ts';
import type { ProjectAsset } from '../../contracts/project-asset.ts';
import { ownPromptText } from '../kinds/own-prompt.ts';
import { type MaterializedLoreAnchor, materializeLoreAnchor } from '../story/lore-anchors.ts';

/**
 * semanticKey and value are set together or both left out, so whoever finds one can count on the
 * other. assetId stands on its own: it is kept even when the given assets hold no entry for it.
 */
export interface EffectiveInput {
  sourceNodeId: string;
  sourceHandle?: string;
  targetHandle?: string;
  semantic: string;
  semanticKey?: SemanticKey;
  value?: string;
  assetId?: string;
}

export interface ExecutionTask {
  nodeId: string;
  nodeType: string;
  provider: string;
  workflowId?: string;
  /** What is written in the node itself. */
  prompt?: string;
  semanticValues: unknown;
  inputValues: unknown;
  inputs: EffectiveInput[];
  /** Of the nodes before this one, the nearest first. */
  loreAnchors: ({ nodeId: string } & MaterializedLoreAnchor)[];
}

/**
 * executableCount doesn't depend on executableOnly, so without that option the layers can hold
 * more tasks than it says. level is the place in layers after emptied levels were dropped, so it
 * has no gaps.
 */
export interface CanvasExecutionPlan {
  groupId: string;
  providerKind: typeof FROZEN_PROVIDER;
  nodeCount: number;
  edgeCount: number;
  executableCount: number;
  skipped: { nonExecutable: string[] };
  layers: { level: number; tasks: ExecutionTask[] }[];
}

export type ExecutionWorker<Result> = (task: ExecutionTask, signal?: AbortSignal) => Promise<Result>;

export interface ExecutionResult<Result> {
  level: number;
  nodeId: string;
  result: Result;
}

interface Subgraph {
  nodes: CanvasNode[];
  edges: CanvasEdge[];
  nodesById: ReadonlyMap<string, CanvasNode>;
  /** The edges that end at each node. */
  incoming: ReadonlyMap<string, CanvasEdge[]>;
}

type SemanticKey = 'prompt' | 'image' | 'audio' | 'video';
type AssetsById = ReadonlyMap<string, ProjectAsset>;

export const NON_RESUBMITTABLE_STATUSES: readonly string[] = [
  'pending',
  'generating',
  'loading',
  'recoverable_error',
  'status_unknown',
];

const FROZEN_PROVIDER = 'comfyui-frozen';
const MAX_CONCURRENCY = 16;
/**
 * The order is a ranking: firstText takes the first that isn't blank. A node with the title
 * 'Scene' and the text 'Rain' hands on 'Rain'; the title serves when the five before it are blank.
 */
const SOURCE_TEXTS: readonly (keyof NodeData)[] = [
  'text',
  'content',
  'prompt',
  'script',
  'description',
  'title',
];
const SOURCE_ADDRESSES: readonly (keyof NodeData)[] = ['fileUrl', 'videoUrl', 'audioUrl', 'url', 'path'];

/**
 * Throws on a cycle before any task is built. A group id that no node has as its parent gives zero
 * counts and no layers.
 */
export function compileCanvasExecutionPlan(
  document: CanvasDocument,
  groupId: string,
  assets: readonly ProjectAsset[] = [],
  options: { executableOnly?: boolean } = {},
): CanvasExecutionPlan {
  const subgraph = internalSubgraph(document, groupId);
  const { layers, executableCount, nonExecutable } = resolveExecutableLayers(
    subgraph,
    options.executableOnly === true,
  );
  const assetsById = new Map(assets.map((asset) => [asset.assetId, asset]));

  // The inputs come from the uncut subgraph, so a task still lists a source that executableOnly
  // took out of the layers.
  function taskOf(node: CanvasNode): ExecutionTask {
    const data = dataOf(node);
    const workflowId = workflowIdOf(data);
    const prompt = ownPromptText(data).trim();
    return {
      nodeId: node.id,
      nodeType: node.type,
      provider: data.provider || FROZEN_PROVIDER,
      ...(workflowId && { workflowId }),
      ...(prompt && { prompt }),
      semanticValues: data.comfySemanticValues ?? {},
      inputValues: data.comfyInputValues ?? [],
      inputs: (subgraph.incoming.get(node.id) ?? []).map((edge) =>
        effectiveCanvasInput(edge, subgraph.nodesById.get(edge.sourceNodeId), assetsById),
      ),
      loreAnchors: loreFromAncestors(node.id, subgraph, assetsById),
    };
  }

  return {
    groupId,
    providerKind: FROZEN_PROVIDER,
    nodeCount: subgraph.nodes.length,
    edgeCount: subgraph.edges.length,
    executableCount,
    skipped: { nonExecutable },
    layers: layers.map((layer, level) => ({ level, tasks: layer.map(taskOf) })),
  };
}

/** The group's own children and the edges among them; what sits in nested groups is not included. */
export function internalSubgraph(document: CanvasDocument, groupId: string): Subgraph {
  const nodes = document.nodes.filter((node) => node.parentId === groupId);
  const nodesById = new Map(nodes.map((node) => [node.id, node]));
  // An edge with one end outside the group falls away here, and with it both the waiting for its
  // source and the input it would bring.
  const edges = document.edges.filter(
    (edge) => nodesById.has(edge.sourceNodeId) && nodesById.has(edge.targetNodeId),
  );
  return { nodes, edges, nodesById, incoming: Map.groupBy(edges, (edge) => edge.targetNodeId) };
}

/** A node's level is the length of the longest chain of edges that ends at it. */
export function groupByLevel({ nodes, edges, nodesById, incoming }: Subgraph): CanvasNode[][] {
  const outgoing = Map.groupBy(edges, (edge) => edge.sourceNodeId);
  // Edges are counted, not sources: two edges from a to b make b wait for 2, and the loop below
  // takes off both because outgoing lists both.
  const waitingFor = new Map(nodes.map(({ id }) => [id, incoming.get(id)?.length ?? 0]));

  const levels: CanvasNode[][] = [];
  let level = nodes.filter(({ id }) => waitingFor.get(id) === 0);
  let placed = 0;
  while (level.length > 0) {
    // Sorting by id keeps the order of tasks the same when the document lists its nodes
    // differently. The array was made in this function, so sorting in place leaves the document
    // alone.
    levels.push(level.sort((a, b) => (a.id < b.id ? -1 : 1)));
    placed += level.length;
    const next: CanvasNode[] = [];
    for (const { targetNodeId } of level.flatMap(({ id }) => outgoing.get(id) ?? [])) {
      // The last edge to arrive places the node. With a to b, b to c and a to c, c starts at 2,
      // falls to 1 after level 0 and to 0 after level 1, so it lands in level 2, behind b.
      const left = waitingFor.get(targetNodeId)! - 1;
      waitingFor.set(targetNodeId, left);
      if (left === 0) next.push(nodesById.get(targetNodeId)!);
    }
    level = next;
  }
  // Nodes on a cycle, and those behind it, don't come down to 0, so fewer are placed than there
  // are.
  if (placed < nodes.length) throw new Error('canvas_execution_cycle_detected');
  return levels;
}

/**
 * Levels are worked out before the filter, so the order holds across a node that is left out: with
 * a to x to b and x not executable, a and b become levels 0 and 1 and don't run side by side.
 */
export function resolveExecutableLayers(subgraph: Subgraph, executableOnly: boolean) {
  const levels = groupByLevel(subgraph);
  const executable = new Set(subgraph.nodes.filter(isReexecutableWorkflowNode));
  return {
    layers: executableOnly
      ? levels
          .map((level) => level.filter((node) => executable.has(node)))
          .filter((level) => level.length > 0)
      : levels,
    executableCount: executable.size,
    nonExecutable: subgraph.nodes.filter((node) => !executable.has(node)).map(({ id }) => id),
  };
}

export function isReexecutableWorkflowNode(node: CanvasNode): boolean {
  const data = dataOf(node);
  return (
    node.type !== 'group' &&
    !NON_RESUBMITTABLE_STATUSES.includes(data.status ?? '') &&
    workflowIdOf(data) !== undefined
  );
}

/** What flows over an edge into its target. */
export function effectiveCanvasInput(
  edge: CanvasEdge,
  source: CanvasNode | undefined,
  assetsById: AssetsById,
): EffectiveInput {
  const { sourceHandle, targetHandle, type } = edge as CanvasEdge & Record<string, string | undefined>;
  const handles = {
    sourceHandle: sourceHandle || edge.sourcePortId,
    targetHandle: targetHandle || edge.targetPortId,
  };
  const declaredType = edge.semanticType || edge.dataType || type;
  const data = dataOf(source);
  const assetId = firstText(data, ['assetId', 'assetSourceId']);
  const asset = assetId === undefined ? undefined : assetsById.get(assetId);
  const semanticKey = semanticKeyOf(textOf(handles.targetHandle), textOf(declaredType), source, asset);
  // A prompt carries text. For a medium the path of the known asset comes first, then an address
  // in the node itself, then the bare asset id, so an unlisted asset still leaves something to go
  // by.
  const value =
    semanticKey === 'prompt'
      ? firstText(data, SOURCE_TEXTS)
      : asset?.artifactPath || firstText(data, SOURCE_ADDRESSES) || assetId;
  return {
    sourceNodeId: edge.sourceNodeId,
    ...handles,
    semantic: declaredType || 'derivation',
    ...(semanticKey && value && { semanticKey, value }),
    ...(assetId && { assetId }),
  };
}

export function loreFromAncestors(
  nodeId: string,
  { nodesById, incoming }: Subgraph,
  assetsById: AssetsById,
): ExecutionTask['loreAnchors'] {
  const sourcesOf = (id: string) => (incoming.get(id) ?? []).map((edge) => edge.sourceNodeId);
  const anchors: ExecutionTask['loreAnchors'] = [];
  // A set takes each id once and hands out what joins it while it is being walked.
  const queue = new Set(sourcesOf(nodeId));
  // The walk is breadth first, so nearest means fewest edges: with a to b, b to c and a to c, a
  // counts as a direct source of c. It also goes on through nodes that have no anchor to give.
  for (const id of queue) {
    const { loreAnchor } = dataOf(nodesById.get(id));
    if (loreAnchor?.kind === 'character' || loreAnchor?.kind === 'scene') {
      anchors.push({ nodeId: id, ...materializeLoreAnchor(loreAnchor, assetsById) });
    }
    for (const source of sourcesOf(id)) queue.add(source);
  }
  return anchors;
}

/** Results come in the order of completion. The first failure ends the run, and no further task is taken. */
export async function executeByLevel<Result>(
  plan: Pick<CanvasExecutionPlan, 'layers'>,
  worker: ExecutionWorker<Result>,
  maxConcurrency = 2,
  signal?: AbortSignal,
): Promise<ExecutionResult<Result>[]> {
  if (
    typeof worker !== 'function' ||
    !Number.isInteger(maxConcurrency) ||
    maxConcurrency < 1 ||
    maxConcurrency > MAX_CONCURRENCY
  ) {
    throw new Error('canvas_execution_worker_invalid');
  }
  const results: ExecutionResult<Result>[] = [];
  for (const { level, tasks } of plan.layers) {
    requireNotCancelled(signal);
    // A copy, because the slots empty it; the plan keeps its tasks and can be run again.
    const waiting = [...tasks];
    // The slots share one list. No await lies between the length check and the shift, so two slots
    // can't take the same task.
    const runSlot = async () => {
      while (waiting.length > 0) {
        requireNotCancelled(signal);
        const task = waiting.shift()!;
        const result = await worker(task, signal);
        // A result that arrives after the abort is dropped, and the run fails as cancelled.
        requireNotCancelled(signal);
        results.push({ level, nodeId: task.nodeId, result });
      }
    };
    // Five tasks at a limit of 2 get two slots, a single task gets one. The next level starts when
    // these slots are done, which lets its tasks rely on this one.
    const slots = Array.from({ length: Math.min(maxConcurrency, tasks.length) }, runSlot);
    try {
      await Promise.all(slots);
    } catch (error) {
      // Makes the other slots stop at their next loop check; a task that is already with the
      // worker isn't called back.
      waiting.length = 0;
      throw error;
    }
  }
  return results;
}

function requireNotCancelled(signal: AbortSignal | undefined) {
  if (signal?.aborted) throw failure('canvas_execution_cancelled');
}

function semanticKeyOf(
  targetHandle: string,
  declaredType: string,
  source: CanvasNode | undefined,
  asset: ProjectAsset | undefined,
): SemanticKey | undefined {
  const handle = targetHandle.toLowerCase();
  if (/prompt|text|script/.test(handle) || source?.type === 'text') return 'prompt';
  // Tried kind by kind, so image wins over audio and audio over video when several fit. The prompt
  // test goes first: a handle 'image-prompt' takes text.
  const medium = (['image', 'audio', 'video'] as const).find(
    (kind) => handle.includes(kind) || source?.type === kind || asset?.mimeType?.startsWith(`${kind}/`),
  );
  return medium ?? (declaredType.toLowerCase() === 'text' ? 'prompt' : undefined);
}

/** The newer member decides as soon as it is set, also when it is blank. */
function workflowIdOf(data: NodeData): string | undefined {
  const workflowId = data.comfyWorkflowId || data.workflowId;
  return isNonBlank(workflowId) ? workflowId.trim() : undefined;
}

function firstText(data: NodeData, members: readonly (keyof NodeData)[]): string | undefined {
  return members.map((member) => textOf(data[member]).trim()).find((text) => text !== '');
}
