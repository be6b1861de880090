// The page's way to a picture, against the real server and a ComfyUI that starts when it is needed.
import assert from 'node:assert/strict';
import { copyFileSync, mkdirSync, readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { importCloudWorkflow } from '../config/contracts/cloud-workflow/import.ts';
import { messageFor } from '../config/contracts/messages/message-for.ts';
import type { MediaRoute } from '../config/contracts/models/media-routes.ts';
import {
  queryMediaProviderTask,
  submitMediaProviderRequest,
} from '../desktop/media/providers/media-requests.ts';
import { answerJson, openTestProvider } from '../desktop/media/providers/test-provider.ts';
import { until } from '../journeys/until.ts';
import { createTestMedia } from '../local-backend/media/test-media.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { getLocalBackend } from '../renderer/backend/local-backend.ts';
import { createLocalBackendClient } from '../renderer/backend/local-backend-client.ts';
import { describeGenerationFailure } from '../renderer/media-generation/failures/generation-failures.ts';
import type { MediaOperationUpdate } from '../renderer/media-generation/generation-request.ts';
import { executeMediaGeneration } from '../renderer/media-generation/media-generation.ts';
import { cancelComfyRun } from '../renderer/media-generation/operations/cancel-operation.ts';
import { settleAwaitedRuns } from '../renderer/media-generation/recovery/awaited-runs.ts';
import { chooseMediaRoute } from '../renderer/settings/chosen-media-routes.ts';
import { comfyBehaviour, copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { textToImage } from './test-comfy-canvas.ts';
import { installProduct } from './test-product-installation.ts';
import { type Answer, startTestServer, type TestServer } from './test-server.ts';

/**
 * Without the small internet each test here is skipped, through the options that they share. The
 * name comfy.test then leads to 127.0.0.1.
 */
const options = { skip: !enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] }) };
const PORT = 18188;
/**
 * These folders are made while the module loads, even when the tests are skipped, so the after
 * hook has to remove them in both cases.
 */
const { root, remove } = copyComfyFolder();
const dataRoot = join(root, 'data');
const product = installProduct();
const projectId = 'studio';
const route: MediaRoute = { source: 'local', providerId: 'comfyui', modelId: 'text-to-image' };
let server: TestServer;

before(async () => {
  // The skip option belongs to the tests and does not reach this hook, so it has to ask for
  // itself. The server then stays undefined, which is why the after hook uses optional calls.
  if (options.skip) return;
  mkdirSync(dataRoot);
  server = await startTestServer({
    QUILLION_RESOURCE_ROOT: product.root,
    QUILLION_COMFY_ROOT: root,
    QUILLION_PROJECT_ROOT: dataRoot,
    QUILLION_PROJECTS_ROOT: dataRoot,
  });
  const page = new URL(`${server.origin}/#fabrio-session=${server.token}`);
  // These globals are the little of a browser that the page's code finds here. They stand before
  // createLocalBackendClient is called on the next line, because the address carries the session
  // token in its hash.
  Object.assign(globalThis, { location: page, history: { replaceState() {} }, addEventListener() {} });
  Object.assign(globalThis, { window: { localBackend: await createLocalBackendClient() } });
  // The cards are 300 wide and stand 500 apart, so 200 stay free between neighbours. The tests
  // share this one project and run in order: fox, doe, owl, elk and hen are filled or cancelled
  // one after another, and later tests build on the earlier ones.
  const nodes = ['fox', 'owl', 'elk', 'doe', 'hen'].map((id, index) => emptyPicture(id, index * 500));
  const { ok, error } = await server.ask('/api/projects', {
    projectId,
    initialDocument: { nodes, edges: [] },
  });
  // An answer without an ok field passes too; a plain false stops the run and shows the server's
  // error.
  assert.ok(ok !== false, error);
});
after(async () => {
  await server?.stop();
  server?.remove();
  remove();
  product.remove();
});

const emptyPicture = (id: string, x: number) => ({
  id,
  type: 'image',
  position: { x, y: 0 },
  size: { width: 300, height: 200 },
  data: { title: '', prompt: `an ${id}`, status: 'idle', slots: [], currentSlotIndex: 0 },
});
/**
 * The answer holds the document together with its revision. A write to the canvas sends that
 * revision back as expectedRevision, so the tests open the project again shortly before they
 * write.
 */
const open = (): Promise<Answer> => server.ask(`/api/projects/${projectId}`);
const nodeOf = async (id: string): Promise<Answer> =>
  (await open()).document.nodes.find((node: Answer) => node.id === id);

/**
 * Runs the page's own generation for a node as the server has it now. What stands in more is
 * spread last and wins, so a test can replace the route, the node or onOperation; with its own
 * onOperation the returned updates stay empty. A failed generation rejects, and the caller gets
 * the error instead of updates.
 */
async function generate(id: string, more: object = {}) {
  const updates: MediaOperationUpdate[] = [];
  const result = await executeMediaGeneration({
    projectId,
    canvasId: projectId,
    node: await nodeOf(id),
    kind: 'image',
    operation: 'generate',
    route,
    onOperation: (update) => updates.push(update),
    ...more,
  });
  return { result, updates };
}

test('a picture comes into the empty node, once, while everything around it is moved', options, async () => {
  let isDrawing = true;
  // A second hand at the canvas: it shifts the owl by one from its place at 500 and saves the
  // whole document, again and again, while the fox is drawn. The answers are not looked at, so a
  // save that is refused is simply followed by the next round with a fresh revision.
  const moving = (async () => {
    for (let x = 500; isDrawing; x += 1) {
      const { revision, document } = await open();
      const nodes = document.nodes.map((node: Answer) =>
        node.id === 'owl' ? { ...node, position: { x, y: 0 } } : node,
      );
      await server.ask('/api/canvas', {
        projectId,
        expectedRevision: revision,
        document: { ...document, nodes },
      });
      await sleep(5);
    }
  })();
  // The flag falls on failure as well, or the loop would go on and the test would not end.
  const { result, updates } = await generate('fox').finally(() => {
    isDrawing = false;
  });
  // The last save has to be through before the node is read, or the checks would race with it.
  await moving;
  assert.deepEqual([result.status, result.nodeId], ['succeeded', 'fox']);
  const { data, assetId } = await nodeOf('fox');
  assert.deepEqual([data.status, assetId, data.prompt], ['ready', result.assetId, 'an fox']);
  assert.equal((await open()).document.nodes.length, 5);
  // A Set keeps the order of first appearance, so repeated updates collapse and the comparison
  // still proves the order of the stages.
  const stages = [...new Set(updates.map(({ stage }) => stage))];
  assert.deepEqual(stages, ['preparation', 'comfy-submitted', 'committing']);
});

test('a model product gets the words of the node, and makes its picture', options, async () => {
  const models = join(root, 'ComfyUI', 'models');
  // The weights have to lie in the folder, and the server has to know that folder as a model root,
  // before the product is asked for a picture.
  product.placeWeights(join(models, 'checkpoints'));
  await server.ask('/api/models/config', { roots: [models] }, 'PUT');
  const painter = { ...route, modelId: 'painter', productId: 'painter' };
  const { result } = await generate('doe', { route: painter });
  assert.equal(result.nodeId, 'doe');
  // The words are checked in the snapshot that the server kept of the run, found by the run id of
  // the result, and not in what the page meant to send.
  const { runs } = await server.ask(`/api/comfyui/runs?projectId=${projectId}`);
  const { productExecutionSnapshot } = runs.find(({ runId }: Answer) => runId === result.runId);
  assert.equal(productExecutionSnapshot.parameters.prompt, 'an doe');
});

test('a picture that was finished while no window was open comes to its node, once', options, async () => {
  const backend = getLocalBackend()!;
  const { comfyRunQueue, comfyRunWait } = backend;
  const workflowId = 'bundled:text-to-image.json';
  const asked = { projectId, canvasId: projectId, workflowId, sourceNodeId: 'owl', operation: 'generate' };
  // The run is queued at the backend directly, past executeMediaGeneration, so nothing on the page
  // waits to put the picture into the owl. That leaves a finished run whose result has not been
  // brought in.
  const queued = await comfyRunQueue!(asked);
  assert.ok(queued.ok, JSON.stringify(queued).slice(0, 300));
  assert.equal((await comfyRunWait!({ projectId, runId: queued.runId })).status, 'succeeded');

  const settled: string[] = [];
  // This open hides the outer one inside the test, which is why the project is asked for by its
  // full address at the end. It stands for a window that opens and collects what was finished
  // meanwhile.
  const open = () =>
    settleAwaitedRuns(
      { projectId, canvasId: projectId },
      {
        backend,
        onSettled: (runId) => settled.push(runId),
        onFailure: (_, error) => assert.fail(String(error)),
      },
    );
  // Two windows open at the same moment and a third one later. The run id may turn up in settled a
  // single time, so neither the race nor the repetition brings the picture in twice.
  await Promise.all([open(), open()]);
  await open();
  assert.deepEqual(settled, [queued.runId]);
  assert.equal((await nodeOf('owl')).data.status, 'ready');
  // Still the five nodes of the start: the picture went into the owl and did not get a node of its
  // own.
  assert.equal((await server.ask(`/api/projects/${projectId}`)).document.nodes.length, 5);
});

test(
  'a ComfyUI that is gone is no mystery, and once it is back the same node generates',
  options,
  async () => {
    const { pid } = await comfyBehaviour(PORT);
    // The process goes first and its folder after it, so ComfyUI can neither answer nor be started
    // again from its usual place.
    process.kill(pid);
    const folder = join(root, 'ComfyUI');
    renameSync(folder, `${folder}-gone`);
    // For a moment the server still believes that it runs.
    await until(async () => {
      // Both handlers are given to one then, so the assertion thrown by the first is not caught by
      // the second and an unexpected success fails the test.
      const error = await generate('elk').then(
        () => assert.fail('it should have failed'),
        (thrown: unknown) => thrown,
      );
      const told = describeGenerationFailure(error)!;
      // Checked on each attempt, also while the sentence is still another one: the failure has to
      // belong to the preparation.
      assert.equal(told.status, 'preparation', JSON.stringify(told));
      return /^ComfyUI was not found\..* Models that don’t need it/.test(messageFor(told.reason, 'en'));
    }, 'the sentence about the folder').finally(() => renameSync(`${folder}-gone`, folder));
    // The folder is back by now, whatever came of the waiting. The elk has failed at least once
    // and has to take a picture all the same.
    assert.equal((await generate('elk')).result.nodeId, 'elk');
  },
);

test('a kept result comes in by itself; a file of somebody else is never touched', options, async () => {
  // The fox has its picture from the first test, and its slot holds a file address that can be
  // turned into a path.
  const fox = await nodeOf('fox');
  const own = join(dataRoot, projectId, 'exports', 'kept.png');
  // Copying makes no folders, so the exports folder of the project has to exist by now.
  copyFileSync(fileURLToPath(fox.data.slots[0].url), own);
  // The same bytes, but outside the data root. The two files differ in their place alone, so the
  // place has to decide which one is taken.
  const foreign = join(root, 'private.png');
  copyFileSync(own, foreign);
  const { revision, document } = await open();
  // Builds a node whose last generation failed after its file was written: the failure names the
  // path from which the result can still be fetched.
  const waiting = (id: string, recoverableOutputPath: string) => {
    const { data, ...node } = emptyPicture(id, 3000);
    const generationFailure = { status: 'recoverable-output', recoverableOutputPath, retryGeneration: false };
    return { ...node, data: { ...data, status: 'error', generationFailure } };
  };
  const nodes = [...document.nodes, waiting('kept', own), waiting('claims', foreign)];
  const request = { projectId, expectedRevision: revision, document: { ...document, nodes } };
  const saved = await server.ask('/api/canvas', request);
  assert.ok(saved.ok, JSON.stringify(saved).slice(0, 300));

  const { result } = await generate('kept');
  // The backend tells where the picture came from: the kept file was taken in without a new run,
  // and the failure is gone from the node afterwards.
  assert.deepEqual([result.backend, result.nodeId], ['retained-output', 'kept']);
  const { data } = await nodeOf('kept');
  assert.deepEqual([data.status, data.generationFailure], ['ready', undefined]);
  // The claim on the foreign file is not followed. The node gets a picture from a new run of the
  // workflow instead.
  assert.equal((await generate('claims')).result.backend, 'comfyui-workflow');
});

test(
  'a film whose task was lost from sight is brought in later, and ordered once',
  options,
  async (context) => {
    const film = readFileSync(createTestMedia(context).film('made.mp4', { seconds: 1 }));
    let isLost = true;
    // The order of the branches matters: the film has its own address, a POST is an order, and
    // whatever is left asks for the task. While isLost holds, that question is answered with 404.
    // The handler may name provider, since requests come only after it was assigned.
    const provider = await openTestProvider(context, ({ method, url }, response) => {
      if (url === '/film.mp4') response.writeHead(200, { 'content-type': 'video/mp4' }).end(film);
      else if (method === 'POST') answerJson(response, { id: 'task-1' });
      else if (isLost) answerJson(response, { error: 'no such page' }, 404);
      else answerJson(response, { status: 'SUCCEEDED', output: [`${provider.baseUrl}/film.mp4`] });
    });
    const settings = provider.settingsFor({});
    // The page's backend keeps its other methods; just ordering and asking go to the test
    // provider. The replacement stays on window after this test.
    Object.assign(window, {
      localBackend: {
        ...window.localBackend,
        submitMediaGeneration: (request: never) =>
          submitMediaProviderRequest(settings, request, provider.send),
        queryMediaGeneration: (request: never) => queryMediaProviderTask(settings, request, provider.send),
      },
    });
    const cloud = { source: 'cloud', providerId: 'runway', modelId: 'gen4_turbo' };
    const asked = { kind: 'video', route: cloud };
    const { revision, document } = await open();
    const waits = {
      ...emptyPicture('film', 4000),
      type: 'video',
      data: { title: '', prompt: 'rain', status: 'idle' },
    };
    const added = { ...document, nodes: [...document.nodes, waits] };
    assert.ok(
      (await server.ask('/api/canvas', { projectId, expectedRevision: revision, document: added })).ok,
    );

    const error = await generate('film', asked).then(
      () => assert.fail('it should have failed'),
      (thrown: unknown) => thrown,
    );
    const generationFailure = describeGenerationFailure(error)!;
    // The order went out and its answer came, so the failure has to keep the task id. Without it
    // the film could not be asked for again.
    assert.deepEqual([generationFailure.status, generationFailure.taskId], ['submitted', 'task-1']);
    isLost = false;
    const node = { ...waits, data: { ...waits.data, generationFailure } };
    // Both rounds get the same old node with its failure, first to recover and then as an ordinary
    // generation. The second must find the film that is already there, so the list below still
    // holds one video.
    for (const recoveryOnly of [true, false]) {
      const { result } = await generate('film', { ...asked, node, recoveryOnly });
      assert.equal(result.status, 'succeeded');
      // This looks at the videos of the whole project, so an earlier test that left a video with
      // an asset would break the comparison.
      const films = (await open()).document.nodes.filter(
        ({ type, data }: Answer) => type === 'video' && data.assetId,
      );
      assert.deepEqual(
        films.map(({ id }: Answer) => id),
        [result.nodeId],
      );
    }
    // Three generations, one POST: the two later ones lived on the task id.
    assert.equal(provider.seen.filter(({ method }) => method === 'POST').length, 1);
  },
);

test(
  'a workflow of one’s own redraws a photo in its own size, and takes a connected film',
  options,
  async (context) => {
    const media = createTestMedia(context);
    const graph = { ...textToImage(), photo: { class_type: 'LoadImage', inputs: { image: 'none.png' } } };
    // A graph without a prompt or a size: it loads a film, takes it apart and saves its frames as
    // pictures. The film input is what has to be replaced.
    const still = {
      film: { class_type: 'LoadVideo', inputs: { file: 'none.mp4' } },
      parts: { class_type: 'GetVideoComponents', inputs: { video: ['film', 0] } },
      save: { class_type: 'SaveImage', inputs: { images: ['parts', 0], filename_prefix: 'still' } },
    };
    for (const [filename, workflow] of Object.entries({ 'redraw.json': graph, 'still.json': still })) {
      const dataBase64 = Buffer.from(JSON.stringify(workflow)).toString('base64');
      assert.ok((await server.ask('/api/comfyui/workflows/import', { filename, dataBase64 })).workflow);
    }
    const files = {
      photo: media.picture('photo.png', 'testsrc=s=1001x563'),
      clip: media.film('clip.mp4'),
    };
    for (const [nodeId, sourcePath] of Object.entries(files)) {
      const item = { nodeId, sourcePath, kind: nodeId === 'clip' ? 'video' : 'image' };
      // Read anew for each file, because the import before it has changed the project.
      const { revision: expectedRevision } = await open();
      const { ok, error } = await server.ask('/api/assets/import', { projectId, expectedRevision, ...item });
      assert.ok(ok, error);
    }
    const routeOf = (workflowId: string) => ({ ...route, modelId: workflowId, workflowId });
    // Gives the graph as it was run, keyed by the node names of the workflow, so a test can look
    // at single inputs such as size or film.
    const graphOf = async ({ runId }: { runId?: string }) =>
      (await server.ask(`/api/comfyui/runs/${runId}?projectId=${projectId}`)).executionSnapshot;

    const photo = await nodeOf('photo');
    const shown = {
      mediaDimensions: { width: 1001, height: 563 },
      mediaActionId: 'image.redraw',
      prompt: 'ink',
    };
    const redrawn = await generate('photo', {
      node: { ...photo, data: { ...photo.data, ...shown } },
      operation: 'edit',
      route: routeOf('user:redraw.json'),
    });
    const { width, height } = (await graphOf(redrawn.result)).size.inputs;
    // The photo has a ratio of 1001 / 563, about 1.778, and 640 / 360 gives the same: the picture
    // is smaller, but its shape is kept.
    assert.deepEqual([width, height], [640, 360]);

    const { assetId } = await nodeOf('clip');
    const connectedInputAssets = [{ assetId, nodeId: 'clip', kind: 'video', role: 'reference' }];
    const empty = emptyPicture('still', 6000);
    const { revision, document } = await open();
    const added = { ...document, nodes: [...document.nodes, empty] };
    await server.ask('/api/canvas', { projectId, expectedRevision: revision, document: added });
    // The connection is given with the node of this call; the node that was saved has none. The
    // prompt is empty, as the workflow has no place for one.
    const taken = await generate('still', {
      node: { ...empty, data: { ...empty.data, prompt: '', connectedInputAssets } },
      route: routeOf('user:still.json'),
    });
    // The placeholder none.mp4 must have given way to a file name made for this run.
    assert.match((await graphOf(taken.result)).film.inputs.file, /^ql-.*\.mp4$/);
  },
);

test('a film is ordered from a cloud workflow again as it was the first time', options, async (context) => {
  // The film is larger and longer than the workflow orders: 640 by 360 and 3 seconds against 320
  // by 180 and 2. Only so can the second order show whether measured values slip into it.
  const film = readFileSync(createTestMedia(context).film('long.mp4', { size: '640x360', seconds: 3 }));
  const orders: unknown[] = [];
  const provider = await openTestProvider(context, ({ url, body }, response) => {
    if (url === '/film.mp4') response.writeHead(200, { 'content-type': 'video/mp4' }).end(film);
    else if (url.endsWith('/create')) {
      const { nodeInfoList } = JSON.parse(body) as { nodeInfoList: { fieldValue: unknown }[] };
      // Keeps the bare field values of an order, in the order they were sent. Its length then
      // serves as the task id, so the first task is 1 and the second is 2.
      orders.push(nodeInfoList.map(({ fieldValue }) => fieldValue));
      answerJson(response, { code: 0, data: { taskId: String(orders.length) } });
    } else
      answerJson(response, { code: 0, data: [{ fileUrl: `${provider.baseUrl}/film.mp4`, fileType: 'mp4' }] });
  });
  const settings = provider.settingsFor({});
  Object.assign(window, {
    localBackend: {
      ...window.localBackend,
      submitMediaGeneration: (request: never) => submitMediaProviderRequest(settings, request, provider.send),
      queryMediaGeneration: (request: never) => queryMediaProviderTask(settings, request, provider.send),
    },
  });
  const size = { width: 320, height: 180, duration: 2 };
  const prompt = { class_type: 'Film', inputs: { text: 'a lake', ...size } };
  const workflowApi = importCloudWorkflow({ 1: prompt }, 'runninghub', 'video');
  const cloud = { source: 'cloud', providerId: 'runninghub', modelId: 'w', workflowId: '7', workflowApi };
  const { revision, document } = await open();
  const reel = { ...emptyPicture('reel', 5000), type: 'video', data: { prompt: 'rain', status: 'idle' } };
  const added = { ...document, nodes: [...document.nodes, reel] };
  await server.ask('/api/canvas', { projectId, expectedRevision: revision, document: added });

  // Its user has set it up here: by any other one he is asked.
  await chooseMediaRoute('video', cloud as MediaRoute);
  await generate('reel', { kind: 'video', route: cloud });
  const { data } = await nodeOf('reel');
  // The node now carries the measures of the delivered film. The duration is rounded, since an
  // encoded film need not last exactly 3 seconds.
  assert.deepEqual([data.width, Math.round(data.duration)], [640, 3], 'the workflow makes them larger');
  await generate('reel', { kind: 'video', route: cloud });
  const first = ['rain', 320, 180, 2];
  // The node's word rain has replaced the lake of the workflow, and the second order repeats 320,
  // 180 and 2 although the node says 640 and 3 by then.
  assert.deepEqual(orders, [first, first]);
});

test('a cancelled picture leaves the node as it was, ready for another one', options, async () => {
  // Slower steps keep the run going long enough for the cancellation to reach it.
  await comfyBehaviour(PORT, { stepMs: 400 });
  const cancelled = generate('hen', {
    onOperation({ operationId, stage }: MediaOperationUpdate) {
      // The operation id is the run id behind a prefix: comfy:abc gives abc. The call is not
      // awaited here, as its effect shows in the rejection of the generation.
      if (stage === 'comfy-submitted') void cancelComfyRun({ projectId }, operationId.slice('comfy:'.length));
    },
  });
  const error = await cancelled.then(
    () => assert.fail('it should have been cancelled'),
    (thrown: unknown) => thrown,
  );
  assert.equal(describeGenerationFailure(error)?.status, 'cancelled');
  // Cancelling is told as a failure to the caller, yet the node itself goes back to idle and keeps
  // its words.
  assert.deepEqual(
    [(await nodeOf('hen')).data.status, (await nodeOf('hen')).data.prompt],
    ['idle', 'an hen'],
  );
  await comfyBehaviour(PORT, { stepMs: 0 });
});
