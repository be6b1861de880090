/*
 * Checks chosenModePatch by its effect: the patch is laid over the data of a node, and
 * selectedVoiceGenerationMode then tells from a catalog how the node would speak.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';
import { placeholderVoiceCatalog } from '../../model-routes/catalog/voice-catalogs.ts';
import type { VoiceCatalogView } from '../../voices/voice-catalog-view.ts';
import { selectedVoiceGenerationMode } from '../../voices/voice-selection.ts';
import { chosenModePatch } from './chosen-voice-mode.ts';

test('a model that is chosen before it is known speaks in the way that it can', () => {
  const id = 'local:cosyvoice';
  const imitates: VoiceCatalogView = {
    ...placeholderVoiceCatalog(id, ''),
    status: 'ready',
    task: 'speech',
    referenceAudio: true,
  };
  const both: VoiceCatalogView = { ...imitates, voices: [{ id: 'a', name: 'Ann', kind: 'builtin' }] };
  // Begins with another mode and an old voice, so that leftovers of the last model could show in
  // the result.
  const before: NodeData = { voiceGenerationMode: 'music', speakerVoicePath: '/voices/ann.wav' };
  const modeWith = (mode: string, modes: string[] | undefined, catalog: VoiceCatalogView) => {
    // The current model has another id, so the choice does not count as unchanged.
    const patch = chosenModePatch(before, { id, mode, modes }, { id: 'other', mode: 'music' });
    // A mode that is undefined in the patch still overwrites 'music' in the spread, which leaves
    // the decision to the catalog.
    return selectedVoiceGenerationMode({ ...before, ...patch } as NodeData, catalog);
  };
  // With modes unknown, 'native' is not stored, and a catalog that takes reference audio leads to
  // 'clone'.
  assert.equal(modeWith('native', undefined, imitates), 'clone');
  assert.equal(modeWith('native', ['clone'], imitates), 'clone', 'known since its menu was drawn');
  assert.equal(modeWith('native', undefined, both), 'native');
  assert.equal(modeWith('clone', undefined, both), 'clone');
  assert.equal(modeWith('clone', ['native', 'clone'], both), 'clone');
});
