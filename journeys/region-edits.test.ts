// Only a part of a picture or film is changed by a model: with the pointer, on a ComfyUI that paints everything red.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { ElementHandle } from 'puppeteer-core';
import type { CanvasNode } from '../config/contracts/canvas-document.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { changedFrames, framesOf, pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { testModel } from '../renderer/media/models/test-model.ts';
import { textToImage } from '../server/test-comfy-canvas.ts';
import { installProduct, placeWeight } from '../server/test-product-installation.ts';
import { addRegionProducts, REGION_WEIGHTS } from '../server/test-region-products.ts';
import { comfyBehaviour, copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { browserCanvas } from './canvas-page.ts';
import { action, takeShot } from './page-actions.ts';
import { until } from './until.ts';

// When this returns false, the whole block is skipped and the file registers no tests.
if (enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] })) {
  const comfy = copyComfyFolder();
  const product = installProduct({ change: addRegionProducts });
  const models = join(comfy.root, 'ComfyUI', 'models');
  product.placeWeights(join(models, 'checkpoints'));
  for (const name of REGION_WEIGHTS) placeWeight(join(models, 'checkpoints', `${name}.safetensors`));
  after(comfy.remove);
  after(product.remove);
  const PYTHON = '/usr/bin/python3';
  // Has to come before `browserCanvas` below, so that whatever starts there already finds these
  // values in the environment.
  Object.assign(process.env, {
    QUILLION_COMFY_ROOT: comfy.root,
    QUILLION_RESOURCE_ROOT: product.root,
    FABRIO_IMAGE_PYTHON: PYTHON,
    FABRIO_VIDEO_TRACKING_PYTHON: PYTHON,
  });
  const COMFY_PORT = 18188;
  const media = createTestMedia({ after });
  // One page and one project, `default`, serve all tests of this file. Nodes of earlier tests are
  // still there, which is why the helpers look for new ids and not for counts.
  const { setup, page } = await browserCanvas({ after }, { hearsRequests: true });
  await setup.request('/api/models/config', { roots: [models] }, 'PUT');

  interface Run {
    runId: string;
    workflowId: string;
    sourceNodeId: string;
  }
  const press = (id: string) => page.locator(action(id)).click();
  const stored = async () => (await setup.request('/api/projects/default')) as ProjectSnapshot;
  // The type is a mere claim of the caller; nothing checks the shape of the answer.
  const request = <Answer>(path: string, body?: object) => setup.request(path, body) as Promise<Answer>;
  /** As another page would. */
  const change = (path: string, body: object) => setup.edit(path, body);
  const nodes = async (kind: string) => (await stored()).document.nodes.filter(({ type }) => type === kind);
  const shot = (name: string) => takeShot(page, name);

  async function bring(kind: string, file: string): Promise<CanvasNode> {
    // The ids are noted before the upload, so the new node is the one whose id is not among them.
    // It is first found in the stored project and then awaited in the page, so callers can click
    // on it right away.
    const known = new Set((await nodes(kind)).map(({ id }) => id));
    await press('canvas.assets');
    const input = await page.waitForSelector(`${action('canvas.assets-panel')} input[type="file"]`);
    await (input as ElementHandle<HTMLInputElement>).uploadFile(file);
    await press('canvas.assets');
    const found = await until(async () => (await nodes(kind)).find(({ id }) => !known.has(id)), file);
    await page.waitForSelector(`[data-node-id="${found!.id}"]`);
    return found as CanvasNode;
  }

  const assetPath = ({ data }: CanvasNode) => String(data.path);

  async function openTool(kind: string, { id }: CanvasNode, tool: string): Promise<void> {
    await page.keyboard.press('f');
    await page.locator(`[data-node-id="${id}"] .node-card-header`).click();
    // The tool may be in the bar of the node or behind its "more" button. `$` answers at once with
    // null when it is not in the bar; a locator would wait for it and time out instead.
    const button = await page.$(action(`canvas.${kind}-node.tool-${tool}`));
    if (!button) await press(`canvas.${kind}-node.more`);
    await press(`canvas.${kind}-node.tool-${tool}`);
  }
  /** Presses what starts the work on the source. */
  async function resultOf(start: string, source: CanvasNode): Promise<CanvasNode> {
    const known = new Set((await nodes(source.type)).map(({ id }) => id));
    await press(start);
    // A new node may turn up before its picture does. Waiting for the asset id keeps callers from
    // reading a path that is not there yet.
    const isNew = ({ id, data }: CanvasNode) => !known.has(id) && data.assetId !== undefined;
    return (await until(async () => (await nodes(source.type)).find(isNew), 'the result')) as CanvasNode;
  }
  const choose = async (label: string, option: string) => {
    await page.locator(`::-p-aria([name="${label}"])`).click();
    await page.locator(`::-p-aria([role="option"][name="${option}"])`).click();
  };

  test('a marked part of a picture is painted anew; extended, the picture stands inside', async () => {
    const file = media.picture('photo.png', 'testsrc2=s=800x600');
    const photo = await bring('image', file);
    // Read before any work begins; both halves of the test compare with these pixels.
    const before = pixelsOf(assetPath(photo));
    await openTool('image', photo, 'annotate');
    const corner = (await (await page.waitForSelector('[data-handle="nw"]'))!.boundingBox())!;
    // Five pixels into the box of the handle, so the press lands on it and not on its edge. The
    // corner is then dragged by 200 and 150 pixels, in steps, as a hand would move it.
    await page.mouse.move(corner.x + 5, corner.y + 5);
    await page.mouse.down();
    await page.mouse.move(corner.x + 205, corner.y + 155, { steps: 8 });
    await page.mouse.up();
    await (await page.waitForSelector(action('canvas.image-tool.prompt')))!.type('a red wall');
    const marked = pixelsOf(assetPath(await resultOf('canvas.enhance-image.submit', photo)));
    const changed: [x: number, y: number][] = [];
    for (let y = 0; y < before.height; y += 1) {
      for (let x = 0; x < before.width; x += 1) {
        if (String(marked.at(x, y)) !== String(before.at(x, y))) changed.push([x, y]);
      }
    }
    const [mark] = (await nodes('image')).filter(({ id }) => id === photo.id);
    const { cropX, cropY, cropWidth, cropHeight } = mark!.data.editorSettings as Record<string, number>;
    // The crop is in percent of an 800 × 600 picture, so one percent is 8 pixels across and 6
    // down. A pixel counts as inside when the frame covers any part of it: with `cropX` at 40 the
    // frame begins at 320, so column 320 is in and 319 is out.
    const inside = ([x, y]: [x: number, y: number]) =>
      x + 1 > cropX! * 8 &&
      x < (cropX! + cropWidth!) * 8 &&
      y + 1 > cropY! * 6 &&
      y < (cropY! + cropHeight!) * 6;
    // A left edge beyond 35 percent shows that the drag really moved the corner. More than 50,000
    // of the 480,000 pixels must differ, or the next line could pass with hardly any change to
    // look at.
    assert.ok(cropX! > 35 && changed.length > 50_000, `${cropX} ${changed.length}`);
    assert.ok(changed.every(inside));

    // The panel of the last tool has to be gone before the next one is opened, or its controls
    // could be taken for the new ones.
    await page.waitForSelector('.image-tool-panel', { hidden: true });
    await openTool('image', photo, 'outpaint');
    await choose('画幅', '1:1');
    await shot('extend');
    const { width, height, at } = pixelsOf(assetPath(await resultOf('canvas.enhance-image.submit', photo)));
    assert.deepEqual([width, height], [800, 800], 'it reaches its sides');
    // For 800 × 800 around 800 × 600 this gives left = 0 and top = 100, so the old pixel (799,
    // 599) is looked for at (799, 699).
    const [left, top] = [(width - before.width) / 2, (height - before.height) / 2];
    // Compares the places painted over in the first half, plus two opposite corners, with the
    // original photo. The painted version was a node of its own, so extending the photo must not
    // bring any red into it.
    for (const [x, y] of [...changed, [0, 0], [799, 599]] as const) {
      if (String(at(x + left, y + top)) !== String(before.at(x, y))) assert.fail(`${x} ${y}`);
    }
    await page.waitForSelector('.image-tool-panel', { hidden: true });
  });

  test('a picture that is replaced while the model works stays; what the model made is kept and named', async () => {
    const draw = (name: string, source: string) => media.picture(name, `${source}=s=400x300`);
    const photo = await bring('image', draw('quay.png', 'testsrc2'));
    const { data } = await bring('image', draw('harbour.png', 'smptebars'));
    await openTool('image', photo, 'annotate');
    await (await page.waitForSelector(action('canvas.image-tool.prompt')))!.type('a red wall');
    // Ten minutes for a step keep the run going for as long as the test needs to replace the
    // picture. The second call sets the time to zero, so that the run can finish.
    await comfyBehaviour(COMFY_PORT, { stepMs: 600_000 });
    await press('canvas.enhance-image.submit');
    const isRunning = async () => {
      const { runs } = await request<{ runs: Run[] }>('/api/comfyui/runs?projectId=default');
      return runs.some(({ sourceNodeId }) => sourceNodeId === photo.id);
    };
    // The picture may be replaced only once the run is listed for this node. Earlier, the model
    // could be started on the new picture and nothing would be in conflict.
    await until(isRunning, 'the run');
    await change('/api/canvas/update-node', { nodeId: photo.id, patch: { data } });
    await comfyBehaviour(COMFY_PORT, { stepMs: 0 });
    await page.waitForSelector(`[data-node-id="${photo.id}"] ::-p-text(新图片未改动，模型结果已保留)`);
    await shot('replaced');
    const shown = (await nodes('image')).find(({ id }) => id === photo.id)!;
    // The node holds the asset of the harbour picture, so the late result was not written over it.
    assert.equal(shown.data.assetId, data.assetId);
  });

  test('one second of a marked part of a camera’s film is repaired after words', async () => {
    // 4 seconds at 24 frames make 96 frames, numbered 0 to 95.
    const picture = ['-f', 'lavfi', '-i', 'testsrc2=s=640x360:r=24:d=4'];
    const sound = ['-f', 'lavfi', '-i', 'sine=440:d=4', '-c:a', 'pcm_s16le'];
    const file = media.make('film.mov', ...picture, ...sound, '-pix_fmt', 'yuv420p');
    const film = await bring('video', file);
    await openTool('video', film, 'region-repair');
    await page.locator('::-p-text(按描述修补)').click();
    await page.locator('::-p-aria([name="区域编辑要求"])').fill('a wall');
    await page.locator('::-p-aria([name="只处理一段"][role="checkbox"])').click();
    // From 62/24 to 86/24 is one second. The end is not included, so the frames 62 to 85 may
    // change, 24 of them, as checked below.
    await page.locator('::-p-aria([name="到（秒）"])').fill(String(86 / 24));
    await page.locator('::-p-aria([name="从（秒）"])').fill(String(62 / 24));
    await shot('film');
    const repaired = assetPath(await resultOf('canvas.video-tool.erase-subtitle.apply', film));
    const changed = changedFrames(file, repaired);
    assert.deepEqual([changed.length, changed[0], changed.at(-1)], [24, 62, 85]);
    assert.ok(framesOf(repaired, '0:a').length > 100, 'its sound');
    // Second 3 is frame 72, in the middle of the repaired stretch. There a point near the top must
    // be untouched, while one in the lower part is red.
    const [before, after] = [file, repaired].map((path) => pixelsOf(path, 3));
    assert.deepEqual(after!.at(320, 20), before!.at(320, 20));
    assert.ok(after!.at(320, 290)[0]! > 240, 'the marked part is red');
  });

  test('a thing in a film is cut out, made into something else and put back where it was', async () => {
    const source = ['-f', 'lavfi', '-i', 'testsrc2=s=640x360:r=24:d=2', '-pix_fmt', 'yuv420p'];
    const film = await bring('video', media.make('street.mp4', ...source));
    await openTool('video', film, 'crop-replace');
    // Checked before the words are filled in: without a request the tool must not let itself be
    // started.
    await page.waitForSelector(`${action('canvas.video-tool.crop-replace.apply')}:disabled`);
    await page.locator('::-p-aria([name="区域编辑要求"])').fill('a red car');
    await shot('crop');
    const result = await resultOf('canvas.video-tool.crop-replace.apply', film);
    const [before, after] = [film, result].map((node) => pixelsOf(assetPath(node), 0.5));
    // Points near the upper left corner, the right side and the bottom. They have to be equal to
    // the last digit, so the film around the cut-out part may not shift in colour.
    const outside: [x: number, y: number][] = [
      [20, 20],
      [620, 180],
      [320, 340],
    ];
    for (const place of outside) assert.deepEqual(after!.at(...place), before!.at(...place));
    assert.ok(after!.at(320, 180)[0]! > 240, 'the middle is red');
    // The result is a node of its own; the source still shows the film it had.
    const [kept] = (await nodes('video')).filter(({ id }) => id === film.id);
    assert.equal(kept!.data.assetId, film.data.assetId);
  });

  test('a 3D model that is turned while it is photographed: the picture says so, and ComfyUI hears nothing', async () => {
    // Takes `size` and `save` out of the plain graph and gives the sampler the encoded picture as
    // its latent image. The path is then `source` to `encoded` to `sampler`, which makes it a
    // workflow that starts from a picture.
    const { save: _, size: __, ...graph } = textToImage();
    graph.sampler!.inputs.latent_image = ['encoded', 0];
    const redraw = {
      ...graph,
      source: { class_type: 'LoadImage', inputs: { image: 'x.png' } },
      encoded: { class_type: 'VAEEncode', inputs: { pixels: ['source', 0], vae: ['model', 2] } },
      save: textToImage().save,
    };
    const dataBase64 = Buffer.from(JSON.stringify(redraw)).toString('base64');
    await request('/api/comfyui/workflows/import', { filename: 'redraw.json', dataBase64 });
    const cube = join(media.folder, 'cube.glb');
    writeFileSync(cube, testModel());
    const model = await bring('file', cube);

    // The id is the file name of the import with `user:` before it. The node names it in its
    // route, and the last check looks for runs that carry it.
    const workflowId = 'user:redraw.json';
    const mediaRoute = { source: 'local', providerId: 'comfyui', modelId: 'redraw', workflowId };
    const position = { ...model.position, x: model.position.x + 400 };
    const node = {
      id: 'seen',
      type: 'image',
      position,
      size: { width: 350, height: 300 },
      data: { status: 'idle', slots: [], currentSlotIndex: 0, prompt: 'a cube', mediaRoute },
    };
    await change('/api/canvas/add-node', { node });
    const edge = { id: 'look', sourceNodeId: model.id, targetNodeId: 'seen' };
    const ports = { sourcePortId: 'canvas-source', targetPortId: 'canvas-target' };
    // Ties the model to the picture node, so that the model is what the picture is made from.
    await change('/api/canvas/add-edge', { edge: { ...edge, ...ports } });

    let isTurned = false;
    await page.setRequestInterception(true);
    page.on('request', async (asked) => {
      if (!isTurned && asked.url().includes(encodeURIComponent(String(model.data.assetId)))) {
        // Set before the wait below, because further requests for the same asset may arrive during
        // it and would turn the model again.
        isTurned = true;
        const data = { ...model.data, modelRotation: [0, 90, 0] };
        // The request for the model is held until this change is stored, so the turn falls between
        // the start of the work and its end and not by chance before or after.
        await change('/api/canvas/update-node', { nodeId: model.id, patch: { data } });
      }
      await asked.continue();
    });
    // It comes from outside.
    await page.waitForSelector('[data-node-id="seen"]');
    await page.locator('button[aria-label="适应全部节点"]').click();
    await page.locator('[data-node-id="seen"] .node-card-header').click();
    await page.locator(`${action('canvas.image-node.generate')}:enabled`).click();
    // Without a graphics card a busy machine draws the model for many seconds.
    const told = () => page.$eval('[data-node-id="seen"] [role="alert"]', ({ textContent }) => textContent);
    assert.match((await until(told, 'the sentence'))!, /渲染期间三维模型或机位已变化/);
    await shot('turned');
    // Makes sure that the model was turned by the listener; otherwise the sentence would prove
    // nothing about it.
    assert.ok(isTurned);
    const { runs } = await request<{ runs: Run[] }>('/api/comfyui/runs?projectId=default');
    // Earlier tests left runs in the same project, so the list is searched for this workflow and
    // not expected to be empty.
    assert.ok(!runs.some((run) => run.workflowId === workflowId));
  });
}
