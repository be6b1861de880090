// Whether a text that an agent was asked for stands on the canvas: written, committed, and read back as it was written.
import { isNonBlank, isObject, isText, type JsonObject, listOf, objectOf } from '../json-values.ts';
import type { AgentControllerRun, ControllerToolResult } from './controller-runs.ts';

/**
 * Returned whole or not at all. `nodes` holds the last written form of each card, in the order in
 * which the cards were first written, and `text` joins their texts in that order with a blank line
 * between them.
 */
export interface TextDelivery {
  readonly text: string;
  readonly nodes: readonly JsonObject[];
  /** Places in the run's list of results. */
  readonly writeIndexes: readonly number[];
  /**
   * The last successful read. Each entry of `writeIndexes` is smaller than this, while previews
   * may stand on either side of it.
   */
  readonly readIndex: number;
  readonly previewIndexes: readonly number[];
}

const READS: readonly string[] = ['canvas.get', 'canvas.snapshot'];
const EDIT = 'canvas.edit';
const TEXT_EDITS = 'canvas.apply_text_edits';

/**
 * A write counts as committed only if its `historyRef` equals this string for its own `ledgerId`:
 * ledger 7 gives `project-ledger:7`.
 */
export const ledgerReference = (ledgerId: unknown): string => `project-ledger:${String(ledgerId)}`;

/** What a call was made with, by its first start. */
export const callParams = (run: AgentControllerRun, callId: unknown): JsonObject | undefined => {
  // Params that are no object come back as undefined. The callers here turn that into `{}`, so
  // such an edit touches no card.
  const started = run.events.find(({ type, detail }) => type === 'tool.started' && detail?.callId === callId);
  return isObject(started?.detail?.params) ? started.detail.params : undefined;
};

/** A result names a project only when it belongs to another canvas than the run's own. */
export const isOfProject = ({ target }: ControllerToolResult, projectId: string): boolean =>
  !target?.projectId || target.projectId === projectId;

/**
 * A preview has left the canvas as it was, so it neither proves a delivery nor spoils one. The
 * status looked at here is the one inside `data`, not that of the call.
 */
const isPreview = ({ method, data }: ControllerToolResult): boolean => {
  const { status, validateOnly, persisted } = objectOf(data);
  return method === EDIT && status === 'validation_only' && validateOnly === true && persisted === false;
};

/**
 * Keyed by id in the order of the nodes. A card whose text is blank is left out, so an emptied
 * card looks the same as a missing one.
 */
const textsIn = (nodes: unknown): Map<unknown, JsonObject> =>
  new Map(
    listOf(nodes)
      .map(objectOf)
      .filter(({ type, data }) => (type === 'text' || type === 'script') && isNonBlank(objectOf(data).text))
      .map((node) => [node.id, node]),
  );

const textOfNode = (node: JsonObject | undefined): unknown => objectOf(node?.data).text;

/**
 * The document in a result may hold cards that the call didn't name, so callers keep only those
 * found in this set.
 */
function touchedNodes(method: string, params: JsonObject): Set<unknown> {
  if (method === TEXT_EDITS) return new Set([params.nodeId]);
  const ids = listOf(params.operations).map((operation) => {
    const { node, nodeId, data } = objectOf(operation);
    const { id } = objectOf(node);
    if (isText(id)) return id;
    // An operation that names a card by `nodeId` counts only if it sets a text: `{nodeId: 'a',
    // data: {x: 1}}` touches nothing, `{nodeId: 'a', data: {text: 'hi'}}` touches `a`.
    return isText(nodeId) && objectOf(data).text !== undefined ? nodeId : undefined;
  });
  return new Set(ids.filter((id) => id !== undefined));
}

/** The cards whose texts the last of these edits has left, and its call. */
export function writtenTexts(run: AgentControllerRun): { nodeIds: readonly unknown[]; callId: string } {
  const nodeIds = new Set<unknown>();
  // Stays empty when the run has no successful edit that is more than a preview.
  let last = '';
  for (const result of run.toolResults ?? []) {
    const { method, status, callId, data } = result;
    if (method !== EDIT || status !== 'succeeded' || isPreview(result)) continue;
    const touched = touchedNodes(method, callParams(run, callId) ?? {});
    const written = [...textsIn(objectOf(objectOf(data).document).nodes).keys()];
    for (const id of written) if (touched.has(id)) nodeIds.add(id);
    // Set even if this edit has left no text, while `nodeIds` gathers over all edits of the loop.
    last = callId;
  }
  return { nodeIds: [...nodeIds], callId: last };
}

/**
 * Nothing unless the results prove it. `citedIndexes` are those that a verdict names, when it has to name them; `isMutation`
 * says which methods would have changed the canvas after it was read.
 */
export function committedTextDelivery(
  run: AgentControllerRun,
  citedIndexes: readonly number[] | undefined,
  isMutation: (method: string) => boolean,
): TextDelivery | undefined {
  const results = run.toolResults ?? [];
  // Without a list of citations each result counts as cited.
  const isCited = (index: number) => citedIndexes?.includes(index) ?? true;
  const readIndex = results.findLastIndex(
    ({ method, status }) => status === 'succeeded' && READS.includes(method),
  );
  const read = results[readIndex];
  // With no successful read `readIndex` is -1, and `results[-1]` is undefined.
  if (!read || !isCited(readIndex)) return undefined;
  const { revision: named, canonicalRevision, projectId, nodes } = objectOf(read.data);
  const revision = named ?? canonicalRevision;
  // `isOfProject` lets a result without a target pass, so the read has to name the run's project
  // in its data as well.
  const isOwnRead = projectId === run.projectId && isOfProject(read, run.projectId);
  if (!Number.isSafeInteger(revision) || !isOwnRead) return undefined;

  const written = new Map<unknown, JsonObject>();
  const writeIndexes: number[] = [];
  const previewIndexes: number[] = [];
  for (const [index, result] of results.entries()) {
    const { method, status } = result;
    const isWrite = method === EDIT || method === TEXT_EDITS;
    if (isPreview(result)) previewIndexes.push(index);
    else if (status === 'succeeded' && (isWrite || (index > readIndex && isMutation(method)))) {
      const params = callParams(run, result.callId) ?? {};
      // One unproven write voids the whole delivery. With the read at 3, an edit at 4 fails here,
      // and so does any other mutation at 4; other mutations before the read never get this far.
      const isProven =
        index < readIndex && isCited(index) && isCommitted(result, run.projectId, Number(revision));
      if (!isProven || (method === TEXT_EDITS && (params.field ?? 'text') !== 'text')) return undefined;
      writeIndexes.push(index);
      const touched = touchedNodes(method, params);
      for (const [id, node] of textsIn(objectOf(objectOf(result.data).document).nodes)) {
        // A later write to the same card replaces its node but keeps its place in the order.
        if (touched.has(id)) written.set(id, node);
      }
    }
  }
  const found = textsIn(nodes);
  const delivered = [...written.values()];
  const isThere = delivered.every((node) => textOfNode(found.get(node.id)) === textOfNode(node));
  // `every` holds for an empty list, so a run that wrote no text has to be turned away by the
  // length.
  if (delivered.length === 0 || !isThere) return undefined;
  const text = delivered.map(textOfNode).join('\n\n');
  return { text, nodes: delivered, writeIndexes, readIndex, previewIndexes };
}

/**
 * The read must be at least as new as the write: a write at revision 5 is borne out by a read at 5
 * or 6, not by one at 4.
 */
function isCommitted(result: ControllerToolResult, projectId: string, readRevision: number): boolean {
  const { projectId: own, canonicalRevision, ledgerId, historyRef } = objectOf(result.data);
  return (
    isOfProject(result, projectId) &&
    (!own || own === projectId) &&
    Number.isSafeInteger(canonicalRevision) &&
    Number.isSafeInteger(ledgerId) &&
    historyRef === ledgerReference(ledgerId) &&
    readRevision >= Number(canonicalRevision)
  );
}
