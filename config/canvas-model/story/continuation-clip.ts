// One more clip behind the last one, which goes on from its last picture.
import type { CanvasDocument, CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import { listOf, objectOf } from '../../contracts/json-values.ts';
import { dataOf } from '../../contracts/node-data/node-data.ts';
import { canvasModeOf, nodeBoxSize, nodePosition } from '../geometry/node-geometry.ts';
import { placedNode } from '../geometry/node-place.ts';
import { findPositionBeside, rectsInMode } from '../geometry/node-placement.ts';
import { defaultNodeSize } from '../kinds/kinds.ts';
import { buildStoryTimelineProjection } from './story-timeline.ts';
import { withSettledTimes } from './story-timeline-edits.ts';

const SECONDS = 5;
const GAP = 60;
const EDITOR = 'clip_studio';

/**
 * Settles the times first, since the place of the new clip is worked out from where the others
 * end. Without clips it starts at 0 with index 1 and gets no edge from a predecessor; without an
 * editor card the edge into one is left out, too.
 */
export function appendContinuationClip(given: CanvasDocument): CanvasDocument {
  const document = withSettledTimes(given);
  const clips = document.nodes.filter(({ type }) => type === 'clip');
  const ends = new Map(
    buildStoryTimelineProjection(document).items.map(({ nodeId, endSec }) => [nodeId, endSec]),
  );
  // A clip that the projection doesn't list counts as ending at 0.
  const endOf = ({ id }: CanvasNode) => ends.get(id) ?? 0;
  // The 0 also covers a document without clips, where Math.max alone would give -Infinity.
  const start = Math.max(0, ...clips.map(endOf));
  // If several clips end together, the first of them in node order is the one that is continued.
  const last = clips.find((clip) => endOf(clip) === start);
  // One above the highest index, not the number of clips: indexes 1 and 4 give 5, so the new one
  // clashes with neither.
  const clipIndex = Math.max(0, ...clips.map((clip) => dataOf(clip).clipIndex ?? 0)) + 1;
  const clip = clipAt(document, last, { clipIndex, startTime: start, endTime: start + SECONDS });
  const editor = document.nodes.find(({ type }) => type === EDITOR);
  return {
    ...document,
    nodes: [
      ...document.nodes.map((node) => (node.type === EDITOR ? withClip(node, clipIndex, start) : node)),
      clip,
    ],
    edges: [
      ...document.edges,
      ...(last ? [goingOn(last, clip)] : []),
      ...(editor ? [intoEditor(clip, editor)] : []),
    ],
    lastModified: Date.now(),
  };
}

function clipAt(
  document: CanvasDocument,
  last: CanvasNode | undefined,
  times: { clipIndex: number; startTime: number; endTime: number },
): CanvasNode {
  const { startTime: start, endTime: end } = times;
  const random = (below: number) => Math.floor(Math.random() * below);
  // Whole seconds, with no carry into minutes: a start of 65 gives "[65:00 - 70:00]" in the
  // prompt.
  const inDigits = (seconds: number) => String(Math.round(seconds)).padStart(2, '0');
  const mode = canvasModeOf(document);
  const size = defaultNodeSize('clip');
  // To the right of the last clip, at the same height: x 100 and width 300 give 460. This is only
  // the preferred spot; the final one is looked up at the end, with the boxes of the existing
  // nodes.
  const beside = last
    ? { x: nodePosition(last, mode).x + nodeBoxSize(last, mode).width + GAP, y: nodePosition(last, mode).y }
    : { x: 0, y: 40 };
  const clip: CanvasNode = {
    id: `clip_${Date.now()}_${random(1000)}`,
    type: 'clip',
    position: beside,
    size,
    zIndex: 2,
    data: {
      ...times,
      duration: SECONDS,
      clipTitle: `承接 ${Math.round(start)}S 尾态：时序推进延展`,
      extensionMode: 'continuation',
      cameraMotion: '平滑跟随推进 (Smooth follow)',
      prompt: `[${inDigits(start)}:00 - ${inDigits(end)}:00] Continuing seamlessly from the previous end state at ${Math.round(start)}s, dynamic action and camera progression, consistent character appearance and lighting.`,
      negativePrompt: 'blurry, low quality, distorted, watermark, text, jitter',
      ratio: '16:9',
      resolution: '2K',
      status: 'idle',
      progress: 0,
      seed: random(999_999),
      enableAudio: true,
      denoise: 0.92,
    },
  };
  // The boxes come from the document without the new clip, so it can't be in its own way.
  return placedNode(clip, mode, { position: findPositionBeside(beside, size, rectsInMode(document, mode)) });
}

const goingOn = (last: CanvasNode, clip: CanvasNode) =>
  ({
    id: `edge_${last.id}_${clip.id}`,
    sourceNodeId: last.id,
    sourcePortId: 'out_last_frame',
    targetNodeId: clip.id,
    targetPortId: 'in_prev_tail_frame',
    dataType: 'frame',
    type: 'continuation',
    animated: true,
  }) as CanvasEdge;

const intoEditor = (clip: CanvasNode, editor: CanvasNode) =>
  ({
    id: `edge_${clip.id}_studio`,
    sourceNodeId: clip.id,
    sourcePortId: 'out_video_stream',
    targetNodeId: editor.id,
    targetPortId: 'in_video_track1',
    dataType: 'video',
    type: 'to_master',
    animated: true,
  }) as CanvasEdge;

/** The clip editor of earlier versions lists its clips itself. */
function withClip(node: CanvasNode, clipIndex: number, start: number): CanvasNode {
  const data = objectOf(node.data);
  const tracks = objectOf(data.tracks);
  const end = start + SECONDS;
  // Index 3 at 10 s gives the id "3" and the title "片段 3 (10s - 15s)"; unlike in the card's title,
  // the seconds aren't rounded here.
  const entry = {
    id: String(clipIndex),
    clipIndex,
    title: `片段 ${clipIndex} (${start}s - ${end}s)`,
    startTime: start,
    duration: SECONDS,
    track: 'V1',
    speed: 1,
    transition: 'crossfade',
    color: '#a855f7',
  };
  // The new clip starts at the latest end of the clip cards, so its own end serves as the total
  // length. Other tracks and members are carried over.
  const next = { ...data, totalDuration: end, tracks: { ...tracks, v1: [...listOf(tracks.v1), entry] } };
  return { ...node, data: next as CanvasNode['data'] };
}
