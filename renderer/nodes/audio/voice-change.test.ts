/*
 * Checks which speed and pitch a voice change still asks for when the node remembers how its sound
 * was made.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { placeholderVoiceCatalog } from '../../model-routes/catalog/voice-catalogs.ts';
import type { VoiceCatalogView } from '../../voices/voice-catalog-view.ts';
import { buildVoiceChangeRequest } from './voice-change.ts';

test('a sound that was spoken fast is not made faster by another voice', () => {
  // The catalog must allow conversion from a reference recording; otherwise the request throws
  // before speed and pitch are looked at.
  const catalog: VoiceCatalogView = {
    ...placeholderVoiceCatalog('local:cosyvoice', ''),
    status: 'ready',
    task: 'speech',
    operations: ['generate', 'voice-change'],
    referenceAudio: true,
    referenceVoiceConversion: true,
  };
  const spoken = { speed: 1.5, pitch: 2 };
  const asked = (data: object) => {
    const node = { assetId: 'asset:a', speakerVoicePath: '/voices/ann.wav', ...data };
    const { speed, pitch } = buildVoiceChangeRequest(node, catalog, 3);
    return [speed, pitch];
  };
  const generationRecipe = { sourceNodeId: 'n', data: spoken };
  assert.deepEqual(asked({ ...spoken, generationRecipe }), [undefined, undefined]);
  // 0.8 differs from the 1.5 in the recipe and is kept, while pitch 2 equals the recipe's 2 and is
  // left out.
  assert.deepEqual(asked({ speed: 0.8, pitch: 2, generationRecipe }), [0.8, undefined], 'a new wish counts');
  assert.deepEqual(asked(spoken), [1.5, 2], 'as it does for a recording');
});
