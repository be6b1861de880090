// When two values of a canvas count as the same. Documents come back from the store as new objects, often with
// their members in another order.
import type { CanvasDocument } from '../../contracts/canvas-document.ts';
import { isPlainObject } from '../../contracts/values/plain-json.ts';

type JsonRecord = Record<string, unknown>;

const NOTHING_IGNORED: ReadonlySet<string> = new Set();

/** Equality as JSON sees it; the ignored members count nowhere in the value. */
export function canvasValuesEqual(
  one: unknown,
  other: unknown,
  ignored: ReadonlySet<string> = NOTHING_IGNORED,
): boolean {
  if (one === other) return true;
  const a = asJson(one);
  const b = asJson(other);
  if (a === b) return true;
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false;
  if (Array.isArray(a) || Array.isArray(b)) {
    if (!Array.isArray(a) || !Array.isArray(b) || a.length !== b.length) return false;
    for (let index = 0; index < a.length; index += 1) {
      if (!canvasValuesEqual(a[index] ?? null, b[index] ?? null, ignored)) return false;
    }
    return true;
  }
  if (!isPlainObject(a) || !isPlainObject(b)) return JSON.stringify(a) === JSON.stringify(b);
  let count = 0;
  for (const name of Object.keys(a)) {
    if (a[name] === undefined || ignored.has(name)) continue;
    if (!Object.hasOwn(b, name) || !canvasValuesEqual(a[name], b[name], ignored)) return false;
    count += 1;
  }
  for (const name of Object.keys(b)) if (b[name] !== undefined && !ignored.has(name)) count -= 1;
  return count === 0;
}

export const sameCanvasValue = (one: unknown, other: unknown): boolean => canvasValuesEqual(one, other);

/** The view and the time of the last change belong to each window; they are no difference between documents. */
export function sameCanvasDocument(one: CanvasDocument, other: CanvasDocument): boolean {
  return one === other || canvasValuesEqual(withoutOwnMembers(one), withoutOwnMembers(other));
}

/** Whether two lists hold the same nodes or edges in the same order, whatever these contain. */
export function sameOrder(one: readonly { id: string }[], other: readonly { id: string }[]): boolean {
  return one.length === other.length && one.every(({ id }, index) => id === other[index]!.id);
}

const withoutOwnMembers = ({ viewport: _view, lastModified: _time, ...rest }: CanvasDocument): JsonRecord =>
  rest;

const asJson = (value: unknown): unknown =>
  typeof value === 'number' && !Number.isFinite(value) ? null : value;
