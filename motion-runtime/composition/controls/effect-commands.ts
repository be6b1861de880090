// Commands for the effects that lie around a component.
import {
  isFiniteNumber,
  isObject,
  type JsonObject,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { isPresetEffect } from '../effects/preset-effects.ts';
import { addressedParameter, type Command, type CommandTools, commandTime } from './command-context.ts';
import { listUpTo, namedText, placeIn, recordOf } from './command-values.ts';
import { MAX_EFFECTS } from './control-value.ts';
import {
  changeTrack,
  easingOf,
  editKeyframe,
  type KeyframeTrack,
  removeKeyframe,
  setKeyframe,
  setLoop,
  type TrackHolder,
} from './keyframe-tracks.ts';

/** What an effect has itself; its other values belong to its kind. */
const OWN_FIELDS = ['enabled', 'intensity'];

/**
 * The spread copies the array but not the effects in it, so changeEffect alters the effect objects
 * themselves while the other operations change the array, which is stored at the end. The time is
 * handed over as a function, so it is worked out only when a keyframe is addressed by time.
 */
export const effects: Command = (command, tools) => {
  const { stored, handle, name, setting } = addressedParameter(command, tools);
  if (setting.kind !== 'effects') throw new Error('控件参数没有特效栈。');
  const kept = Object.hasOwn(stored.values, name) ? stored.values[name] : undefined;
  const stack = [...listUpTo(kept ?? [], MAX_EFFECTS, '特效')] as JsonObject[];
  const { operation, effectId, index } = command;
  if (operation === 'add') stack.splice(placeIn(index, stack.length), 0, newEffect(command.effect));
  else {
    const place = stack.findIndex((effect) => isObject(effect) && effect.id === effectId);
    const effect = stack[place];
    // An unknown effectId gives place -1, and stack[-1] is undefined, so the command ends here
    // before a splice could take the last effect.
    if (!effect) throw new Error('控件特效已不存在。');
    if (operation === 'remove') stack.splice(place, 1);
    else if (operation === 'duplicate') {
      // The clone brings its own params and tracks along. It needs a new id because findIndex
      // takes the first match, and with the same id one of the two could not be addressed.
      const copy = { ...structuredClone(effect), id: crypto.randomUUID() };
      stack.splice(placeIn(index, stack.length, place + 1), 0, copy);
    } else if (operation === 'move') {
      stack.splice(place, 1);
      // The effect is already out of the stack, so the index is placed among the others: in a
      // stack of three, placeIn gets a length of 2.
      stack.splice(placeIn(index, stack.length), 0, effect);
    } else changeEffect(effect, command, () => commandTime(command, handle, tools), tools);
  }
  // The limit is applied once more, because add and duplicate make the stack one longer than the
  // list that was read.
  stored.values[name] = listUpTo(stack, MAX_EFFECTS, '特效');
};

function newEffect(given: unknown): JsonObject {
  const { type, params, enabled, intensity } = recordOf(given, '特效');
  if (!isPresetEffect(type)) throw new Error(`控件特效类型无效 ${type}`);
  // An intensity of 1.7 becomes 1 and -0.2 becomes 0; a missing or non-finite one counts as 1.
  const strength = isFiniteNumber(intensity) ? Math.min(1, Math.max(0, intensity)) : 1;
  // Only four given fields are used: an id or tracks in the given object are not taken over.
  // Anything but an explicit false leaves the effect enabled, and a blend-mode effect gets no
  // intensity field at all.
  return {
    id: crypto.randomUUID(),
    type,
    params: objectOf(params),
    enabled: enabled !== false,
    ...(type !== 'blend-mode' && { intensity: strength }),
    tracks: {},
  };
}

function changeEffect(
  effect: JsonObject,
  command: JsonObject,
  time: () => number,
  tools: CommandTools,
): void {
  const name = namedText(command.name, '参数');
  const holder = OWN_FIELDS.includes(name) ? effect : objectOf(effect.params);
  // When objectOf answers another object than the stored params, it has to be put into the effect,
  // or the value written to holder below would be lost.
  if (holder !== effect) effect.params = holder;
  effect.tracks ??= {};
  const kept = Object.hasOwn(holder, name) ? holder[name] : undefined;
  const unchecked = (value: unknown) => value;
  // Without a value in the command, the keyframe takes the plain value kept in the holder, not one
  // sampled from the track.
  const setAt = (track: KeyframeTrack) => {
    const value = command.value === undefined ? kept : command.value;
    setKeyframe(track, time(), value, easingOf(command.easing, tools));
  };
  const changes: Record<string, (track: KeyframeTrack) => void> = {
    // Once the track has keyframes, a plain set becomes a keyframe at the command's time; a track
    // with only a loop still counts as not animated.
    set(track) {
      if (track.keyframes.length > 0) setAt(track);
      else holder[name] = command.value;
    },
    loop: (track) => setLoop(track, command.loop),
    'keyframe-set': setAt,
    'keyframe-edit': (track) => editKeyframe(track, command, time, tools, unchecked),
    'keyframe-remove': (track) => removeKeyframe(track, command, time),
  };
  const { operation } = command;
  if (typeof operation !== 'string' || !Object.hasOwn(changes, operation))
    throw new Error('控件特效操作无效。');
  // changeTrack makes the track if there is none and drops it when it stays empty, so a plain set
  // leaves no empty track behind.
  changeTrack(effect.tracks as TrackHolder, name, changes[operation]!);
}
