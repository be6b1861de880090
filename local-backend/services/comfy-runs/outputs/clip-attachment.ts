// A film that was made for a clip belongs to it alone: to the clip that asked for it, as long as that waits for no later run.
import type { CanvasDocument, CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import type { ComfyRunReceipt } from '../../../../config/contracts/comfy/comfy-run.ts';
import { objectOf } from '../../../../config/contracts/json-values.ts';

/** Answers the clip that a run's film goes to, when one is named. */
export async function requireClip(
  clipId: string | undefined,
  { sourceNodeId, attachmentClipId, materializedOutputs }: ComfyRunReceipt,
  readDocument: () => Promise<CanvasDocument>,
): Promise<string | undefined> {
  if (clipId === undefined) return undefined;
  if (clipId !== sourceNodeId || (attachmentClipId && attachmentClipId !== clipId)) {
    throw new Error('COMFY_OUTPUT_CLIP_BINDING_FORBIDDEN');
  }
  clipNode(await readDocument(), clipId);
  if (materializedOutputs?.length && attachmentClipId !== clipId) {
    throw new Error('COMFY_OUTPUT_ATTACHMENT_ALREADY_FIXED');
  }
  return clipId;
}

/** Refuses the film of a run that a later one has taken the place of. */
export function verifyClipOwner(document: CanvasDocument, clipId: string, runId: string): void {
  const pending = objectOf(clipNode(document, clipId).data.pendingClipRun);
  if (pending.runId && pending.runId !== runId) throw new Error('COMFY_OUTPUT_CLIP_BINDING_SUPERSEDED');
}

function clipNode({ nodes }: CanvasDocument, clipId: string): CanvasNode {
  const node = nodes.find(({ id }) => id === clipId);
  if (node?.type !== 'clip') throw new Error('COMFY_OUTPUT_CLIP_BINDING_TARGET_MISSING');
  return node;
}
