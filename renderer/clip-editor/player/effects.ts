// The effects of a clip, as near to those of the exported film as a browser draws them.
import { isObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { finiteTimelineNumber as finite } from '../../../config/contracts/media/clip-caption-presentation.ts';
import { within } from '../../../config/contracts/values/number-grid.ts';

export interface EffectKind {
  readonly type: string;
  readonly label: string;
  readonly parameter: string;
  readonly usual: number;
  readonly least: number;
  readonly most: number;
  readonly step: number;
  css(value: number): string;
}

/** Those that one can set here, in this order. */
export const EFFECTS: readonly EffectKind[] = [
  {
    type: 'brightness',
    label: '亮度',
    parameter: 'value',
    usual: 0,
    least: -1,
    most: 1,
    step: 0.05,
    css: (value) => `brightness(${1 + value})`,
  },
  {
    type: 'contrast',
    label: '对比度',
    parameter: 'value',
    usual: 1,
    least: 0,
    most: 3,
    step: 0.05,
    css: (value) => `contrast(${value})`,
  },
  {
    type: 'saturation',
    label: '饱和度',
    parameter: 'value',
    usual: 1,
    least: 0,
    most: 3,
    step: 0.05,
    css: (value) => `saturate(${value})`,
  },
  {
    type: 'hue',
    label: '色相',
    parameter: 'rotation',
    usual: 0,
    least: -180,
    most: 180,
    step: 1,
    css: (value) => `hue-rotate(${value}deg)`,
  },
  {
    type: 'blur',
    label: '模糊',
    parameter: 'radius',
    usual: 0,
    least: 0,
    most: 20,
    step: 1,
    css: (value) => `blur(${value}px)`,
  },
];

export function effectValue(effects: unknown, { type, parameter, usual, least, most }: EffectKind): number {
  const effect = listOf(effects)
    .filter(isObject)
    .find((each) => each.type === type && each.enabled !== false);
  if (!effect) return usual;
  const params = objectOf(effect.params);
  return within(finite(parameter in params ? params[parameter] : effect.amount, usual), least, most);
}

export function cssFilterOf(effects: unknown): string {
  const own = EFFECTS.filter((kind) => effectValue(effects, kind) !== kind.usual);
  return own.map((kind) => kind.css(effectValue(effects, kind))).join(' ') || 'none';
}
