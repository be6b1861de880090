// What a command may hold. Whoever writes one wrongly is told which member it is.
import {
  isFiniteNumber,
  isNonEmptyText,
  isObject,
  type JsonObject,
} from '../../../config/contracts/json-values.ts';

export function numberOf(value: unknown, label: string): number {
  if (isFiniteNumber(value)) return value;
  throw new Error(`${label}需要有限的数值。`);
}

export function recordOf(value: unknown, label: string): JsonObject {
  if (isObject(value)) return value;
  throw new Error(`${label}需要一个对象。`);
}

export function listUpTo(value: unknown, most: number, label: string): unknown[] {
  if (Array.isArray(value) && value.length <= most) return value;
  throw new Error(`${label}需要最多 ${most} 项的列表。`);
}

export function namedText(value: unknown, label: string): string {
  if (isNonEmptyText(value)) return value;
  throw new Error(`${label}需要非空文字。`);
}

/** A place in a list; what lies outside is its end or its beginning. */
export function placeIn(index: unknown, length: number, otherwise = length): number {
  if (index === undefined) return otherwise;
  return Math.min(length, Math.max(0, Math.floor(numberOf(index, '位置'))));
}
