/*
 * Checks the way of connected pictures through two steps: generationInputs finds the slots of the
 * film product's mode, and bindConnectedMediaInputs puts the pictures into them. The helper runs
 * both against an example backend, handing the slots and references of the first step to the
 * second, and reduces the node that comes out to pairs of node id and role. The cases then compare
 * those pairs, or the code of the refusal.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProductMode } from '../../../config/contracts/models/model-product.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import type { ConnectedMediaReference } from '../../media/connected-media-inputs.ts';
import { bindConnectedMediaInputs } from '../../media-actions/inputs/bind-connected-inputs.ts';
import { backendOfProduct, mode, picture, slot } from '../../media-actions/inputs/example-inputs.ts';
import type { MediaGenerationRequest } from '../generation-request.ts';
import { generationInputs } from './input-slots.ts';

/** What becomes of connected pictures, from the question where they go to the node that is run. */
async function bound(modes: ProductMode[], references: readonly ConnectedMediaReference[], data = {}) {
  const backend = backendOfProduct('film', 'video', modes);
  const route = { source: 'local', providerId: 'comfyui', modelId: 'film', productId: 'film' } as const;
  const node = { id: 'n', type: 'video', data } as unknown as MediaGenerationRequest['node'];
  const request = { node, operation: 'generate', route } as const;
  // The references that come back are bound, not the ones passed in, since the first step may
  // change them along with the slots.
  const { slots, references: placed } = await generationInputs(backend, request, references);
  const inputs = { nodeIds: [], referenceText: '', references: placed, attachments: [] };
  const run = bindConnectedMediaInputs(node, 'video', 'generate', route, inputs, [], slots);
  // A node without the list counts as one that took no pictures, which lets a case expect an empty
  // array.
  const taken = dataOf(run.node).connectedInputAssets ?? [];
  return taken.map(({ nodeId, role }) => [nodeId, role]);
}

test('a connected picture goes where the film model takes it, whatever it was wired to', async () => {
  const words = mode('words');
  const frames = mode('frames', slot('first-frame'), slot('last-frame'));
  const looks = mode('looks', slot('reference'));
  const plain = picture('a');
  assert.deepEqual(await bound([frames], [plain]), [['a', 'first-frame']]);
  // Wired as a first frame, but this mode has only a reference slot, so the role of the slot wins.
  assert.deepEqual(await bound([looks], [picture('a', 'first-frame')]), [['a', 'reference']]);
  // Two pictures for one reference slot must be refused as a whole, not cut down to the first.
  await assert.rejects(bound([looks], [plain, picture('b')]), { code: 'MEDIA_GRAPH_INPUT_UNSUPPORTED' });

  const choice = { productId: 'film', modeId: 'words' };
  const data = { mediaProductSelection: choice, videoInputMode: choice };
  // The chosen mode has no slots. The picture is left out without an error, although the other
  // mode of the same product would take it as a first frame.
  assert.deepEqual(await bound([words, frames], [plain], data), []);
});
