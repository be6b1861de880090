/*
 * Holds modelNodeFailureCode against a table of errors, and changes one valid receipt or its node
 * a little at a time to see when editing is refused.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  canReturnToModelPreparationEditing,
  modelNodeFailureCode,
  validModelNodeFailure,
} from './model-node-failure.ts';

test('every error has a code that says what kind it is', () => {
  // The near misses matter most: 'abc' and 'ABC' are one character too short for a code,
  // 'timeouts' has no word end after 'timeout', and the lower-case 'memory' is no adapter code, so
  // the prefix before it is taken instead.
  const cases: [error: unknown, code: string][] = [
    [undefined, 'MODEL_NODE_PREPARATION_FAILED'],
    [{ code: 'ENOENT', message: 'x' }, 'ENOENT'],
    [{ code: 'abc', message: 'FULL_DISK: x' }, 'FULL_DISK'],
    [Object.assign(new Error('x'), { name: 'AbortError' }), 'MEDIA_SERVICE_REQUEST_TIMEOUT'],
    ['it has timed out here', 'MEDIA_SERVICE_REQUEST_TIMEOUT'],
    ['the timeouts are long', 'MODEL_NODE_PREPARATION_FAILED'],
    ["Error invoking remote method 'x': Error: MODEL_PRODUCT_UNAVAILABLE: gone", 'MODEL_PRODUCT_UNAVAILABLE'],
    ['model_adapter_generation_failed:OUT_OF_MEMORY (8 GB)', 'OUT_OF_MEMORY'],
    ['model_adapter_generation_failed:memory', 'model_adapter_generation_failed'],
    ['ABC: x', 'MODEL_NODE_PREPARATION_FAILED'],
  ];
  for (const [error, code] of cases) assert.equal(modelNodeFailureCode(error), code);
});

test('a node may be edited again only when nothing of its generation is left anywhere', () => {
  const receipt = { nodeId: 'a', operation: 'generate', phase: 'preparation', code: 'FULL_DISK' };
  const node = (more: object, failure: object = receipt) => ({
    status: 'failed',
    generationFailure: { status: 'preparation', nodeFailure: failure },
    ...more,
  });
  assert.equal(canReturnToModelPreparationEditing(node({})), true);
  assert.equal(canReturnToModelPreparationEditing(node({ promptId: 'x' })), false);
  assert.equal(canReturnToModelPreparationEditing(node({}, { ...receipt, runId: 'x' })), false);
  // Each breaks one rule: an unknown field, a space at the end, 161 characters where 160 are
  // allowed, and nine issues where eight are.
  for (const wrong of [
    { more: 1 },
    { nodeId: 'a ' },
    { code: 'x'.repeat(161) },
    { issues: Array(9).fill({ code: 'x' }) },
  ]) {
    assert.equal(validModelNodeFailure({ ...receipt, ...wrong }), false);
  }
});
