// What the receipts of one request prove by themselves. Places in their list are how a verdict names them.
import { isChange } from '../../../../config/contracts/agents/agent-tools.ts';
import type { ControllerToolResult } from '../../../../config/contracts/agents/controller-runs.ts';
import { isDigest, isNonEmptyText, isObject, objectOf } from '../../../../config/contracts/json-values.ts';
import { MEDIA_INSPECTION } from '../../../../config/contracts/media/media-inspection.ts';

export interface ReceiptIndexFacts {
  readonly succeededReceiptIndexes: readonly number[];
  readonly unresolvedFailureIndexes: readonly number[];
}

type Receipts = readonly ControllerToolResult[];

const STATUS_METHOD = /^(?:media|image|video|audio|3d)\.status$/;
const READ_METHOD =
  /^(?:canvas\.(?:get|snapshot)|media\.(?:inspect|analyze_video)|(?:media|image|video|audio|3d)\.status)$/;

export const hasSucceeded = ({ status }: ControllerToolResult): boolean => status === 'succeeded';
export const isRead = ({ method }: ControllerToolResult): boolean => READ_METHOD.test(method);

/** Failed, and nothing of its kind has succeeded since; after a look that was in vain anything else may have served. */
export function unresolvedFailures(receipts: Receipts): number[] {
  return receipts.flatMap(({ method, status }, index) => {
    const isOvercome = receipts
      .slice(index + 1)
      .some((later) => later.status === 'succeeded' && (later.method === method || !isChange(method)));
    return status === 'failed' && !isOvercome ? [index] : [];
  });
}

export const receiptIndexFacts = (receipts: Receipts): ReceiptIndexFacts => ({
  succeededReceiptIndexes: receipts.flatMap(({ status }, index) => (status === 'succeeded' ? [index] : [])),
  unresolvedFailureIndexes: unresolvedFailures(receipts),
});

/** Whether a receipt belongs to another project than the one that is asked about. */
export const isForeign = ({ target, data }: ControllerToolResult, projectId: string | undefined): boolean =>
  projectId !== undefined &&
  [target?.projectId, objectOf(data).projectId].some((given) => Boolean(given) && given !== projectId);

/** Something was really looked at: its pixels, its measurements, or the cards of a canvas. */
export function provesInspection(receipt: ControllerToolResult, projectId: string | undefined): boolean {
  const { method, status, data } = receipt;
  if (status !== 'succeeded' || !isObject(data) || data.ok === false || isForeign(receipt, projectId)) {
    return false;
  }
  if (method === 'canvas.get' || method === 'canvas.snapshot') return Array.isArray(data.nodes);
  if (STATUS_METHOD.test(method)) return Object.keys(data).length > 0;
  if (data.schema !== MEDIA_INSPECTION || data.ok !== true) return false;
  if (method === 'media.inspect') return isNonEmptyText(objectOf(data.asset).assetId);
  const source = data.assetId ?? data.url;
  return (
    method === 'media.analyze_video' &&
    data.engine === 'vexlo-video' &&
    typeof source === 'string' &&
    isDigest(data.sourceSha256)
  );
}

export function mediaInspectionEvidenceProven(
  { evidenceIndexes }: { readonly evidenceIndexes?: unknown },
  receipts: Receipts,
  projectId?: string,
): boolean {
  const cited = Array.isArray(evidenceIndexes) ? evidenceIndexes : [];
  return receipts.some((receipt, at) => cited.includes(at) && provesInspection(receipt, projectId));
}
