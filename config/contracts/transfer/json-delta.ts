// The change from one JSON value to another as a short list of operations, so that a large value the receiver
// already holds need not be sent again.
import { equalJson, isCount } from '../json-values.ts';
import {
  type Container,
  isPlainObject,
  isUnsafeName,
  MAX_PATH_DEPTH,
  requirePlainJson,
} from '../values/plain-json.ts';

export { MAX_PATH_DEPTH };
/**
 * Holds for both sides: making a longer delta gives null, applying one throws.
 */
export const MAX_OPERATIONS = 2048;

/**
 * A string names a member of an object, a number an element of a list. The empty path is the whole
 * value.
 */
export type JsonPath = (string | number)[];

export type JsonStateDeltaOperation =
  | { op: 'set'; path: JsonPath; value: unknown }
  | { op: 'remove'; path: JsonPath }
  | { op: 'splice'; path: JsonPath; index: number; deleteCount: number; items: unknown[] };

/**
 * Leaves the recursion of `compare` at once; `createJSONDelta` turns it into null, so callers
 * don't see it.
 */
class TooManyOperations extends Error {}

/** The operations that turn `before` into `after`, or null when the whole value must be sent. */
export function createJSONDelta(before: unknown, after: unknown): JsonStateDeltaOperation[] | null {
  try {
    requirePlainJson(before);
    requirePlainJson(after);
  } catch {
    return null;
  }
  const operations: JsonStateDeltaOperation[] = [];
  const add = (operation: JsonStateDeltaOperation): void => {
    // Asked before the push, so exactly 2048 operations still pass.
    if (operations.length === MAX_OPERATIONS) throw new TooManyOperations();
    operations.push(operation);
  };
  try {
    compare(before, after, [], add);
    return operations;
  } catch (error) {
    if (error instanceof TooManyOperations) return null;
    throw error;
  }
}

type Add = (operation: JsonStateDeltaOperation) => void;

/**
 * Walks both values together and adds operations in the order in which they must be applied.
 * Objects are compared by name, so another order of the same members gives no operation.
 */
function compare(before: unknown, after: unknown, path: JsonPath, add: Add): void {
  // Also skips a whole subtree when both values share the object.
  if (before === after) return;
  if (Array.isArray(before) && Array.isArray(after)) {
    if (before.length !== after.length) {
      add(spliceBetween(before, after, path));
      return;
    }
    for (let index = 0; index < after.length; index += 1) {
      compare(before[index], after[index], [...path, index], add);
    }
    return;
  }
  // A scalar, or a container of another kind, is replaced whole. At the root the path is empty,
  // and the operation replaces everything.
  if (!isPlainObject(before) || !isPlainObject(after)) {
    add({ op: 'set', path, value: after });
    return;
  }
  for (const name of Object.keys(before)) {
    if (!Object.hasOwn(after, name)) add({ op: 'remove', path: [...path, name] });
  }
  for (const [name, value] of Object.entries(after)) {
    if (Object.hasOwn(before, name)) compare(before[name], value, [...path, name], add);
    else add({ op: 'set', path: [...path, name], value });
  }
}

/**
 * Finds the equal start and the equal end; what lies between is deleted and inserted in one go. An
 * element there is sent whole, even if little in it changed.
 */
function spliceBetween(before: unknown[], after: unknown[], path: JsonPath): JsonStateDeltaOperation {
  const shorter = Math.min(before.length, after.length);
  let index = 0;
  while (index < shorter && equalJson(before[index], after[index])) index += 1;
  let suffix = 0;
  // The end may not reach into the start already counted. From [1, 1] to [1, 1, 1] the start takes
  // 2 and leaves 0 for the end; without the bound the end would take 2 as well, and `deleteCount`
  // would be -2.
  while (suffix < shorter - index && equalJson(before.at(-1 - suffix), after.at(-1 - suffix))) suffix += 1;
  return {
    op: 'splice',
    path,
    index,
    deleteCount: before.length - index - suffix,
    items: after.slice(index, after.length - suffix),
  };
}

/** The value after the operations. The base is never changed; what no operation touches is shared with it. */
export function applyJSONDelta(base: unknown, operations: unknown): unknown {
  if (!Array.isArray(operations) || operations.length > MAX_OPERATIONS || !isCleanList(operations)) {
    throw new Error('Invalid JSON delta operations');
  }
  let value = base;
  const owned: Owned = new Set();
  // Each path is looked up in the value that the operations before it left, so their order
  // matters. If one throws, no partial result gets out.
  for (const operation of operations) value = applyOperation(value, requireOperation(operation), owned);
  return value;
}

/** The containers made in this call. Each is copied once, however many operations change it. */
type Owned = Set<unknown>;

const FIELDS: Record<string, readonly string[]> = {
  set: ['op', 'path', 'value'],
  remove: ['op', 'path'],
  splice: ['op', 'path', 'index', 'deleteCount', 'items'],
};

/**
 * Looks at the descriptors before it reads a member, so that no getter runs. `Reflect.ownKeys`
 * also brings up symbols and hidden members, which are refused.
 */
function requireOperation(operation: unknown): JsonStateDeltaOperation {
  if (!isPlainObject(operation)) throw new Error('Invalid JSON delta operation');
  const names = Reflect.ownKeys(operation);
  const plain = names.every((name) => {
    const member = Object.getOwnPropertyDescriptor(operation, name);
    return typeof name === 'string' && member?.enumerable && !member.get && !member.set;
  });
  if (!plain) throw new Error('Invalid JSON delta operation fields');
  requirePath(operation.path);
  const fields =
    typeof operation.op === 'string' && Object.hasOwn(FIELDS, operation.op) && FIELDS[operation.op];
  // Equal numbers of names, with every expected one present, leave no room for a further member.
  if (!fields || names.length !== fields.length || !fields.every((name) => Object.hasOwn(operation, name))) {
    throw new Error('Invalid JSON delta operation fields');
  }
  return operation as unknown as JsonStateDeltaOperation;
}

function requirePath(path: unknown): void {
  if (!Array.isArray(path) || path.length > MAX_PATH_DEPTH || !isCleanList(path)) {
    throw new Error('Invalid JSON delta path');
  }
  for (const step of path) {
    if (isUnsafeName(step) || (typeof step !== 'string' && !isCount(step)))
      throw new Error('Unsafe JSON delta path');
  }
}

function applyOperation(root: unknown, operation: JsonStateDeltaOperation, owned: Owned): unknown {
  const { path } = operation;
  if (operation.op === 'splice') {
    const { index, deleteCount, items } = operation;
    requirePlainJson(items);
    if (!Array.isArray(items) || !isCount(index) || !isCount(deleteCount)) {
      throw new Error('Invalid JSON delta splice');
    }
    return replaceAt(root, path, owned, (list) => {
      // An index equal to the length is allowed and appends. For [1] with index 1 and
      // `deleteCount` 1, nothing is left to delete (1 > 0), so it throws.
      if (!Array.isArray(list) || index > list.length || deleteCount > list.length - index) {
        throw new Error('JSON delta splice exceeds array');
      }
      return [...list.slice(0, index), ...structuredClone(items), ...list.slice(index + deleteCount)];
    });
  }
  const last = path.at(-1);
  if (operation.op === 'set') {
    requirePlainJson(operation.value);
    // A copy, so that the result shares no object with the operations.
    const value = structuredClone(operation.value);
    if (last === undefined) return value;
    return replaceAt(root, path.slice(0, -1), owned, (parent) => {
      // An object may gain a new name by `set`, but a list only has existing elements replaced; it
      // grows and shrinks by `splice`.
      const fits = Array.isArray(parent)
        ? typeof last === 'number' && last < parent.length
        : isPlainObject(parent) && typeof last === 'string';
      if (!fits) throw new Error('Invalid JSON delta set target');
      return withChild(parent as Container, last, value, owned);
    });
  }
  if (last === undefined) throw new Error('Cannot remove JSON delta root');
  return replaceAt(root, path.slice(0, -1), owned, (parent) => {
    if (!isPlainObject(parent) || typeof last !== 'string' || !Object.hasOwn(parent, last)) {
      throw new Error('Invalid JSON delta remove target');
    }
    const rest = ownCopyOf(parent, owned) as Record<string, unknown>;
    delete rest[last];
    return rest;
  });
}

/** Replaces what stands at the path, copying only the containers on the way. */
function replaceAt(
  root: unknown,
  path: JsonPath,
  owned: Owned,
  change: (value: unknown) => unknown,
  depth = 0,
): unknown {
  // The change is made first, at the end of the path; the containers above it are copied on the
  // way back. With path ['a', 'b'], `a` gets its new member `b`, then the root its new `a`.
  if (depth === path.length) return change(root);
  const step = path[depth] as string | number;
  const child = childAt(root, step);
  return withChild(root as Container, step, replaceAt(child, path, owned, change, depth + 1), owned);
}

/**
 * The kind of step must fit the container: '0' doesn't lead into a list, nor 0 into an object.
 */
function childAt(container: unknown, step: string | number): unknown {
  const found = Array.isArray(container)
    ? typeof step === 'number' && step < container.length
    : isPlainObject(container) && typeof step === 'string' && Object.hasOwn(container, step);
  if (!found) throw new Error('JSON delta path does not exist');
  const member = Object.getOwnPropertyDescriptor(container, step);
  if (member?.get || member?.set) throw new Error('JSON delta path contains an accessor');
  return member?.value;
}

function withChild(container: Container, step: string | number, value: unknown, owned: Owned): Container {
  const copy = ownCopyOf(container, owned);
  (copy as Record<string | number, unknown>)[step] = value;
  return copy;
}

function ownCopyOf(container: Container, owned: Owned): Container {
  // Made in this call, so it can be changed in place without touching the base.
  if (owned.has(container)) return container;
  for (const member of Object.values(Object.getOwnPropertyDescriptors(container))) {
    if (member.get || member.set) throw new Error('JSON delta parent contains an accessor');
  }
  // Copies one level only. The children stay shared with the base until a path leads through them,
  // so writing into them directly would change the base.
  const copy = Array.isArray(container) ? [...container] : { ...container };
  owned.add(copy);
  return copy;
}

/** A list without holes, further members or computed elements. */
function isCleanList(list: unknown[]): boolean {
  // The one more is `length`, which every list has as its own name. [1, , 3] has three names where
  // four are expected, so a hole is noticed.
  const names = Reflect.ownKeys(list);
  return (
    names.length === list.length + 1 &&
    list.every((_, index) => !Object.getOwnPropertyDescriptor(list, index)?.get)
  );
}
