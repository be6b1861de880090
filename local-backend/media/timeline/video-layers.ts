// Lays the pictures of a timeline on each other, the lowest track first. Clips that go over into each other become one sequence,
// any other one a layer.
import { isObject, type JsonObject, listOf, textOf } from '../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../config/contracts/media/clip-caption-presentation.ts';
import {
  ownWayOut,
  TOUCH,
  USUAL_TRANSITION,
} from '../../../config/contracts/plugins/clip-project/clip-timeline.ts';
import { plain } from '../recipes/filter-text.ts';
import {
  type ClipShape,
  clipFilter,
  clipLength,
  clipStart,
  cornerOf,
  type FrameSpan,
  frameAt,
  SHORTEST_CLIP,
} from './clip-picture.ts';
import type { SoundBinding } from './clip-sound.ts';
import {
  type ClipTimelineItem,
  clipVideoPlacement,
  type ExportTrackPolicy,
  endOf,
} from './export-timeline.ts';
import { byStart } from './interchange.ts';

export type OutputFrame = Pick<ClipShape, 'width' | 'height' | 'fps' | 'colors' | 'stands'>;

export interface VideoLayers {
  readonly filters: readonly string[];
  /** The name of the finished picture within the filters. */
  readonly picture: string;
  /** Each type once. */
  readonly transitions: readonly string[];
}

interface Transition {
  readonly type: string;
  readonly duration: unknown;
}

interface Join extends Transition {
  readonly duration: number;
}

/** How ffmpeg calls them. */
const XFADE: ReadonlyMap<string, string> = new Map([
  ['crossfade', 'fade'],
  ['dip_black', 'fadeblack'],
  ['dip_white', 'fadewhite'],
  ['wipe', 'wipeleft'],
  ['slide', 'slideleft'],
  ['zoom', 'zoomin'],
  ['push', 'slideright'],
  ['whip', 'smoothleft'],
]);
/** A clip that goes out stands so many frames longer than the transition: it may be over before the last one comes. */
const OVERTIME = 2;

export function layeredTracks(
  inputs: readonly SoundBinding[],
  state: Readonly<JsonObject>,
  frame: OutputFrame,
  { backToFront }: Pick<ExportTrackPolicy, 'backToFront'>,
): VideoLayers {
  const filters: string[] = [];
  const transitions = new Set<string>();
  let picture = 'base';
  let layer = 0;
  /** `place` is where and when the new layer lies on the picture so far. */
  const overlay = (name: string, corner: string, { first, count }: FrameSpan) => {
    const [from, to] = [first - 0.5, first + count - 0.5].map((place) => plain(place / frame.fps));
    const when = `enable='between(t,${from},${to})':eof_action=pass`;
    filters.push(`[${picture}][${name}]overlay=${corner}:format=rgb:${when}[v${layer}]`);
    picture = `v${layer}`;
    layer += 1;
  };

  const tracks = Map.groupBy(inputs, ({ item }) => item.track);
  const addRun = (clips: readonly SoundBinding[]) => {
    const joins = clips.map(({ item }, index) => joinOf(state, clips[index - 1]?.item, item));
    const spans = clips.map(({ item }, index) => spanOf(item, clips[index + 1]?.item, frame.fps));
    if (!joins.some((join) => join)) {
      for (const [index, { item, inputIndex }] of clips.entries()) {
        const place = clipVideoPlacement(item, state, frame.width, frame.height);
        const { width, height, fitMode } = place;
        const [name, span] = [`clip${layer}`, spans[index]!];
        filters.push(clipFilter(item, inputIndex, name, { ...frame, width, height, fitMode, span }));
        overlay(name, cornerOf(item, place), span);
      }
      return;
    }
    const sequence = sequenceOf(clips, { joins, spans, state, frame, prefix: `seq_${layer}` });
    for (const join of joins) if (join) transitions.add(join.type);
    const { first } = spans[0]!;
    const name = `clip${layer}`;
    // A little before the frames that it is laid on, however times are rounded.
    const placed = `format=rgba,setpts=(N+${first}-0.25)/${plain(frame.fps)}/TB`;
    filters.push(...sequence.filters, `[${sequence.name}]${placed}[${name}]`);
    overlay(name, 'x=0:y=0', { first, count: sequence.count });
  };
  for (const track of [...tracks.keys()].sort(backToFront)) {
    const clips = tracks.get(track)!.toSorted((one, other) => byStart(one.item, other.item));
    for (const run of runsOf(clips)) addRun(run);
  }
  return { filters, picture, transitions: [...transitions] };
}

/** The clips up to each gap, in which one sees what lies below. */
function runsOf(clips: readonly SoundBinding[]): SoundBinding[][] {
  const runs: SoundBinding[][] = [];
  for (const clip of clips) {
    const run = runs.at(-1);
    const before = run?.at(-1);
    if (run && before && finite(clip.item.startTime) - endOf(before.item) <= TOUCH) run.push(clip);
    else runs.push([clip]);
  }
  return runs;
}

/** A clip that touches the next one ends where that one begins. */
function spanOf(item: ClipTimelineItem, next: ClipTimelineItem | undefined, fps: number): FrameSpan {
  const start = clipStart(item);
  const end = start + clipLength(item);
  const touches = next !== undefined && Math.abs(clipStart(next) - end) <= TOUCH;
  const first = frameAt(start, fps);
  return { first, count: Math.max(1, frameAt(touches ? clipStart(next) : end, fps) - first) };
}

/** How a clip follows the one before it; nothing for a plain cut. */
function joinOf(
  state: Readonly<JsonObject>,
  outgoing: ClipTimelineItem | undefined,
  incoming: ClipTimelineItem,
): Join | undefined {
  const pair = outgoing && transitionBetween(state, outgoing, incoming);
  if (!pair || pair.type === 'cut') return undefined;
  return { type: pair.type, duration: transitionDuration(pair, outgoing, incoming) };
}

export function transitionBetween(
  { transitions }: Readonly<JsonObject>,
  outgoing: ClipTimelineItem,
  incoming: ClipTimelineItem,
): Transition | undefined {
  const own = listOf(transitions)
    .filter(isObject)
    .find(({ clipAId, clipBId }) => clipAId === outgoing.id && clipBId === incoming.id);
  if (own) return { type: textOf(own.type), duration: own.duration };
  return ownWayOut(outgoing);
}

export function transitionDuration(
  { duration }: Transition,
  outgoing: ClipTimelineItem,
  incoming: ClipTimelineItem,
): number {
  const longest = Math.min(clipLength(outgoing), clipLength(incoming)) / 2;
  return Math.max(SHORTEST_CLIP, Math.min(finite(duration, USUAL_TRANSITION), longest));
}

interface Sequence {
  readonly joins: readonly (Join | undefined)[];
  readonly spans: readonly FrameSpan[];
  readonly state: Readonly<JsonObject>;
  readonly frame: OutputFrame;
  /** Begins the names of its pictures. */
  readonly prefix: string;
}

/**
 * The clips of a track back to back. A clip that comes in by a transition holds its first picture meanwhile: it starts to
 * move where the one before it ends.
 */
function sequenceOf(
  clips: readonly SoundBinding[],
  { joins, spans, state, frame, prefix }: Sequence,
): { filters: string[]; name: string; count: number } {
  const filters: string[] = [];
  const { fps } = frame;
  // Newer programs forget the pace of frames with new times, and a transition asks for it.
  const paced = `setpts=N/${plain(fps)}/TB,fps=${plain(fps)}:eof_action=pass,settb=AVTB`;
  let name = `${prefix}_0`;
  let length = 0;
  for (const [index, { item, inputIndex }] of clips.entries()) {
    const segment = `${prefix}_${index}`;
    const join = joins[index];
    const preRoll = join ? Math.max(1, frameAt(join.duration, fps)) : 0;
    const { count } = spans[index]!;
    const standing = count + preRoll + (joins[index + 1] ? OVERTIME : 0);
    const place = clipVideoPlacement(item, state, frame.width, frame.height);
    const { width, height, fitMode } = place;
    const canvas = `color=c=black@0:s=${frame.width}x${frame.height}:r=${plain(fps)}`;
    // The overlay goes on where the clip has a frame more than its canvas.
    const ending = `trim=end_frame=${standing}`;
    const placed = `overlay=${cornerOf(item, place)}:format=auto,${ending},format=gbrap,settb=AVTB`;
    filters.push(
      clipFilter(item, inputIndex, `${segment}_clip`, { ...frame, width, height, fitMode, preRoll }),
      `${canvas},${ending},format=rgba[${segment}_base]`,
      `[${segment}_base][${segment}_clip]${placed}[${segment}]`,
    );
    if (index > 0) {
      const [lasts, begins] = [preRoll - 0.5, Math.max(0, length - preRoll)].map((at) => plain(at / fps));
      const step = join
        ? `xfade=transition=${xfadeOf(join)}:duration=${lasts}:offset=${begins}`
        : 'concat=n=2:v=1:a=0';
      filters.push(`[${name}][${segment}]${step},${paced}[${prefix}_x${index}]`);
      name = `${prefix}_x${index}`;
    }
    length += count;
  }
  return { filters, name, count: length };
}

function xfadeOf({ type }: Join): string {
  const transition = XFADE.get(type);
  if (transition === undefined) throw new Error(`clip_transition_unsupported:${type}`);
  return transition;
}
