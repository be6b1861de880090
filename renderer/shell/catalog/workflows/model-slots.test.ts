/*
 * Checks how model places are found, offered and replaced in a small graph, and how the file name
 * of a copy is made.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { copyFileName, modelSlots, slotKey, withModels } from './model-slots.ts';

/**
 * Both nodes name a model file, but the catalogue below lacks `Unknown`, so only node 4 yields a
 * slot.
 */
const graph = {
  '4': { class_type: 'Loader', _meta: { title: 'Model' }, inputs: { name: 'a.safetensors', size: 3 } },
  '5': { class_type: 'Unknown', inputs: { name: 'a.safetensors' } },
};
/**
 * `none` has no model file ending and is therefore not offered.
 */
const catalogue = {
  Loader: { input: { required: { name: [['a.safetensors', 'b.safetensors', 'none']] } } },
};

test('a workflow offers the models that ComfyUI has for each place, and takes no other', () => {
  const slots = modelSlots(graph, catalogue);
  assert.deepEqual(
    slots.map(({ label, choices }) => [label, choices]),
    [['Model · name', ['a.safetensors', 'b.safetensors']]],
  );
  const key = slotKey(slots[0]!);
  const swapped = withModels(graph, slots, { [key]: 'b.safetensors' }) as typeof graph;
  assert.equal(swapped['4'].inputs.name, 'b.safetensors');
  // A file outside the choices is skipped, which leaves an equal graph.
  assert.deepEqual(withModels(graph, slots, { [key]: 'c.safetensors' }), graph);
  const newer = { Loader: { input: { optional: { name: ['COMBO', { options: ['b.safetensors'] }] } } } };
  assert.deepEqual(modelSlots(graph, newer)[0]?.choices, ['b.safetensors']);
  assert.deepEqual(modelSlots({ nodes: [], links: [] }, catalogue), []);
});

test('a copy has a name that a folder takes', () => {
  // Each run of other characters becomes one hyphen, and the last one is trimmed.
  assert.equal(copyFileName('Portrait / Final (B)', 7), 'Portrait-Final-B-copy-7.json');
  assert.equal(copyFileName('人像', 7), 'workflow-copy-7.json');
});
