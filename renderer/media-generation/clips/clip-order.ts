// In which order the clips of a canvas are made: by their time, and each after the one whose last frame it goes on from.
import type { CanvasDocument, CanvasNode, NodeOf } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { compareClipStartTime } from '../../../config/contracts/media/clip-timeline-order.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';

export type Clip = NodeOf<'clip'>;

const TAIL_PORT = 'in_prev_tail_frame';

export interface ClipOrder {
  readonly clips: readonly Clip[];
  /** By the id of the clip that goes on from it. */
  readonly predecessors: ReadonlyMap<string, Clip>;
}

const isClip = (node: CanvasNode): node is Clip => node.type === 'clip';

/** Names the clip that is to blame. */
export function clipFailure(code: string, clip: Clip) {
  const { clipTitle, title } = dataOf(clip);
  return failure(code, { clip: clip.id, title: clipTitle || title || clip.id });
}

export function clipsByTime({ nodes }: Pick<CanvasDocument, 'nodes'>): Clip[] {
  return nodes.filter(isClip).toSorted(compareClipStartTime);
}

/**
 * A link says it, or the clip itself: then it is the one before it in time. Whoever asks for one clip alone isn't told what is
 * wrong with the others.
 */
export function clipPredecessors(document: CanvasDocument, only?: string): Map<string, Clip> {
  const clips = clipsByTime(document);
  const isAsked = ({ id }: Clip) => only === undefined || id === only;
  const byId = new Map(clips.map((clip) => [clip.id, clip]));
  const predecessors = new Map<string, Clip>();
  for (const { targetPortId, targetNodeId, sourceNodeId } of document.edges) {
    const target = byId.get(targetNodeId);
    if (targetPortId !== TAIL_PORT || !target || !isAsked(target)) continue;
    const source = byId.get(sourceNodeId);
    if (!source || predecessors.has(target.id)) throw clipFailure('clip_predecessor_unclear', target);
    predecessors.set(target.id, source);
  }
  for (const [index, clip] of clips.entries()) {
    const isContinued = isAsked(clip) && dataOf(clip).extensionMode === 'continuation';
    if (!isContinued || predecessors.has(clip.id)) continue;
    const before = clips[index - 1];
    // The first one begins by itself, also when the one before it was deleted.
    if (before) predecessors.set(clip.id, before);
  }
  return predecessors;
}

/** It goes on from another clip, or another one from it. */
export function isChained(document: CanvasDocument, { id }: Clip): boolean {
  const clips = clipsByTime(document);
  const at = clips.findIndex((clip) => clip.id === id);
  return (
    document.edges.some(
      ({ targetPortId, targetNodeId, sourceNodeId }) =>
        targetPortId === TAIL_PORT && (targetNodeId === id || sourceNodeId === id),
    ) || [clips[at], clips[at + 1]].some((clip) => clip && dataOf(clip).extensionMode === 'continuation')
  );
}

export function orderClips(document: CanvasDocument): ClipOrder {
  const predecessors = clipPredecessors(document);
  const placed = new Set<Clip>();
  for (const clip of clipsByTime(document)) {
    const chain = new Set<Clip>();
    for (let at: Clip | undefined = clip; at && !placed.has(at); at = predecessors.get(at.id)) {
      if (chain.has(at)) throw clipFailure('clip_continuation_cycle', at);
      chain.add(at);
    }
    for (const each of [...chain].toReversed()) placed.add(each);
  }
  return { clips: [...placed], predecessors };
}
