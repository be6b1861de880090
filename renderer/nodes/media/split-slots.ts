// Takes results that an image or video node holds side by side out into nodes of their own.
import { nodesById } from '../../../config/canvas-model/document/document-index.ts';
import { canvasModeOf } from '../../../config/canvas-model/geometry/node-geometry.ts';
import { placedNode } from '../../../config/canvas-model/geometry/node-place.ts';
import { placeDerived } from '../../../config/canvas-model/geometry/node-placement.ts';
import { GENERIC_SOURCE_PORT, GENERIC_TARGET_PORT } from '../../../config/canvas-model/links/node-ports.ts';
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../../config/contracts/canvas-document.ts';
import {
  dataOf,
  type MediaSlot,
  type NodeData,
  type Stored,
} from '../../../config/contracts/node-data/node-data.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { CanvasEditing } from '../../model/canvas-editing.ts';
import {
  removeImageSlot,
  removeVideoSlot,
  selectVideoSlot,
  storedSlots,
  videoSlotsOf,
} from './media-slots.ts';

/** All but the shown one, the shown one, or the one at that place. */
export type SplitMode = 'all' | 'primary' | number;

/** What belongs to the run or the tool that made the shown result. */
const LEFT_BEHIND: readonly (keyof NodeData)[] = [
  'errorMessage',
  'operation',
  'editInstruction',
  'editorTool',
  'editorRecipeActionId',
  'editorSettings',
];

/**
 * Other types than image and video give no slots, so nothing can be split from them. For a video
 * the shown place comes from `videoSlotsOf`, not straight from the stored index.
 */
const slotsOf = (node: CanvasNode): { slots: MediaSlot[]; index: number } => {
  const data = dataOf(node);
  if (node.type === 'video') return { slots: storedSlots(node.data), index: videoSlotsOf(data).index };
  return { slots: node.type === 'image' ? storedSlots(node.data) : [], index: data.currentSlotIndex ?? 0 };
};
/**
 * A result needs something to point at as well as the ready status, or the new node would have no
 * medium.
 */
const isUsable = (slot: MediaSlot | undefined): boolean =>
  slot?.status === 'ready' && Boolean(slot.assetId || slot.url);

/** The places that a split would take; none where there is nothing to split. */
export function slotsToSplit(node: CanvasNode, mode: SplitMode): number[] {
  const { slots, index: current } = slotsOf(node);
  // Taking the only result out would leave the source with none.
  if (slots.length < 2) return [];
  const usable = slots.flatMap((slot, at) => (isUsable(slot) ? at : []));
  // With places 0, 1 and 3 usable and 1 shown, this gives [0, 3]. The places stay in rising order,
  // which `withoutSlots` relies on when it walks them backwards.
  if (mode === 'all') return usable.filter((at) => at !== current);
  const wanted = mode === 'primary' ? current : mode;
  // A number that names the shown place gives nothing; only 'primary' may take that one out.
  return usable.includes(wanted) && (mode === 'primary' || mode !== current) ? [wanted] : [];
}

/** As an edit of the user's. */
export function splitNodeSlots(editing: CanvasEditing, nodeId: string, mode: SplitMode): void {
  editing.updateCanvas((document) => splitSlots(document, nodeId, mode), {
    action: 'canvas.media.split',
    summary: '拆分生成结果',
    payload: { nodeId },
  });
}

/** The same document when there is nothing to split. */
export function splitSlots(document: CanvasDocument, nodeId: string, mode: SplitMode): CanvasDocument {
  const source = nodesById(document).get(nodeId);
  const chosen = source ? slotsToSplit(source, mode) : [];
  if (!source || chosen.length === 0) return document;
  const { slots, index: current } = slotsOf(source);
  // Worked out before any node is made, so that a slot that can't be removed leaves the whole
  // document as it was, never half split.
  const left = withoutSlots(source, slots, current, chosen);
  if (!left) return document;
  const canvasMode = canvasModeOf(document);
  let split = document;
  for (const [order, slotIndex] of chosen.entries()) {
    // The places in `chosen` count in the slots as they were before the removal, so the result is
    // read from that list and not from what `left` still holds.
    const made = nodeOfSlot(source, slots[slotIndex]!, slotIndex, order);
    // Each finds the one before it.
    const node = placedNode(made, canvasMode, { position: placeDerived(split, source) });
    // The new node has to be in the document before the next pass, since `placeDerived` looks for
    // room in `split`.
    split = { ...split, nodes: [...split.nodes, node], edges: [...split.edges, edgeTo(node, source)] };
  }
  // The source is found by identity. That works because the loop above only copies the array and
  // never replaces the source in it.
  return {
    ...split,
    nodes: split.nodes.map((node) => (node === source ? left : node)),
    lastModified: Date.now(),
  };
}

/**
 * Runs from the source to the new node. Its id is built on the new node's random one, so splitting
 * the same source again makes no duplicate.
 */
const edgeTo = ({ id }: CanvasNode, source: CanvasNode): CanvasEdge => ({
  id: `split:${id}`,
  sourceNodeId: source.id,
  sourcePortId: GENERIC_SOURCE_PORT,
  targetNodeId: id,
  targetPortId: GENERIC_TARGET_PORT,
  dataType: 'asset',
  semanticType: 'derivation',
  purpose: 'provenance',
});

/**
 * `at` is the place among the source's slots and serves the label; `order` counts the nodes made
 * by this split and serves the stacking. The deep copy keeps the new node from sharing nested data
 * with its source.
 */
function nodeOfSlot(source: CanvasNode, slot: MediaSlot, at: number, order: number): CanvasNode {
  // In the other mode of the canvas it would lie over its source.
  const { parentId: _, positionsByMode: __, ...node } = structuredClone(source);
  // A slot without a round is numbered by its place, so place 2 reads as round 3.
  const round = `第 ${slot.round ?? at + 1} 轮`;
  const { assetId } = slot;
  const { title, clipTitle, prompt, duration } = dataOf(source);
  // Later entries win over the copied data. For a video the titles and duration must therefore
  // come after the fields from `selectVideoSlot`.
  const data: Stored<NodeData> = {
    ...node.data,
    slots: [slot],
    currentSlotIndex: 0,
    assetSourceId: assetId,
    ...(source.type === 'image'
      ? {
          title: `${title || '图像'} · ${round}`,
          status: 'ready',
          progress: 100,
          assetId,
          url: slot.url,
          prompt: slot.prompt ?? prompt,
        }
      : {
          ...selectVideoSlot([slot], 0),
          title: `${title || clipTitle || '视频'} · ${round}`,
          clipTitle: `${clipTitle || '视频'} · ${round}`,
          duration: slot.duration ?? duration,
        }),
  };
  // Has to follow the spreads above, which bring these keys in from the source.
  for (const key of LEFT_BEHIND) delete data[key];
  // Each copy lies above its source and the copies before it: a source without a `zIndex` counts
  // as 10, so the first gets 11 and the second 12.
  return {
    ...node,
    id: `${source.type}-${randomUUID()}`,
    ...(assetId && { assetId }),
    meta: {
      ...node.meta,
      ...(assetId && { webAssetKey: assetId, sourceAssetId: assetId }),
      cloneOf: source.id,
    },
    zIndex: (source.zIndex ?? 10) + 1 + order,
    data,
  };
}

/** From the last to the first, so that the places of the others hold. */
function withoutSlots(
  source: CanvasNode,
  slots: readonly MediaSlot[],
  current: number,
  chosen: readonly number[],
): CanvasNode | null {
  const remove = source.type === 'image' ? removeImageSlot : removeVideoSlot;
  // Slots and index are set explicitly, because every removal below reads both from `data`.
  let data: Stored<NodeData> = { ...source.data, slots, currentSlotIndex: current };
  for (const at of chosen.toReversed()) {
    // Works on what the previous patch left. With [0, 3] chosen and 1 shown, place 3 goes first,
    // then 0, and the shown index has to follow.
    const patch = remove(data.slots as MediaSlot[], data.currentSlotIndex as number, at);
    if (!patch) return null;
    // A patch that has no duration, or holds it as undefined, leaves the earlier one standing.
    data = { ...data, ...patch, duration: patch.duration ?? data.duration };
  }
  // The asset on the node itself follows the one in its data, so that the two don't part when
  // another result becomes the shown one.
  return { ...source, ...(typeof data.assetId === 'string' && { assetId: data.assetId }), data };
}
