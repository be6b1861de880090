// Changes to a document as a list of operations, each addressed by a JSON Pointer.
import type { CanvasDocument } from './canvas-document.ts';
import { requireDocument } from './document-validator.ts';
import { clone, isObject, type JsonObject } from './json-values.ts';

export interface PatchedDocument {
  document: CanvasDocument;
  /** Its compact JSON, as the validator made it. */
  text: string;
}

/**
 * The upper bound on a single call; an empty list is refused too, so a call that succeeds has
 * applied at least one operation.
 */
const MAX_OPERATIONS = 100;
/**
 * As keys these lead to an object's prototype instead of its own data, so no path may contain them
 * at any depth.
 */
const FORBIDDEN_SEGMENTS = new Set(['__proto__', 'constructor', 'prototype']);
/**
 * Plain decimal without sign or leading zero: "0" and "10" pass, "01" and "-1" don't.
 */
const ARRAY_INDEX = /^(?:0|[1-9][0-9]*)$/;

/** All or nothing: a failure leaves no trace, and the document given is never changed. */
export function applyCanonicalPatch(document: unknown, operations: unknown): CanvasDocument {
  return applyCanonicalPatchWithText(document, operations).document;
}

/** The same, for callers that go on to store the text. */
export function applyCanonicalPatchWithText(document: unknown, operations: unknown): PatchedDocument {
  if (!Array.isArray(operations) || operations.length < 1 || operations.length > MAX_OPERATIONS) {
    throw new Error('project_patch_operations_invalid');
  }
  // Every write goes to this copy, so a throw at a later operation or in the final validation
  // simply drops it.
  let patched: unknown = clone(document);
  for (const operation of operations) {
    if (!isObject(operation) || !['add', 'replace', 'remove'].includes(operation.op as string)) {
      throw new Error('project_patch_operation_invalid');
    }
    const segments = patchPath(operation.path);
    // An empty path swaps the whole document, and the operations that follow address the new one.
    if (segments.length === 0) patched = rootDocument(operation);
    else applyBelowRoot(patched, segments, operation);
  }
  // Checked only after the last operation, so the steps in between may pass through states that
  // the validator would refuse.
  const text = requireDocument(patched);
  return { document: patched as CanvasDocument, text };
}

export function patchPath(path: unknown): string[] {
  if (typeof path !== 'string' || (path !== '' && !path.startsWith('/'))) {
    throw new Error('project_patch_path_invalid');
  }
  // "/nodes/0/a~1b" gives "nodes", "0", "a/b", and an empty path gives no segments. "~1" has to be
  // decoded before "~0": in the other order "~01" would end as "/" instead of "~1".
  const segments = path
    .split('/')
    .slice(1)
    .map((segment) => segment.replaceAll('~1', '/').replaceAll('~0', '~'));
  if (segments.some((segment) => FORBIDDEN_SEGMENTS.has(segment))) {
    throw new Error('project_patch_path_forbidden');
  }
  return segments;
}

function rootDocument(operation: JsonObject): JsonObject {
  if (operation.op === 'remove') throw new Error('project_patch_root_remove_forbidden');
  if (!isObject(operation.value)) throw new Error('project_patch_root_document_invalid');
  return clone(operation.value);
}

function applyBelowRoot(document: unknown, segments: string[], operation: JsonObject) {
  if (operation.op !== 'remove' && operation.value === undefined) {
    throw new Error('project_patch_operation_invalid');
  }
  const last = segments.at(-1)!;
  // Walks to the container of the last segment: for "/nodes/0/position/x" that is the position.
  // With a single segment it is the document itself.
  const parent = segments.slice(0, -1).reduce(step, document as JsonObject | unknown[]);
  if (Array.isArray(parent)) applyToList(parent, last, operation);
  else applyToObject(parent, last, operation);
}

function step(container: JsonObject | unknown[], segment: string): JsonObject | unknown[] {
  // Only own members and existing elements can be walked through, so "-" is good only as the last
  // segment.
  const exists = Array.isArray(container)
    ? ARRAY_INDEX.test(segment) && Number(segment) < container.length
    : Object.hasOwn(container, segment);
  if (!exists) throw targetMissing();
  const next = (container as JsonObject)[segment];
  if (typeof next !== 'object' || next === null) throw new Error('project_patch_target_invalid');
  return next as JsonObject | unknown[];
}

function applyToList(list: unknown[], segment: string, operation: JsonObject) {
  // In a list of three, "-" and "3" both give 3, the place after the end, which only an add may
  // use; "01" gives -1 and is refused.
  const index = segment === '-' ? list.length : ARRAY_INDEX.test(segment) ? Number(segment) : -1;
  if (index < 0 || index > list.length) throw new Error('project_patch_array_index_invalid');
  if (operation.op === 'add') {
    // Copied so that the document shares no objects with the operation that the caller still
    // holds.
    list.splice(index, 0, clone(operation.value));
    return;
  }
  if (index === list.length) throw targetMissing();
  if (operation.op === 'replace') list[index] = clone(operation.value);
  else list.splice(index, 1);
}

function applyToObject(object: JsonObject, member: string, operation: JsonObject) {
  // An add may overwrite a member that exists, while replace and remove need one.
  if (operation.op !== 'add' && !Object.hasOwn(object, member)) throw targetMissing();
  if (operation.op === 'remove') delete object[member];
  else object[member] = clone(operation.value);
}

function targetMissing() {
  return new Error('project_patch_target_missing');
}
