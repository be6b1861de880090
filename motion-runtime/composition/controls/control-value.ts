// Whether a parameter may have a value, by its kind.
import {
  isBoolean,
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  isTextUpTo,
} from '../../../config/contracts/json-values.ts';
import { isPresetEffect } from '../effects/preset-effects.ts';
import type { ParameterSetting } from '../instances/component-definition.ts';
import { isGeometryValue } from '../values/geometry.ts';
import { TRANSFORM_NUMBERS } from '../values/interpolate-value.ts';

export const MAX_EFFECTS = 128;
export const MAX_ROWS = 2048;
const MAX_TEXT_LENGTH = 16_000;
const MAX_COLOUR_LENGTH = 300;
/** Nothing that leads out of the project. */
const OUTSIDE = /^[\\/]|^[a-z]+:|(?:^|[\\/])\.\.(?:[\\/]|$)/i;

/**
 * Gives back the value to keep, or calls `refuse`, which throws. Its `never` lets a check use it
 * in place of a value.
 */
type Check = (value: unknown, setting: ParameterSetting, refuse: (part?: string) => never) => unknown;

/**
 * Makes a check of a yes-or-no test. The value passes through as it is, without a copy.
 */
const accepted =
  (test: (value: unknown, setting: ParameterSetting) => boolean): Check =>
  (value, setting, refuse) =>
    test(value, setting) ? value : refuse();

/**
 * Compared strictly: with an option 1, the text '1' is refused. `fieldValue` turns a form's text
 * back into the option's value before that.
 */
const option = accepted((value, { options = [] }) => options.some((known) => known.value === value));

/**
 * By the kind of the parameter. Limits of a number are included: with a `max` of 100, 100 passes
 * and 101 doesn't.
 */
const CHECKS: Readonly<Record<string, Check>> = {
  number: accepted(
    (value, { min = Number.NEGATIVE_INFINITY, max = Number.POSITIVE_INFINITY }) =>
      isFiniteNumber(value) && value >= min && value <= max,
  ),
  text: accepted((value) => isTextUpTo(value, MAX_TEXT_LENGTH)),
  boolean: accepted(isBoolean),
  color: accepted((value) => isTextUpTo(value, MAX_COLOUR_LENGTH) && CSS.supports('color', value)),
  select: option,
  enum: option,
  geometry: accepted(isGeometryValue),
  // Builds a new object of the known numbers alone. Each must be there and finite; other members
  // are dropped.
  transform(value, _setting, refuse) {
    const given = isObject(value) ? value : refuse();
    return Object.fromEntries(
      TRANSFORM_NUMBERS.map((name) => [name, isFiniteNumber(given[name]) ? given[name] : refuse(name)]),
    );
  },
  // One effect of an unknown type refuses the whole list. The copies are shallow, so nested
  // members are still shared with what was given.
  effects(value, _setting, refuse) {
    const effects = Array.isArray(value) && value.length <= MAX_EFFECTS ? value : refuse();
    return effects.map((effect) =>
      isObject(effect) && isPresetEffect(effect.type) ? { ...effect } : refuse('type'),
    );
  },
  // A kept row has just `id` and `values`; whatever else it held is dropped.
  table(value, setting, refuse) {
    const rows = Array.isArray(value) && value.length <= MAX_ROWS ? value : refuse();
    return rows.map((row) => {
      if (!isObject(row) || !isObject(row.values)) return refuse();
      const id = isNonEmptyText(row.id) ? row.id : refuse('行标识');
      return { id, values: rowValues(setting, row.values) };
    });
  },
  asset: packagedFile,
  image: packagedFile,
  font: packagedFile,
};

/** The value as it is kept. */
export function validateControlValue(
  setting: ParameterSetting | undefined,
  value: unknown,
  name: string,
): unknown {
  // The message names the parameter and, where a check gives one, the part that is wrong.
  const refuse = (part?: string): never => {
    throw new Error(['控件参数值无效', name, part].filter(Boolean).join(' '));
  };
  if (!setting || !Object.hasOwn(CHECKS, setting.kind)) return refuse();
  return CHECKS[setting.kind]!(value, setting, refuse);
}

/** Cells that a row leaves out have the value of their column. */
export function rowValues({ columns = {} }: ParameterSetting, given: Readonly<Record<string, unknown>>) {
  // Goes by the columns and not by the row, so unknown cells vanish. With a `count` column whose
  // default is 0, a row of just `name` gets a `count` of 0; a null cell is treated the same way.
  const cells = Object.entries(columns).map(([name, column]) => {
    const value = (Object.hasOwn(given, name) ? given[name] : undefined) ?? column.default;
    return [name, value === undefined ? undefined : validateControlValue(column, value, name)] as const;
  });
  // A column with neither a value nor a default stays out of the row.
  return Object.fromEntries(cells.filter(([, value]) => value !== undefined));
}

/**
 * Null is kept and means that no file is chosen.
 */
function packagedFile(...[value, , refuse]: Parameters<Check>): unknown {
  if (value === null) return null;
  const { $asset, kind } = isObject(value) ? value : refuse();
  // `images/a..b.png` passes, while `images/../b.png`, a leading slash or a scheme is refused.
  if (!isNonEmptyText($asset) || OUTSIDE.test($asset)) return refuse('资源路径');
  return { ...(value as object), $asset, kind: isNonEmptyText(kind) ? kind : refuse('资源类型') };
}
