// The same edit of the same picture isn't made twice for one request: its result is looked up again, and counts while both cards
// show what they showed then.
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type {
  AgentControllerRun,
  ControllerToolResult,
} from '../../../config/contracts/agents/controller-runs.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isObject,
  isWholeNumber,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import {
  nativeImageActionSettingsDefinition,
  normalizeNativeImageActionSettings,
} from '../../../config/contracts/media/image-action-settings.ts';
import { begunCalls } from '../actions/begun-calls.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { outputOf } from './evidence/media-delivery.ts';
import type { RepeatedCall } from './settled-results.ts';

/**
 * Looks through the calls a run has begun for an image edit equal to a new one, then checks the
 * result found against a fresh read of the project. The first step works from the events alone;
 * the second needs that result, the params of the new call and the receipt of the read. So a match
 * in the record isn't enough: the source card must still show the expected asset, and the made
 * card the asset that came out.
 */
const EDIT = 'image.edit';

/** Nothing for a call that doesn't say all of it. */
function keyOf(params: unknown): string | undefined {
  const { actionId, sourceNodeId, expectedSourceAssetId, settings } = objectOf(params);
  const isWhole = [actionId, sourceNodeId, expectedSourceAssetId].every(isNonEmptyText) && isObject(settings);
  if (!isWhole || !nativeImageActionSettingsDefinition(String(actionId))) return undefined;
  try {
    // Settings are compared in their normal form, so two calls that differ just in what
    // normalizing evens out get one key. Settings that it throws on give no key, and such a call
    // matches nothing.
    const normal = normalizeNativeImageActionSettings(String(actionId), settings);
    return JSON.stringify([actionId, sourceNodeId, expectedSourceAssetId, normal]);
  } catch {
    return undefined;
  }
}

export function settledImageEditCandidate(
  { events }: Pick<AgentControllerRun, 'events'>,
  { method, params }: RepeatedCall,
): ControllerToolResult | undefined {
  const key = method === EDIT ? keyOf(params) : undefined;
  // The key leaves validateOnly out, so without this check a mere validation would be answered
  // with the result of a real edit.
  if (!key || objectOf(params).validateOnly === true) return undefined;
  return begunCalls(events).findLast(
    ({ heard, params: asked }) =>
      heard?.method === EDIT &&
      objectOf(heard.data).backend === 'native-runtime' &&
      outputOf(heard) !== undefined &&
      keyOf(asked) === key,
  )?.heard;
}

/** What a fresh read of both cards says of it; false when it is to be made again. Fails when nobody can tell. */
export function isStillThere(
  settled: ControllerToolResult,
  params: unknown,
  read: ToolReceipt | undefined,
  projectId: string,
): boolean {
  const { sourceNodeId, expectedSourceAssetId } = objectOf(params);
  // Holds for results from settledImageEditCandidate, which passes over those without an output.
  const output = outputOf(settled)!;
  const { revision, nodes, projectId: own } = objectOf(read?.data);
  if (read?.status !== 'succeeded') throw failure('MEDIA_SETTLED_READBACK_UNAVAILABLE');
  if (read.target?.projectId !== projectId || own !== projectId)
    throw failure('MEDIA_SETTLED_READBACK_IDENTITY_INVALID');
  // A read older than the output can't tell whether the made card is there. With an output at
  // revision 7, a read at 7 counts and one at 6 throws.
  if (!isWholeNumber(revision) || revision < output.revision) throw failure('MEDIA_SETTLED_READBACK_STALE');
  const nodeOf = (id: unknown) =>
    listOf(nodes).find((each) => objectOf(each).id === id) as CanvasNode | undefined;
  const shown = (node: CanvasNode | undefined) => node && currentProjectMediaAssetId(node);
  // A changed or missing source card throws instead of giving false, since making the edit again
  // would start from the wrong picture too.
  if (shown(nodeOf(sourceNodeId)) !== expectedSourceAssetId) throw failure('MEDIA_SOURCE_ASSET_MISMATCH');
  const made = nodeOf(output.nodeId);
  const { available, status } = objectOf(made?.data);
  // An explicit available decides alone: false loses even when status is 'ready'. The status
  // counts just where available is undefined.
  const isUsable = available === true || (available === undefined && status === 'ready');
  return shown(made) === output.assetId && isUsable;
}
