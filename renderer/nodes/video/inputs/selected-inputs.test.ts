import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ProductMode } from '../../../../config/contracts/models/model-product.ts';
import { withFrames, withSoundOf } from './selected-inputs.ts';

const slot = (kind: string, role: string) => ({ id: `${kind}-${role}`, kind, role, minimum: 0, maximum: 4 });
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
  const off = withSoundOf(mode, references, undefined, 'film');
  assert.deepEqual(
    off.map(({ includeAudio }) => includeAudio),
    [undefined, undefined, false],
  );
  assert.ok(withSoundOf(mode, references, off, 'film').every(({ includeAudio }) => includeAudio !== false));
  assert.equal(withSoundOf(mode, references, off, 'other').at(-1)?.includeAudio, false);
  const framed = withFrames(mode, references, off, [{ role: 'first-frame', sourceNodeId: 'c' }]);
  assert.equal(framed.find(({ kind }) => kind === 'video')?.includeAudio, false);
});
