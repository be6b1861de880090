// A picture that was made on ComfyUI comes onto the canvas that a person is looking at.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { testModel } from '../renderer/media/models/test-model.ts';
import { textToImage } from '../server/test-comfy-canvas.ts';
import type { Answer } from '../server/test-server.ts';
import { copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { openBrowserSetup } from './browser-setup.ts';
import { takeShot } from './page-actions.ts';
import { until } from './until.ts';

/**
 * The test is skipped when enterSmallInternet returns something falsy. The call runs while the
 * module loads, because test() needs the finished options when it registers the test.
 */
const options = { skip: !enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] }) };

test(
  'a generated picture shows without a reload, and a workflow of one’s own with the settings of its nodes',
  options,
  async (context) => {
    const comfy = copyComfyFolder();
    context.after(comfy.remove);
    // Set before the setup opens, so that whatever it starts can already find the copied folder.
    process.env.QUILLION_COMFY_ROOT = comfy.root;
    const setup = await openBrowserSetup();
    context.after(() => setup.close());
    const ask = (path: string, body?: object) => setup.request(path, body) as Promise<Answer>;
    // The graph travels as base64 of its JSON, so each import is a snapshot: changing the object
    // afterwards leaves the imported workflow as it was. The file name gives the id, so 'fox.json'
    // is later run as 'user:fox.json'.
    const importWorkflow = (filename: string, graph: object) =>
      ask('/api/comfyui/workflows/import', {
        filename,
        dataBase64: Buffer.from(JSON.stringify(graph)).toString('base64'),
      });
    await importWorkflow('fox.json', textToImage());
    // A second call of textToImage gives a graph of its own, so the change to its sampler doesn't
    // reach the first one. The node called without is left out, and negative is pointed at output
    // 0 of prompt, which stays in the graph.
    const { without: _, ...own } = textToImage();
    own.sampler!.inputs.negative = ['prompt', 0];
    await importWorkflow('my own.json', own);
    const page = await setup.open();
    const projectId = 'default';
    const node = { id: 'idea', type: 'text', data: { title: '', text: 'a fox' } };
    await setup.edit('/api/canvas/add-node', { node });
    await page.waitForSelector('[data-node-id="idea"]');

    // This run is started through the server and not by a click, so the page has to learn of the
    // new picture by itself.
    const run = await ask('/api/comfyui/runs', {
      projectId,
      workflowId: 'user:fox.json',
      sourceNodeId: 'idea',
    });
    assert.ok(run.ok, JSON.stringify(run).slice(0, 300));
    const { runId } = run;
    const { status } = await ask(`/api/comfyui/runs/${runId}/wait`, { projectId, timeoutMs: 60_000 });
    assert.equal(status, 'succeeded');
    // An answer that isn't ok counts as not yet, and promote is asked again. The answer that is ok
    // names the node made for the picture, which is then looked for on the page.
    const { outputs } = await until(async () => {
      // The page may have saved something in between.
      const answer = await ask('/api/comfyui/outputs/promote', { projectId, runId });
      return answer.ok && answer;
    }, 'the settlement');
    const picture = `[data-node-id="${outputs[0].nodeId}"]`;
    await page.waitForSelector(picture);
    // Keys go to what has the focus, so the body is clicked before f brings the canvas into sight.
    await page.click('body');
    await page.keyboard.press('f');
    // naturalWidth is 0 until an image is loaded, so a card with an empty or broken img doesn't
    // pass. Only a decoded picture 640 pixels wide does.
    await until(
      () => page.$eval(`${picture} img`, (image) => (image as HTMLImageElement).naturalWidth === 640),
      'the picture itself',
    );
    await takeShot(page, 'comfy');

    // A workflow of one's own has the settings of its nodes, and runs with what is set there.
    const action = (id: string) => page.locator(`[data-action-ui-id="${id}"]`);
    await page.locator(`${picture} .node-card-header`).click();
    await action('canvas.node.describe').click();
    await action('canvas.image-node.model').click();
    await page.locator('[role="menu"] ::-p-text(my own)').click();

    await action('canvas.image-node.settings').click();
    const steps = await page.waitForSelector('::-p-aria([name="KSampler · steps"])');
    // The panel must offer what belongs to the sampler, but neither the checkpoint name nor the
    // decoding node.
    const settings = await page.$eval('.ui-popover', (panel) => panel.textContent);
    assert.match(settings, /sampler_name/);
    assert.doesNotMatch(settings, /ckpt_name|VAEDecode/);
    // Three clicks select the old number, so that typing replaces it. With a plain click, a 20
    // could become 203.
    await steps!.click({ count: 3 });
    await steps!.type('3');
    await page.keyboard.press('Escape');
    await page.type('[data-action-ui-id="canvas.image-node.prompt"]', 'an owl');
    await action('canvas.image-node.generate').click();
    // The click on generate returns no run id, so the run is found by its workflow in the list of
    // the project.
    const second = await until(async () => {
      const { runs } = await ask(`/api/comfyui/runs?projectId=${projectId}`);
      return runs.find(({ workflowId }: Answer) => workflowId === 'user:my own.json');
    }, 'the run of the own workflow');
    // The snapshot holds the graph as it was run. The strict comparison also demands the number 3,
    // though the field was typed into as text.
    assert.equal(second.executionSnapshot.sampler.inputs.steps, 3);

    // A single node of ComfyUI stands on the canvas as it would there, and runs with what is wired into it.
    const addNode = async (name: string) => {
      await action('canvas.add-node-menu').click();
      await action('canvas.add.comfy-node').click();
      await (await page.waitForSelector('.comfy-picker input'))!.type(name);
      await page.locator(`.comfy-picker li small ::-p-text(${name})`).click();
      const card = await page.waitForSelector(`.comfy-card code[title="${name}"]`);
      return card!.evaluate((code) => {
        const names = [...code.closest('.comfy-card')!.querySelectorAll('.comfy-ports li')];
        return names.map(({ textContent }) => textContent);
      });
    };
    // The order counts: the inputs come first, settings and wires mixed, and the one output,
    // LATENT, is last.
    assert.deepEqual(await addNode('KSampler'), [
      'model',
      'seed',
      'steps',
      'cfg',
      'sampler_name',
      'scheduler',
      'positive',
      'negative',
      'latent_image',
      'denoise',
      'LATENT',
    ]);
    await addNode('SaveImage');
    // The cards can be on the page before the store has them. Both classes must be stored before
    // idOf looks for them, since it reads id from whatever find returns and would throw on a
    // missing node.
    const { document } = await until(async () => {
      const stored = await ask(`/api/projects/${projectId}`);
      const classes = stored.document.nodes.map(({ data }: Answer) => data.comfyNodeClass);
      return classes.includes('KSampler') && classes.includes('SaveImage') && stored;
    }, 'both nodes in the store');
    const idOf = (name: string) => document.nodes.find(({ data }: Answer) => data.comfyNodeClass === name).id;
    const edge = {
      id: 'wrong',
      sourceNodeId: idOf('KSampler'),
      targetNodeId: idOf('SaveImage'),
      sourcePortId: 'comfy-out:0',
      targetPortId: 'comfy-in:images',
    };
    // Not awaited here, because assert.rejects needs the promise itself. Output 0 of KSampler is
    // its LATENT, which the images input must refuse.
    const linked = setup.edit('/api/canvas/add-edge', { edge });
    await assert.rejects(linked, /project_document_comfy_edge_invalid/, 'a latent is no picture');
    await takeShot(page, 'comfy-node');

    // The films of a group are made one after another.
    const { save: _save, ...frames } = own;
    await importWorkflow('film.json', {
      ...frames,
      film: { class_type: 'CreateVideo', inputs: { images: ['picture', 0], fps: 24 } },
      store: {
        class_type: 'SaveVideo',
        inputs: { video: ['film', 0], filename_prefix: 'film', format: 'auto', codec: 'auto' },
      },
    });
    const mediaRoute = {
      source: 'local',
      providerId: 'comfyui',
      modelId: 'film',
      workflowId: 'user:film.json',
    };
    // The films lie at y 2000 and 2300 and are 200 high, so the second ends at 2500. That is
    // inside the group, which reaches from 1940 to 2580.
    const films = ['one', 'two'].map((id, index) => ({
      id,
      type: 'video',
      parentId: 'scene',
      position: { x: 40, y: 2000 + index * 300 },
      size: { width: 300, height: 200 },
      data: { status: 'idle', slots: [], currentSlotIndex: 0, prompt: `a fox ${id}`, mediaRoute },
    }));
    const scene = {
      id: 'scene',
      type: 'group',
      position: { x: 0, y: 1940 },
      size: { width: 400, height: 640 },
      data: { title: 'Scene', color: 'blue' },
    };
    // The group is added first, so the parentId of a film names a node that is already there.
    const patch = [scene, ...films].map((value) => ({ op: 'add', path: '/nodes/-', value }));
    await setup.edit('/api/canvas/patch', { patch });
    await page.keyboard.press('Escape');
    await until(async () => {
      // All of the canvas is what the page knows of it so far.
      await page.keyboard.press('f');
      return page.$('[data-node-id="scene"]');
    }, 'the scene in sight');
    await page.locator('[data-node-id="scene"] ::-p-text(Scene)').click();
    await action('canvas.selection.video-queue').click();
    // It is told of only while it runs.
    await Promise.all([action('shell.video-queue').wait(), action('canvas.video-queue.confirm').click()]);
    await takeShot(page, 'queue');
    // A video node counts as made once it has an assetId. The two films are the only videos put on
    // this canvas.
    await until(async () => {
      const { document: stored } = await ask(`/api/projects/${projectId}`);
      const made = stored.nodes.filter(({ type, data }: Answer) => type === 'video' && data.assetId);
      return made.length === 2;
    }, 'both films');

    // A 3D model is photographed as the user sees it, and the workflow gets the picture.
    const { size: _size, ...redrawn } = own;
    // The copy is shallow, so this changes the sampler of own as well. That does no harm, as the
    // earlier workflows are already imported, but a later use of own would see it.
    redrawn.sampler!.inputs.latent_image = ['encoded', 0];
    // x.png is only what the graph starts with. The run has to put the name of the photograph in
    // its place, which is checked at the end.
    await importWorkflow('redraw.json', {
      ...redrawn,
      source: { class_type: 'LoadImage', inputs: { image: 'x.png' } },
      encoded: { class_type: 'VAEEncode', inputs: { pixels: ['source', 0], vae: ['model', 2] } },
    });
    const cube = join(comfy.root, 'cube.glb');
    writeFileSync(cube, testModel());
    const redraw = { ...mediaRoute, modelId: 'redraw', workflowId: 'user:redraw.json' };
    const seen = {
      id: 'seen',
      type: 'image',
      position: { x: 500, y: 0 },
      size: { width: 350, height: 300 },
      data: { status: 'idle', slots: [], currentSlotIndex: 0, prompt: 'a cube', mediaRoute: redraw },
    };
    const openCubes = () => ask('/api/projects/cubes');
    const initialDocument = { version: 1, title: 'Cubes', nodes: [seen], edges: [] };
    // The project starts with the picture node, then the import adds the model as cube. Only then
    // can the edge name both its ends.
    await ask('/api/projects', { projectId: 'cubes', initialDocument });
    const item = {
      kind: 'file',
      nodeId: 'cube',
      sourcePath: cube,
      label: 'cube.glb',
      position: { x: 0, y: 0 },
    };
    await setup.edit('/api/assets/import-batch', { items: [item] }, 'cubes');
    const look = {
      id: 'look',
      sourceNodeId: 'cube',
      targetNodeId: 'seen',
      sourcePortId: 'canvas-source',
      targetPortId: 'canvas-target',
    };
    await setup.edit('/api/canvas/add-edge', { edge: look }, 'cubes');
    const cubes = await setup.open({ search: '?project=cubes' });
    await cubes.locator('[data-node-id="seen"] .node-card-header').click();
    // The selector asks for an enabled button, so the click waits until the node can generate.
    await cubes.locator('[data-action-ui-id="canvas.image-node.generate"]:enabled').click();
    // The last function gathers the text of the page, the nodes and the errors of the runs, which
    // tell a failed run from one that never began.
    await until(
      async () => {
        const { document: stored } = await openCubes();
        return stored.nodes.find(({ id }: Answer) => id === 'seen').data.assetId;
      },
      'the picture of the model',
      async () => ({
        page: await cubes.$eval('body', (body) => body.textContent),
        nodes: (await openCubes()).document.nodes.map(({ id, data }: Answer) => ({ id, data })),
        runs: (await ask('/api/comfyui/runs?projectId=cubes')).runs.map(({ status, error }: Answer) => ({
          status,
          error,
        })),
      }),
    );
    const { runs } = await ask('/api/comfyui/runs?projectId=cubes');
    assert.match(runs[0].executionSnapshot.source.inputs.image, /^ql-/);
    // The photograph is a node of its own, known by its provenance. Exactly one means that the
    // model was rendered once for the one run.
    const photographs = (await openCubes()).document.nodes.filter(
      ({ data }: Answer) => data.provenance?.source === 'model-fixed-camera-render',
    );
    assert.equal(photographs.length, 1);
  },
);
