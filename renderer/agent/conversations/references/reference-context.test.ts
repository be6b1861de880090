/*
 * Checks how the model choices and editor settings of cards are cut down to what a model has room
 * for. The first test hands made-up documents to referencedModelSelections, once with a short
 * prompt and once with one that breaks the budget. The second gives boundedEditorSettings values
 * that are whole, masked or too large, and looks at whether the missing part is owned up to.
 * Nothing is shared between the tests but the small document builder.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument } from '../../../../config/contracts/canvas-document.ts';
import { boundedEditorSettings, referencedModelSelections } from './reference-context.ts';

/**
 * Both cards hold the same data, and only the prompt varies, so its length alone decides whether
 * the budget holds. `more: 1` is there to be dropped.
 */
const documentWith = (prompt: string) =>
  ({
    nodes: ['sea', 'sky'].map((id) => ({
      id,
      type: 'image',
      data: {
        mediaProductSelection: { productId: 'p', parameters: { prompt } },
        imageActionProducts: { upscale: { route: { modelId: 'm' }, selection: { productId: 'u' }, more: 1 } },
      },
    })),
    edges: [],
  }) as unknown as CanvasDocument;

test('cards that a message names come with their models, or with the way to read them', () => {
  // One card named twice, one that is not there and a reference without a card: a single entry has
  // to come out.
  const references = [{ nodeId: 'sea' }, { nodeId: 'gone' }, { nodeId: 'sea' }, {}];
  assert.deepEqual(referencedModelSelections(documentWith('calm'), references), [
    {
      nodeId: 'sea',
      type: 'image',
      modelSelections: {
        mediaProductSelection: { productId: 'p', parameters: { prompt: 'calm' } },
        imageActionProducts: { upscale: { route: { modelId: 'm' }, selection: { productId: 'u' } } },
      },
    },
  ]);
  // The character takes three bytes in UTF-8, so each prompt starts at 9000. Both cards lose their
  // selections, not just the one that went over.
  const long = referencedModelSelections(documentWith('海'.repeat(3000)), [
    { nodeId: 'sea' },
    { nodeId: 'sky' },
  ]);
  assert.deepEqual(
    long.map(({ nodeId, modelSelections, modelSelectionsProjection: cut }) => [
      nodeId,
      modelSelections,
      (cut as { read: { params: object } }).read.params,
    ]),
    [
      ['sea', undefined, { nodeIds: ['sea'] }],
      ['sky', undefined, { nodeIds: ['sky'] }],
    ],
  );
});

test('of saved settings a model reads no pixels, and is told what is missing', () => {
  assert.deepEqual(boundedEditorSettings(undefined), {});
  assert.deepEqual(boundedEditorSettings({ scale: 2, on: true }), { editorSettings: { scale: 2, on: true } });
  // The mask keeps its key with a marker for a value, while `maskPixels` disappears together with
  // its key.
  const masked = boundedEditorSettings({ scale: 2, mask: 'data:image/png;base64,AAAA', maskPixels: [1] });
  assert.deepEqual(masked.editorSettings, { scale: 2, mask: '[omitted:bounded-settings]' });
  // Each is incomplete for a reason of its own: a blob address, a long text, a long list, too many
  // keys, and a value that is no object at all.
  for (const saved of [
    { mask: 'blob:x' },
    { text: 'x'.repeat(9000) },
    { list: Array(200).fill(1) },
    Object.fromEntries(Array.from({ length: 40 }, (_, at) => [`k${at}`, at])),
    'none',
  ]) {
    const { editorSettingsProjection: cut } = boundedEditorSettings(saved);
    assert.equal((cut as { complete: boolean }).complete, false, JSON.stringify(saved).slice(0, 40));
  }
});
