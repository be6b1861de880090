/*
 * Checks which approval categories a call falls into, by a table of method, parameters and
 * expected result. The order within a result counts, since deepEqual compares arrays by position.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { approvalCategories } from './approval-categories.ts';

test('what is asked about is told by kind', () => {
  // For scene.edit twenty moves need the user's word; slice(1) below leaves nineteen, which don't.
  const many = (op: string) => Array.from({ length: 20 }, (_, index) => ({ op, nodeId: `${index}` }));
  const both = { operations: [...many('moveNode'), ...many('delete_node')] };
  const cases: [method: string, params: object, expected: readonly string[]][] = [
    ['canvas.get', {}, []],
    ['canvas.edit', { operations: many('moveNode') }, []],
    ['canvas.edit', both, ['batch-delete']],
    ['scene.edit', both, ['batch-delete', 'batch-move']],
    ['scene.edit', { operations: many('moveNode').slice(1) }, []],
    ['workspace.remove', { path: 'a' }, ['batch-delete']],
    ['bank.pay', { operations: many('moveNode') }, ['tool:bank.pay']],
  ];
  for (const [method, params, expected] of cases) {
    assert.deepEqual(approvalCategories(method, params as never), expected, method);
  }
});
