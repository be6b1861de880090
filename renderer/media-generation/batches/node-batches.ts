// Makes the media of several cards one after another. A fault names its card and ends no other; only what is made from that
// card waits for it.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { resolveConnectedInputSources } from '../../../config/canvas-model/links/connected-inputs.ts';
import type { CanvasDocument, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { type Failure, failure, failureOf, finding } from '../../../config/contracts/failure.ts';
import { isSameText } from '../../../config/contracts/json-values.ts';
import { registerExitGuard } from '../../persistence/persistence-registry.ts';
import { announceTogether } from '../../settings/completion-notices.ts';
import { isCancellation } from '../failures/generation-failures.ts';
import { isUnread } from '../roads/read-first.ts';
import { asPlanned, type BatchPlan, cardName } from './batch-plan.ts';
import { hasNodeMedia } from './plan-video-queue.ts';

export interface NodeBatch {
  /** Of the group, or of the canvas for all its shots. */
  readonly id: string;
  readonly projectId: string;
  readonly nodeIds: readonly string[];
  readonly done: number;
  /** The name of the card that is at work. */
  readonly current: string;
  readonly isStopping: boolean;
}

export interface BatchFault {
  readonly name: string;
  readonly reason: Failure;
}

export interface BatchRequest {
  readonly id: string;
  readonly projectId: string;
  /** In this order. */
  readonly nodeIds: readonly string[];
  /** To be made although they are finished. */
  readonly again: ReadonlySet<string>;
  readonly routes: BatchPlan['routes'];
  readDocument(): Promise<CanvasDocument>;
  /** `node` where the card isn't made as it stands there. */
  generate(
    nodeId: string,
    node: CanvasNode | undefined,
    document: CanvasDocument,
    isLast: boolean,
  ): Promise<unknown>;
}

export type NodeBatches = ReturnType<typeof createNodeBatches>;

type Together = <Result>(projectId: string, work: () => Promise<Result>) => Promise<Result>;

/** `together` has the whole batch told of at once. */
export function createNodeBatches(together: Together = (_, work) => work()) {
  let batches: readonly NodeBatch[] = [];
  const listeners = new Set<() => void>();
  const change = (next: readonly NodeBatch[]) => {
    batches = next;
    for (const listener of [...listeners]) listener();
  };
  const batchOf = (id: string) => batches.find((batch) => batch.id === id);
  const update = (id: string, patch: Partial<NodeBatch>) =>
    change(batches.map((batch) => (batch.id === id ? { ...batch, ...patch } : batch)));

  /** Answers what went wrong. A second start while the first is under way does nothing. */
  async function runNodeBatch({
    id,
    projectId,
    nodeIds,
    again,
    routes,
    readDocument,
    generate,
  }: BatchRequest): Promise<BatchFault[]> {
    if (batchOf(id)) return [];
    change([...batches, { id, projectId, nodeIds, done: 0, current: '', isStopping: false }]);
    const release = registerExitGuard('window_work_under_way');
    const faults = new Map<string, BatchFault>();
    try {
      for (const [at, nodeId] of nodeIds.entries()) {
        update(id, { done: at });
        const document = await readDocument();
        const node = nodesById(document).get(nodeId);
        // Somebody else may have made or deleted it meanwhile.
        const isWanted = node && (again.has(nodeId) || !hasNodeMedia(node));
        if (batchOf(id)!.isStopping) break;
        if (!isWanted) continue;
        const name = cardName(node);
        update(id, { current: name });
        try {
          requireSources(document, node, faults);
          const planned = asPlanned(document, node, routes.get(nodeId));
          await generate(nodeId, planned, document, at === nodeIds.length - 1);
        } catch (error) {
          const reason = failureOf(error);
          if (!isCancellation(error)) faults.set(nodeId, { name, reason });
          // Whoever says no to what one card would run isn't asked about each of the others.
          if (isUnread(reason)) update(id, { isStopping: true });
        }
      }
    } finally {
      release();
      change(batches.filter((batch) => batch.id !== id));
    }
    return [...faults.values()];
  }

  return Object.freeze({
    runNodeBatch: (request: BatchRequest) => together(request.projectId, () => runNodeBatch(request)),
    /** What is being made is still finished. */
    stopNodeBatch: (id: string): void => update(id, { isStopping: true }),
    nodeBatchOf: batchOf,
    nodeBatches: (): readonly NodeBatch[] => batches,
    subscribeNodeBatches(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  });
}

/** All of this page. */
export const pageNodeBatches = createNodeBatches(announceTogether);

/** For the user, each card by its name; what all of them lack is said once. Nothing where all went well. */
export function batchFailure(faults: readonly BatchFault[]): Failure | undefined {
  const [fault, ...others] = faults;
  if (!fault) return undefined;
  const { reason } = fault;
  if (others.length > 0 && others.every((other) => isSameText(other.reason, reason))) {
    return finding('generation_cards_failed_alike', { count: faults.length, reason });
  }
  const first = finding('generation_card_failed', { ...fault });
  const rest = batchFailure(others);
  return rest ? finding('generation_cards_failed', { first, others: rest }) : first;
}

/** Without its picture a film would be another one, and might be paid for. */
function requireSources(
  document: CanvasDocument,
  node: CanvasNode,
  faults: ReadonlyMap<string, BatchFault>,
): void {
  const lacking = resolveConnectedInputSources(document, node.id).find(
    ({ node: source }) => faults.has(source.id) && !hasNodeMedia(source),
  );
  if (lacking) throw failure('generation_source_failed', { name: faults.get(lacking.node.id)!.name });
}
