// Whether the picture that was made last has been looked at since: its card was read, then its very pixels, and nothing that
// came later says otherwise.
import type { ControllerToolResult } from '../../../../config/contracts/agents/controller-runs.ts';
import { isCount, isDigest, listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import { hasSucceeded, provesInspection } from './receipt-facts.ts';
import { mediaDeliveryProven } from './requested-media.ts';

/**
 * The three receipts in the order in which they have to stand: made, then read on the canvas, then
 * inspected.
 */
export interface SeenImage {
  readonly generation: ControllerToolResult;
  readonly canvas: ControllerToolResult;
  readonly inspection: ControllerToolResult;
}

const GENERATE = 'image.generate';
const assetOf = ({ data }: ControllerToolResult) => objectOf(objectOf(data).asset);

/** `from` is the first place at which an inspection counts: what the user has added since may have changed what he wants. */
export function generatedImageCheck(
  receipts: readonly ControllerToolResult[],
  projectId: string,
  from: number,
  isMutation: (method: string) => boolean,
): SeenImage | undefined {
  // A later attempt that failed doesn't displace the last success. The search for the inspection
  // below asks for no success: if the newest one for this asset failed, the check fails and no
  // older one stands in.
  const made = receipts.findLastIndex((receipt) => receipt.method === GENERATE && hasSucceeded(receipt));
  const { assetId, sha256 } = objectOf(receipts[made]?.data);
  const seen = receipts.findLastIndex(
    (receipt) => receipt.method === 'media.inspect' && assetOf(receipt).assetId === assetId,
  );
  const read = receipts.findLastIndex(({ method }, at) => method === 'canvas.get' && at < seen);
  // A search that finds nothing gives -1, which breaks this chain. With places 0, 2 and 3 the
  // order holds for a `from` of 3, but not of 4. The receipts can be taken without a further check
  // only after this.
  const isInOrder = made >= 0 && made < read && read < seen && seen >= from;
  if (!isInOrder) return undefined;
  const found = { generation: receipts[made]!, canvas: receipts[read]!, inspection: receipts[seen]! };
  const { frames } = objectOf(found.inspection.data);
  const asset = assetOf(found.inspection);
  // The digest is tested before it is compared: if both hashes were missing, undefined would equal
  // undefined. All three receipts must name this project as their target, so one without a target
  // doesn't count.
  const isProven =
    Object.values(found).every((each) => hasSucceeded(each) && each.target?.projectId === projectId) &&
    provesInspection(found.inspection, projectId) &&
    isDigest(String(sha256).toLowerCase()) &&
    asset.sha256 === sha256 &&
    asset.kind === 'image' &&
    isCount(asset.contentVersion) &&
    asset.contentVersion >= 1 &&
    listOf(frames).length > 0 &&
    mediaDeliveryProven({ evidenceIndexes: [made, read, seen] }, receipts, GENERATE, projectId);
  // One later change is enough to undo the proof, whatever it touched. A later canvas read with a
  // list of nodes has to show the picture still; one without such a list says nothing either way.
  const isContradicted = receipts.some((later, at) => {
    if (at <= seen || !hasSucceeded(later)) return false;
    if (isMutation(later.method)) return true;
    if (later.method === 'canvas.get' && Array.isArray(objectOf(later.data).nodes)) {
      return !mediaDeliveryProven({ evidenceIndexes: [made, at] }, receipts, GENERATE, projectId);
    }
    const own = assetOf(later);
    const isSame = own.sha256 === asset.sha256 && own.contentVersion === asset.contentVersion;
    return later.method === 'media.inspect' && own.assetId === assetId && !isSame;
  });
  return isProven && !isContradicted ? found : undefined;
}
