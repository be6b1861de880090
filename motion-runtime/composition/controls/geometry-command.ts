// Commands for boxes: where they stand, how large they are, and in which unit that is said.
import {
  isBoolean,
  isFiniteNumber,
  isObject,
  type JsonObject,
  pick,
} from '../../../config/contracts/json-values.ts';
import {
  type CompositionSize,
  changeGeometryAnchor,
  convertGeometryUnit,
  type GeometryValue,
  isGeometryUnit,
  isGeometryValue,
  type Point,
  resizeGeometry,
} from '../values/geometry.ts';
import { addressedParameter, type Command, commandTime } from './command-context.ts';
import { numberOf, recordOf } from './command-values.ts';
import { edit } from './parameter-commands.ts';

/** These say the same in another way, and so hold for every keyframe. */
const FOR_ALL_TIMES = ['unit', 'aspect-lock'];
/**
 * Only these fields of a given value are taken by the set operation; a unit or aspect lock sent
 * along with them is left out.
 */
const PLACEMENT = ['x', 'y', 'scaleX', 'scaleY', 'rotation'] as const;

/**
 * Operations for all times rewrite the plain value and each keyframe in place. The others start
 * from the box as sampled at the command's time and leave it to edit to store the result as a
 * value or as a keyframe.
 */
export const geometry: Command = (command, tools) => {
  const { stored, handle, name } = addressedParameter(command, tools);
  const { settings } = tools.document;
  const changed = (value: unknown) => applyGeometryOperation(value, command, settings);
  if (FOR_ALL_TIMES.includes(String(command.operation))) {
    stored.values[name] = changed(Object.hasOwn(stored.values, name) ? stored.values[name] : undefined);
    const keyframes = Object.hasOwn(stored.tracks, name) ? stored.tracks[name]!.keyframes : [];
    // Each keyframe is converted from its own value, so the motion between them is kept while all
    // of them end up in the same unit or lock state.
    for (const keyframe of keyframes) keyframe.value = changed(keyframe.value);
    return;
  }
  const value = changed(handle.sample(name, commandTime(command, handle, tools)));
  // The computed box replaces the value of the command, while its time fields stay, so edit works
  // out the same moment that was sampled here.
  edit({ ...command, value }, tools);
};

type Operation = (value: GeometryValue, command: JsonObject, size: CompositionSize) => GeometryValue;

const OPERATIONS: Readonly<Record<string, Operation>> = {
  // The given fields are laid over the current box: a value of only x 10 moves it sideways and
  // leaves y, scale and rotation alone.
  set(value, { value: given }) {
    const placed = pick(recordOf(given, 'value'), PLACEMENT);
    const numbers = Object.entries(placed).map(([name, number]) => [name, numberOf(number, name)]);
    return { ...value, ...Object.fromEntries(numbers) };
  },
  unit(value, { unit }, size) {
    if (!isGeometryUnit(unit)) throw new Error('控件几何单位无效。');
    return convertGeometryUnit(value, unit, size);
  },
  'aspect-lock'(value, { enabled }) {
    if (!isBoolean(enabled)) throw new Error('控件宽高比设置无效。');
    return { ...value, aspectLocked: enabled };
  },
  // The appearance is kept unless preserveAppearance is exactly false, so leaving it out means
  // keeping it.
  anchor: (value, { anchor, preserveAppearance }, size) =>
    changeGeometryAnchor(value, pointOf(anchor), size, preserveAppearance !== false),
  resize(value, { width, height, lockAspect, fixedFraction }, size) {
    // One side is enough. With only a height of 200, the width is left out of the wanted size
    // instead of being passed on as undefined.
    if (!isFiniteNumber(width ?? height)) throw new Error('控件尺寸无效。');
    const wanted = {
      ...(width !== undefined && { width: numberOf(width, 'width') }),
      ...(height !== undefined && { height: numberOf(height, 'height') }),
      ...(isBoolean(lockAspect) && { lockAspect }),
      ...(isObject(fixedFraction) && { fixedFraction: pointOf(fixedFraction) }),
    };
    return resizeGeometry(value, wanted, size);
  },
};

function pointOf(given: unknown): Point {
  const { x, y } = recordOf(given, '锚点');
  return { x: numberOf(x, '锚点'), y: numberOf(y, '锚点') };
}

/**
 * Stores nothing itself: it answers the new box, and the caller decides where that goes. The box
 * is checked before the operation and again after it, since valid input numbers can still lead to
 * a box that isGeometryValue refuses.
 */
export function applyGeometryOperation(
  value: unknown,
  command: JsonObject,
  size: CompositionSize,
): GeometryValue {
  if (!isGeometryValue(value)) throw new Error('控件几何值无效。');
  const { operation } = command;
  // Object.hasOwn keeps inherited names such as toString from being taken for an operation.
  if (typeof operation !== 'string' || !Object.hasOwn(OPERATIONS, operation)) {
    throw new Error('控件几何操作无效。');
  }
  const changed = OPERATIONS[operation]!(value, command, size);
  if (!isGeometryValue(changed)) throw new Error('控件几何值无效。');
  return changed;
}
