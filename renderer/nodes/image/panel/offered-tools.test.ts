import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type ImageBackend, requiredBackend } from './offered-tools.ts';

test('a program for one kind of picture is named when there is no other', () => {
  const backend = (id: string, domains: string[], preservesSourceRgb: boolean): ImageBackend => ({
    id,
    label: id,
    actions: ['image.layers'],
    output: 'source-layers',
    domains,
    preservesSourceRgb,
  });
  const characters = backend('characters', ['anime-character'], false);
  const painter = backend('painter', ['general'], false);
  assert.equal(requiredBackend([characters, painter]), 'characters');
  assert.equal(requiredBackend([characters, backend('elements', ['general'], true)]), undefined);
  assert.equal(requiredBackend([]), undefined);
});
