// A script is cut into its shots, and each becomes a clip of the canvas. Cut again after a correction, the clips that stand
// are kept, with their films and whatever their user has written into them.
import type { CanvasDocument, CanvasEdge, CanvasNode, Point } from '../../contracts/canvas-document.ts';
import { isFiniteNumber } from '../../contracts/json-values.ts';
import { dataOf, type NodeData, type Stored, withData } from '../../contracts/node-data/node-data.ts';
import { nodesById, remembered } from '../document/document-index.ts';
import { readScriptNodeBody } from '../document/legacy-script.ts';
import { rectsOverlap } from '../geometry/derived-placement.ts';
import { canvasModeOf, nodeBoxSize, nodePosition } from '../geometry/node-geometry.ts';
import { placedNode } from '../geometry/node-place.ts';
import { findPositionBeside, rectsInMode } from '../geometry/node-placement.ts';
import { defaultNodeSize } from '../kinds/kinds.ts';
import { resolveNodePorts } from '../links/node-ports.ts';
import { parseShotScript, readsLikeShots, type Shot } from './shot-marks.ts';

const CLIP_SECONDS = 5;
const GAP = 80;
const CLIP_SIZE = defaultNodeSize('clip');
const STEP = { x: CLIP_SIZE.width + GAP, y: CLIP_SIZE.height + GAP };
const MAX_TITLE = 24;
/** Of a screen, to its height. */
const SCREEN = 1.6;
/** Of what two versions of a shot have in common. */
const ALIKE = 0.5;

const scripts = new WeakMap<CanvasNode, string>();

/** The text of a node that can be cut into shots; empty for any other. */
export const shotScriptOf = (node: CanvasNode): string =>
  remembered(scripts, node, () => {
    const written = dataOf(node).text ?? '';
    return readScriptNodeBody(node) ?? (node.type === 'text' && readsLikeShots(written) ? written : '');
  });

/** Rows of clips beside the script, each linked from it. The same document when nothing is new. */
export function splitScriptIntoClips(document: CanvasDocument, scriptId: string): CanvasDocument {
  const script = nodesById(document).get(scriptId);
  const shots = script ? parseShotScript(shotScriptOf(script)) : [];
  if (!script || shots.length === 0) return document;
  const standing = clipsOf(document, scriptId);
  const kept = matchingClips(shots, standing);
  const others = document.nodes.filter((node) => node.type === 'clip' && !standing.includes(node));
  let end = Math.max(0, ...others.map(endOf));
  if (standing.length > 0) end = Math.min(...standing.map((clip) => secondsOf(clip, 'startTime')));
  const places = freePlaces(document, script, [...kept.values()], shots.length);

  const clips = shots.map((shot, at) => {
    const clip = kept.get(shot);
    const isTimed = shot.startSec !== undefined && (shot.endSec ?? 0) > shot.startSec;
    const startTime = shot.startSec ?? end;
    const lasting = clip && endOf(clip) - secondsOf(clip, 'startTime');
    const duration = isTimed ? shot.endSec! - startTime : lasting || CLIP_SECONDS;
    end = startTime + duration;
    const times = { clipIndex: others.length + at + 1, startTime, endTime: end };
    // A length that was chosen by hand gives way only to another one of the script.
    const length =
      dataOf(clip).durationSeconds === undefined ? { duration } : { duration, durationSeconds: duration };
    if (clip) return corrected(clip, shot, { ...times, ...(lasting !== duration && length) });
    return places.next(kept.get(shots[at - 1]!), clipOf(shot, at, { ...times, duration }));
  });
  const changed = new Map(clips.map((clip) => [clip.id, clip]));
  const added = clips.filter(({ id }) => !nodesById(document).has(id));
  const isSame = added.length === 0 && standing.every((clip) => (changed.get(clip.id) ?? clip) === clip);
  if (isSame) return document;
  return {
    ...document,
    nodes: [...document.nodes.map((node) => changed.get(node.id) ?? node), ...added],
    edges: [...document.edges, ...added.flatMap((clip, at) => linkFrom(script, clip, at))],
    lastModified: Date.now(),
  };
}

function clipsOf({ nodes, edges }: CanvasDocument, scriptId: string): CanvasNode[] {
  const linked = new Set(
    edges.filter(({ sourceNodeId }) => sourceNodeId === scriptId).map(({ targetNodeId }) => targetNodeId),
  );
  return nodes.filter(({ id, type }) => type === 'clip' && linked.has(id));
}

/** What the script said when the clip was made from it. */
const scriptedText = ({ shotText, prompt = '' }: NodeData): string => shotText ?? prompt;

/** Unchanged shots first, then those of which most words stayed. */
function matchingClips(shots: readonly Shot[], clips: readonly CanvasNode[]): Map<Shot, CanvasNode> {
  const free = new Set(clips);
  const found = new Map<Shot, CanvasNode>();
  const take = (shot: Shot, clip: CanvasNode | undefined) => {
    if (!clip) return;
    free.delete(clip);
    found.set(shot, clip);
  };
  for (const shot of shots) {
    const isSame = (clip: CanvasNode) => scriptedText(dataOf(clip)) === shot.text;
    take(shot, [...free].find(isSame));
  }
  for (const shot of shots) {
    if (found.has(shot) || free.size === 0) continue;
    const ranked = [...free].map((clip) => ({
      clip,
      alike: likeness(shot.text, scriptedText(dataOf(clip))),
    }));
    const best = ranked.reduce((one, other) => (other.alike > one.alike ? other : one));
    if (best.alike >= ALIKE) take(shot, best.clip);
  }
  return found;
}

/** From 0 to 1, by the pairs of letters that both texts have. */
function likeness(one: string, other: string): number {
  const pairs = (text: string) => new Set(Array.from(text.slice(1), (letter, at) => text[at]! + letter));
  const [first, second] = [pairs(one), pairs(other)];
  return (2 * first.intersection(second).size) / Math.max(1, first.size + second.size);
}

/** The words of the script arrive unless others were written in their place. */
function corrected(clip: CanvasNode, shot: Shot, times: Stored<NodeData>): CanvasNode {
  const data = dataOf(clip);
  const before = scriptedText(data);
  const isOwnTitle = !/^镜头 \d+: /.test(data.clipTitle ?? '');
  const change: Stored<NodeData> = {
    ...times,
    ...(before !== shot.text && { shotText: shot.text }),
    ...(data.prompt === before && shot.text && { prompt: shot.text }),
    ...(!isOwnTitle && { clipTitle: titleOf(shot) }),
  };
  const isChanged = Object.entries(change).some(([name, value]) => clip.data[name as never] !== value);
  return isChanged ? withData(clip, change) : clip;
}

const secondsOf = (clip: CanvasNode, name: 'startTime' | 'endTime'): number =>
  Number(dataOf(clip)[name]) || 0;

function endOf(clip: CanvasNode): number {
  const { duration } = dataOf(clip);
  const start = secondsOf(clip, 'startTime');
  return secondsOf(clip, 'endTime') || start + (isFiniteNumber(duration) ? duration : CLIP_SECONDS);
}

/** The cells of a grid, row by row. What comes in between takes the next free one. */
function freePlaces(
  document: CanvasDocument,
  script: CanvasNode,
  kept: readonly CanvasNode[],
  count: number,
) {
  const mode = canvasModeOf(document);
  const occupied = rectsInMode(document, mode);
  const { x, y } = nodePosition(script, mode);
  const beside = { x: x + nodeBoxSize(script, mode).width + GAP, y };
  const standing = kept.map((clip) => nodePosition(clip, mode));
  const left = Math.min(...standing.map((at) => at.x));
  const width = Math.max(...standing.map((at) => at.x)) - left;
  // As wide as it is, or so that all of it is seen at once as large as can be.
  const columns =
    width >= STEP.x
      ? Math.round(width / STEP.x) + 1
      : Math.min(count, Math.ceil(Math.sqrt((count * SCREEN * STEP.y) / STEP.x)));
  const whole = { width: columns * STEP.x, height: Math.ceil(count / columns) * STEP.y };
  const origin: Point =
    standing.length > 0
      ? { x: left, y: Math.min(...standing.map((at) => at.y)) }
      : findPositionBeside(beside, whole, occupied);
  const cellOf = (at: Point) => {
    const column = Math.min(columns - 1, Math.round((at.x - origin.x) / STEP.x));
    return Math.round((at.y - origin.y) / STEP.y) * columns + column;
  };
  let cell = 0;
  return {
    next(before: CanvasNode | undefined, clip: CanvasNode): CanvasNode {
      if (before) cell = cellOf(nodePosition(before, mode)) + 1;
      for (; ; cell += 1) {
        const position = {
          x: origin.x + (cell % columns) * STEP.x,
          y: origin.y + Math.floor(cell / columns) * STEP.y,
        };
        const rect = { ...position, w: CLIP_SIZE.width, h: CLIP_SIZE.height };
        if (occupied.some((other) => rectsOverlap(rect, other))) continue;
        occupied.push(rect);
        return placedNode(clip, mode, { position });
      }
    },
  };
}

const titleOf = ({ index, text }: Shot): string =>
  `镜头 ${index}: ${text.split('\n', 1)[0]!.slice(0, MAX_TITLE) || '时序分段'}`;

function clipOf(
  shot: Shot,
  at: number,
  times: { clipIndex: number; startTime: number; endTime: number; duration: number },
): CanvasNode {
  const random = (below: number) => Math.floor(Math.random() * below);
  const { text } = shot;
  return {
    id: `clip_${Date.now()}_${random(10_000)}_${at}`,
    type: 'clip',
    position: { x: 0, y: 0 },
    size: CLIP_SIZE,
    zIndex: 2,
    data: {
      ...times,
      clipTitle: titleOf(shot),
      extensionMode: times.clipIndex === 1 ? 't2v_base' : 'continuation',
      cameraMotion: '智能运镜 (Smooth Pan)',
      prompt: text || `[${times.startTime}s - ${times.endTime}s] Cinematic scene progression.`,
      shotText: text,
      negativePrompt: 'blurry, low quality, distorted, watermark',
      ratio: '16:9',
      resolution: '2K',
      status: 'idle',
      progress: 0,
      seed: random(999_999),
      enableAudio: true,
      denoise: 0.92,
    },
  };
}

/** It shows where the shot comes from. The shot has its own words: the whole script would only confuse its model. */
function linkFrom(script: CanvasNode, clip: CanvasNode, at: number): CanvasEdge[] {
  const [output, input] = [portOf(script, 'outputs'), portOf(clip, 'inputs')];
  if (!output || !input) return [];
  return [
    {
      id: `edge_${script.id}_${clip.id}_${at}`,
      sourceNodeId: script.id,
      sourcePortId: output,
      targetNodeId: clip.id,
      targetPortId: input,
      dataType: 'script',
      type: 'script_link',
      semanticType: 'derivation',
      purpose: 'association',
      animated: true,
    } as CanvasEdge,
  ];
}

const portOf = (node: CanvasNode, side: 'inputs' | 'outputs'): string | undefined =>
  resolveNodePorts(node)[side].find(({ dataType }) => dataType === 'script')?.id;
