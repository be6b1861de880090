// The parameters that most components have: where they stand, how they are turned, and how large they are.
import type { CSSProperties } from 'react';
import { BASIC_SIZE, BASIC_TRANSFORM } from '../../../config/contracts/motion/composition-runtime.ts';
import type { InstanceProps, ParameterAnimation, ParameterSetting } from './component-definition.ts';
import { field } from './parameter-fields.ts';

export interface BasicSetup {
  /** By parameter: the keyframes that it has from the start. */
  animations?: Readonly<Record<string, ParameterAnimation>>;
}

/** To be spread into the parameters of a component: x, y, rotation, scale and opacity. */
export const basicTransformParameters = (setup?: BasicSetup) => numberParameters(BASIC_TRANSFORM, setup);

/** The same for width and height. */
export const basicSizeParameters = (setup?: BasicSetup) => numberParameters(BASIC_SIZE, setup);

function numberParameters<Name extends string>(
  defaults: Readonly<Record<Name, number>>,
  { animations = {} }: BasicSetup = {},
): Record<Name, ParameterSetting> {
  const entries = Object.entries(defaults).map(([name, value]) => [
    name,
    field.number({ default: value, defaultAnimation: animations[name] }),
  ]);
  return Object.fromEntries(entries);
}

/** As styles, to be spread into the element that moves. */
export function basicTransformValue(props: InstanceProps): CSSProperties {
  const { x = 0, y = 0, rotation = 0, scale = 1, opacity = 1 } = props;
  return {
    transform: `translate(${x}px, ${y}px) rotate(${rotation}deg) scale(${scale})`,
    opacity: Number(opacity),
  };
}

export function basicSizeValue(props: InstanceProps): CSSProperties {
  const { width, height } = { ...BASIC_SIZE, ...props };
  return { width: Number(width), height: Number(height) };
}
