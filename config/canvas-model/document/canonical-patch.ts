// Changes to a document as a list of operations, each addressed by a JSON Pointer.
import type { CanvasDocument } from '../../contracts/canvas-document.ts';
import { clone, isObject, type JsonObject } from '../../contracts/json-values.ts';
import { applyDocumentDelta, type DocumentDelta } from '../../contracts/transfer/document-delta.ts';
import { requireDocument } from './document-validator.ts';

type Container = JsonObject | unknown[];

/**
 * Inclusive: 100 operations pass, 101 are refused, and so is an empty list.
 */
const MAX_OPERATIONS = 100;
/**
 * These names lead to an object's prototype instead of to data: assigning to `__proto__` would
 * replace the prototype and add no member.
 */
const FORBIDDEN_SEGMENTS = new Set(['__proto__', 'constructor', 'prototype']);
/**
 * Plain decimal without leading zeros, so that each position has one spelling: '0' and '12' match,
 * '01', '+1' and '-' don't.
 */
const ARRAY_INDEX = /^(?:0|[1-9][0-9]*)$/;

/**
 * All or nothing: a failure leaves no trace, and the document given is never changed. The answer shares with it
 * whatever no operation touched, so that a small edit of a large canvas stays cheap.
 */
export function applyCanonicalPatch(document: unknown, operations: unknown): CanvasDocument {
  // Only the final state is validated, so steps in between may break a rule: a node can be removed
  // before the edge that ends in it.
  const patched = patchWithoutValidation(document, operations);
  requireDocument(patched);
  return patched;
}

/** For callers that validate the answer themselves, since they need the text that this gives. */
export function patchWithoutValidation(document: unknown, operations: unknown): CanvasDocument {
  if (!Array.isArray(operations) || operations.length < 1 || operations.length > MAX_OPERATIONS) {
    throw new Error('project_patch_operations_invalid');
  }
  // The containers copied during this call. They may be written to; everything else may still
  // belong to the caller's document.
  const owned = new Set<unknown>();
  let patched = document;
  for (const operation of operations) {
    if (!isObject(operation) || !['add', 'replace', 'remove'].includes(operation.op as string)) {
      throw new Error('project_patch_operation_invalid');
    }
    const segments = patchPath(operation.path);
    patched =
      segments.length === 0
        ? rootDocument(operation, patched)
        : applyBelowRoot(patched, segments, operation, owned);
  }
  return patched as CanvasDocument;
}

/**
 * Splits a pointer into its names: '/nodes/0' gives 'nodes' and '0', and the empty path, which
 * means the whole document, gives an empty list.
 */
export function patchPath(path: unknown): string[] {
  if (typeof path !== 'string' || (path !== '' && !path.startsWith('/'))) {
    throw new Error('project_patch_path_invalid');
  }
  // '~1' has to be replaced before '~0'. The other way round, '~01' would first become '~1' and
  // then a slash.
  const segments = path
    .split('/')
    .slice(1)
    .map((segment) => segment.replaceAll('~1', '/').replaceAll('~0', '~'));
  // Checked after unescaping, on the names that will really be used.
  if (segments.some((segment) => FORBIDDEN_SEGMENTS.has(segment))) {
    throw new Error('project_patch_path_forbidden');
  }
  return segments;
}

function rootDocument({ op, value, delta }: JsonObject, before: unknown): JsonObject {
  if (op === 'remove') throw new Error('project_patch_root_remove_forbidden');
  // A delta takes precedence over a value and is applied to the document as the operations before
  // it left it.
  if (Array.isArray(delta)) return changedDocument(before as CanvasDocument, clone(delta));
  if (!isObject(value)) throw new Error('project_patch_root_document_invalid');
  return clone(value);
}

function changedDocument(before: CanvasDocument, delta: DocumentDelta): JsonObject {
  // Whatever goes wrong in the delta is reported under one code, the same as for a value that
  // isn't an object.
  try {
    return applyDocumentDelta(before, delta);
  } catch {
    throw new Error('project_patch_root_document_invalid');
  }
}

function applyBelowRoot(
  document: unknown,
  segments: string[],
  operation: JsonObject,
  owned: Set<unknown>,
): unknown {
  // `null` is a value and may be stored; only a missing one is refused.
  if (operation.op !== 'remove' && operation.value === undefined) {
    throw new Error('project_patch_operation_invalid');
  }
  // Walks from the root to the parent of the target, copies each container on the way and hangs
  // the copy into its copied parent. For '/nodes/0/data/x' that is the root, the list, one node
  // and its data; the other nodes stay shared.
  const root = ownCopyOf(document as Container, owned);
  let parent = root;
  for (const segment of segments.slice(0, -1)) {
    const child = ownCopyOf(childAt(parent, segment), owned);
    (parent as JsonObject)[segment] = child;
    parent = child;
  }
  const last = segments.at(-1)!;
  if (Array.isArray(parent)) applyToList(parent, last, operation);
  else applyToObject(parent, last, operation);
  return root;
}

/** Each container is copied once, however many operations change it. */
function ownCopyOf(container: Container, owned: Set<unknown>): Container {
  // Two additions to '/nodes' copy the list once: the second finds the copy in `owned` and writes
  // into it.
  if (owned.has(container)) return container;
  const copy = Array.isArray(container) ? [...container] : { ...container };
  owned.add(copy);
  return copy;
}

function childAt(container: Container, segment: string): Container {
  // Only own members and existing positions can be passed through. So '-', 'length' and '00' lead
  // nowhere in a list, nor do inherited names in an object.
  const exists = Array.isArray(container)
    ? ARRAY_INDEX.test(segment) && Number(segment) < container.length
    : Object.hasOwn(container, segment);
  if (!exists) throw targetMissing();
  const child = (container as JsonObject)[segment];
  if (typeof child !== 'object' || child === null) throw new Error('project_patch_target_invalid');
  return child as Container;
}

function applyToList(list: unknown[], segment: string, operation: JsonObject) {
  // In a list of two, '-' and '2' both mean the place after the end. Adding there appends,
  // replacing or removing finds no target, and '3' is no valid index for any operation.
  const index = segment === '-' ? list.length : ARRAY_INDEX.test(segment) ? Number(segment) : -1;
  if (index < 0 || index > list.length) throw new Error('project_patch_array_index_invalid');
  if (operation.op === 'add') {
    // The value is cloned, so the document shares nothing with the operation.
    list.splice(index, 0, clone(operation.value));
    return;
  }
  if (index === list.length) throw targetMissing();
  if (operation.op === 'replace') list[index] = clone(operation.value);
  else list.splice(index, 1);
}

function applyToObject(object: JsonObject, member: string, operation: JsonObject) {
  // `add` also overwrites a member that exists. Only `replace` and `remove` need it to be there.
  if (operation.op !== 'add' && !Object.hasOwn(object, member)) throw targetMissing();
  if (operation.op === 'remove') delete object[member];
  else object[member] = clone(operation.value);
}

function targetMissing() {
  return new Error('project_patch_target_missing');
}
