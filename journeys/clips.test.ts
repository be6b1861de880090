// Films are made shot by shot, each by one run of ComfyUI, whatever happens to the window.
import assert from 'node:assert/strict';
import { execFileSync, spawn } from 'node:child_process';
import { join } from 'node:path';
import { after, test } from 'node:test';
import type { CanvasDocument } from '../config/contracts/canvas-document.ts';
import type { ProjectSnapshot } from '../config/contracts/project-answers.ts';
import { pixelsOf } from '../local-backend/media/recipes/test-recipe.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { addClipProduct, CLIP_WEIGHT, FILM } from '../server/test-clip-product.ts';
import { installProduct, placeWeight } from '../server/test-product-installation.ts';
import type { Answer } from '../server/test-server.ts';
import { addSpeechWorkflow, SPEECH_WORKFLOW } from '../server/test-speech-workflow.ts';
import { comfyBehaviour, copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { browserCanvas } from './canvas-page.ts';
import { action, fileDialog, takeShot } from './page-actions.ts';
import { until } from './until.ts';

/**
 * Drives the web application against a local copy of ComfyUI and checks what lands in the stored
 * project. The helpers change the document through the server, press buttons in the page, and read
 * the result back from the server, so an assertion doesn't rest on what the page merely shows. The
 * tests share one page, the project "default" and one count of prompts, and have to run in their
 * order: the second needs the films and last frames of the first, and the last one remakes a clip
 * that the first has made.
 */
const PORT = 18188;

/** Of another machine. */
const FAR = '10.9.8.7';
const FAR_PORT = 18_299;
/**
 * Goes into the environment of the server; the connection saved in the last test names only the
 * variable. That test then looks for this value in what the page receives.
 */
const KEY = 'only-the-server-knows';

/** A step of ComfyUI that waits until it is let go. */
const HELD = 600_000;

// Everything below, the tests included, is registered only when this answers true. Otherwise the
// file declares no test at all.
if (enterSmallInternet({ addresses: [FAR], hosts: [['comfy.test', '127.0.0.1']] })) {
  const comfy = copyComfyFolder();
  const product = installProduct({ change: addClipProduct });
  addSpeechWorkflow(product.root, comfy.root);
  const models = join(comfy.root, 'ComfyUI', 'models');
  product.placeWeights(join(models, 'checkpoints'));
  placeWeight(join(models, 'checkpoints', `${CLIP_WEIGHT}.safetensors`));
  after(comfy.remove);
  after(product.remove);
  // Set before the application is opened below, so that what starts there finds the folders and
  // the key in its environment.
  Object.assign(process.env, {
    QUILLION_COMFY_ROOT: comfy.root,
    QUILLION_RESOURCE_ROOT: product.root,
    FABRIO_COMFY_KEY: KEY,
  });
  // The hooks are those of the whole file, not of one test, so the server and its page outlive
  // each single test.
  const shared = await browserCanvas({ after }, { hearsRequests: true });
  const { setup } = shared;
  // The first test closes this page and opens another. The helpers read the variable when they are
  // called, so they follow to the new page without being made again.
  let { page } = shared;
  const ask = (path: string, body?: object, method?: string) =>
    setup.request(path, body, method) as Promise<Answer>;
  await ask('/api/models/config', { roots: [models] }, 'PUT');

  const projectId = 'default';
  const press = (id: string) => page.locator(`[data-action-ui-id="${id}"]`).click();
  const stored = async () => (await ask(`/api/projects/${projectId}`)) as unknown as ProjectSnapshot;
  const clips = async () => (await stored()).document.nodes.filter(({ type }) => type === 'clip');
  const shot = (name: string) => takeShot(page, name);
  const change = (path: string, body: Parameters<typeof setup.edit>[1]) => setup.edit(path, body);
  const mediaRoute = { source: 'local', providerId: 'comfyui', modelId: 'filmer', productId: 'filmer' };
  // The index places a clip in space and in time: the third, index 2, stands at x 1040 and runs
  // from second 10 to 15. What is given for an id is spread last and so replaces the usual
  // members, as with the route of "two". The clips are added one after another, each once the one
  // before is done.
  async function addClips(names: readonly string[], data: Record<string, object> = {}): Promise<void> {
    for (const [index, id] of names.entries()) {
      const node = {
        id,
        type: 'clip',
        position: { x: index * 520, y: 0 },
        size: { width: 440, height: 300 },
        data: {
          clipTitle: id,
          startTime: index * 5,
          endTime: index * 5 + 5,
          duration: 5,
          status: 'idle',
          prompt: `a fox ${id}`,
          mediaRoute,
          ...data[id],
        },
      };
      await change('/api/canvas/add-node', { node });
    }
  }
  async function setData(nodeId: string, data: object): Promise<void> {
    // The patch carries the whole data, with the new members laid over those the document has now.
    // Members that aren't named, such as the provenance of a picture, therefore stay as they were.
    await change('/api/canvas/update-node', ({ nodes }: CanvasDocument) => {
      const before = nodes.find(({ id }) => id === nodeId)!.data;
      return { nodeId, patch: { data: { ...before, ...data } } };
    });
  }
  let edits = 0;
  /** Waits until the page, too, knows this edit and those before it: what is made there is made from what it knows. */
  async function editClip(nodeId: string, data: object = {}): Promise<void> {
    // The running number makes each title new, as in "three 1" and then "two 2", so the wait below
    // can't be satisfied by a title from an earlier edit. The list of shots must be open on the
    // page, or the wait finds nothing.
    edits += 1;
    const title = `${nodeId} ${edits}`;
    await setData(nodeId, { ...data, title });
    await page.waitForSelector(`.shot-list ::-p-text(${title})`);
  }
  // Counts over the life of this ComfyUI, not for one test: the expected numbers go from 2 to 3
  // and then stay there.
  const prompts = async () => (await comfyBehaviour(PORT)).prompts;

  const status = async (id: string) => (await clips()).find((clip) => clip.id === id)?.data.status;
  // Looks at the stored clips, not the page, so it also works while the page is being replaced.
  // All the ids must be completed in the same look.
  const completed = (...ids: readonly string[]) =>
    until(async () => {
      const states = await Promise.all(ids.map(status));
      return states.every((state) => state === 'completed');
    }, `the films of ${ids}`);
  // The button toggles, so this is called once for each page: a second call on the same one would
  // put the panel away again.
  const openShots = async () => {
    await press('shell.context.toggle');
    await page.locator('[role="tab"]::-p-text(镜头)').click();
  };
  /** ComfyUI has to start before the first film. */
  const isResting = () =>
    until(() => page.$('[data-action-ui-id="shell.shots.generate-all"]:enabled'), 'the end of the films');
  // Waiting for the stop button proves that the work has begun. Without it, a following isResting
  // could find the button still enabled from before and return at once.
  const makeAll = async () => {
    await press('shell.shots.generate-all');
    await page.waitForSelector('[data-action-ui-id="shell.shots.stop"]');
  };
  const notice = async () => {
    const told = await page.waitForSelector('.shot-list [role="alert"]');
    return told!.evaluate(({ textContent }) => textContent);
  };

  test('shots are made in the order of their time, one from the last frame of another; a fault ends no other', async () => {
    // The route of "two" names a product that isn't installed, so this clip has to fail while the
    // other two are made.
    await addClips(['one', 'two', 'three'], {
      two: { mediaRoute: { ...mediaRoute, productId: 'gone', modelId: 'gone' } },
    });
    // "three" goes on from "one", though "two" lies between them in time. The failure of "two"
    // thus falls between two shots that depend on each other.
    const ports = { sourcePortId: 'out_last_frame', targetPortId: 'in_prev_tail_frame' };
    const edge = { id: 'goes-on', sourceNodeId: 'one', targetNodeId: 'three', ...ports };
    await change('/api/canvas/add-edge', { edge });
    await page.waitForSelector('[data-node-id="one"]');
    await page.keyboard.press('f');
    await openShots();
    // Only the title changes. As the last edit before the films, it shows that the clips and the
    // edge have reached the page too.
    await editClip('three');
    await makeAll();
    await isResting();
    assert.deepEqual(await Promise.all(['one', 'two', 'three'].map(status)), [
      'completed',
      'failed',
      'completed',
    ]);
    await shot('clips-failed');
    assert.equal(await notice(), '「two」：请先为这个镜头选择视频模型。');
    // One prompt each for "one" and "three": "two" was refused before anything was sent to
    // ComfyUI.
    assert.equal(await prompts(), 2);

    // What is made stays, and isn't made again.
    await editClip('two', { mediaRoute });
    // Holds the coming run, so that it is still under way when its page is closed. It is let go
    // only after the new page is open.
    await comfyBehaviour(PORT, { heldAfter: 1 });
    await makeAll();
    // The two prompts from before and one for "two". Had the finished clips been made again, there
    // would be more.
    await until(async () => (await prompts()) === 3, 'the run of the second clip');
    // How far it is, the server hears from ComfyUI and tells the page.
    await page.waitForSelector('[data-node-id="two"] .media-operation-percent');
    await page.close();
    page = await setup.open();
    await comfyBehaviour(PORT, { heldAfter: null });
    await completed('one', 'two', 'three');
    // The new page took up the run that was there and didn't begin a second one.
    assert.equal(await prompts(), 3);
    await shot('clips-made');

    const { runs } = await ask(`/api/comfyui/runs?projectId=${projectId}`);
    // The comparison covers the whole list, so it also shows that the failed attempt at "two" left
    // no run behind. "two" comes last because its only run belongs to the second round.
    const begun = runs.toSorted((a: Answer, b: Answer) => a.createdAt - b.createdAt);
    assert.deepEqual(
      begun.map(({ sourceNodeId }: Answer) => sourceNodeId),
      ['one', 'three', 'two'],
    );
    const { document } = await stored();
    const [one, three] = ['one', 'three'].map((name) => document.nodes.find(({ id }) => id === name)!);
    // The last frame of "one" is a picture node of its own, and is known by carrying the same run
    // id as the clip. Nodes without provenance are passed over.
    const tail = document.nodes.find(({ type, data }) => {
      const { runId } = (data.provenance ?? {}) as Answer;
      return type === 'image' && runId === (one!.data.provenance as Answer).runId;
    })!;
    const [last, first] = [pixelsOf(String(tail.data.path)), pixelsOf(String(three!.data.path))];
    for (const [x, y] of [
      [10, 10],
      [160, 90],
      [300, 180],
    ] as const) {
      // Compares each colour channel at three places. The picture has gone through the making of
      // another film, so small differences are allowed: 200 against 189 passes with 11, 200
      // against 188 fails with 12.
      const far = last.at(x, y).map((value, at) => Math.abs(value - first.at(x, y)[at]!));
      assert.ok(Math.max(...far) < 12, `${x} ${y}: ${far}`);
    }
  });

  test('a shot whose last frame was exchanged has nothing to go on from; shots in a circle are not begun', async () => {
    const { document } = await stored();
    const tails = document.nodes.filter(({ type }) => type === 'image');
    // The clip "one" stands furthest to the left, and the leftmost picture is taken for its last
    // frame.
    const [tail, other] = tails.toSorted((a, b) => a.position.x - b.position.x);
    // The node keeps its id and provenance but now shows another picture. It still claims to come
    // from the run of "one", which is what must not be believed.
    await setData(tail!.id, { assetId: other!.data.assetId, url: other!.data.url });
    await openShots();
    await editClip('three', { prompt: 'a fox leaves' });
    // All of them are made: it is asked which of them shall be made anew.
    await press('shell.shots.generate-all');
    await page.locator('.alert-choices label::-p-text(three)').click();
    await page.locator('button::-p-text(生成 1 个)').click();
    // The title carries the number of its last edit, hence the open end in the pattern.
    assert.match((await notice())!, /^「three .*」：上一个片段的尾帧无法确认，请先重新生成上一个片段。$/);
    await shot('clips-unverified');
    const ports = { sourcePortId: 'out_last_frame', targetPortId: 'in_prev_tail_frame' };
    // Together with the edge from "one" to "three" of the first test, this closes the circle.
    const edge = { id: 'back', sourceNodeId: 'three', targetNodeId: 'one', ...ports };
    await change('/api/canvas/add-edge', { edge });
    await editClip('one');
    await isResting();
    await press('shell.shots.generate-all');
    // The message about the last frame may still be standing there, so a single look could read
    // the old text.
    await until(async () => (await notice())?.includes('互相承接'), 'the reason');
    // Neither refusal reached ComfyUI: the count is the one the first test ended with.
    assert.equal(await prompts(), 3);
    await shot('clips-circle');
  });

  test('ComfyUI speaks in a recorded voice; who changes the text meanwhile keeps it, and gets the sound beside it', async () => {
    const recording = join(comfy.root, 'voice.wav');
    // Makes four seconds of a 440 Hz tone as the recorded voice. The program ffmpeg has to be on
    // the path, or this throws.
    execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'sine=440:d=4', recording]);
    const audio = (id: string, x: number, data: object) => ({
      id,
      type: 'audio',
      position: { x, y: 0 },
      size: { width: 350, height: 240 },
      data: { title: id, status: 'idle', duration: 0, ...data },
    });
    const modelId = `workflow:${SPEECH_WORKFLOW}`;
    const route = { source: 'local', providerId: 'comfyui', modelId, workflowId: SPEECH_WORKFLOW };
    const letter = audio('letter', 500, { mediaRoute: route, voiceGenerationMode: 'clone' });
    const edge = { id: 'says', sourceNodeId: 'voice', targetNodeId: 'letter' };
    const ports = { sourcePortId: 'out_audio', targetPortId: 'in_reference' };
    const nodes = [audio('voice', 0, {}), letter];
    const initialDocument = { version: 1, title: 'Speech', nodes, edges: [{ ...edge, ...ports }] };
    await ask('/api/projects', { projectId: 'speech', initialDocument });
    const open = async () => (await ask('/api/projects/speech')) as unknown as ProjectSnapshot;
    const letterOf = async () => (await open()).document.nodes.find(({ id }) => id === 'letter')!.data;

    // A second page beside the shared one, on its own project. The helpers press and shot belong
    // to the shared page, so this test has its own.
    const speech = await setup.open({ search: '?project=speech' });
    const click = async (id: string) => speech.locator(`${action(id)}:enabled`).click();
    const shoot = (name: string) => takeShot(speech, name);
    const chooser = await fileDialog(speech, () =>
      speech.locator(`[data-node-id="voice"] ${action('canvas.placeholder-upload')}`).click(),
    );
    await chooser.accept([recording]);
    await speech.waitForSelector('[data-node-id="voice"] audio');
    await speech.locator('[data-node-id="letter"] .node-card-header').click();
    await shoot('speech-card');
    // The page may still store how large its cards are.
    const contents = async () => (await open()).document.nodes.map(({ id, data }) => [id, data]);
    const before = await contents();
    const sample = action('canvas.audio-node.voice-sample');
    // The wait begins together with the click, since a short busy state could be over before a
    // wait that starts after it.
    await Promise.all([
      speech.waitForSelector(`${sample}[aria-busy]`),
      click('canvas.audio-node.voice-sample'),
    ]);
    await speech.waitForSelector(`${sample}:not([aria-busy])`);
    await shoot('speech-sample');
    assert.equal(await speech.$('.audio-composer-problem'), null);
    // Hearing a sample must leave no trace in the document: ids and data are the same as before.
    assert.deepEqual(await contents(), before);

    // The End key puts the caret behind what is there, so the second call appends to the first
    // text and doesn't split it.
    const write = async (text: string) => {
      await speech.locator(action('canvas.audio-node.prompt')).click();
      await speech.keyboard.press('End');
      await speech.keyboard.type(text);
    };
    await write('Good morning.');
    // Each step now takes so long that the speech can't finish while the text is changed. Setting
    // the time to 0 further down lets it go.
    await comfyBehaviour(PORT, { stepMs: HELD });
    await click('canvas.audio-node.generate');
    // The sample from before is a run in the same list, so runs marked as a preview don't count.
    await until(async () => {
      const { runs } = await ask('/api/comfyui/runs?projectId=speech');
      return runs.some((run: Answer) => run.status === 'running' && !run.audioPreview);
    }, 'the speech');
    await write(' Good night.');
    // The new text has to be stored before the sound arrives, or the run would end on a card that
    // still has its old text.
    await until(async () => (await letterOf()).text === 'Good morning. Good night.', 'the other text');
    await shoot('speech-edited');
    await comfyBehaviour(PORT, { stepMs: 0 });
    const kept = '[data-node-id="letter"] .generation-failure';
    await speech.waitForSelector(kept);
    await shoot('speech-kept');
    const { text, assetId } = await letterOf();
    // The sound was made from "Good morning." alone, so it isn't put into the card, which has no
    // asset yet.
    assert.deepEqual([text, assetId], ['Good morning. Good night.', undefined]);
    await speech.locator(`${kept} [data-look="primary"]`).click();
    // Two nodes were there from the start; the third holds the fetched sound.
    await until(async () => (await open()).document.nodes.length === 3, 'the sound beside it');
    await shoot('speech-fetched');
    assert.equal((await letterOf()).text, text);
    await speech.close();
    // The next test works on the shared page again, which lay behind this one.
    await page.bringToFront();
  });

  test('a card makes its own shot, also by a ComfyUI on another machine that only the server reaches', async () => {
    const far = spawn(join(comfy.root, 'python_embeded', 'python.exe'), [
      join(comfy.root, 'ComfyUI', 'main.py'),
      '--cpu',
      '--listen',
      FAR,
      '--port',
      String(FAR_PORT),
    ]);
    after(() => far.kill());
    await until(async () => (await fetch(`http://${FAR}:${FAR_PORT}/queue`)).ok, 'the other ComfyUI');
    const connection = {
      inferenceServiceMode: 'remote-comfyui',
      remoteComfyIp: FAR,
      remoteComfyPort: FAR_PORT,
      remoteComfyHttps: false,
      remoteComfyTokenEnv: 'FABRIO_COMFY_KEY',
    };
    const written = await ask('/api/comfyui/connection', connection, 'PUT');
    assert.notEqual(written.ok, false, JSON.stringify(written));
    // The models of this machine aren't there: the workflow is the user's own.
    const graph = structuredClone(FILM);
    // Changed on a copy, since FILM is shared with the module it comes from. The name is that of
    // the weight file placed at the beginning.
    graph.model!.inputs.ckpt_name = `${CLIP_WEIGHT}.safetensors`;
    const dataBase64 = Buffer.from(JSON.stringify(graph)).toString('base64');
    await ask('/api/comfyui/workflows/import', { filename: 'film.json', dataBase64 });
    const route = { source: 'local', providerId: 'comfyui', modelId: 'film', workflowId: 'user:film.json' };
    await editClip('two', { mediaRoute: route, prompt: 'an owl' });
    const asked: string[] = [];
    const told: Promise<string>[] = [];
    page.on('request', (request) => asked.push(request.url()));
    // The bodies are collected as promises and read at the end. One that can no longer be read
    // counts as empty and doesn't fail the test.
    page.on('response', (response) => {
      if (response.url().includes('/api/')) told.push(response.text().catch(() => ''));
    });
    // "two" is completed already from the first test, so its status alone would end the wait below
    // at once. Only a new asset id shows that another film was made.
    const before = (await clips()).find(({ id }) => id === 'two')!.data.assetId;
    await page.locator('.shot-list li ::-p-text(two)').click();
    await press('shell.context.toggle');
    await shot('clips-card');
    await press('canvas.node.describe');
    await press('canvas.video-node.generate');
    await until(async () => {
      const { data } = (await clips()).find(({ id }) => id === 'two')!;
      return data.status === 'completed' && data.assetId !== before;
    }, 'the other film');
    await shot('clips-far');
    const { runs } = await ask(`/api/comfyui/runs?projectId=${projectId}`);
    const newest = runs.toSorted((a: Answer, b: Answer) => b.createdAt - a.createdAt)[0];
    assert.equal(newest.endpoint.mode, 'remote-comfyui');
    assert.deepEqual(
      asked.filter((url) => url.includes(FAR)),
      [],
    );
    // The lower bound keeps the check from passing merely because hardly any answers were heard.
    assert.ok(told.length > 5 && (await Promise.all(told)).every((text) => !text.includes(KEY)));
  });
}
