/*
 * Judges from a node's own data whether its medium is finished, undisturbed and has something to
 * show.
 */
import { currentProjectMediaAssetId } from '../../../config/canvas-model/kinds/media-references.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';

const MEDIA = ['image', 'video', 'audio'];
const DONE = ['ready', 'completed'];

/** A medium that only has to be looked at: nothing runs, is missing or is being edited. */
export function isSettledMediaNode(node: CanvasNode): boolean {
  const data = objectOf(node.data);
  // Every slot is searched for queued or generating work further down, so a new result on its way
  // unsettles the node even while a finished one is shown.
  const slots = listOf(data.slots).map(objectOf);
  // A missing or non-numeric index falls back to the first slot. Without slots this is undefined,
  // and the node's own status decides alone.
  const current = slots[Number(data.currentSlotIndex) || 0];
  const isReady = data.status === 'ready' || (node.type === 'video' && data.status === 'completed');
  return (
    MEDIA.includes(node.type) &&
    isReady &&
    (!current || DONE.includes(String(current.status))) &&
    data.available !== false &&
    !data.assetMissing &&
    !data.errorMessage &&
    !data.editorTool &&
    !slots.some(({ status }) => status === 'queued' || status === 'generating') &&
    Boolean(currentProjectMediaAssetId(node) || data.url || data.videoUrl || data.audioUrl)
  );
}
