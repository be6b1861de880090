// Whether media that a request had made are really there: an output counts once a later read of the canvas shows it on its card.
import { isMediaTool } from '../../../../config/contracts/agents/agent-tools.ts';
import type { ControllerToolResult } from '../../../../config/contracts/agents/controller-runs.ts';
import { parseWholeJsonValue } from '../../../../config/contracts/agents/whole-json.ts';
import { isNonEmptyText, isObject, listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import { isForeign } from './receipt-facts.ts';

type Receipts = readonly ControllerToolResult[];

const RENDER = 'video.render_motion';
const CANVAS_READS: readonly string[] = ['canvas.get', 'canvas.snapshot'];
const PENDING: readonly string[] = ['outcome-unknown', 'running', 'pending', 'awaiting-approval'];
/** What an earlier order brought after all is as good. */
const MADE: readonly unknown[] = ['succeeded', 'recovered'];
const MAX_NODES = 20;
const RECEIPT_MEMBERS = ['method', 'status', 'result', 'data'];
const NAMED_RECEIPT =
  /^\s*(?:canvas\.get|image\.(?:generate|edit)|video\.(?:generate|edit)|audio\.(?:generate|edit|voice_change)|3d\.generate)\s*:\s*\{/i;

export interface PlacedOutput {
  readonly nodeId: string;
  readonly assetId: string;
  readonly revision: number;
}

export const makesMedia = (method: string): boolean => isMediaTool(method) || method === RENDER;
export const isCanvasRead = ({ method }: ControllerToolResult): boolean => CANVAS_READS.includes(method);
export const isPending = ({ status }: ControllerToolResult): boolean => PENDING.includes(status);

/** Nothing for what only tried whether it could be made. */
export function outputOf({ method, status, data }: ControllerToolResult): PlacedOutput | undefined {
  const { nodeId, assetId, canonicalRevision: revision, placedOnCanvas, status: outcome } = objectOf(data);
  const isPlaced =
    makesMedia(method) &&
    status === 'succeeded' &&
    MADE.includes(outcome) &&
    placedOnCanvas === true &&
    isNonEmptyText(nodeId) &&
    isNonEmptyText(assetId) &&
    Number.isSafeInteger(revision);
  return isPlaced ? { nodeId, assetId, revision: Number(revision) } : undefined;
}

/** Whether a read of the canvas shows an output on its card. */
export function shows(
  read: ControllerToolResult,
  output: PlacedOutput,
  projectId: string | undefined,
): boolean {
  const { projectId: own, revision: given, canonicalRevision, nodes } = objectOf(read.data);
  const revision = given ?? canonicalRevision;
  const isCurrent = !Number.isSafeInteger(revision) || Number(revision) >= output.revision;
  const isOwn = projectId === undefined || (own === projectId && !isForeign(read, projectId));
  if (!isCanvasRead(read) || read.status !== 'succeeded' || !isCurrent || !isOwn) return false;
  return listOf(nodes)
    .map(objectOf)
    .some((node) => {
      const data = objectOf(node.data);
      const assets = [node.assetId, data.assetId].filter((id) => id !== undefined);
      return (
        node.id === output.nodeId &&
        assets.length > 0 &&
        assets.every((id) => id === output.assetId) &&
        (data.available === true || data.status === 'ready')
      );
    });
}

/** The reads that show it on its card; as proof it is cited with one of them. */
export function readsThatShow(receipts: Receipts, at: number): number[] {
  const made = receipts[at]!;
  const output = outputOf(made);
  const projectId = made.target?.projectId;
  if (!output || !isNonEmptyText(projectId)) return [];
  return receipts.flatMap((read, index) => (index > at && shows(read, output, projectId) ? [index] : []));
}

export const hasMedia = (receipts: Receipts): boolean => receipts.some((receipt) => outputOf(receipt));

/** Media that no later read has shown on their cards. What the request itself has replaced or removed needn't be there any more. */
export function undeliveredMedia(receipts: Receipts, projectId: string): number[] {
  return receipts.flatMap((receipt, at) => {
    const output = isForeign(receipt, projectId) ? undefined : outputOf(receipt);
    if (!output) return [];
    const later = receipts.slice(at + 1);
    const isReplaced = later.some((other) => outputOf(other)?.nodeId === output.nodeId);
    const isRemoved = later.some(
      ({ status, data }) =>
        status === 'succeeded' && listOf(objectOf(data).removedNodeIds).includes(output.nodeId),
    );
    return isReplaced || isRemoved || later.some((read) => shows(read, output, projectId)) ? [] : [at];
  });
}

/** The cards that have to be looked at. */
export const undeliveredMediaNodeIds = (receipts: Receipts, projectId: string): string[] =>
  [
    ...new Set(undeliveredMedia(receipts, projectId).flatMap((at) => outputOf(receipts[at]!)?.nodeId ?? [])),
  ].slice(0, MAX_NODES);

/** Of those that are cited, each with a read that shows it. */
export function citedMediaShown(
  { evidenceIndexes }: { readonly evidenceIndexes: readonly number[] },
  receipts: Receipts,
  projectId: string,
): boolean {
  const outputs = evidenceIndexes.filter((at) => receipts[at] && outputOf(receipts[at]));
  return outputs.every((at) => {
    const reads = evidenceIndexes.filter((other) => other > at).flatMap((other) => receipts[other] ?? []);
    const isReplaced = outputs.some(
      (other) => other > at && outputOf(receipts[other]!)?.nodeId === outputOf(receipts[at]!)?.nodeId,
    );
    return isReplaced || reads.some((read) => shows(read, outputOf(receipts[at]!)!, projectId));
  });
}

/** A result of a tool, given out as an answer. */
export function isReceiptEcho(text: string): boolean {
  const value = parseWholeJsonValue(text);
  const isReceipt = (each: unknown) => isObject(each) && RECEIPT_MEMBERS.some((name) => name in each);
  return (
    (Array.isArray(value) && value.length > 0 ? value.every(isReceipt) : isReceipt(value)) ||
    NAMED_RECEIPT.test(text)
  );
}
