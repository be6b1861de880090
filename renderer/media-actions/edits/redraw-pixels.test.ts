/*
 * Checks which size a redrawn picture gets and which asset an edit starts from. The size may be
 * typed in, taken from the picture itself, or left alone because a parameter or an intent already
 * settles it. All cases but the first start from the same photo card, with single fields changed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import type { ModelProductSelection } from '../../../config/contracts/models/product-selection.ts';
import type { NodeModelProduct } from '../generation-model-option.ts';
import { imageActionSourceAssetId } from './action-source.ts';
import { imageActionPixelPatch, redrawPixelSelection, registeredRedrawPixels } from './redraw-pixels.ts';

/**
 * The picture is 1000 × 750 while the card measures 320 × 240, so the expected sizes show which of
 * the two is used. Fields passed in replace those given here.
 */
const photo = (data = {}): CanvasNode => ({
  id: 'photo',
  type: 'image',
  position: { x: 0, y: 0 },
  size: { width: 320, height: 240 },
  data: { assetId: 'asset:photo', mediaDimensions: { width: 1000, height: 750 }, ...data },
});

test('a size that was typed in is taken, refused, or answered with the nearest that fits', () => {
  // Both sides must be multiples of 64 between 64 and 2048. 1024 is 16 steps and 768 is 12, so
  // they pass. 1000 lies between 960 and 1024, and the nearer 1024 is suggested.
  const side = { min: 64, max: 2048, step: 64 };
  const typed = (redrawOutputWidth: unknown, redrawOutputHeight: unknown) =>
    redrawPixelSelection({ redrawOutputWidth, redrawOutputHeight }, { width: side, height: side });
  assert.deepEqual(typed(undefined, undefined), {});
  // With one side missing there is nothing to come near to, so the answer has no suggestion.
  assert.deepEqual(typed(1024, undefined), { issue: '请填写有效的输出宽和高。' });
  assert.deepEqual(typed(1000, 1000), {
    issue: '当前尺寸无法用于所选工作流。',
    suggested: { width: 1024, height: 1024 },
  });
  assert.deepEqual(typed(1024, 768), { dimensions: { width: 1024, height: 768 } });
});

test('a redrawn picture keeps its size unless somebody chose one', () => {
  assert.deepEqual(imageActionPixelPatch(photo(), 'image.enhance', false), {});
  assert.deepEqual(imageActionPixelPatch(photo(), 'image.relight', false), { width: 1000, height: 750 });
  // One chosen side is enough here to keep the picture's own size out of the patch.
  assert.deepEqual(imageActionPixelPatch(photo(), 'image.relight', false, { width: 512 }), {});
  // Here the chosen width stays untouched and only the missing height is filled in.
  const patch = imageActionPixelPatch(photo(), 'image.redraw', true, { width: 512 });
  assert.deepEqual(Object.keys(patch), ['height']);
});

test('a product draws a picture at its own size, unless the product or the user fixes one', () => {
  const control = (id: string) => ({ id, label: id, type: 'integer', nodeField: id });
  const product = {
    capabilityProfile: { id: 'p', modes: [], controls: [control('width'), control('height')] },
    executionProfile: {
      backend: 'comfyui',
      templateBindings: {
        redraw: {
          workflowId: 'bundled:text-to-image.json',
          parameterBindings: [{ controlId: 'width' }, { controlId: 'height' }],
        },
      },
    },
  } as unknown as NodeModelProduct;
  const selection = { productId: 'painter', modeId: 'redraw', parameters: {}, loras: [] };
  const pixels = (node: CanvasNode, parameters = {}, intent = {}) =>
    registeredRedrawPixels(
      node,
      product,
      { ...selection, parameters } as unknown as ModelProductSelection,
      intent,
    );
  // 1000 is 125 × 8 and stays. 750 is no multiple of 8 and becomes 752, which is 94 × 8.
  assert.deepEqual(pixels(photo()), { width: 1000, height: 752 });
  // A single fixed side, or a ratio in the intent as in the next case, gives undefined for the
  // whole size, not just for one side.
  assert.equal(pixels(photo(), { width: 512 }), undefined);
  assert.equal(pixels(photo(), {}, { ratio: '1:1' }), undefined);
  // The dimensions on the card go with asset:photo, so they give no size once another asset is the
  // source.
  assert.equal(pixels(photo({ sourceAssetId: 'asset:other' })), undefined);
});

test('a storyboard names its picture; without a name it is what the node shows', () => {
  const storyboard = { mediaActionId: 'image.storyboard-grid' };
  assert.equal(
    imageActionSourceAssetId(photo({ ...storyboard, sourceAssetId: 'asset:chosen' })),
    'asset:chosen',
  );
  assert.equal(imageActionSourceAssetId(photo({ ...storyboard, sourceAssetId: '' })), 'asset:photo');
  // Outside a storyboard the order is reversed: the shown asset wins over the named one.
  assert.equal(imageActionSourceAssetId(photo({ sourceAssetId: 'asset:chosen' })), 'asset:photo');
  // Replacing the data as a whole takes the shown asset away, which leaves the named one to fall
  // back on.
  const empty = { ...photo(), data: { sourceAssetId: 'asset:chosen' } };
  assert.equal(imageActionSourceAssetId(empty), 'asset:chosen');
});
