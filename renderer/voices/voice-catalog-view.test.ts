/*
 * Checks which pairs of model and voice path depend on the voice library: a `.pth` weight does,
 * and `local:rvc` does even without a path, but a `.pt` pack or an empty path under
 * `local:cosyvoice` doesn't.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { dependsOnVoiceLibrary } from './voice-catalog-view.ts';

test('whoever speaks with a weight of the voice library is told when the library changes', () => {
  const asked = [
    ['local:cosyvoice', '/voices/mine.pth'],
    ['local:rvc', ''],
    ['local:cosyvoice', '/models/packs/mine.pt'],
    ['local:cosyvoice', ''],
  ] as const;
  const depending = asked.map(([modelId, voicePath]) => dependsOnVoiceLibrary(modelId, voicePath));
  assert.deepEqual(depending, [true, true, false, false]);
});
