/*
 * Holds a small declared structure against one invented file, first where they agree and then
 * where nearly everything differs. The second test gives the validator one broken rule at a time
 * and looks at the field that the failure names.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failureOf } from '../../failure.ts';
import { matchWeightStructure, validateWeightInspection } from './weight-structure.ts';

/**
 * Letters rather than digits, so that the upper-case form is a different text.
 */
const digest = 'a'.repeat(64);
const summary = {
  format: 'safetensors',
  headerSha256: digest,
  headerBytes: 99,
  tensorCount: 1,
  size: 100,
  dtypeCounts: { F16: 1 },
  unknownDtypes: [],
};
const header = { up: { dtype: 'F16', shape: [2, 3] } };

test('a file differs from its declaration in everything that is told', () => {
  const match = (rule: object, found = {}) =>
    matchWeightStructure({ format: 'safetensors', ...rule }, header, { ...summary, ...found });
  // A digest may be declared in upper case, and a type declared with 0 agrees with a file that
  // lacks it.
  assert.deepEqual(match({ headerSha256: digest.toUpperCase(), dtypeCounts: { F16: 1, F32: 0 } }), []);
  assert.deepEqual(match({ requiredTensors: [{ name: 'up', shape: [2, 3], dtypes: ['F16'] }] }), []);
  // The order is that of the checks in the matcher. The F16 tensor that the rule doesn't mention
  // raises no issue of its own, and the shape [3, 2] is not [2, 3].
  assert.deepEqual(
    match(
      {
        format: 'gguf',
        headerSha256: 'b'.repeat(64),
        tensorCount: 2,
        dtypeCounts: { F32: 1 },
        requiredTensors: [{ name: 'toString' }, { name: 'up', shape: [3, 2] }],
      },
      { unknownDtypes: ['F4'] },
    ),
    [
      'format_mismatch',
      'unknown_dtype',
      'header_mismatch',
      'tensor_count_mismatch',
      'dtype_count_mismatch:F32',
      'tensor_missing:toString',
      'tensor_mismatch:up',
    ],
  );
});

test('a declaration names its first fault', () => {
  // Two values lie one above their limit: 257 tensors where 256 are allowed, and a count of 100001
  // where 100000 is the most.
  const cases: [field: string, rule: object][] = [
    ['format', []],
    ['headerSha256', { headerSha256: 'a' }],
    ['tensorCount', { tensorCount: 0 }],
    ['requiredTensors', { requiredTensors: Array(257).fill({ name: 'a' }) }],
    ['tensor.shape', { requiredTensors: [{ name: 'a', shape: [-1] }] }],
    ['tensor.dtypes', { requiredTensors: [{ name: 'a', dtypes: [] }] }],
    ['dtypeCount', { dtypeCounts: { F16: 100001 } }],
  ];
  for (const [field, rule] of cases) {
    // The list goes in as it is, since spreading it into an object would make it a valid rule.
    const given = Array.isArray(rule) ? rule : { format: 'safetensors', ...rule };
    assert.throws(
      () => validateWeightInspection(given),
      (error) => {
        return failureOf(error).values.field === `inspection.${field}`;
      },
    );
  }
});
