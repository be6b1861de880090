// Joins a component to its place in the tree and to what the project's document keeps of it.
import { isObject } from '../../../config/contracts/json-values.ts';
import type { MotionProDocument } from '../../../config/contracts/motion/pro-document.ts';
import { isWithin, timeSince } from '../scene/frame-number.ts';
import { sampleKeyframeTrack } from '../timing/time-remap.ts';
import type {
  ComponentDefinition,
  ComponentReference,
  InstanceBinding,
  InstanceProps,
  ParameterSetting,
  ParameterTiming,
} from './component-definition.ts';

/**
 * Turns what a parent gives for a component parameter into bindings, and reads a binding's own
 * time from its parent's. `childBindings` chooses the entries, then `bindInstance` joins each
 * one's props, timing and stored record. `instanceTime` later works from the merged timing of such
 * a binding. Nothing is remembered between calls, so the same input can be bound again for each
 * frame.
 */
const NO_PARAMETERS = {};

function definitionOf(reference: ComponentReference): ComponentDefinition {
  return isObject(reference) && 'parameters' in reference
    ? (reference as ComponentDefinition)
    : { component: reference as ComponentDefinition['component'], parameters: NO_PARAMETERS };
}

interface TimedItem extends ParameterTiming {
  props: InstanceProps;
}

/** The props of an item, with a place in time around them or without. */
const isTimedItem = (props: unknown): props is TimedItem => isObject(props) && isObject(props.props);

export function bindInstance(
  component: ComponentReference | undefined,
  props: unknown,
  path: string,
  timing?: ParameterTiming,
  document?: MotionProDocument,
  storedId?: string,
): InstanceBinding {
  if (!component) throw new Error('动效实例缺少组件定义。');
  const definition = definitionOf(component);
  const isStored = document !== undefined && storedId !== undefined;
  const saved =
    isStored && Object.hasOwn(document.instances, storedId) ? document.instances[storedId] : undefined;
  // With a definition that has an id, a missing record fails here as well, because its
  // `componentId` reads as undefined.
  if (isStored && saved?.componentId !== definition.id) {
    throw new Error(`Pro 工程的实例与源码组件不匹配 ${storedId}`);
  }
  // `{ start: 30, props: { size: 4 } }` is split into its timing and `{ size: 4 }`, while `{ size:
  // 4 }` is taken whole as props. An object under the name `props` is what decides.
  const { props: own, ...given } = isTimedItem(props) ? props : { props: isObject(props) ? props : {} };
  // Later layers win. A setting of start 10 and duration 60 with an item of start 30 gives 30 and
  // 60. The saved timing goes over that below, but `defaultTiming` keeps 30 and 60.
  const { start = 0, duration, offset } = { ...timing, ...presentTimes(given) };
  const defaultTiming = { start, ...presentTimes({ duration, offset }) };
  return {
    definition,
    props: own,
    path,
    $instance: saved ? storedId! : path,
    saved,
    defaultTiming,
    ...defaultTiming,
    ...(saved && presentTimes(saved.timing)),
  };
}

/**
 * A key holding undefined would, when spread, wipe out the value of the layer beneath, so such
 * keys are left out.
 */
function presentTimes({ start, duration, offset }: ParameterTiming): ParameterTiming {
  return {
    ...(start !== undefined && { start }),
    ...(duration !== undefined && { duration }),
    ...(offset !== undefined && { offset }),
  };
}

export interface InstanceTime {
  /** What the component shows. */
  time: number;
  /** The same before the project's remap. */
  input: number;
  visible: boolean;
}

export function instanceTime(binding: InstanceBinding | undefined, parentTime: number): InstanceTime {
  if (!binding?.definition) throw new Error('动效实例需要来自组件参数的有效引用。');
  const { start = 0, offset = 0, duration, saved } = binding;
  const local = timeSince(start, parentTime);
  const input = local + offset;
  // Visibility is judged by `local`, before offset and remap. At local 20 with offset 5 the
  // content shows input 25, yet 20 is what is held against the duration.
  return {
    time: sampleKeyframeTrack(input, saved?.timeRemap?.keyframes ?? []),
    input,
    visible: saved?.visible !== false && isWithin(local, duration),
  };
}

const instanceIdIn = (reference: unknown): string | undefined =>
  isObject(reference) && typeof reference.$instance === 'string' ? reference.$instance : undefined;

/** The one child of a component parameter, or the children of a list. */
export function childBindings(
  binding: InstanceBinding,
  name: string,
  setting: ParameterSetting,
  document?: MotionProDocument,
): InstanceBinding[] {
  const { props, saved } = binding;
  const base = props[name] ?? setting.default ?? setting.initial;
  // Encoding keeps a slash in a parameter's name from looking like another step of the path.
  const path = `${binding.path}/${encodeURIComponent(name)}`;
  const stored = saved && Object.hasOwn(saved.values, name) ? saved.values[name] : undefined;
  const bind = (given: unknown, at: string, reference: unknown) =>
    bindInstance(setting.component, given, at, setting.timing, document, instanceIdIn(reference));
  if (setting.kind === 'component') return [bind(base ?? setting.initialProps, path, stored)];
  // The first array wins whole, even an empty one, so a stored list without items stays empty and
  // does not fall back to `initialItems`.
  const items = [stored, base, setting.initialItems].find(Array.isArray) ?? [];
  return items.map((item, index) => {
    const isReference = instanceIdIn(item) !== undefined;
    // A reference brings no props from here: they come from its record. Its path still follows its
    // index in the list.
    return bind(isReference ? {} : item, `${path}/${index}`, isReference ? item : undefined);
  });
}
