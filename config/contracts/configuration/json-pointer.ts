// Places in a JSON value: "/roots/2/path". "~1" stands for "/" in a name and "~0" for "~".
import { failure } from '../failure.ts';
import { isObject } from '../json-values.ts';
import { isUnsafeName } from '../values/plain-json.ts';

/** The names on the way. The empty pointer is the whole value. */
export function pointerSegments(pointer: unknown): string[] {
  if (pointer === '') return [];
  if (typeof pointer !== 'string' || !pointer.startsWith('/') || /~(?![01])/.test(pointer)) {
    throw failure('CONFIGURATION_POINTER_INVALID');
  }
  const segments = pointer.slice(1).split('/');
  const names = segments.map((segment) => segment.replaceAll('~1', '/').replaceAll('~0', '~'));
  if (names.some(isUnsafeName)) throw failure('CONFIGURATION_POINTER_PROTECTED');
  return names;
}

export const pointerTo = (parent: string, name: string | number): string =>
  `${parent}/${String(name).replaceAll('~', '~0').replaceAll('/', '~1')}`;

/** The place that a segment means in a list; "-" is the one after the last. */
export function listIndex(segment: string, { length, mayAppend }: { length: number; mayAppend: boolean }) {
  if (mayAppend && segment === '-') return length;
  if (!/^(?:0|[1-9]\d*)$/.test(segment)) throw failure('CONFIGURATION_POINTER_INDEX_INVALID');
  const index = Number(segment);
  if (index >= length + (mayAppend ? 1 : 0)) throw failure('CONFIGURATION_POINTER_NOT_FOUND');
  return index;
}

export function readConfigurationPointer(value: unknown, pointer: string): unknown {
  let found = value;
  for (const name of pointerSegments(pointer)) {
    if (Array.isArray(found)) found = found[listIndex(name, { length: found.length, mayAppend: false })];
    else if (isObject(found) && Object.hasOwn(found, name)) found = found[name];
    else throw failure('CONFIGURATION_POINTER_NOT_FOUND');
  }
  return found;
}
