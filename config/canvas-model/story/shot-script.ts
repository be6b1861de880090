// A script is cut into its shots, and each becomes a clip of the canvas. Cut again after a correction, the clips that stand
// are kept, with their films and whatever their user has written into them.
import type { CanvasDocument, CanvasEdge, CanvasNode, Point } from '../../contracts/canvas-document.ts';
import { isFiniteNumber } from '../../contracts/json-values.ts';
import { dataOf, type NodeData, type Stored, withData } from '../../contracts/node-data/node-data.ts';
import { TOUCH } from '../../contracts/plugins/clip-project/clip-timeline.ts';
import { nodesById, remembered } from '../document/document-index.ts';
import { readScriptNodeBody } from '../document/legacy-script.ts';
import { isTheirs } from '../document/words-of-others.ts';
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
  const written = script ? parseShotScript(shotScriptOf(script)) : [];
  if (!script || written.length === 0) return document;
  const standing = clipsOf(document, scriptId);
  const kept = matchingClips(written, standing);
  const shots = written.filter((shot) => kept.has(shot) || !isJoinedByHand(shot, standing));
  const given = [...kept.values()];
  const dropped = standing.filter((clip) => !given.includes(clip) && isUntouched(document, clip));
  const others = document.nodes.filter((node) => node.type === 'clip' && !standing.includes(node));
  const places = freePlaces(document, script, given, shots.length);

  const timed = timesOf(shots, kept, standing, Math.max(0, ...others.map(endOf)));
  const clips = shots.map((shot, at) => {
    const clip = kept.get(shot);
    const { startTime, duration } = timed.get(shot)!;
    const times = {
      ...{ clipIndex: others.length + at + 1, startTime, endTime: startTime + duration },
      ...(isTheirs(script) && { ofOthers: true }),
    };
    if (!clip) return places.next(kept.get(shots[at - 1]!), clipOf(shot, at, { ...times, duration }));
    const isLonger = Math.abs(duration - secondsIn(clip)) > TOUCH;
    // A length that was chosen by hand gives way only to another one of the script.
    const isChosen = dataOf(clip).durationSeconds !== undefined;
    const length = isChosen ? { duration, durationSeconds: duration } : { duration };
    return corrected(clip, shot, { ...times, ...(isLonger && length) });
  });
  const changed = new Map(clips.map((clip) => [clip.id, clip]));
  const added = clips.filter(({ id }) => !nodesById(document).has(id));
  const isSame =
    added.length + dropped.length === 0 && standing.every((clip) => (changed.get(clip.id) ?? clip) === clip);
  if (isSame) return document;
  const isGone = new Set(dropped.map(({ id }) => id));
  const isThere = ({ sourceNodeId, targetNodeId }: CanvasEdge) =>
    !isGone.has(sourceNodeId) && !isGone.has(targetNodeId);
  return {
    ...document,
    nodes: [
      ...document.nodes.filter(({ id }) => !isGone.has(id)).map((node) => changed.get(node.id) ?? node),
      ...added,
    ],
    edges: [...document.edges.filter(isThere), ...added.flatMap((clip, at) => linkFrom(script, clip, at))],
    lastModified: Date.now(),
  };
}

/** Somebody has written the shot into the card of another one. */
const isJoinedByHand = ({ text }: Shot, clips: readonly CanvasNode[]): boolean =>
  text !== '' &&
  clips.some((clip) => {
    const { prompt = '' } = dataOf(clip);
    return prompt !== scriptedText(dataOf(clip)) && prompt.includes(text);
  });

/** Its shot is no longer in the script, and nobody has done anything with the card: it would only be ordered and paid. */
function isUntouched({ edges }: CanvasDocument, clip: CanvasNode): boolean {
  const { assetId, videoUrl, status, shotText, prompt } = dataOf(clip);
  const links = edges.filter(({ sourceNodeId, targetNodeId }) =>
    [sourceNodeId, targetNodeId].includes(clip.id),
  );
  return !assetId && !videoUrl && status === 'idle' && shotText === prompt && links.length === 1;
}

type Placed = Readonly<{ startTime: number; duration: number }>;

/** End to end as the script has them, or in the order that somebody has given them since. */
function timesOf(
  shots: readonly Shot[],
  kept: ReadonlyMap<Shot, CanvasNode>,
  standing: readonly CanvasNode[],
  free: number,
): Map<Shot, Placed> {
  const byTime = standing.toSorted(
    (one, other) => secondsOf(one, 'startTime') - secondsOf(other, 'startTime'),
  );
  const numbers = byTime.map((clip) => dataOf(clip).clipIndex ?? 0);
  const isMoved = numbers.some((number, at) => number < (numbers[at - 1] ?? 0));
  let end = byTime.length > 0 ? secondsOf(byTime[0]!, 'startTime') : free;
  return new Map(
    (isMoved ? inGivenOrder(shots, kept, byTime) : shots).map((shot) => {
      const startTime = isMoved ? end : (shot.startSec ?? end);
      const duration = lengthOf(shot, kept.get(shot));
      end = startTime + duration;
      return [shot, { startTime, duration }];
    }),
  );
}

/** What is new comes behind the shot that it follows in the script. */
function inGivenOrder(
  shots: readonly Shot[],
  kept: ReadonlyMap<Shot, CanvasNode>,
  byTime: readonly CanvasNode[],
): Shot[] {
  const order = shots
    .filter((shot) => kept.has(shot))
    .sort((one, other) => byTime.indexOf(kept.get(one)!) - byTime.indexOf(kept.get(other)!));
  for (const [at, shot] of shots.entries()) {
    if (!kept.has(shot)) order.splice(order.indexOf(shots[at - 1]!) + 1, 0, shot);
  }
  return order;
}

const scriptedSeconds = ({ startSec = 0, endSec = 0, seconds }: Shot): number | undefined =>
  endSec > startSec ? endSec - startSec : seconds;

/** A length of the script holds once: whoever has chosen another since keeps that. */
function lengthOf(shot: Shot, clip: CanvasNode | undefined): number {
  const scripted = scriptedSeconds(shot);
  if (!clip) return scripted ?? CLIP_SECONDS;
  const isNew = scripted !== undefined && scripted !== dataOf(clip).shotSeconds;
  return isNew ? scripted : secondsIn(clip) || CLIP_SECONDS;
}

const secondsIn = (clip: CanvasNode): number => endOf(clip) - secondsOf(clip, 'startTime');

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
    shotSeconds: scriptedSeconds(shot),
    ...(data.prompt === before && shot.text && { prompt: shot.text }),
    ...(!isOwnTitle && { clipTitle: titleOfShot(shot) }),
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

export const titleOfShot = ({ index, text }: Pick<Shot, 'index' | 'text'>): string =>
  `镜头 ${index}: ${firstWords(text.split('\n', 1)[0]!) || '时序分段'}`;

/** No word is cut in two; the letters of Chinese stand alone. */
const firstWords = (line: string): string => {
  const start = line.slice(0, MAX_TITLE);
  const isInWord = /\w$/.test(start) && /^\w/.test(line.slice(MAX_TITLE));
  return isInWord ? start.replace(/(?<=.)[\s\p{P}]+\w+$/u, '') : start.trimEnd();
};

function clipOf(
  shot: Shot,
  at: number,
  times: { clipIndex: number; startTime: number; endTime: number; duration: number },
): CanvasNode {
  const random = (below: number) => Math.floor(Math.random() * below);
  const { text } = shot;
  const scripted = scriptedSeconds(shot);
  return {
    id: `clip_${Date.now()}_${random(10_000)}_${at}`,
    type: 'clip',
    position: { x: 0, y: 0 },
    size: CLIP_SIZE,
    zIndex: 2,
    data: {
      ...times,
      clipTitle: titleOfShot(shot),
      extensionMode: times.clipIndex === 1 ? 't2v_base' : 'continuation',
      cameraMotion: '智能运镜 (Smooth Pan)',
      prompt: text || `[${times.startTime}s - ${times.endTime}s] Cinematic scene progression.`,
      shotText: text,
      ...(scripted !== undefined && { shotSeconds: scripted }),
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
