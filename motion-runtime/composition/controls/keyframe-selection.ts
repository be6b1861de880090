// Commands for many keyframes at once, of several components and parameters.
import { isNonEmptyText, isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { MotionKeyframe } from '../../../config/contracts/motion/pro-document.ts';
import {
  addressed,
  addressedParameter,
  type Command,
  type CommandTools,
  type ControlCommand,
  type ControlInstance,
} from './command-context.ts';
import { listUpTo, numberOf, recordOf } from './command-values.ts';
import {
  changeTrack,
  easingOf,
  type KeyframeTrack,
  setKeyframe,
  setLoop,
  sortTrack,
  type TrackHolder,
} from './keyframe-tracks.ts';
import { findProjectTime } from './project-time.ts';
import { curveSliceOf } from './time-remap-commands.ts';

const MAX_KEYS = 128;

/**
 * One track in a form that is the same for parameters, effects and remaps. The holder and name are
 * kept instead of the track itself, because changeTrack may have to make or delete it.
 */
interface Channel {
  handle: ControlInstance;
  /**
   * Says which reading of tools.read the keyframe times are compared with: inputTime for a remap,
   * time for the rest.
   */
  clock: 'time' | 'inputTime';
  holder: TrackHolder;
  name: string;
  checked(value: unknown): unknown;
}

/** Where the keyframes of an entry are: on a parameter, on one of its effects, or on the component's remap. */
function channelOf(entry: JsonObject, tools: CommandTools): Channel {
  if (entry.channel === 'time-remap') {
    const { handle, stored } = addressed(entry, tools);
    const checked = (value: unknown) => numberOf(value, '关键帧数值');
    // The document keeps it beside the tracks.
    const holder = stored as unknown as TrackHolder;
    // An empty remap is put in place first, so that the later lookup by name has a track to find;
    // changeTrack takes it away again if it is still empty after a change.
    holder.timeRemap ??= { keyframes: [] };
    return { handle, clock: 'inputTime', holder, name: 'timeRemap', checked };
  }
  const { handle, stored, name, checked } = addressedParameter(entry, tools);
  if (entry.effectId === undefined) return { handle, clock: 'time', holder: stored.tracks, name, checked };
  const effects = stored.values[name];
  const effect = Array.isArray(effects) ? effects.find(({ id }) => id === entry.effectId) : undefined;
  if (!isObject(effect)) throw new Error('控件特效已不存在。');
  // Here entry.name is the value within the effect, while the name from addressedParameter is the
  // parameter that holds the effect stack.
  if (!isNonEmptyText(entry.name)) throw new Error('控件关键帧通道无效。');
  effect.tracks ??= {};
  const holder = effect.tracks as TrackHolder;
  return { handle, clock: 'time', holder, name: entry.name, checked: (value) => value };
}

export const keyframeSelection: Command = (command, tools) => {
  if (command.operation === 'paste') pasteKeyframes(command, tools);
  else changeKeyframes(command, tools);
};

function pasteKeyframes(command: ControlCommand, tools: CommandTools): void {
  const base = command.time === undefined ? tools.time : numberOf(command.time, '项目时间');
  for (const entry of listUpTo(command.keyframes, MAX_KEYS, '关键帧')) {
    const given = recordOf(entry, '关键帧');
    const { handle, clock, holder, name, checked } = channelOf(given, tools);
    // Offsets count from the base: with a base of 10 and an offset of 0.5 the keyframe is meant
    // for 10.5. In local time space that is its time as it stands; otherwise 10.5 is a project
    // time and is read on the clock of the component.
    const at = base + numberOf(given.offset, 'offset');
    const time = command.timeSpace === 'local' ? at : tools.read(handle.id, at)[clock];
    changeTrack(holder, name, (track) => {
      setKeyframe(track, time, checked(given.value), easingOf(given.easing, tools));
      // Loops are taken over only for parameters and effects, curve slices only for remaps; on the
      // other kind of channel they are passed over.
      if (clock === 'time' && given.loop !== undefined) setLoop(track, given.loop);
      if (clock === 'inputTime' && given.curveSlice !== undefined) {
        // Comparing for exact equality works here, because setKeyframe has just put a keyframe at
        // this very number.
        const pasted = track.keyframes.find((keyframe) => keyframe.time === time)!;
        pasted.curveSlice = curveSliceOf(given.curveSlice, tools);
      }
    });
  }
}

type KeyChange = (track: KeyframeTrack, keyframe: MotionKeyframe, moved: () => number) => void;

/**
 * Serves both move and scale, since the difference between them lies wholly in the function from
 * mappingOf.
 */
const move: KeyChange = (_track, keyframe, moved) => {
  keyframe.time = moved();
};

/**
 * Works in two passes: first each key is looked up and its new time computed, then the changes are
 * made. A key that cannot be found throws before any keyframe is altered.
 */
function changeKeyframes(command: ControlCommand, tools: CommandTools): void {
  const isLocal = command.timeSpace === 'local';
  const moves = mappingOf(command);
  const changes: Record<string, KeyChange> = {
    move,
    scale: move,
    remove(track, removed) {
      track.keyframes = track.keyframes.filter((keyframe) => keyframe !== removed);
    },
    // A command without easing sets the keyframe back to linear, unlike editing one keyframe,
    // where a missing easing leaves the old one.
    easing(_track, keyframe) {
      keyframe.easing = easingOf(command.easing, tools) ?? 'linear';
    },
    // The copy needs its own id, since keys are found by keyframeId within their track.
    copy(track, keyframe, moved) {
      track.keyframes.push({ ...structuredClone(keyframe), id: crypto.randomUUID(), time: moved() });
    },
  };
  const { operation } = command;
  if (typeof operation !== 'string' || !Object.hasOwn(changes, operation)) {
    throw new Error('控件关键帧选区操作无效。');
  }

  // Deltas and anchors are in project time unless the command says local. A local time is
  // therefore turned into project time, moved there, and read back on the component's clock. A
  // given occurrence is used as that project time and spares the search.
  function mapped({ handle, clock }: Channel, local: number, occurrence?: unknown): number {
    if (isLocal) return moves(local);
    const project =
      occurrence === undefined
        ? findProjectTime(handle.id, local, clock, tools)
        : numberOf(occurrence, '项目时间');
    return tools.read(handle.id, moves(project))[clock];
  }

  const isMoving = operation === 'move' || operation === 'scale' || operation === 'copy';
  const scalesLoops = operation === 'scale' && command.scaleLoopRanges === true;
  // Keyed by track, so a loop is scaled once even if several selected keyframes share its track.
  const loops = new Map<KeyframeTrack, () => void>();
  // All is found before anything moves: a moved remap would change what the times of the next keyframe mean.
  const planned = listUpTo(command.keys, MAX_KEYS, '关键帧').map((entry) => {
    const key = recordOf(entry, '关键帧');
    const channel = channelOf(key, tools);
    const track = Object.hasOwn(channel.holder, channel.name) ? channel.holder[channel.name] : undefined;
    const keyframe = track?.keyframes.find(({ id }) => id === key.keyframeId);
    if (!track || !keyframe) throw new Error('控件选择的关键帧已不存在。');
    const time = isMoving ? mapped(channel, keyframe.time, key.occurrenceTime) : keyframe.time;
    if (scalesLoops && track.loop && !loops.has(track)) {
      const { loop } = track;
      // Both ends are computed now, while the clocks still read as before, but set only after all
      // keyframes have moved.
      const range = { start: mapped(channel, loop.start), end: mapped(channel, loop.end) };
      loops.set(track, () => setLoop(track, { ...loop, ...range }));
    }
    return { channel, keyframe, time };
  });
  for (const { channel, keyframe, time } of planned) {
    changeTrack(channel.holder, channel.name, (track) => {
      // The time was fixed in the first pass, so a key listed twice in a move still shifts only
      // once.
      changes[operation]!(track, keyframe, () => time);
      sortTrack(track);
    });
  }
  for (const scale of loops.values()) scale();
}

/** Where a time comes to stand. */
function mappingOf({ operation, delta = 0, anchor = 0, factor }: ControlCommand): (time: number) => number {
  const change = numberOf(delta, 'delta');
  if (operation !== 'scale') return (time) => time + change;
  const [fixed, scale] = [numberOf(anchor, '锚点'), numberOf(factor, 'factor')];
  // A factor of 0 would bring all keyframes to one time, and a negative one would reverse their
  // order.
  if (scale <= 0) throw new Error('控件关键帧缩放比例无效。');
  // With anchor 2, factor 3 and delta 1, a time of 4 becomes 2 + 2 * 3 + 1 = 9, and the anchor
  // itself comes to 3.
  return (time) => fixed + (time - fixed) * scale + change;
}
