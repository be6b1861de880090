/*
 * Checks that packing shrinks a catalog with many equal model lists to under a tenth, and that
 * unpacking restores it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { comfyNodeCatalog } from './comfy-node-catalog.ts';
import { packNodes, unpackNodes } from './packed-nodes.ts';

test('a phone gets each list of models once, and the nodes as they were', () => {
  const models = Array.from({ length: 500 }, (_, index) => `model-${index}.safetensors`);
  const loader = (list: string[]) => ({
    input: { required: { name: [[...list], {}], size: ['INT', { min: 1 }] } },
  });
  const types = Array.from({ length: 50 }, (_, index) => [`Loader${index}`, loader(models)]);
  // Same length, first and last name as the others, so only a full comparison can tell this list
  // apart.
  const other = loader(models.with(7, 'another'));
  const catalog = comfyNodeCatalog({ ...Object.fromEntries(types), Other: other });
  const sent = JSON.stringify(packNodes(catalog));
  assert.ok(sent.length < JSON.stringify(catalog).length / 10, `${sent.length}`);
  // The expected side also goes through JSON, which drops undefined properties.
  assert.deepEqual(unpackNodes(JSON.parse(sent)), JSON.parse(JSON.stringify(catalog)));
});
