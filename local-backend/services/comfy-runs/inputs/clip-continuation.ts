// A clip that goes on from the one before it begins with that one's last frame. The frame may be used only when it provably
// comes from the run that made the earlier clip.

import type { CanvasDocument, CanvasEdge } from '../../../../config/contracts/canvas-document.ts';
import { isTailFrame } from '../../../../config/contracts/comfy/comfy-clip-run-identity.ts';
import type { ComfyRunReceipt } from '../../../../config/contracts/comfy/comfy-run.ts';
import type { CompiledRequest } from '../../../../config/contracts/comfy/product-execution.ts';
import { listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import { compareClipStartTime } from '../../../../config/contracts/media/clip-timeline-order.ts';

/**
 * An edge into this port comes from the clip before, not from a frame. The returned document has
 * no such edge left for the clip; the projected one stands in its place.
 */
const TAIL_PORT = 'in_prev_tail_frame';
const PROJECTED = 'canonical-clip-continuation';

/** Answers a document with the edge that makes the frame an input. It serves this run only and is stored nowhere. */
export async function projectComfyClipContinuation(
  document: CanvasDocument,
  request: CompiledRequest,
  getRun: (runId: string) => Promise<ComfyRunReceipt>,
): Promise<CanvasDocument> {
  const { clipComposition } = request.productExecution?.snapshot ?? {};
  const { clipId, continuationSourceNodeId: tailId, continuationRunId: runId } = clipComposition ?? {};
  // One id alone is enough to demand the whole check, and then fails at `isNamed`. Only a request
  // with neither gets its document back untouched.
  if (!tailId && !runId) return document;
  const unverified = (cause?: unknown) => new Error('comfy_clip_continuation_unverified', { cause });

  const target = document.nodes.find(({ id }) => id === clipId);
  const tail = document.nodes.find(({ id }) => id === tailId);
  const isNamed = tailId !== undefined && runId !== undefined && clipId === request.sourceNodeId;
  const isTailEdge = ({ targetNodeId, targetPortId }: CanvasEdge) =>
    targetNodeId === clipId && targetPortId === TAIL_PORT;
  const tailEdges = document.edges.filter(isTailEdge);
  if (!isNamed || target?.type !== 'clip' || !tail || tailEdges.length > 1) throw unverified();
  const isContinued = objectOf(target.data).extensionMode === 'continuation';
  // A wired predecessor wins. Without one, only a clip in continuation mode falls back to the clip
  // before it on the timeline.
  const predecessorId =
    tailEdges[0]?.sourceNodeId ?? (isContinued ? clipBefore(document, target.id) : undefined);
  if (!predecessorId || predecessorId === target.id) throw unverified();

  const run = await getRun(runId).catch((error) => {
    throw unverified(error);
  });
  const isOfPredecessor =
    run.status === 'succeeded' &&
    run.sourceNodeId === predecessorId &&
    run.attachmentClipId === predecessorId;
  const { materializedOutputs: settled = [], outputs } = run;
  // Settled outputs are matched by position with the run's outputs that are not plain files. With
  // outputs file, video, image and the tail node settled second, position 1 picks the image. A
  // tail that was not settled gives -1, so both lookups are undefined and `isTail` is false.
  const position = settled.findIndex(({ nodeId }) => nodeId === tail.id);
  const made = outputs.filter(({ mediaType }) => mediaType !== 'file')[position];
  const frame = settled[position];
  const isTail =
    frame?.mediaType === 'image' &&
    made !== undefined &&
    isTailFrame(made) &&
    frame.assetId !== '' &&
    frame.assetId === (objectOf(tail.data).assetId || tail.assetId);
  // The request must bind the frame exactly once, as an image in the first-frame role. A second
  // binding of any kind fails it too.
  const bindings = listOf(request.sourceBindings)
    .map(objectOf)
    .filter(({ sourceNodeId }) => sourceNodeId === tail.id);
  const isBound =
    bindings.length === 1 && bindings[0]!.kind === 'image' && bindings[0]!.role === 'first-frame';
  if (!isOfPredecessor || !isTail || !isBound) throw unverified();

  const edge: CanvasEdge = {
    id: PROJECTED,
    sourceNodeId: tail.id,
    sourcePortId: 'canvas-source',
    targetNodeId: target.id,
    targetPortId: PROJECTED,
  };
  // The edge is added to a copy, so the document that was passed in keeps its own edges.
  return { ...document, edges: [...document.edges.filter((each) => !isTailEdge(each)), edge] };
}

function clipBefore({ nodes }: CanvasDocument, clipId: string): string | undefined {
  const clips = nodes.filter(({ type }) => type === 'clip').toSorted(compareClipStartTime);
  // For the third of three clips this is index 2 - 1, the second clip. The first clip gives -1 and
  // an unknown one -2, and both read as undefined.
  return clips[clips.findIndex(({ id }) => id === clipId) - 1]?.id;
}
