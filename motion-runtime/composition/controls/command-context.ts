// What the commands of a batch work on: the project's document, and the components that it describes.
import { isNonEmptyText, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { MotionInstance, MotionProDocument } from '../../../config/contracts/motion/pro-document.ts';
import type { ParameterSetting, ParameterTiming } from '../instances/component-definition.ts';
import type { SequenceTiming } from '../timing/sequence-timing.ts';
import type { Ease } from '../timing/time-remap.ts';
import { namedText, numberOf } from './command-values.ts';
import { validateControlValue } from './control-value.ts';

export type ControlCommand = JsonObject & { type: string };

/** One moment, as a component counts it. */
export interface InstanceMoment {
  time: number;
  /** Before the component's remap. */
  inputTime: number;
  parentTime: number;
}

export interface ControlInstance extends InstanceMoment {
  id: string;
  sample(parameter: string, time: number): unknown;
  /** By parameter: how a child is added to the document. */
  children: Readonly<Record<string, { add(id: string, props: JsonObject): void }>>;
  readOnly: readonly string[];
  defaultTiming: ParameterTiming & { start: number };
}

export interface CommandContext {
  /** The component whose panel sent the batch. */
  owner: string;
  /** Of the composition. */
  time: number;
  lookup(id: string): ControlInstance;
  read(id: string, time: number): InstanceMoment;
  field(instance: ControlInstance, name: string): ParameterSetting | undefined;
  easing(value: unknown): boolean;
  ease: Ease;
  sequence(progress: number, index: number, count: number, timing?: SequenceTiming): number;
}

export interface CommandTools extends CommandContext {
  document: MotionProDocument;
}

export type Command = (command: ControlCommand, tools: CommandTools) => void;

export function storedInstance({ document }: CommandTools, id: unknown): MotionInstance {
  const found = typeof id === 'string' && Object.hasOwn(document.instances, id) && document.instances[id];
  if (!found) throw new Error(`控件实例已不存在 ${id}`);
  return found;
}

export interface AddressedInstance {
  handle: ControlInstance;
  stored: MotionInstance;
}

export function addressed({ instanceId }: JsonObject, tools: CommandTools): AddressedInstance {
  const id = isNonEmptyText(instanceId) ? instanceId : tools.owner;
  return { stored: storedInstance(tools, id), handle: tools.lookup(id) };
}

export interface AddressedParameter extends AddressedInstance {
  name: string;
  setting: ParameterSetting;
  checked(value: unknown): unknown;
}

export function addressedParameter(command: JsonObject, tools: CommandTools): AddressedParameter {
  const found = addressed(command, tools);
  const name = namedText(command.parameter, '参数');
  const setting = tools.field(found.handle, name);
  if (!setting) throw new Error(`控件参数不存在 ${name}`);
  return { ...found, name, setting, checked: (value) => validateControlValue(setting, value, name) };
}

/** When a command takes effect, as its component counts. */
export function commandTime(
  { time, timeSpace }: JsonObject,
  handle: ControlInstance,
  tools: CommandTools,
  clock: keyof InstanceMoment = 'time',
): number {
  if (timeSpace === 'local') return time === undefined ? handle[clock] : numberOf(time, '关键帧时间');
  const asked = time === undefined ? tools.time : numberOf(time, '项目时间');
  return tools.read(handle.id, asked)[clock];
}

/** How long a component is seen, until the end of the composition when it doesn't say. */
export const spanOf = ({ timing }: MotionInstance, { document }: CommandTools): number =>
  timing.duration ?? Math.max(0.001, document.settings.duration - timing.start);
