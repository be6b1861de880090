/*
 * Checks how a user's changes are laid over the shipped registry of model products. Whole records
 * replace or extend shipped ones through the two merge functions, while patches change single
 * fields along a path. The last test goes the other way and derives such patches from a stored and
 * an edited record. All cases but that one start from the same example registry.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { failureOf } from '../failure.ts';
import { mergeModelProductConfigurations, mergeModelProductOverrides } from './product-merge.ts';
import { exampleRegistry } from './registry/example-registry.ts';
import { applyModelProductRecordPatches, modelProductRecordFieldPatches } from './registry/record-patches.ts';

/**
 * The least that overrides consist of here: a version and a revision, without any records.
 */
const part = { schemaVersion: 2, revision: 7 };
const refusedWith = (field: string) => (error: unknown) => failureOf(error).values.field === field;

test('the user’s records take the places of the shipped ones', () => {
  const shipped = { ...exampleRegistry(), bundledFragments: ['more.json'] };
  const renamed = { ...shipped.products[0], label: 'Mine' };
  // The new product points to a weight that the shipped registry lacks, which is why the overrides
  // bring that artifact too.
  const added = { ...renamed, id: 'own', primaryArtifactId: 'own-weight' };
  const weight = { ...shipped.artifacts[0], id: 'own-weight' };
  const merged = mergeModelProductConfigurations(shipped, {
    products: [added, renamed],
    artifacts: [weight],
    ...part,
  });
  // The overrides name the new product first, yet "painter" keeps its shipped place and the new
  // one goes to the end.
  assert.deepEqual(
    merged.products.map(({ id, label }) => [id, label]),
    [
      ['painter', 'Mine'],
      ['retired', 'Product retired'],
      ['own', 'Mine'],
    ],
  );
  // Compares names and their order. The shipped bundledFragments must not appear in the result.
  assert.deepEqual(Object.keys(merged), [
    'schemaVersion',
    'revision',
    'disabledProductIds',
    'artifacts',
    'capabilityProfiles',
    'componentSets',
    'executionProfiles',
    'loras',
    'products',
    'aliases',
  ]);
});

test('what ships disabled stays so until the user says otherwise', () => {
  const disabled = (overrides?: unknown) =>
    mergeModelProductConfigurations(exampleRegistry(), overrides).disabledProductIds;
  assert.deepEqual(disabled(), ['retired']);
  assert.deepEqual(disabled(part), ['retired']);
  // Null counts like an absent list and keeps the shipped choice; an empty list is a choice of its
  // own and enables everything.
  assert.deepEqual(disabled({ ...part, disabledProductIds: null }), ['retired']);
  assert.deepEqual(disabled({ ...part, disabledProductIds: [] }), []);
});

test('a partial change keeps what it does not name', () => {
  const { products, loras } = exampleRegistry();
  const current = { ...part, products: [products[0]], loras };
  const merged = mergeModelProductOverrides(current, {
    schemaVersion: 2,
    revision: 8,
    products: [products[1]],
  });
  // The products of both sides are joined, the new revision replaces the old one, and the loras
  // stay because the change doesn't mention them.
  assert.deepEqual(merged, { schemaVersion: 2, revision: 8, products, loras });
});

test('fields of a record change alone, and only along a path that exists', () => {
  const shipped = exampleRegistry();
  // The value key is left out when undefined, since a remove that carries a value is refused, as
  // the table below shows.
  const patch = (op: string, path: string, value?: unknown, recordId = 'painter') =>
    ({ op, collection: 'products', recordId, path, ...(value !== undefined && { value }) }) as const;
  const apply = (...patches: unknown[]) => applyModelProductRecordPatches(part, shipped, patches);

  // Patches run in order, so the familyId set by the second is gone after the third and only the
  // label differs.
  const changed = apply(
    patch('set', '/label', 'Mine'),
    patch('set', '/familyId', 'f'),
    patch('remove', '/familyId'),
  );
  assert.deepEqual(changed, { ...part, products: [{ ...shipped.products[0], label: 'Mine' }] });
  // Fetches the shipped label back into the user's record. The record itself stays among the
  // overrides, now equal to the shipped one.
  assert.deepEqual(
    applyModelProductRecordPatches(changed, shipped, [patch('copy-bundled', '/label')]).products,
    [shipped.products[0]],
  );

  const list = (path: string) => ({
    ...patch('set', path, 'a'),
    collection: 'aliases',
    recordId: 'painter-old',
  });
  const mode = (path: string) => ({
    ...patch('remove', path),
    collection: 'capabilityProfiles',
    recordId: 'pictures',
  });
  // Each row pairs the field that the failure must name with the patches that cause it. Among them
  // are 129 patches at once, a change of the id, "~2", which is no JSON Pointer escape, and an
  // index with a leading zero. In the last row the patches themselves can be applied, but the
  // product is refused for its lost label.
  const refused: [field: string, patches: unknown[]][] = [
    ['recordPatches', []],
    ['recordPatches', Array(129).fill(patch('set', '/label', 'a'))],
    ['recordPatches.operation', [{ ...patch('set', '/label', 'a'), collection: 'revision' }]],
    ['recordPatches.path', [patch('set', '/id', 'a')]],
    ['recordPatches.path', [patch('set', '/label/', 'a')]],
    ['recordPatches.path', [patch('set', '/la~2bel', 'a')]],
    ['recordPatches.path', [patch('set', '/constructor/name', 'a')]],
    ['recordPatches.value', [patch('remove', '/label', 'a')]],
    ['recordPatches.recordId', [patch('set', '/label', 'a', 'nobody')]],
    ['recordPatches.parent', [list('/productId/0')]],
    ['recordPatches.index', [mode('/modes/01')]],
    ['recordPatches.index', [mode('/modes/1')]],
    ['recordPatches.missing', [mode('/notes')]],
    ['product.label', [patch('set', '/familyId', 'f'), patch('remove', '/label')]],
  ];
  // The field is passed as the message too, so a failing row can be told from the others.
  for (const [field, patches] of refused) assert.throws(() => apply(...patches), refusedWith(field), field);
});

test('an edited record differs from the stored one by its own fields', () => {
  const stored = { id: 'a', label: 'A', hidden: true, range: { minimum: 1, maximum: 2 } };
  const edited = { id: 'a', label: 'B', range: { maximum: 2, minimum: 1 }, 'a/b~c': 1 };
  const field = { collection: 'products', recordId: 'a' };
  // The range yields no patch although its keys changed places. In a path "/" is written "~1" and
  // "~" is written "~0", so "a/b~c" becomes "/a~1b~0c".
  assert.deepEqual(modelProductRecordFieldPatches('products', stored, edited), [
    { ...field, path: '/label', op: 'set', value: 'B' },
    { ...field, path: '/hidden', op: 'remove' },
    { ...field, path: '/a~1b~0c', op: 'set', value: 1 },
  ]);
});
