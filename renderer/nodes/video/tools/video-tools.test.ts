/*
 * Checks the functions behind the film tools: opening and closing a panel, the time of a frame or
 * still, the choices for enhancing, and the settings of a repair. They take plain objects and
 * return patches or values, so nothing is rendered and no film is loaded. Several tests feed one
 * result into the next call, which plays through a sequence of picks.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { NodeModelProduct } from '../../../media-actions/generation-model-option.ts';
import { enhanceChoices, enhanceEstimate } from './enhance-choices.ts';
import { repairByModelPatch } from './model-repair.ts';
import { appliedRepair } from './repair-settings.ts';
import { activeVideoTool, frameSettings, stillTime, videoToolPatch } from './video-tools.ts';

test('a tool opens its panel, and closes it when it is chosen again', () => {
  const repair = videoToolPatch({ editorSettings: { prompt: 'kept' } }, 'region-repair');
  assert.deepEqual(repair.editorSettings, { prompt: 'kept', eraseMode: 'inpaint' });
  assert.equal(activeVideoTool(repair), 'region-repair');
  // The closing patch leaves out editorSettings, so what was set before stays in the node.
  assert.deepEqual(videoToolPatch(repair, 'region-repair'), { editorTool: undefined });
  // A patch holds just what changes, so it is laid over the earlier data before the next tool is
  // picked.
  const erase = { ...repair, ...videoToolPatch(repair, 'erase-subtitle') };
  assert.equal(activeVideoTool(erase), 'erase-subtitle');
  assert.equal(activeVideoTool({ ...erase, ...videoToolPatch(erase, 'watermark') }), 'watermark');
  assert.deepEqual(
    [activeVideoTool({ editorTool: 'asr' }), activeVideoTool({})],
    ['subtitle-generate', null],
  );
});

test('the frame is the one in sight; at the end it is the last one', () => {
  // Starts from a stored frameTime of 2. Without a playhead it stays; a time of 0 must replace it,
  // which a test for truthiness would miss.
  const at = (time?: number, duration?: number) => frameSettings({ frameTime: 2 }, { time, duration });
  assert.deepEqual([at(), at(0), at(4, 5)], [{ frameTime: 2 }, { frameTime: 0 }, { frameTime: 4 }]);
  assert.deepEqual(at(5, 5), { frameTime: 5, position: 'last' });
  // Moving back from the end to 1 must also drop position, or the mark of the last frame would
  // outlive the move.
  assert.deepEqual(frameSettings(at(5, 5), { time: 1, duration: 5 }), { frameTime: 1 });
});

test('what is marked in a film is marked on a picture of it, also when it was played to its end', () => {
  const times = [stillTime({}), stillTime({ time: 2, duration: 5 }), stillTime({ time: 5, duration: 5 })];
  // At 5 of 5 seconds the still lies 0.04 before the end, at 4.96; at 2 of 5 it is taken right
  // there.
  assert.deepEqual(times, [0, 2, 4.96]);
  // Here 0.01 less 0.04 would be negative, so the time stops at 0.
  assert.equal(stillTime({ time: 0.01, duration: 0.01 }), 0);
});

test('the processor makes no 4K, and a model only enlarges where there is one', () => {
  // A stored 4K isn't carried over to 'local-cpu': the resolution becomes 2K, and 4K is missing
  // from the choices as well.
  const onProcessor = enhanceChoices('enhance', { processingEngine: 'local-cpu', resolution: '4K' }, false);
  assert.partialDeepStrictEqual(onProcessor.settings, { resolution: '2K', fps: 60 });
  assert.ok(!onProcessor.resolutions.some(({ value }) => value === '4K'));
  // The stored engine is the same in both cases; when the model can't upscale, it falls back to
  // 'local-vulkan'.
  const engines = [false, true].map(
    (can) => enhanceChoices('nimbra-upscale', { processingEngine: 'node-model' }, can).engine,
  );
  assert.deepEqual(engines, ['local-vulkan', 'node-model']);
  assert.deepEqual([enhanceEstimate(3), enhanceEstimate(60)], [{ minutes: 2 }, { minutes: 24 }]);
});

test('what is marked survives that the repair by a model is chosen again', () => {
  const mode = { id: 'repair', operation: 'edit', mediaActionId: 'video.erase-subtitle', controls: [] };
  // The cast goes through unknown because the object has just a few of a product's fields.
  const product = {
    id: 'repairer',
    nodeKind: 'video',
    defaultLoras: [],
    capabilityProfile: { modes: [mode], controls: [] },
  } as unknown as NodeModelProduct;
  const first = repairByModelPatch({ editorSettings: { prompt: 'a wall' } }, product);
  const settings = { prompt: 'a wall', repairEngine: 'model', eraseMode: 'inpaint' };
  assert.deepEqual(first.editorSettings, { ...settings, annotationTrackingMode: 'static' });
  const brushed = { annotationSelectionMode: 'brush', maskStrokes: [{ points: [] }] };
  // Stands for settings after something was marked. Choosing the model again must return them
  // unchanged, so the 'static' of the first patch may fill a gap but not replace 'sam3'.
  const editorSettings = { ...settings, annotationSelection: brushed, annotationTrackingMode: 'sam3' };
  assert.deepEqual(repairByModelPatch({ ...first, editorSettings }, product).editorSettings, editorSettings);
});

test('a model follows what was marked from the picture on which it was marked', () => {
  const settings = { eraseMode: 'inpaint', repairEngine: 'model', prompt: 'a wall' };
  const at = (earlier: object) => appliedRepair({ ...settings, ...earlier }, 3).annotationAtSec;
  // The time passed in, 3, is taken in both cases, even over a stored 1.
  assert.deepEqual([at({}), at({ annotationAtSec: 1 })], [3, 3]);
  assert.equal(appliedRepair({ eraseMode: 'inpaint' }, 3).annotationAtSec, undefined);

  // The part runs from 5 to 8. With tracking on, 6 lies inside and is kept, while 3 lies before it
  // and 8, its end, already counts as outside; both give undefined.
  const part = { eraseStartTime: 5, eraseEndTime: 8 };
  const followed = (time: number, more: object = part) =>
    appliedRepair({ ...settings, annotationTrackingMode: 'sam3', ...more }, time).annotationAtSec;
  assert.deepEqual([followed(3, {}), followed(6)], [3, 6]);
  assert.deepEqual(
    [followed(3), followed(8)],
    [undefined, undefined],
    'in its part it begins with the first one',
  );
  assert.equal(at(part), 3, 'what stands still may be marked anywhere');
});
