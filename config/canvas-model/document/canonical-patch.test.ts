/*
 * Applies single operations and short lists of them to one shared document, and compares either
 * the new document or the code of the error. The helper `patch` catches what is thrown and returns
 * its message, so good and bad cases are checked the same way. Since every case starts from the
 * same `DOCUMENT`, a patch that wrote into it would spoil the ones after it; the last test
 * compares it with an earlier copy.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { applyCanonicalPatch } from './canonical-patch.ts';

const NODES = ['a', 'b'].map((id) => ({ id, type: 'clip', data: {} }));
/**
 * The names 'a/b' and '~1' can only be reached by escaped pointers.
 */
const DOCUMENT = {
  nodes: NODES,
  edges: [{ id: 'e', sourceNodeId: 'a', targetNodeId: 'b' }],
  settings: { 'a/b': 1, '~1': 2 },
  title: 'T',
};
const NEW = { id: 'c', type: 'clip' };

function patch(...operations: unknown[]): unknown {
  try {
    return applyCanonicalPatch(DOCUMENT, operations);
  } catch (error) {
    return (error as Error).message;
  }
}

test('adds, replaces and removes by pointer', () => {
  const appended = { ...DOCUMENT, nodes: [...NODES, NEW] };
  assert.deepEqual(patch({ op: 'add', path: '/nodes/-', value: NEW }), appended);
  // Index 2 equals the length of the list, so it appends just as '-' does.
  assert.deepEqual(patch({ op: 'add', path: '/nodes/2', value: NEW }), appended);
  assert.deepEqual(patch({ op: 'add', path: '/nodes/0', value: NEW }), {
    ...DOCUMENT,
    nodes: [NEW, ...NODES],
  });
  // '~1' stands for a slash and '~0' for a tilde, so 'a~1b' means 'a/b' and '~01' means '~1'.
  assert.deepEqual(
    patch({ op: 'replace', path: '/settings/a~1b', value: 3 }, { op: 'remove', path: '/settings/~01' }),
    { ...DOCUMENT, settings: { 'a/b': 3 } },
  );
  const blank = { nodes: [], edges: [] };
  // The second operation has to work on the document that the first one put in place.
  assert.deepEqual(
    patch({ op: 'replace', path: '', value: blank }, { op: 'add', path: '/title', value: 'New' }),
    { ...blank, title: 'New' },
  );
});

test('refuses with the code of the fault and leaves the document alone', () => {
  const before = structuredClone(DOCUMENT);
  // Removing node 'a' succeeds as an operation, but edge 'e' then has no source, which the
  // validation at the end reports. 'toString' and 'valueOf' are inherited, not members of the
  // document, so they count as missing.
  const cases: [string, unknown][] = [
    ['project_document_edge_invalid', { op: 'remove', path: '/nodes/0' }],
    ['project_patch_path_forbidden', { op: 'add', path: '/__proto__/x', value: 1 }],
    ['project_patch_path_forbidden', { op: 'add', path: '/settings/constructor', value: 1 }],
    ['project_patch_path_invalid', { op: 'add', path: 'title', value: 1 }],
    ['project_patch_operation_invalid', { op: 'move', path: '/title', from: '/x' }],
    ['project_patch_operation_invalid', { op: 'add', path: '/title' }],
    ['project_patch_root_remove_forbidden', { op: 'remove', path: '' }],
    ['project_patch_root_document_invalid', { op: 'add', path: '', value: [] }],
    ['project_patch_root_document_invalid', { op: 'replace', path: '', delta: [null] }],
    ['project_patch_target_missing', { op: 'replace', path: '/toString', value: 1 }],
    ['project_patch_target_missing', { op: 'add', path: '/valueOf/x', value: 1 }],
    ['project_patch_target_missing', { op: 'remove', path: '/nodes/-' }],
    ['project_patch_target_missing', { op: 'add', path: '/nodes/00/x', value: 1 }],
    ['project_patch_target_missing', { op: 'add', path: '/nodes/length/x', value: 1 }],
    ['project_patch_target_invalid', { op: 'add', path: '/title/x', value: 1 }],
    ...['3', '01', '+1', ' 1', ''].map((index): [string, unknown] => [
      'project_patch_array_index_invalid',
      { op: 'add', path: `/nodes/${index}`, value: NEW },
    ]),
  ];
  for (const [code, operation] of cases) assert.equal(patch(operation), code, JSON.stringify(operation));
  assert.equal(patch(), 'project_patch_operations_invalid');
  // One more than the 100 operations that are allowed.
  assert.equal(
    patch(...Array(101).fill({ op: 'add', path: '/title', value: '' })),
    'project_patch_operations_invalid',
  );
  assert.deepEqual(DOCUMENT, before);
});
