/*
 * Pins which package descriptions `validateAdapterPackage` takes, and how loosely
 * `packageMetadataMatches` compares. The first two tests lay one change at a time over a valid
 * description, so that a refusal can be traced to that change. The last feeds pairs of values
 * straight to the comparison.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { packageMetadataMatches, validateAdapterPackage } from './adapter-package.ts';

const model = { path: 'transformer', role: 'model', weights: ['model.safetensors'] };
/**
 * The changes are spread last and replace whole members: a case with its own `components` has to
 * repeat `model`, unless its absence is what is tested.
 */
const facts = (changes: object = {}) => ({
  schemaVersion: 1,
  metadata: [{ path: 'model_index.json', values: { _class_name: 'Pipeline' } }],
  components: [model],
  ...changes,
});
const holding = (value: unknown) => ({ metadata: [{ path: 'a.json', values: { value } }] });
/**
 * `values` is level 1, so the objects of `nested(7)` take levels 2 to 8, the deepest allowed;
 * `nested(8)` reaches 9 and is refused.
 */
const nested = (levels: number): unknown => (levels === 0 ? 1 : { a: nested(levels - 1) });

test('a package is described by its folders, weights and metadata', () => {
  // `transformer_2` is not inside `transformer`, because paths are compared with a slash at their
  // end.
  const accepted: object[] = [
    { components: [model, { path: 'transformer_2', role: 'vae', weights: ['a.gguf'] }] },
    { requiredFiles: ['tokenizer/merges.txt'] },
    holding('x'.repeat(512)),
    holding(nested(7)),
    { metadata: Array(16).fill({ path: 'a.json', values: { a: 1 } }) },
  ];
  for (const changes of accepted) {
    const given = facts(changes);
    assert.deepEqual(validateAdapterPackage(given), given);
  }
  assert.equal(validateAdapterPackage(undefined), undefined);
});

test('a package that could not be told from others, or leads out of its folder, is refused', () => {
  // `JSON.parse` makes `__proto__` a key of its own; in an object literal it would leave no key to
  // refuse.
  const refused: object[] = [
    { schemaVersion: 2 },
    { notes: '' },
    { components: [{ ...model, role: 'vae' }] },
    { components: [model, { ...model, path: 'other' }] },
    { components: [model, { path: 'transformer/vae', role: 'vae', weights: ['a.bin'] }] },
    { components: [{ path: 'transformer/deep', role: 'vae', weights: ['a.bin'] }, model] },
    { components: [{ ...model, weights: ['deep/a.bin'] }] },
    { components: [{ ...model, weights: ['a.BIN'] }] },
    { components: [{ ...model, path: '../transformer' }] },
    { components: [{ ...model, path: 'trans*' }] },
    { requiredFiles: ['/etc/passwd'] },
    { metadata: [{ path: 'a.yaml', values: { a: 1 } }] },
    { metadata: [{ path: 'a.json', values: {} }] },
    holding(nested(8)),
    holding(Number.NaN),
    holding(JSON.parse('{"__proto__": 1}')),
    holding({ '1st': 1 }),
  ];
  for (const changes of refused) {
    assert.throws(() => validateAdapterPackage(facts(changes)), /^Error: model_adapter_package_invalid$/);
  }
});

test('metadata may say more than is expected of it, but nothing else', () => {
  // Objects may have extra members, but arrays must agree in length.
  const cases: [matches: boolean, actual: unknown, expected: unknown][] = [
    [true, { a: 1, b: 2 }, { a: 1 }],
    [true, { b: 2 }, {}],
    [false, [], {}],
    [false, { a: [1, 2, 3] }, { a: [1, 2] }],
    [false, { a: '1' }, { a: 1 }],
    [false, {}, { toString: null }],
    [false, {}, null],
  ];
  for (const [matches, actual, expected] of cases) {
    assert.equal(packageMetadataMatches(actual, expected), matches, JSON.stringify([actual, expected]));
  }
});
