/*
 * Tests the rules behind the composer that need no rendering: placement, ratio shapes, saved
 * control values, the choice of LoRAs, news of a model's preparation, and the indexing of model
 * folders. Most of them call plain functions with small literals. The last one runs against a fake
 * backend and a fake window, whose state is shared by its steps, so their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ModelControl } from '../../../config/contracts/models/model-controls.ts';
import { testBackend } from '../../backend/test-backend.ts';
import type { ModelAutoAdaptationStatus } from '../../model-routes/model-adaptation.ts';
import { composerPlace } from './composer-placement.ts';
import { suggestedOptions } from './control-value-options.ts';
import { indexModelCatalogRoots } from './index-model-catalog-roots.ts';
import {
  chooseLora,
  DEFAULT_LORAS,
  type LoraProduct,
  loraOptions,
  loraValue,
  NO_LORA,
} from './lora-selection.ts';
import { keepPreparation, shownPreparation } from './model-preparation.ts';
import { ratioBox } from './ratio-box.ts';

test('the composer stands below its card, beside it without room, and always inside the canvas', () => {
  const bounds = { left: 0, top: 0, width: 1000, height: 600 };
  const composer = { width: 400, height: 150 };
  const card = { left: 300, top: 50, width: 300, height: 300 };
  const place = (over: Partial<typeof card>, toolbar?: typeof card) =>
    composerPlace(composer, { card: { ...card, ...over }, toolbar, others: [], bounds });
  // Centred under the card: left is 300 + (300 - 400) / 2 = 250, and top is 50 + 300 + 12 = 362.
  assert.deepEqual(place({}), { left: 250, top: 362 });
  // The toolbar ends at 400, lower than the card at 350, so the gap counts from there: 400 + 12 =
  // 412.
  assert.deepEqual(place({}, { left: 350, top: 360, width: 200, height: 40 }), { left: 250, top: 412 });
  // This card ends at 550, which leaves no room below. The composer goes to its right, at 400 + 8
  // = 408, and as low as the canvas allows: 600 - 8 - 150 = 442.
  assert.deepEqual(place({ left: 100, top: 250 }), { left: 408, top: 442 });
  // A card that fills the view leaves no free place.
  const wide = { left: -100, top: -100, width: 1200, height: 900 };
  // Centred on the card, at -100 + (1200 - 400) / 2 = 300. The wanted top of 812 is held at 442,
  // so the composer lies on the card.
  assert.deepEqual(place(wide), { left: 300, top: 442 });
  // At left 300 the composer would reach to 700 and cover this rectangle, so it moves to end 8
  // before it: 650 - 8 - 400 = 242.
  const map = { left: 650, top: 450, width: 160, height: 140 };
  assert.deepEqual(composerPlace(composer, { card: wide, others: [map], bounds }), { left: 242, top: 442 });
});

test('a ratio is drawn in its shape, and a saved value that no longer fits can only be left', () => {
  assert.deepEqual(ratioBox('1:1'), { width: 26, height: 26 });
  // The width stays 26 and the height follows from it: 26 × 9 / 21 = 11.14.
  assert.equal(ratioBox('21:9').height.toFixed(2), '11.14');
  const control: ModelControl = {
    id: 'shift',
    label: 'Shift',
    type: 'number',
    widget: 'select',
    minimum: 1,
    maximum: 8,
    suggestedValues: [1, 3],
  };
  // Looks at the last option, which is where a saved value outside the suggestions is expected.
  const saved = (value: number) => suggestedOptions(control, value).at(-1);
  // 3 is among the suggestions. 5 is not, but lies between 1 and 8 and stays selectable, while 9
  // exceeds the maximum and is disabled.
  assert.deepEqual([saved(3)?.value, saved(5)?.disabled, saved(9)?.disabled], [3, false, true]);
});

test('LoRAs are chosen once each, and those used last come back with their strengths', () => {
  const product = {
    loras: ['ink', 'grain', 'gone'].map((id) => ({
      id,
      label: id,
      strengthControls: [],
      availability: { status: id === 'gone' ? 'missing' : 'indexed' },
    })),
    defaultLoras: ['ink'],
  } as unknown as LoraProduct;
  // The values that a row can still choose. The missing LoRA never shows up among them, and one
  // that another row holds is left out.
  const free = (chosen: { id: string }[], row: number) =>
    loraOptions(product, chosen, row).flatMap(({ value, disabled }) => (disabled ? [] : [value]));
  const [ink, grain] = [loraValue('ink'), loraValue('grain')];
  assert.deepEqual(free([], 0), [NO_LORA, DEFAULT_LORAS, ink, grain]);
  assert.deepEqual(free([{ id: 'ink' }], 1), [NO_LORA, DEFAULT_LORAS, grain]);
  assert.deepEqual(chooseLora(product, [], 0, DEFAULT_LORAS), [{ id: 'ink' }]);
  // Choosing none removes the row itself, and the next LoRA moves up.
  assert.deepEqual(chooseLora(product, [{ id: 'ink' }, { id: 'grain' }], 0, NO_LORA), [{ id: 'grain' }]);
  const off = [{ id: 'ink', enabled: false, strengths: { model: 0.5 } }];
  // Choosing the LoRA that the row already holds switches it back on and keeps its strength of
  // 0.5.
  assert.deepEqual(chooseLora(product, off, 0, ink), [{ ...off[0], enabled: true }]);
  const lastUsedLoras = { loras: [{ id: 'grain', strengths: { model: 0.8 } }] } as never;
  // The LoRAs used last go before the product's defaults, and they replace the row that held ink.
  assert.deepEqual(chooseLora({ ...product, lastUsedLoras }, off, 0, DEFAULT_LORAS), [
    { id: 'grain', strengths: { model: 0.8 } },
  ]);
});

test('news of a preparation end with the files that they were about, unless the work goes on', () => {
  const news = (status: ModelAutoAdaptationStatus['status'], taskId = 'a') =>
    ({ status, taskId, message: '' }) as ModelAutoAdaptationStatus;
  const begun = keepPreparation(null, news('running'), 'old files');
  // Running work is still shown after the files have changed.
  assert.equal(shownPreparation(begun, 'new files')?.status, 'running');
  // The failure belongs to the same task, a, so it stays tied to the old files although the new
  // ones are passed along, and it is not shown for them.
  const ended = keepPreparation(begun, news('failed'), 'new files');
  assert.equal(shownPreparation(ended, 'new files'), undefined);
  // Task b is first heard of with the new files, so its failure is shown for them.
  const next = keepPreparation(ended, news('failed', 'b'), 'new files');
  assert.equal(shownPreparation(next, 'new files')?.taskId, 'b');
});

test('the folders of chosen model files are looked into, each once', async () => {
  const heard: unknown[] = [];
  // Node has no window, so a stub collects the detail of each event that the indexing dispatches.
  Object.assign(globalThis, { window: { dispatchEvent: (event: CustomEvent) => heard.push(event.detail) } });
  const models = ['D:\\Loras\\ink.safetensors', 'D:\\Loras\\other.safetensors'].map((filePath) => ({
    filePath,
  }));
  // Stands for the stored configuration: the fake backend reads it and overwrites it, so each call
  // sees the folders that the calls before it added.
  let roots: unknown = ['/models'];
  const backend = {
    modelCatalog: async () => ({ models, config: { roots } }),
    modelCatalogConfigure: async (change: { roots?: unknown }) => {
      roots = change.roots;
      return { ok: true };
    },
    selectModelFiles: async () => [],
  };
  const index = (path?: string) => indexModelCatalogRoots(testBackend(backend), 'files', path);
  // Without a path the files come from the picker, which returns none here. The result is
  // undefined and no event is sent.
  assert.equal(await index(), undefined);
  assert.deepEqual(heard, []);
  const added = await index(' d:/loras/ink.safetensors ');
  // The path matches despite its spaces, its slashes and the case of its letters. Only the named
  // file is reported, although the other model lies in the same folder.
  assert.deepEqual(added?.addedModels, [models[0]]);
  assert.deepEqual(roots, ['/models', 'd:/loras']);
  await index('/weights.pt');
  // The folder of a file at the top is "/" and not an empty string.
  assert.deepEqual(roots, ['/models', 'd:/loras', '/']);
  roots = ['/models'];
  // The catalogue refuses what is no whole path; "/" would have it search the whole disk.
  await index('weights.pt');
  assert.deepEqual(roots, ['/models', 'weights.pt']);
  // One event for each of the three calls that were given a path; the first call sent none.
  assert.equal(heard.length, 3);
});
