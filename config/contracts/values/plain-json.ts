// What counts as plain JSON where values travel as differences.

export const MAX_PATH_DEPTH = 128;
/**
 * JSON.parse makes an own member of "__proto__", but assigning to that name on an ordinary object
 * sets its prototype instead.
 */
const UNSAFE_NAMES = new Set(['__proto__', 'prototype', 'constructor']);

export type Container = unknown[] | Record<string, unknown>;

export const isUnsafeName = (name: unknown): boolean => typeof name === 'string' && UNSAFE_NAMES.has(name);

export function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return false;
  const prototype = Object.getPrototypeOf(value);
  // Another realm has its own Object.prototype, so identity isn't enough: what counts is that
  // nothing stands above it. An instance of an ordinary class has one step more and is refused.
  return prototype === null || prototype === Object.prototype || Object.getPrototypeOf(prototype) === null;
}

/** Fails unless the value is null, a boolean, a text, a finite number, or lists and objects of these. */
export function requirePlainJson(root: unknown): void {
  const accepted = new Set<unknown>();
  // Holds the containers from the root down to the one being visited. Meeting one again is a
  // cycle, while one that two members share has left this set and is found in `accepted`.
  const above = new Set<unknown>();

  function visit(value: unknown, depth: number): void {
    if (value === null || typeof value === 'string' || typeof value === 'boolean') return;
    if (typeof value === 'number' && Number.isFinite(value)) return;
    const container = Array.isArray(value) || isPlainObject(value);
    // The root has depth 0, so a container at 128 passes and one at 129 fails.
    if (!container || depth > MAX_PATH_DEPTH || above.has(value))
      throw new Error('Unsupported JSON delta value');
    if (accepted.has(value)) return;
    above.add(value);
    // Must come before the children are read: it refuses getters, which Object.values would run.
    requirePlainMembers(value as Container);
    for (const child of Array.isArray(value) ? value : Object.values(value as object))
      visit(child, depth + 1);
    above.delete(value);
    accepted.add(value);
  }

  visit(root, 0);
}

function requirePlainMembers(container: Container): void {
  if (Object.getOwnPropertySymbols(container).length) throw new Error('Unsupported JSON delta symbol');
  const names = Object.keys(container);
  // [1,,3] has length 3 but two names. An extra name can make up for a hole; then `visit` fails on
  // the undefined it meets there.
  if (Array.isArray(container) && names.length !== container.length) {
    throw new Error('Unsupported sparse or decorated JSON array');
  }
  for (const name of names) {
    const member = Object.getOwnPropertyDescriptor(container, name);
    // As plain data the name may stay; JSON.stringify would call a function.
    if (name === 'toJSON' && (member?.get || typeof member?.value === 'function')) {
      throw new Error('Unsupported JSON delta serializer');
    }
    if (!member || member.get || member.set || (!Array.isArray(container) && isUnsafeName(name))) {
      throw new Error('Unsupported JSON delta property');
    }
  }
}
