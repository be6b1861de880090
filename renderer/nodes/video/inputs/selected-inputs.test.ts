/*
 * Checks how connected media are matched to the inputs of a model's mode: frames that the user
 * sets, the sound switch of a film, and the change of mode that a new frame asks for. The first
 * two tests share one mode and one list of references; the last builds its own profile.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CapabilityProfile, ProductMode } from '../../../../config/contracts/models/model-product.ts';
import { productModeInputs } from '../../../media-actions/inputs/product-mode-inputs.ts';
import { framesPatch, withFrames, withSoundOf } from './selected-inputs.ts';

const slot = (kind: string, role: string) => ({ id: `${kind}-${role}`, kind, role, minimum: 0, maximum: 4 });
/**
 * Has no slot for a last frame and none for audio, so the tests can see that such media are left
 * out.
 */
const mode = {
  inputs: [slot('image', 'first-frame'), slot('image', 'reference'), slot('video', 'reference')],
} as unknown as ProductMode;
const references = [
  { nodeId: 'a', kind: 'image', role: 'first-frame' },
  { nodeId: 'b', kind: 'image' },
  { nodeId: 'film', kind: 'video' },
  { nodeId: 'sound', kind: 'audio' },
] as const;

test('a new first picture takes the place of the old one, and what the model has no place for is left out', () => {
  const frames = [
    { role: 'first-frame', sourceNodeId: 'c' },
    { role: 'last-frame', sourceNodeId: 'd' },
  ] as const;
  // Node c takes the first-frame slot from a, while b and the film keep theirs. Node d and the
  // sound find no slot, which leaves three inputs.
  const inputs = withFrames(mode, references, undefined, frames).map(({ inputId, sourceNodeId }) => [
    inputId,
    sourceNodeId,
  ]);
  assert.deepEqual(inputs, [
    ['image-reference', 'b'],
    ['video-reference', 'film'],
    ['image-first-frame', 'c'],
  ]);
});

test('the sound of a film is used until it is switched off', () => {
  // The undefined third argument means that no inputs were chosen before, so they come from the
  // references. The film is the last of the three, and only it gets `false`.
  const off = withSoundOf(mode, references, undefined, 'film');
  assert.deepEqual(
    off.map(({ includeAudio }) => includeAudio),
    [undefined, undefined, false],
  );
  // A second call for the same film switches its sound on again; the next line calls it for
  // another node, and the film stays silent.
  assert.ok(withSoundOf(mode, references, off, 'film').every(({ includeAudio }) => includeAudio !== false));
  assert.equal(withSoundOf(mode, references, off, 'other').at(-1)?.includeAudio, false);
  // Setting a frame rebuilds the inputs, and the choice of silence has to survive that.
  const framed = withFrames(mode, references, off, [{ role: 'first-frame', sourceNodeId: 'c' }]);
  assert.equal(framed.find(({ kind }) => kind === 'video')?.includeAudio, false);
});

test('a picture that is made the first one of a film is used, also where words alone were chosen before', () => {
  // Hides the outer `mode`; this one holds only what both modes of the profile have in common.
  const mode = { label: '', operation: 'generate', outputs: [], controls: [] };
  const first = { id: 'start', kind: 'image', role: 'first-frame', minimum: 1, maximum: 1 };
  const modes = [
    { ...mode, id: 'words', inputs: [] },
    { ...mode, id: 'picture', inputs: [first] },
  ];
  const profile = { modes, controls: [] } as unknown as CapabilityProfile;
  const selection = { productId: 'film', modeId: 'words', parameters: {}, loras: [] };
  const picture = { nodeId: 'a', title: 'a', kind: 'image', assetId: 'asset:a' } as const;
  const taken = productModeInputs(profile, selection, [picture], selection);
  // The stored choice of words alone wins at first, although a picture is connected.
  assert.equal(taken.mode?.id, 'words');
  // The patch is spread last so that it can override the stored `videoInputMode`, which would
  // otherwise keep the mode at words.
  const data = {
    videoInputMode: selection,
    ...framesPatch(taken, selection, [{ role: 'first-frame', sourceNodeId: 'a' }]),
  };
  assert.equal(productModeInputs(profile, selection, [picture], data.videoInputMode).mode?.id, 'picture');
});
