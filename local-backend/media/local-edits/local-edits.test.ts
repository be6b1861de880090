// A part of a picture or film is changed, and nothing else: looked at pixel by pixel and frame by frame.
import assert from 'node:assert/strict';
import { copyFileSync } from 'node:fs';
import { type TestContext, test } from 'node:test';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { createComfyImageSourcePreparation } from '../../services/comfy-runs/inputs/image-source-preparation.ts';
import { changedFrames, framesOf, pixelsOf } from '../recipes/test-recipe.ts';
import { createImageForegroundRuntime } from '../runtimes/images/foreground-runtime.ts';
import { imageAssetReplacementPlans } from './image-asset-replacement.ts';
import { createEditingStudio, runOf, showing } from './test-local-edits.ts';
import { cropRectangle } from './video-cropped-reference.ts';

/**
 * One flat colour as the model's answer makes its pixels easy to tell from the test pattern. The
 * size equals the workDimensions of both picture tests.
 */
const RED = 'color=red:s=256x128';

/**
 * Takes a picture through the real preparation and then builds the run that a model would have
 * answered. The returned settle can be called repeatedly, also with an altered run, because it
 * stages the model's picture afresh each time.
 */
async function editedPicture(t: TestContext, actionId: string, settings: JsonObject, modelMask: JsonObject) {
  const studio = createEditingStudio(t);
  const source = studio.media.picture('source.png', 'testsrc2=s=200x100');
  const { sha256 } = studio.add('asset:photo', source, 'image');
  const { prepare } = createComfyImageSourcePreparation({
    ...studio.edits,
    runtime: createImageForegroundRuntime({ getManagedRoot: () => undefined }),
  });
  const staged = await prepare({
    graph: {},
    inputNodeId: '1',
    source,
    identity: { sha256, size: 1 },
    modelMask,
    annotation: { actionId, sourceAssetId: 'asset:photo', settings },
  });
  // The preparation is taken over as it was produced, so settling is compared with what was really
  // frozen and not with values written by hand.
  const reference = { assetId: 'asset:photo', kind: 'image', sha256, preparation: staged.preparation };
  const model = studio.media.picture('model.png', RED);
  // The same mask goes into the preparation and into the run's snapshot, from which the frame of a
  // region is read.
  const run = runOf(actionId, reference, { productExecutionSnapshot: { imageRegionMask: modelMask } });
  const settle = async (more = run) =>
    studio.edits.settleImageAnnotation({
      projectId: studio.projectId,
      run: more,
      staged: await studio.stage(model),
    });
  return { studio, source: pixelsOf(source), reference, run, settle };
}

test('a model changes what was marked in a picture, and not one pixel beside it', async (t) => {
  // The numbers are percentages. On 200 by 100 pixels, 25 and 50 across give x from 50 to 149, and
  // 20 and 60 down give y from 20 to 79, which are the bounds of isMarked below.
  const marked = { cropX: 25, cropY: 20, cropWidth: 50, cropHeight: 60, prompt: 'a red wall' };
  const workDimensions = { width: 256, height: 128 };
  // No strategy is given, so the frame becomes 'model-stretch', which is expected in the
  // provenance further down.
  const { studio, source, settle, run } = await editedPicture(t, 'image.annotate', marked, {
    workDimensions,
  });
  const { staged, media, validateSnapshot, provenance } = await settle();
  const result = pixelsOf(staged.absolutePath);
  assert.deepEqual([media, result.width, result.height], [{ width: 200, height: 100 }, 200, 100]);
  for (let y = 0; y < 100; y += 1) {
    for (let x = 0; x < 200; x += 1) {
      const isMarked = x >= 50 && x < 150 && y >= 20 && y < 80;
      if (!isMarked) assert.deepEqual(result.at(x, y), source.at(x, y), `${x} ${y}`);
    }
  }
  // The middle of the mark must come from the model. Without this a composite that returned the
  // source untouched would pass the loop above.
  const [red, green] = result.at(100, 50) as [number, number];
  assert.ok(red > 250 && green < 5);
  assert.deepEqual([provenance?.referenceFrame, provenance?.modelMaskInput], ['model-stretch', true]);

  await validateSnapshot?.(showing('source', 'asset:photo'));
  // The node shows another picture, so the first of the two checks fails. The content is still the
  // same at this point.
  await assert.rejects(async () => validateSnapshot?.(showing('source', 'asset:other')), {
    message: 'IMAGE_LOCAL_EDIT_CURRENT_SOURCE_CHANGED',
  });
  const asset = studio.assets.get('asset:photo')!;
  // Now the node is right and only the version in the record has moved, which lets the check get
  // as far as the content.
  studio.assets.set('asset:photo', { ...asset, contentVersion: 2 });
  await assert.rejects(async () => validateSnapshot?.(showing('source', 'asset:photo')), {
    message: 'IMAGE_LOCAL_EDIT_SOURCE_CONTENT_CHANGED',
  });
  // A different digest in the record is refused by settle itself, before anything is composed. The
  // asset is put back afterwards because the cases below need a source that fits.
  studio.assets.set('asset:photo', { ...asset, sha256: 'a'.repeat(64) });
  await assert.rejects(settle(), { message: '图片局部编辑原图已变化；模型结果保留。' });
  studio.assets.set('asset:photo', asset);

  const [reference] = run.sourceReferences!;
  // The second entry differs only in a field that the comparison leaves out, so both count as the
  // same picture.
  const twice = { ...run, sourceReferences: [reference!, { ...reference, node_id: '2' }] };
  assert.equal((await settle(twice)).media?.width, 200);
  // A single differing field inside the preparation is enough to make the two records contradict
  // each other.
  const other = { ...reference, preparation: { ...(reference!.preparation as object), method: 'other' } };
  await assert.rejects(settle({ ...run, sourceReferences: [reference!, other] }), {
    message: '图片局部编辑的原图与选区记录无效。',
  });
  // One reference alone cannot contradict itself, so this passes the record check. It fails only
  // after composing, when the processor's mask digest is held against the altered one.
  const moved = {
    ...reference,
    preparation: { ...(reference!.preparation as object), selectionMaskSha256: 'x' },
  };
  await assert.rejects(settle({ ...run, sourceReferences: [moved] }), /选区已改变/);
});

test('a picture stands unchanged in the middle of what a model made around it', async (t) => {
  // All margins are 0, so the aspect alone extends the canvas. A width of 200 at 16:9 needs a
  // height of 112.5, which becomes 113: 13 new rows, 6 above the picture and 7 below it.
  const settings = {
    outpaintLeft: 0,
    outpaintRight: 0,
    outpaintTop: 0,
    outpaintBottom: 0,
    outpaintAspect: '16:9',
  };
  // With 'model-contain' the picture is not stretched to the model's canvas. For outpainting the
  // frame is later read from the preparation that results from this mask.
  const modelMask = {
    strategy: 'single-canvas-composite',
    workDimensions: { width: 256, height: 128 },
    referenceFrame: 'model-contain',
    referencePadding: { mode: 'solid', color: [0, 128, 255] },
  };
  const { source, settle, run } = await editedPicture(t, 'image.outpaint', settings, modelMask);
  const { staged, media } = await settle();
  const result = pixelsOf(staged.absolutePath);
  assert.deepEqual([media?.width, media?.height], [200, 113]);
  for (let y = 0; y < 100; y += 1) {
    // The offset of 6 is the strip above the picture. Equality at each pixel shows that the source
    // was neither scaled nor blended at its edge.
    for (let x = 0; x < 200; x += 1) assert.deepEqual(result.at(x, y + 6), source.at(x, y), `${x} ${y}`);
  }
  // Row 1 lies in the new strip above, so it has to be the model's red.
  assert.ok((result.at(100, 1)[0] ?? 0) > 250);

  const [reference] = run.sourceReferences!;
  const preparation = reference!.preparation as JsonObject;
  // Only the recorded width is changed, from 200 to 201. The geometry is compared before the size,
  // so the message is the one for a changed canvas.
  const geometry = { ...(preparation.geometry as object), outputWidth: 201 };
  const other = { ...run, sourceReferences: [{ ...reference, preparation: { ...preparation, geometry } }] };
  await assert.rejects(settle(other), { message: '扩图画布几何已变化；模型结果保留，不会再次生成。' });
});

test('one cell of a grid is replaced by another picture, which is not scaled', async (t) => {
  const { media, add, shared, place, projectId } = createEditingStudio(t);
  // The sheet and the small picture use the default pattern. The cell is drawn with another one,
  // so that its pixels can be told from the sheet's.
  const draw = (name: string, size: string, source = 'testsrc2') =>
    media.picture(name, `${source}=s=${size}`);
  const sheet = draw('sheet.png', '200x100');
  add('asset:sheet', sheet, 'image');
  // A grid of 2 by 2 on 200 by 100 has cells of 100 by 50, which this picture fits exactly. The
  // next one is 10 pixels too narrow.
  add('asset:cell', draw('cell.png', '100x50', 'smptebars'), 'image');
  add('asset:small', draw('small.png', '90x50'), 'image');
  const snapshot = showing('source', 'asset:sheet');
  // Rows and columns count from 1: row 2 and column 1 mean the lower left cell, x below 100 and y
  // from 50, as isCell has it.
  const settings = {
    annotationMode: 'replace-asset',
    replacementAssetId: 'asset:cell',
    replacementColumns: 2,
    replacementRows: 2,
    replacementRow: 2,
    replacementColumn: 1,
  };
  // The project always answers with the same snapshot, so refusals of altered settings come from
  // the pictures and not from the node.
  const replace = (more = {}) =>
    imageAssetReplacementPlans({
      projectId,
      sourceAssetId: 'asset:sheet',
      sourceNodeId: 'source',
      workDir: place('work'),
      repository: { ...shared.projectRepository, openProject: async () => snapshot },
      storage: shared.fileStorage,
      processor: shared.runtimes.imageProcessor,
      settings: { ...settings, ...more },
    });
  const { plans, validateSnapshot } = await replace();
  // Read at once, before cell.png is overwritten further down.
  const [result, before, cell] = [plans[0]!.output, sheet, place('cell.png')].map((file) => pixelsOf(file));
  for (let y = 0; y < 100; y += 1) {
    for (let x = 0; x < 200; x += 1) {
      const isCell = x < 100 && y >= 50;
      assert.deepEqual(result!.at(x, y), isCell ? cell!.at(x, y - 50) : before!.at(x, y), `${x} ${y}`);
    }
  }
  assert.deepEqual([plans[0]!.suffix, plans[1]!.attachOnly], ['replaced-cell', true]);
  // The file changes while its record and the node stay as they were. The check has to notice the
  // new content of the replacement, not only of the sheet.
  copyFileSync(place('small.png'), place('cell.png'));
  await assert.rejects(validateSnapshot(snapshot), /图片素材已变化/);
  // The size of the cell is named in the refusal, and the picture is not scaled to fit.
  await assert.rejects(replace({ replacementAssetId: 'asset:small' }), /100×50/);
  await assert.rejects(replace({ replacementAssetId: 'asset:none' }), /可读取的图片素材/);
});

test('a selection is cut out on even pixels and never beyond its edge, or refused', () => {
  // On 1920 by 1080, 10 percent is 192 and 108, and 80 percent is 1536 and 864. All are even
  // already, so nothing is rounded.
  const middle = { cropX: 10, cropY: 10, cropWidth: 80, cropHeight: 80 };
  const cut = (recipe: JsonObject, width = 1920, height = 1080) => cropRectangle(recipe, [width, height]);
  assert.deepEqual(cut(middle), { x: 192, y: 108, width: 1536, height: 864 });
  // The left edge is at 192.576 and becomes 194, the next even number inwards. The right edge is
  // at 89.93 percent, or 1726.656, and becomes 1726, which leaves a width of 1532.
  assert.deepEqual(cut({ ...middle, cropX: 10.03, cropWidth: 79.9 }), {
    x: 194,
    y: 108,
    width: 1532,
    height: 864,
  });
  // 0.1 percent of 1920 is less than 2 pixels, so no even width is left.
  assert.throws(() => cut({ ...middle, cropWidth: 0.1 }), /过小或越界/);
  // 10 and 95 percent reach beyond the right edge. The selection is refused, not shortened.
  assert.throws(() => cut({ ...middle, cropWidth: 95 }), /过小或越界/);
  // Brush strokes have no rectangle to cut out, even though the crop fields are still filled in.
  assert.throws(() => cut({ ...middle, annotationSelectionMode: 'brush', maskStrokes: [] }), /需要矩形选区/);
});

/**
 * Makes a film, prepares its mask, and settles a red answer of one second. The strategy is spread
 * over the region's defaults, so a test can also move the start with it.
 */
async function repairedFilm(
  t: TestContext,
  name: string,
  sound: string[],
  settings: JsonObject,
  strategy: JsonObject,
) {
  const studio = createEditingStudio(t);
  // Four seconds at 24 frames are 96 frames, numbered 0 to 95, with a tone of the same length.
  const picture = ['-f', 'lavfi', '-i', 'testsrc2=s=320x180:r=24:d=4', '-f', 'lavfi', '-i', 'sine=440:d=4'];
  const source = studio.media.make(name, ...picture, '-pix_fmt', 'yuv420p', ...sound);
  const { sha256 } = studio.add('asset:film', source, 'video');
  // The start is written as frame 62 over 24, about 2.583 seconds. That is no round decimal, so
  // the window's first and last frame depend on exact rounding.
  const region = { start: 62 / 24, duration: 1, fps: 24, ...strategy };
  const annotation = {
    sourceAssetId: 'asset:film',
    settings: { eraseMode: 'inpaint', repairEngine: 'model', prompt: 'clean', ...settings },
  };
  const asked = { projectId: studio.projectId, assetId: 'asset:film', annotation, region, source };
  const staged = await studio.edits.prepareVideoAnnotationMask(asked);
  const reference = {
    assetId: 'asset:film',
    kind: 'video',
    sha256,
    preparation: staged.preparation,
    stagedSha256: staged.identity.sha256,
  };
  const model = studio.media.make('model.mp4', '-f', 'lavfi', '-i', 'color=red:s=256x144:r=24:d=1');
  // The region is the same object that the mask was prepared from, so the run's record and the
  // preparation agree.
  const run = runOf('video.erase-subtitle', reference, {
    productExecutionSnapshot: { videoRegionMask: region },
  });
  const settled = await studio.edits.settleVideoAnnotation({
    projectId: studio.projectId,
    run,
    staged: await studio.stage(model),
  });
  return { studio, source, run, model, ...settled, result: settled.staged.absolutePath };
}

/**
 * The frames that one second from frame 62 covers: 62 to 85. Frame 86 begins exactly at the end of
 * the window and is no longer in it.
 */
const SECOND = Array.from({ length: 24 }, (_, index) => 62 + index);

test('one second of a film is repaired; all other frames and the sound stay', async (t) => {
  // On 320 by 180 pixels this is x from 32 and y from 18. The point 20, 90 used below is therefore
  // outside, and 40, 20 just inside the corner.
  const region = { eraseRegionX: 10, eraseRegionY: 10, eraseRegionWidth: 80, eraseRegionHeight: 80 };
  const cropped = { strategy: 'cropped-reference' };
  const aac = ['-c:a', 'aac'];
  const made = await repairedFilm(t, 'film.mp4', aac, region, cropped);
  const { source, result, run, model, studio, validateSnapshot, provenance } = made;
  assert.deepEqual(changedFrames(source, result), SECOND);
  const copied = ['-c', 'copy'];
  // The sound is compared as copied, without decoding, so encoding it again would show even if it
  // sounded alike.
  assert.deepEqual(framesOf(result, '0:a', copied), framesOf(source, '0:a', copied));
  // Second 3 is frame 72, well within the repaired window.
  const [before, after] = [pixelsOf(source, 3), pixelsOf(result, 3)];
  assert.deepEqual(after.at(20, 90), before.at(20, 90));
  assert.ok((after.at(40, 20)[0] ?? 0) > 230);
  assert.equal(provenance?.sound, 'copied');
  await validateSnapshot?.(showing('source', 'asset:film'));

  // An answer of 0.9 seconds does not fill the window, although the film has a picture for all of
  // it, so it is refused.
  const short = studio.media.make('short.mp4', '-f', 'lavfi', '-i', 'color=red:s=256x144:r=24:d=0.9');
  const staged = await studio.stage(short);
  await assert.rejects(studio.edits.settleVideoAnnotation({ projectId: 'film', run, staged }), {
    message: 'VIDEO_REPAIR_OUTPUT_GEOMETRY_INVALID',
  });
  // The node still shows the film, but its file now holds other content, and that alone must stop
  // the result.
  copyFileSync(model, source);
  await assert.rejects(async () => validateSnapshot?.(showing('source', 'asset:film')), {
    message: 'VIDEO_REPAIR_CURRENT_SOURCE_CHANGED',
  });
});

test('the end of a film whose sound outlasts its picture is repaired as far as there is a picture', async (t) => {
  const region = { eraseRegionX: 10, eraseRegionY: 10, eraseRegionWidth: 80, eraseRegionHeight: 80 };
  // The sound is padded by half a second, so the file lasts longer than its 96 frames.
  const sound = ['-af', 'apad=pad_dur=0.5', '-c:a', 'aac'];
  // The duration stays at 1, so the window asks for 3.5 to 4.5 seconds while the picture ends at
  // 4.
  const ending = { strategy: 'cropped-reference', start: 3.5 };
  const { studio, source, run } = await repairedFilm(t, 'film.mp4', sound, region, ending);
  // Half a second is 12 frames, just what is left of the picture. Unlike the short answer in the
  // test above, it is complete.
  const half = studio.media.make('half.mp4', '-f', 'lavfi', '-i', 'color=red:s=256x144:r=24:d=0.5');
  const staged = await studio.stage(half);
  const settled = await studio.edits.settleVideoAnnotation({ projectId: 'film', run, staged });
  // 3.5 seconds at 24 frames is frame 84, and 12 frames from there reach 95, the last one.
  const last = Array.from({ length: 12 }, (_, index) => 84 + index);
  assert.deepEqual(changedFrames(source, settled.staged.absolutePath), last);
});

test('what was brushed over in a film of a camera is repaired to the pixel, and its sound fits the new file', async (t) => {
  // The points are percentages: the stroke runs from x 128 to 192 at half height, y 90, on 320 by
  // 180 pixels.
  const stroke = {
    mode: 'erase',
    size: 80,
    points: [
      { x: 40, y: 50 },
      { x: 60, y: 50 },
    ],
  };
  const annotationSelection = { annotationSelectionMode: 'brush', maskStrokes: [stroke] };
  // No strategy is given this time, so the region is not a cropped reference. The sound is
  // uncompressed, and the result is expected to carry it as AAC.
  const made = await repairedFilm(t, 'camera.mov', ['-c:a', 'pcm_s16le'], { annotationSelection }, {});
  assert.deepEqual(changedFrames(made.source, made.result), SECOND);
  assert.deepEqual([made.provenance?.sound, framesOf(made.result, '0:a').length > 100], ['aac', true]);
  const [before, after] = [pixelsOf(made.source, 3), pixelsOf(made.result, 3)];
  assert.ok((after.at(160, 90)[0] ?? 0) > 230);
  // A far corner, a point 30 pixels above the stroke and one 18 pixels left of its start. The last
  // two would change if the stroke's surrounding rectangle were filled too generously.
  for (const [x, y] of [
    [10, 10],
    [160, 60],
    [110, 90],
  ] as const) {
    assert.deepEqual(after.at(x, y), before.at(x, y), `${x} ${y}`);
  }
});
