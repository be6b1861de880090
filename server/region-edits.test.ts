// Only a part of a picture or film is changed: by the running server, on a ComfyUI that paints everything red.
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { after, before, test } from 'node:test';
import { changedFrames, pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { type ImportedMedia, startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import { installProduct, placeWeight } from './test-product-installation.ts';
import { addRegionProducts, REGION_WEIGHTS } from './test-region-products.ts';
import type { Answer } from './test-server.ts';

/**
 * No outside address is needed, only a name for loopback. Where the machine can't provide this,
 * the tests are skipped.
 */
const options = { skip: !enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] }) };
const PYTHON = '/usr/bin/python3';
/**
 * This copy and the product below are made as the module loads, even if all tests are skipped.
 * That is why the clean-up removes them without a condition, but the host only if it exists.
 */
const { root, remove } = copyComfyFolder();
const product = installProduct({ change: addRegionProducts });
const models = join(root, 'ComfyUI', 'models');
const uploads = join(root, 'ComfyUI', 'input');
let host: TestMediaServer;

before(async () => {
  if (options.skip) return;
  // The film test counts the files in this folder, and reading a folder that does not exist would
  // throw.
  mkdirSync(uploads, { recursive: true });
  host = await startTestMediaServer({
    QUILLION_COMFY_ROOT: root,
    QUILLION_RESOURCE_ROOT: product.root,
    FABRIO_IMAGE_PYTHON: PYTHON,
    FABRIO_VIDEO_TRACKING_PYTHON: PYTHON,
  });
  // The weights are put in place before the server is told of the models folder, so they are there
  // when it first looks.
  product.placeWeights(join(models, 'checkpoints'));
  for (const name of REGION_WEIGHTS) placeWeight(join(models, 'checkpoints', `${name}.safetensors`));
  await host.server.ask('/api/models/config', { roots: [models] }, 'PUT');
});
after(async () => {
  await host?.server.stop();
  host?.remove();
  remove();
  product.remove();
});

const ask = (path: string, body?: object): Promise<Answer> => host.server.ask(path, body);

interface Edit {
  productId: string;
  modeId: string;
  mediaActionId: string;
  settings: object;
  parameters?: object;
}

/**
 * The product decides the kind: "repairer" works on video, any other on an image. The settings
 * travel in the matching annotation, and only the one for images names the action. Parameters of
 * the edit come after the default prompt and so can replace it.
 */
function queue({ source }: ImportedMedia, edit: Edit): Promise<Answer> {
  const { projectId, sourceNodeId, assetId: sourceAssetId } = source;
  const { productId, modeId, mediaActionId, settings, parameters } = edit;
  const kind = productId === 'repairer' ? 'video' : 'image';
  const inputs = [{ inputId: 'source', kind, role: 'source', sourceNodeId }];
  return ask('/api/comfyui/runs', {
    projectId,
    sourceNodeId,
    operation: 'edit',
    mediaActionId,
    productSelection: {
      productId,
      modeId,
      parameters: { prompt: 'a wall', ...parameters },
      loras: [],
      inputs,
    },
    ...(kind === 'image'
      ? { imageAnnotation: { sourceAssetId, actionId: mediaActionId, settings } }
      : { videoAnnotation: { sourceAssetId, settings } }),
  });
}

/**
 * Waits for the run to end, but returns the run as it was queued, because promote needs its
 * project and run ids. A run that was refused at once fails here with its answer as the message.
 */
async function succeeded(run: Answer): Promise<Answer> {
  assert.equal(run.ok, true, JSON.stringify(run).slice(0, 600));
  const { projectId, runId } = run;
  const done = await ask(`/api/comfyui/runs/${runId}/wait`, { projectId, timeoutMs: 60_000 });
  assert.equal(done.status, 'succeeded', JSON.stringify(done.failure ?? done.error));
  return run;
}
const promote = ({ projectId, runId }: Answer) => ask('/api/comfyui/outputs/promote', { projectId, runId });

/**
 * The crop is in percent. On the picture of 400 by 300 it covers columns 100 to 299 and rows 75 to
 * 224.
 */
const mark: Edit = {
  productId: 'retoucher',
  modeId: 'mark',
  mediaActionId: 'image.annotate',
  settings: { prompt: 'a wall', cropX: 25, cropY: 25, cropWidth: 50, cropHeight: 50 },
};
const picture = (name: string, source = 'testsrc2') =>
  host.imported('image', host.media.picture(name, `${source}=s=400x300`));

test('a model changes the marked part of a picture, and a picture is extended', options, async () => {
  const photo = await picture('photo.png');
  const { ok, outputs, error } = await promote(await succeeded(await queue(photo, mark)));
  assert.ok(ok, error);
  const [before, after] = [pixelsOf(photo.path), pixelsOf(outputs[0].outputPath)];
  // These 25 points all lie outside the mark, because none of the x values falls in columns 100 to
  // 299. 99 and 300 are its direct neighbours, where a mask one pixel too wide would show.
  const places = [0, 50, 99, 300, 399].flatMap((x) => [0, 74, 150, 225, 299].map((y) => [x, y] as const));
  for (const [x, y] of places) assert.deepEqual(after.at(x, y), before.at(x, y), `${x} ${y}`);
  // The middle of the mark has to be red, or an output equal to the original would pass too.
  assert.ok((after.at(200, 150)[0] ?? 0) > 250);

  const margins = { outpaintLeft: 0, outpaintRight: 0, outpaintTop: 0, outpaintBottom: 0 };
  const settings = { ...margins, outpaintAspect: '16:9' };
  const extend = { ...mark, modeId: 'extend', mediaActionId: 'image.outpaint', settings };
  const extended = await promote(await succeeded(await queue(photo, extend)));
  const whole = pixelsOf(extended.outputs[0].outputPath);
  // 300 rows at 16:9 need 533.3 columns, and the result has 534. The 134 new ones are split
  // evenly, 67 on each side.
  assert.deepEqual([whole.width, whole.height], [534, 300]);
  // The old picture begins at column 67, so each point is looked up 67 further right. Column 10
  // below is in the new strip on the left.
  for (const [x, y] of places) assert.deepEqual(whole.at(x + 67, y), before.at(x, y), `${x} ${y}`);
  assert.ok((whole.at(10, 150)[0] ?? 0) > 250);
});

test(
  'a picture that was replaced while the model worked stays, and the output is kept',
  options,
  async () => {
    const photo = await picture('replaced.png');
    const run = await succeeded(await queue(photo, mark));
    const other = await picture('other.png', 'smptebars');
    const { projectId, sourceNodeId: nodeId } = photo.source;
    // The revision is read only now, after both imports, since the update below has to name the
    // current one.
    const { revision: expectedRevision, document } = await host.open();
    const shown = document.nodes.find(({ id }: Answer) => id === other.source.sourceNodeId);
    // The node keeps its id but gets the data of the other picture. The finished run was made from
    // a source that the node no longer shows.
    const change = { projectId, expectedRevision, nodeId, patch: { data: shown.data } };
    const saved = await ask('/api/canvas/update-node', change);
    assert.ok(saved.ok, JSON.stringify(saved).slice(0, 300));
    const refused = await promote(run);
    assert.match(JSON.stringify(refused), /IMAGE_LOCAL_EDIT_CURRENT_SOURCE_CHANGED/);
    // The refusal is also stored with the run, together with the path of the output, so the
    // model's work can still be found.
    const { outputPromotionFailure } = await ask(`/api/comfyui/runs/${run.runId}?projectId=${projectId}`);
    assert.ok(outputPromotionFailure?.model?.path, JSON.stringify(outputPromotionFailure));
    // Counts the entries in the staging folder, which is found two levels up from an imported
    // picture.
    const kept = () => readdirSync(join(dirname(dirname(other.path)), 'staging')).length;
    // The first refused attempt has already left its copy, so the count is taken after it and must
    // not grow with the second.
    const once = kept();
    await promote(run);
    assert.equal(kept(), once, 'a further try leaves no second copy');
  },
);

test(
  'one second of a film is repaired; what can’t be cut out is refused before anything is sent',
  options,
  async () => {
    // Four seconds at 24 frames a second give 96 frames, with a tone as sound.
    const file = host.media.make(
      'film.mp4',
      ...['-f', 'lavfi', '-i', 'testsrc2=s=320x180:r=24:d=4', '-f', 'lavfi', '-i', 'sine=440:d=4'],
      ...['-pix_fmt', 'yuv420p'],
    );
    const film = await host.imported('video', file);
    const region = { eraseRegionX: 10, eraseRegionY: 10, eraseRegionWidth: 80, eraseRegionHeight: 80 };
    // The times are frame numbers divided by the rate: from frame 62 up to, but not including,
    // frame 86. That is 24 frames, the same second that start and duration name below.
    const interval = { eraseStartTime: 62 / 24, eraseEndTime: 86 / 24 };
    const settings = {
      eraseMode: 'inpaint',
      repairEngine: 'model',
      prompt: 'a wall',
      ...region,
      ...interval,
    };
    const repair = {
      productId: 'repairer',
      modeId: 'repair',
      mediaActionId: 'video.erase-subtitle',
      settings,
      parameters: { start: 62 / 24, duration: 1 },
    };
    const sent = readdirSync(uploads).length;
    const stroke = { mode: 'erase', size: 20, points: [{ x: 50, y: 50 }] };
    const brushed = { annotationSelectionMode: 'brush', maskStrokes: [stroke] };
    // One region is too narrow, the other is a brush stroke where a rectangle is required. Each
    // has to be refused for its own reason.
    const refusals: [settings: object, reason: RegExp][] = [
      [{ ...settings, eraseRegionWidth: 0.1 }, /过小或越界/],
      [{ ...settings, annotationSelection: brushed }, /需要矩形选区/],
    ];
    for (const [wrong, reason] of refusals) {
      assert.match(JSON.stringify(await queue(film, { ...repair, settings: wrong })), reason);
    }
    // An unchanged count shows that the refusals came before the film was handed to ComfyUI.
    assert.equal(readdirSync(uploads).length, sent);

    const { ok, outputs, error } = await promote(await succeeded(await queue(film, repair)));
    assert.ok(ok, error);
    const changed = changedFrames(film.path, outputs[0].outputPath);
    // Exactly the frames 62 to 85 differ from the original. One frame more at either end would
    // mean that the cut was rounded wrongly.
    assert.deepEqual([changed.length, changed[0], changed.at(-1)], [24, 62, 85]);
  },
);
