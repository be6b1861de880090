/*
 * Checks two rules of offered-tools.ts on small lists made by hand: when requiredBackend names a
 * program, and which models withOtherModels puts on "redraw". Both are called directly, so no
 * catalog is asked.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { GenerationModelOption } from '../../../media-actions/generation-model-option.ts';
import { type ImageBackend, type OfferedTools, requiredBackend, withOtherModels } from './offered-tools.ts';

test('a program for one kind of picture is named when there is no other', () => {
  const backend = (id: string, domains: string[], preservesSourceRgb: boolean): ImageBackend => ({
    id,
    label: id,
    actions: ['image.layers'],
    output: 'source-layers',
    domains,
    preservesSourceRgb,
  });
  // Neither of these two takes anything: one lacks the domain "general", the other has it but
  // doesn't preserve the source. So the first in the list is named, and swapping them would change
  // the answer.
  const characters = backend('characters', ['anime-character'], false);
  const painter = backend('painter', ['general'], false);
  assert.equal(requiredBackend([characters, painter]), 'characters');
  assert.equal(requiredBackend([characters, backend('elements', ['general'], true)]), undefined);
  assert.equal(requiredBackend([]), undefined);
});

test('a photo whose card has no model yet is redrawn by any that takes pictures', () => {
  const option = (providerId: string, id: string, origin: 'local' | 'configured'): GenerationModelOption => ({
    id,
    label: id,
    category: 'image',
    providerId,
    origin,
  });
  const known = [
    option('openai-image', 'gpt-image-2', 'configured'),
    option('comfyui', 'makes new ones', 'local'),
  ];
  // Gives undefined both when the tool is gone and when it is there without models; the last
  // assertion uses has to tell these apart.
  const offered = (options: GenerationModelOption[], before: OfferedTools = new Map()) =>
    withOtherModels(before, options).get('redraw')?.models;
  assert.deepEqual(offered(known), known.slice(0, 1));
  assert.equal(offered(known.slice(1)), undefined);
  const own = { source: 'local', providerId: 'comfyui', modelId: 'changes them' } as const;
  const before = new Map([['redraw', { route: own }]]);
  assert.equal(offered(known, before), undefined, 'its own model does it');
  // The same id as the node's own model: that it lacks ComfyUI cancels its route, and the
  // configured model is offered instead.
  const lacking = { ...option('comfyui', 'changes them', 'local'), lacksComfy: true };
  assert.deepEqual(offered([...known, lacking], before), known.slice(0, 1), 'it would fail');
  assert.equal(withOtherModels(before, [lacking]).has('redraw'), false);
});
