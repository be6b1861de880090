// How the parameters of a component are declared.
import type { ParameterSetting } from './component-definition.ts';

/**
 * Builds parameter settings from one list of kinds, which gives both the `ParameterKind` type and
 * the functions of `field`. A kind added to the list therefore appears in both.
 */
type Descriptor = Omit<ParameterSetting, 'kind'>;

const KINDS = [
  'number',
  'text',
  'boolean',
  'color',
  'select',
  'enum',
  'transform',
  'geometry',
  'effects',
  'table',
  'asset',
  'image',
  'font',
  'component',
  'componentList',
] as const;
type ParameterKind = (typeof KINDS)[number];

const settingFor = (kind: ParameterKind, descriptor: Descriptor = {}): ParameterSetting => {
  const { defaultAnimation } = descriptor;
  if (!defaultAnimation) return { ...descriptor, kind };
  // Keyframes declared at 2, 0, 1 are kept as 0, 1, 2. `toSorted` makes a new array, so the
  // declared one keeps its order.
  const keyframes = defaultAnimation.keyframes.toSorted((one, other) => one.time - other.time);
  return { ...descriptor, kind, defaultAnimation: { ...defaultAnimation, keyframes } };
};

/** `field.number({ default: 40, min: 0, label: 'Size' })`, and so for each kind of parameter. */
export const field = Object.freeze(
  Object.fromEntries(KINDS.map((kind) => [kind, (given?: Descriptor) => settingFor(kind, given)])),
) as Readonly<Record<ParameterKind, (descriptor?: Descriptor) => ParameterSetting>>;

/**
 * Only the outer record is copied and frozen; the settings in it are still the caller's objects.
 */
export const defineParameters = <Parameters extends Readonly<Record<string, ParameterSetting>>>(
  parameters: Parameters,
): Parameters => Object.freeze({ ...parameters });
