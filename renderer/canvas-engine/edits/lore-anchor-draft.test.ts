/*
 * Checks that a filled form turns into an anchor that normalizeLoreAnchor accepts, and that each
 * kind of bad input gets its own message. All cases start from one valid draft and change a few
 * fields of it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { normalizeLoreAnchor } from '../../../config/canvas-model/story/lore-anchors.ts';
import { anchorFromDraft, newAnchorDraft } from './lore-anchor-draft.ts';

const pictures = ['a', 'b', 'c'].map((id) => ({ assetId: `asset:${id}`, label: id }));
/**
 * The stray spaces and the blank line are there to be cleaned away.
 */
const draft = { ...newAnchorDraft(pictures), canonicalId: ' mira ', constraints: ' red coat \n\n scar' };

test('a filled form is an anchor that the store takes', () => {
  const answer = anchorFromDraft(draft, pictures);
  assert.ok('anchor' in answer);
  const { canonicalId, constraints, assetViews } = normalizeLoreAnchor(answer.anchor);
  assert.deepEqual([canonicalId, constraints, assetViews.length], ['mira', ['red coat', 'scar'], 3]);
  // The weight is blank on purpose: a scene must pass without one.
  const scene = anchorFromDraft({ ...draft, kind: 'scene', weather: ' fog ', faceIdWeight: '' }, pictures);
  assert.ok('anchor' in scene && scene.anchor.weather === 'fog' && !('role' in scene.anchor));
});

test('the first thing that is missing is named', () => {
  // Each pair holds a piece of the expected message and the one change that spoils the valid
  // draft.
  const faults: [string, object][] = [
    ['三个不同', { side: 'asset:a' }],
    ['三个不同', { back: 'asset:elsewhere' }],
    ['Canonical ID', { canonicalId: ' ' }],
    ['正整数', { version: '1.5' }],
    ['FaceID', { faceIdWeight: '2.1' }],
    ['FaceID', { faceIdWeight: '' }],
  ];
  for (const [said, change] of faults) {
    const answer = anchorFromDraft({ ...draft, ...change }, pictures);
    assert.ok('fault' in answer && answer.fault.includes(said), said);
  }
});
