// Commands that change parameters and when components are seen.
import { clone } from '../../../config/contracts/json-values.ts';
import { keptAnimation } from '../instances/parameter-sampling.ts';
import {
  addressed,
  addressedParameter,
  type Command,
  type ControlCommand,
  commandTime,
  spanOf,
  storedInstance,
} from './command-context.ts';
import { listUpTo, numberOf, recordOf } from './command-values.ts';
import {
  changeTrack,
  easingOf,
  editKeyframe,
  type KeyframeTrack,
  removeKeyframe,
  setKeyframe,
  setLoop,
  trackOf,
} from './keyframe-tracks.ts';

const MAX_TARGETS = 128;

/** Animated parameters get a keyframe, the others another value. */
export const edit: Command = (command, tools) => {
  const { stored, handle, name, checked } = addressedParameter(command, tools);
  const value = checked(command.value);
  const isAnimated = Object.hasOwn(stored.tracks, name) && stored.tracks[name]!.keyframes.length > 0;
  // A time in the command makes a first keyframe even on a parameter that is not animated yet.
  if (!isAnimated && command.time === undefined) {
    stored.values[name] = value;
    return;
  }
  const time = commandTime(command, handle, tools);
  // No easing is passed, so a keyframe already at this time keeps its own, and a new one becomes
  // linear.
  changeTrack(stored.tracks, name, (track) => setKeyframe(track, time, value));
};

/** The four commands for keyframes, on the track of a parameter. */
export const parameterKeyframe: Command = (command, tools) => {
  const { stored, handle, name, checked } = addressedParameter(command, tools);
  // Left as a function because loops, and keyframes addressed by keyframeId, need no time.
  const time = () => commandTime(command, handle, tools);
  const changes: Record<string, (track: KeyframeTrack) => void> = {
    'keyframe/set': (track) => {
      const at = time();
      // Without a value the keyframe holds what the parameter shows at that moment, so setting it
      // pins down the current state. The check is for the field itself, so a value given as
      // undefined still goes to checked.
      const value = Object.hasOwn(command, 'value') ? command.value : handle.sample(name, at);
      setKeyframe(track, at, checked(value), easingOf(command.easing, tools));
    },
    'keyframe/edit': (track) => editKeyframe(track, command, time, tools, checked),
    'keyframe/remove': (track) => removeKeyframe(track, command, time),
    'keyframe/loop': (track) => setLoop(track, command.loop),
  };
  changeTrack(stored.tracks, name, changes[command.type]!);
};

export const reset: Command = ({ parameters = [], timings = [] }, tools) => {
  for (const entry of listUpTo(parameters, MAX_TARGETS, '参数')) {
    const { stored, name, setting } = addressedParameter(recordOf(entry, '参数'), tools);
    // Without a default the entry is deleted rather than set to undefined, so that Object.hasOwn
    // tells the parameter is unset.
    if (setting.default === undefined) delete stored.values[name];
    else stored.values[name] = clone(setting.default);
    // An animation that belongs to the component by default comes back with new keyframe ids;
    // otherwise the track goes, and its keyframes with it.
    const track = trackOf(keptAnimation(setting));
    if (track) stored.tracks[name] = track;
    else delete stored.tracks[name];
  }
  for (const id of listUpTo(timings, MAX_TARGETS, '实例')) {
    const stored = storedInstance(tools, id);
    // The spread matters: stagger and the end edge write into stored.timing directly, which would
    // otherwise change the default timing itself.
    stored.timing = { ...tools.lookup(id as string).defaultTiming };
  }
};

export const stagger: Command = ({ start, step, instanceIds }, tools) => {
  const [first, apart] = [numberOf(start, 'start'), numberOf(step, 'step')];
  for (const [index, id] of listUpTo(instanceIds, MAX_TARGETS, '实例').entries()) {
    // With start 2 and step 0.5 the components begin at 2, 2.5 and 3, in the order of the ids.
    // Their duration and offset stay.
    storedInstance(tools, id).timing.start = first + apart * index;
  }
};

export const timing: Command = (command, tools) => {
  const { stored, handle } = addressed(command, tools);
  if (command.timing !== undefined) {
    const { start, duration, offset } = recordOf(command.timing, '时间');
    // The new timing replaces the old one whole, so a duration or offset left out of the command
    // is removed, not kept.
    stored.timing = {
      start: numberOf(start, 'start'),
      ...(duration !== undefined && { duration: numberOf(duration, 'duration') }),
      ...(offset !== undefined && { offset: numberOf(offset, 'offset') }),
    };
    return;
  }
  const at = edgeTime(command, () => commandTime(command, handle, tools, 'parentTime'));
  const { start, offset = 0 } = stored.timing;
  // Worked out from the old timing before anything is written, since moving the start must leave
  // the end where it is.
  const end = start + spanOf(stored, tools);
  // With start 2, a span of 5 and offset 0, pulling the start to 3 gives start 3, duration 4 and
  // offset 1, and the end stays at 7. Pulling the end to 6 instead only sets the duration to 4.
  if (command.edge === 'start') {
    // What is shown stays where it was.
    stored.timing = { start: at, duration: end - at, offset: offset + at - start };
  } else if (command.edge === 'end') stored.timing.duration = at - start;
  else throw new Error('控件时间边缘无效。');
};

/**
 * A time given in the parent's time space is used as it is; any other is worked out by the
 * function passed in, which is called only then.
 */
const edgeTime = ({ time, timeSpace }: ControlCommand, otherwise: () => number): number =>
  timeSpace === 'parent' && time !== undefined ? numberOf(time, '关键帧时间') : otherwise();
