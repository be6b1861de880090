/*
 * Checks how raw anchors are brought into one form, which faults refuse them, and how changed
 * content shows after binding. The cases start from one small valid character and state only what
 * differs from it. Faults are expected as thrown errors with exact messages, while changed content
 * is expected as data in the result. The last test feeds a bound anchor back in as input, so its
 * second half depends on what the first binding returned.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProjectAsset } from '../../contracts/project-asset.ts';
import { materializeLoreAnchor, normalizeLoreAnchor } from './lore-anchors.ts';

const [OLD, NEW] = ['a', 'b'].map((digit) => digit.repeat(64));

/**
 * The spread comes last, so a case can replace a default member as well as add one.
 */
function anchor(more: object = {}) {
  return { kind: 'character', canonicalId: 'hero', assetIds: ['asset:a'], ...more };
}

function bind(more: object, asset: Partial<ProjectAsset>) {
  return materializeLoreAnchor(anchor(more), new Map([['asset:a', { assetId: 'asset:a', ...asset }]]));
}

test('an anchor is brought into one form', () => {
  const assetIds = ['asset:a', 'asset:b', 'asset:c', 'asset:d'];
  // Blank entries must go before the cut to 32: were the cut made first, only 27 of these would be
  // left.
  const constraints = [...Array(5).fill(' '), ...Array(35).fill(' x ')];
  const hero = normalizeLoreAnchor(
    anchor({ assetIds, constraints, faceIdWeight: '0.5', loraSlot: ' ', location: 'L', version: 0 }),
  );
  assert.deepEqual(hero, {
    kind: 'character',
    canonicalId: 'hero',
    version: 1,
    assetViews: ['front', 'side', 'back', 'custom'].map((view, index) => ({
      view,
      assetId: assetIds[index],
    })),
    constraints: Array(32).fill('x'),
    role: 'custom',
    faceIdWeight: 0.5,
  });
  // A scene's role isn't read, so an unknown one causes no error, and its location keeps its
  // spaces.
  const scene = normalizeLoreAnchor(anchor({ kind: 'scene', role: 'no role', location: ' L ' }));
  assert.deepEqual([scene.kind === 'scene' && scene.location, 'role' in scene], [' L ', false]);
});

test('the first fault of an anchor is named', () => {
  // Cases with two faults pin the order of the checks: views before the id, the id before the
  // role, the role before the weight.
  const cases: [string, object][] = [
    ['invalid', { kind: 'prop', assetIds: [] }],
    ['asset_views_invalid', { assetIds: [], canonicalId: '' }],
    ['asset_views_invalid', { assetIds: Array(7).fill('asset:a') }],
    ['asset_view_invalid', { assetIds: ['asset:a b'] }],
    ['asset_view_invalid', { assetViews: [{ view: 'left', assetId: 'asset:a' }] }],
    ['asset_duplicate', { assetIds: ['asset:a', 'asset:a'] }],
    ['canonical_id_invalid', { canonicalId: '-a', role: 'x' }],
    ['canonical_id_invalid', { canonicalId: 'a'.repeat(121) }],
    ['character_role_invalid', { role: 'hero', faceIdWeight: 3 }],
    ['face_weight_invalid', { faceIdWeight: 2.01 }],
  ];
  for (const [code, more] of cases) {
    assert.throws(() => normalizeLoreAnchor(anchor(more)), { message: `lore_anchor_${code}` });
  }
});

test('a view keeps the content it was first bound to, and shows when that has changed', () => {
  const first = bind({}, { sha256: OLD, contentVersion: 3 });
  assert.deepEqual(first.assetViews, [
    { view: 'front', assetId: 'asset:a', sha256: OLD, contentVersion: 3, stale: false },
  ]);
  // The bound views in `first` win over the default assetIds, so the old digest and version take
  // part in the comparison.
  const second = bind(first, { sha256: NEW, contentVersion: 4 });
  assert.deepEqual(second.issues, [
    {
      code: 'lore_anchor_asset_stale',
      assetId: 'asset:a',
      expectedSha256: OLD,
      actualSha256: NEW,
      expectedVersion: 3,
      actualVersion: 4,
    },
  ]);
  assert.ok(second.stale);
  assert.deepEqual(second.assetViews[0], {
    ...first.assetViews[0],
    actualSha256: NEW,
    actualContentVersion: 4,
    stale: true,
  });
  // What binding adds falls away again, so drift never gets into the canonical form.
  assert.deepEqual(normalizeLoreAnchor(second), normalizeLoreAnchor(first));
  for (const asset of [{ available: false }, { tombstoned: true }]) {
    assert.throws(() => bind({}, asset), { message: 'lore_anchor_asset_unavailable' });
  }
  assert.throws(() => materializeLoreAnchor(anchor()), { message: 'lore_anchor_asset_unavailable' });
});
