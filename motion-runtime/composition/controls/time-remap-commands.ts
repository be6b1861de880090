// Commands that say which moment of a component is shown when: slower, faster, backwards or held.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { MotionInstance, MotionKeyframe } from '../../../config/contracts/motion/pro-document.ts';
import { type CurveSlice, type NumericKeyframe, sampleKeyframeTrack } from '../timing/time-remap.ts';
import { addressed, type Command, type CommandTools, commandTime, spanOf } from './command-context.ts';
import { listUpTo, namedText, numberOf, recordOf } from './command-values.ts';
import {
  easingOf,
  editKeyframe,
  type KeyframeTrack,
  newKeyframe,
  removeKeyframe,
  setKeyframe,
  sortTrack,
} from './keyframe-tracks.ts';

const MAX_KEYFRAMES = 4096;

export type RemapKeyframe = MotionKeyframe & NumericKeyframe;
export interface RemapTrack extends KeyframeTrack {
  keyframes: RemapKeyframe[];
}

const contentTime = (value: unknown): number => numberOf(value, '关键帧数值');

/** As kept; or one that changes nothing while the component is seen. */
export function remapTrack(stored: MotionInstance, tools: CommandTools): RemapTrack {
  const kept = stored.timeRemap?.keyframes;
  // The list is copied but its keyframes are not, so a change to one of them reaches the stored
  // remap even before keepRemap runs.
  if (kept?.length) return { keyframes: [...kept] as RemapKeyframe[] };
  const { offset = 0 } = stored.timing;
  const end = offset + spanOf(stored, tools);
  // Two keyframes whose value equals their time make a straight line at normal speed. With an
  // offset of 2 and a span of 4 they are (2, 2) and (6, 6).
  return { keyframes: [newKeyframe(offset, offset), newKeyframe(end, end)] as RemapKeyframe[] };
}

/**
 * Callers may leave keyframes in any order, as they are sorted here. An empty track removes the
 * remap altogether instead of storing an empty list.
 */
export function keepRemap(stored: MotionInstance, track: RemapTrack): void {
  sortTrack(track);
  if (track.keyframes.length > 0) stored.timeRemap = { keyframes: track.keyframes };
  else delete stored.timeRemap;
}

export function curveSliceOf(given: unknown, tools: CommandTools): CurveSlice {
  const { from, to, scale, easing } = recordOf(given, 'curveSlice');
  return {
    from: numberOf(from, 'from'),
    to: numberOf(to, 'to'),
    scale: numberOf(scale, 'scale'),
    easing: easingOf(easing, tools) ?? 'linear',
  };
}

export const setRemap: Command = (command, tools) => {
  const { stored } = addressed(command, tools);
  // Null takes the remap away. An empty list comes to the same through keepRemap.
  if (command.remap === null) {
    delete stored.timeRemap;
    return;
  }
  const given = listUpTo(recordOf(command.remap, '变速').keyframes, MAX_KEYFRAMES, '变速关键帧');
  // Every entry is read before anything is stored, so one invalid keyframe leaves the earlier
  // remap as it was.
  const keyframes = given.map((entry) => {
    const { id, time, value, easing, curveSlice } = recordOf(entry, '变速关键帧');
    const made = newKeyframe(numberOf(time, '关键帧时间'), contentTime(value), easingOf(easing, tools));
    return {
      ...made,
      ...(id !== undefined && { id: namedText(id, '关键帧标识') }),
      ...(curveSlice !== undefined && { curveSlice: curveSliceOf(curveSlice, tools) }),
    } as RemapKeyframe;
  });
  keepRemap(stored, { keyframes });
};

/** The content plays slower by the factor, and is seen for longer. */
export const stretchRemap: Command = (command, tools) => {
  const { stored } = addressed(command, tools);
  const factor = numberOf(command.factor, '时长倍率');
  if (factor <= 0) throw new Error('控件时长倍率无效。');
  // The track has to be taken before the duration changes, because a track made afresh ends where
  // the old span ends.
  const track = remapTrack(stored, tools);
  const { offset = 0 } = stored.timing;
  // Only the distance from the offset grows, and the values stay. With offset 2 and factor 2, (6,
  // 6) becomes (10, 6): the same content over twice the time.
  for (const keyframe of track.keyframes) keyframe.time = offset + (keyframe.time - offset) * factor;
  stored.timing.duration = spanOf(stored, tools) * factor;
  keepRemap(stored, track);
};

/** The commands for keyframes, on the remap. */
export const remapKeyframe: Command = (command, tools) => {
  const { stored, handle } = addressed(command, tools);
  const track = remapTrack(stored, tools);
  const time = () => commandTime(command, handle, tools, 'inputTime');
  if (command.type === 'keyframe/set') {
    const at = time();
    // Without a value, the keyframe takes what the curve already gives at that time.
    const value = Object.hasOwn(command, 'value') ? contentTime(command.value) : valueAt(track, at, tools);
    setKeyframe(track, at, value, easingOf(command.easing, tools));
  } else if (command.type === 'keyframe/remove') removeKeyframe(track, command, time);
  else editKeyframe(track, command, time, tools, contentTime);
  keepRemap(stored, track);
};

const valueAt = ({ keyframes }: RemapTrack, time: number, { ease }: CommandTools): number =>
  sampleKeyframeTrack(time, keyframes, ease);

interface Retiming {
  command: JsonObject;
  stored: MotionInstance;
  track: RemapTrack;
  target?: RemapKeyframe;
  time(): number;
  tools: CommandTools;
}

const OPERATIONS: Readonly<Record<string, (retiming: Retiming) => void>> = {
  // Nothing to do here: retimeRemap stores the track afterwards, which writes down the straight
  // line if there was no remap.
  ensure() {},
  add: ({ track, time, tools }) => splitAt(track, time(), tools),
  remove({ track, target }) {
    const removed = existing(target);
    track.keyframes = track.keyframes.filter((keyframe) => keyframe !== removed);
  },
  move({ command: { boundary }, stored, track, target, time, tools }) {
    const at = time();
    const { timing } = stored;
    const { offset = 0 } = timing;
    // Taken before the timing changes, since a moved start has to leave this end where it is.
    const end = offset + spanOf(stored, tools);
    existing(target).time = at;
    if (boundary === 'end') timing.duration = at - offset;
    if (boundary === 'start') {
      // Start and offset move by the same amount and the duration shrinks by it. For start 1,
      // duration 4, offset 2 and a new time of 4, this gives start 3, duration 2, offset 4, so the
      // component still ends at 5 in the composition.
      Object.assign(timing, { start: timing.start + at - offset, duration: end - at, offset: at });
    }
    sortTrack(track);
  },
  easing({ command, track, target, tools }) {
    // Without a target, the easing goes to the first keyframe, and so to the first segment.
    const eased = existing(target ?? track.keyframes[0]);
    eased.easing = easingOf(command.easing, tools) ?? 'linear';
    // A slice carries an easing of its own, and splitAt prefers it to that of the keyframe, so an
    // old slice must not outlive the new easing.
    delete eased.curveSlice;
  },
  speed({ command: { percent }, track: { keyframes }, target }) {
    const first = target ? keyframes.indexOf(target) : 0;
    const [from, to] = [keyframes[first], keyframes[first + 1]];
    if (!from || !to) throw new Error('控件变速区间无效。');
    // How far the end value must shift for the segment to run at this percentage. From (2, 2) to
    // (4, 4) at 50 percent, the content should advance 1 instead of 2, so the change is -1.
    const change = ((to.time - from.time) * numberOf(percent, '速度')) / 100 - (to.value - from.value);
    // All later values shift together, so the segments after this one keep their speed: (4, 4) and
    // (6, 6) become (4, 3) and (6, 5).
    for (const later of keyframes.slice(first + 1)) later.value += change;
  },
};

function existing(target: RemapKeyframe | undefined): RemapKeyframe {
  if (!target) throw new Error('控件变速关键帧已不存在。');
  return target;
}

export const retimeRemap: Command = (command, tools) => {
  const { stored, handle } = addressed(command, tools);
  const { operation, keyframeId, boundary } = command;
  if (operation === 'reset') {
    delete stored.timeRemap;
    return;
  }
  // Only own names of the table count, so a name inherited from Object, such as toString, is
  // refused too.
  if (typeof operation !== 'string' || !Object.hasOwn(OPERATIONS, operation)) {
    throw new Error('控件变速操作无效。');
  }
  const track = remapTrack(stored, tools);
  const ends: Record<string, RemapKeyframe | undefined> = {
    start: track.keyframes[0],
    end: track.keyframes.at(-1),
  };
  // An id goes before a boundary. With neither, the target stays undefined: easing and speed then
  // fall back on the first keyframe, while move and remove throw.
  const target =
    keyframeId === undefined ? ends[String(boundary)] : track.keyframes.find(({ id }) => id === keyframeId);
  const time = () => commandTime(command, handle, tools, 'inputTime');
  OPERATIONS[operation]!({ command, stored, track, target, time, tools });
  keepRemap(stored, track);
};

/** A new keyframe within a segment leaves its curve as it was. */
function splitAt(track: RemapTrack, time: number, tools: CommandTools): void {
  const value = valueAt(track, time, tools);
  const next = track.keyframes.findIndex((keyframe) => keyframe.time >= time);
  const [before, after] = [track.keyframes[next - 1], track.keyframes[next]];
  // Before the first keyframe, after the last or exactly on one, there is no segment to divide, so
  // the keyframe is simply set.
  if (!before || !after || after.time === time) {
    setKeyframe(track, time, value);
    return;
  }
  const whole = { from: 0, to: 1, scale: after.value - before.value, easing: before.easing };
  const slice = before.curveSlice ?? whole;
  const place = (time - before.time) / (after.time - before.time);
  // Where the split falls on the original curve, not just within this part of it. Splitting 2 to 6
  // at 4 gives 0.5; splitting the first part again at 3 gives 0.25. Both parts keep the scale and
  // easing of the whole, which is why their shape doesn't change.
  const middle = slice.from + (slice.to - slice.from) * place;
  before.curveSlice = { ...slice, to: middle };
  const added = { ...newKeyframe(time, value, slice.easing), curveSlice: { ...slice, from: middle } };
  // Put in just before the later keyframe, so the track stays in order of time.
  track.keyframes.splice(next, 0, added as RemapKeyframe);
}
