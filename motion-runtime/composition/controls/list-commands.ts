// Commands for the children of a component that are a list.
import { isObject } from '../../../config/contracts/json-values.ts';
import { addressedParameter, type Command, storedInstance } from './command-context.ts';
import { numberOf, placeIn } from './command-values.ts';
import { copyInstance, type InstanceReference, isReference, removeInstance } from './instance-references.ts';
import { newKeyframe } from './keyframe-tracks.ts';

/**
 * Holds only where the setting of the list names no maxItems of its own.
 */
const MAX_ITEMS = 512;
/**
 * Counts steps, not keyframes: a track has one keyframe more than it has steps, so at most 4096.
 */
const MAX_SAMPLES = 4095;
/** What a child calls its own way of moving, beside that of its list. */
const OWN_MODES = ['override', 'local', 'manual'];

export const list: Command = (command, tools) => {
  const { operation, instanceId, index, preset, initialProps } = command;
  // In list commands instanceId means the child, so the owner's id is put in its place to address
  // the parameter that holds the list.
  const { stored, handle, name, setting } = addressedParameter(
    { ...command, instanceId: command.ownerId },
    tools,
  );
  const children = Object.hasOwn(handle.children, name) ? handle.children[name] : undefined;
  if (!children) throw new Error('控件参数没有可编辑的子组件列表。');
  const kept = Object.hasOwn(stored.values, name) ? stored.values[name] : undefined;
  // The filter makes a new array, so the stored list stays as it was until the end. Entries that
  // are not references drop out when it is written back.
  const items: InstanceReference[] = Array.isArray(kept) ? kept.filter(isReference) : [];

  if (operation === 'add') {
    const { presets = {} } = setting;
    if (preset !== undefined && !Object.hasOwn(presets, String(preset)))
      throw new Error('控件列表预设不存在。');
    const values = preset === undefined ? {} : presets[String(preset)]!.values;
    const id = crypto.randomUUID();
    // Initial props win over the preset: with a preset of a 1, b 2 and props of b 3, the child
    // starts with a 1, b 3.
    children.add(id, { ...values, ...(isObject(initialProps) && initialProps) });
    items.splice(placeIn(index, items.length), 0, { $instance: id });
  } else {
    const place = items.findIndex((item) => item.$instance === instanceId);
    const [item] = items.slice(place, place + 1);
    if (place === -1 || !item) throw new Error('控件列表条目已不存在。');
    const { instances } = tools.document;
    if (operation === 'remove') {
      items.splice(place, 1);
      // Taking the reference out of the list is not enough; the child and all it holds would stay
      // in the document.
      removeInstance(instances, item.$instance);
    } else if (operation === 'move') {
      items.splice(place, 1);
      items.splice(placeIn(index, items.length), 0, item);
    } else if (operation === 'duplicate') {
      // The child is copied with all it holds, so later changes to the copy do not reach the
      // original.
      const copy = { $instance: copyInstance(instances, item.$instance) };
      items.splice(placeIn(index, items.length, place + 1), 0, copy);
    } else throw new Error('控件列表操作无效。');
  }
  const { minItems = 0, maxItems = MAX_ITEMS } = setting;
  // The finished list is what counts: with minItems 1, removing the only entry throws here, and
  // the list is not written.
  if (items.length < minItems || items.length > maxItems) throw new Error('控件列表条目数量超出范围。');
  stored.values[name] = items;
};

/** Lets the children of a list move one after another: their progress is written down, keyframe by keyframe. */
export const sequence: Command = (command, tools) => {
  const { itemProgress, modeParameter, timing, sampleRate = tools.document.settings.fps } = command;
  const { stored } = addressedParameter(command, tools);
  const owner = addressedParameter({ ...command, parameter: command.progress }, tools);
  const [start, end] = [numberOf(command.start, 'start'), numberOf(command.end, 'end')];
  const rate = numberOf(sampleRate, 'sampleRate');
  // Rounded up, so the samples are never further apart than the rate asks: from 1 to 2.5 at 30 per
  // second there are 45 steps and 46 keyframes.
  const steps = Math.ceil((end - start) * rate);
  // An end at or before the start gives fewer than one step and is refused here, which also keeps
  // the division by steps below from dividing by zero.
  if (rate <= 0 || steps < 1 || steps > MAX_SAMPLES) throw new Error('控件序列采样区间无效。');
  // Spreads the keyframes evenly over both ends: four steps from 1 to 3 stand at 1, 1.5, 2, 2.5
  // and 3, with progress 0 to 1. The result is a whole new track, so earlier keyframes and any
  // loop are replaced.
  const trackOf = (value: (progress: number) => number) => ({
    keyframes: Array.from({ length: steps + 1 }, (_, step) =>
      newKeyframe(start + ((end - start) * step) / steps, value(step / steps)),
    ),
  });
  // The owner's own progress runs straight from 0 to 1 over the same times as those of its
  // children.
  stored.tracks[owner.name] = trackOf((progress) => progress);
  const items = stored.values[String(command.parameter)];
  const children = Array.isArray(items) ? items.filter(isReference) : [];
  for (const [index, { $instance: instanceId }] of children.entries()) {
    const child = addressedParameter({ instanceId, parameter: itemProgress }, tools);
    const progressOf = (progress: number) =>
      tools.sequence(progress, index, children.length, timing as object | undefined);
    child.stored.tracks[child.name] = trackOf(progressOf);
    if (modeParameter === undefined) continue;
    const { setting, name } = addressedParameter({ instanceId, parameter: modeParameter }, tools);
    // The first option that matches is taken, in the order of the setting's options; where none
    // does, the child's mode stays as it is.
    const own = setting.options?.find(({ value }) => OWN_MODES.includes(String(value)));
    if (own) storedInstance(tools, instanceId).values[name] = own.value;
  }
};
