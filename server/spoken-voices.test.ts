// A ComfyUI speaks in a recorded voice: the page's way to it, against the real server.
import assert from 'node:assert/strict';
import { after, before, test } from 'node:test';
import { until } from '../journeys/until.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { createLocalBackendClient } from '../renderer/backend/local-backend-client.ts';
import { describeGenerationFailure } from '../renderer/media-generation/failures/generation-failures.ts';
import { executeMediaGeneration } from '../renderer/media-generation/media-generation.ts';
import { synthesizeVoiceSample } from '../renderer/media-generation/voices/audioVoiceWorkbench.ts';
import { comfyBehaviour, copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { startTestMediaServer, type TestMediaServer } from './test-media-server.ts';
import { installProduct } from './test-product-installation.ts';
import type { Answer } from './test-server.ts';
import { addSpeechWorkflow, SPEECH_WORKFLOW } from './test-speech-workflow.ts';

/**
 * Worked out while the module loads, because test() takes the skip option when it is registered.
 * Where comfy.test can't be led to this machine, the test is skipped.
 */
const options = { skip: !enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] }) };
const PORT = 18188;
const modelId = `workflow:${SPEECH_WORKFLOW}`;
/**
 * The folder and the installation are made at load, even when the test is skipped. That is why the
 * cleanup removes them without asking, but reaches for the host with a question mark.
 */
const { root, remove } = copyComfyFolder();
const installation = installProduct();
let host: TestMediaServer;

before(async () => {
  // The hook has to look at the skip option itself, since that option belongs to the test alone.
  if (options.skip) return;
  // The workflow is put into both folders before the server that is given them starts.
  addSpeechWorkflow(installation.root, root);
  host = await startTestMediaServer({ QUILLION_COMFY_ROOT: root, QUILLION_RESOURCE_ROOT: installation.root });
  const { origin, token } = host.server;
  const location = new URL(`${origin}/#fabrio-session=${token}`);
  // Node has no page, so the test supplies the location, with the session token in its fragment, a
  // history and addEventListener. They are set before the client is created, and the client itself
  // becomes window.localBackend for the renderer's functions.
  Object.assign(globalThis, { location, history: { replaceState() {} }, addEventListener() {} });
  Object.assign(globalThis, { window: { localBackend: await createLocalBackendClient() } });
});
after(async () => {
  await host?.server.stop();
  host?.remove();
  remove();
  installation.remove();
});

test(
  'a text is spoken in a recorded voice, and tried out before without leaving anything',
  options,
  async () => {
    const { projectId, server, media } = host;
    const voice = await host.imported('audio', media.make('voice.wav', '-f', 'lavfi', '-i', 'sine=440:d=2'));
    const reference = { nodeId: voice.source.sourceNodeId, assetId: voice.assetId };
    const data = { text: 'good morning', status: 'idle', duration: 0 };
    const speech = {
      id: 'speech',
      type: 'audio',
      position: { x: 0, y: 400 },
      size: { width: 300, height: 120 },
      data,
    };
    // The revision is read right before the change, as add-node is told which revision it expects.
    const { revision: expectedRevision } = await host.open();
    const added = await server.ask('/api/canvas/add-node', { projectId, expectedRevision, node: speech });
    assert.ok(added.ok, JSON.stringify(added).slice(0, 300));
    const nodeOf = async (): Promise<Answer> =>
      (await host.open()).document.nodes.find(({ id }: Answer) => id === 'speech');

    // A picture of the project before anything is tried out. Inside this function the name hides
    // the imported hook.
    const before = await host.open();
    const sample = (text: string) =>
      synthesizeVoiceSample({ projectId, canvasId: projectId }, modelId, text, data, reference, {
        nodeId: 'speech',
        workflowId: SPEECH_WORKFLOW,
      });
    // The limit is checked from both sides: 180 characters are spoken, 181 are rejected.
    // Afterwards the revision and the number of nodes are what they were.
    assert.ok((await sample('a'.repeat(180))).size > 1000);
    await assert.rejects(sample('a'.repeat(181)), /AUDIO_WORKFLOW_PREVIEW_REQUEST_INVALID/);
    const { revision, document } = await host.open();
    assert.deepEqual([revision, document.nodes.length], [before.revision, before.document.nodes.length]);

    // Each call fetches the node anew, so it speaks the text that the project holds at that
    // moment. The failure and the connected voice are set on the fetched node only; nothing here
    // sends them to the canvas.
    const speak = async (failure?: object, recoveryOnly = false) => {
      const node = await nodeOf();
      node.data.generationFailure = failure;
      node.data.connectedInputAssets = [{ ...reference, kind: 'audio', role: 'reference' }];
      return executeMediaGeneration({
        projectId,
        canvasId: projectId,
        node,
        kind: 'audio',
        operation: 'generate',
        recoveryOnly,
        route: { source: 'local', providerId: 'comfyui', modelId, workflowId: SPEECH_WORKFLOW },
      });
    };
    const { nodeId, assetId } = await speak();
    assert.deepEqual([nodeId, (await nodeOf()).data.assetId], ['speech', assetId]);

    // Who changes the text meanwhile keeps it, and the sound that belongs to the old one is kept for him.
    await comfyBehaviour(PORT, { stepMs: 1500 });
    // The rejection is turned into a plain value at once. Left as it is, it could come while the
    // test still waits for the run and count as unhandled.
    const late = speak().then(
      () => undefined,
      (error: Answer) => error,
    );
    // The text may change only once a run is under way; otherwise the generation could already
    // begin with the new one.
    await until(async () => {
      const { runs } = await server.ask(`/api/comfyui/runs?projectId=${projectId}`);
      return runs.some(({ status }: Answer) => status === 'running');
    }, 'the run');
    // Each try reads the revision again, so a change that was refused because the project had
    // moved on meanwhile is simply repeated. The patch carries the node's whole data with only the
    // text replaced.
    await until(async () => {
      const now = await host.open();
      const patch = { data: { ...(await nodeOf()).data, text: 'good night' } };
      const change = { projectId, expectedRevision: now.revision, nodeId: 'speech', patch };
      return (await server.ask('/api/canvas/update-node', change)).ok;
    }, 'the other text');
    const refused = await late;
    const { data: now } = await nodeOf();
    // The new text stands, and the node still has the sound of the first generation, not that of
    // the late one.
    assert.deepEqual([now.text, now.assetId], ['good night', assetId]);
    const kept = describeGenerationFailure(refused);
    // With recoveryOnly the late sound is fetched into a node of its own, and the speech node
    // keeps its first asset.
    const recovered = await speak(kept, true);
    assert.notEqual(recovered.nodeId, 'speech');
    assert.equal((await nodeOf()).data.assetId, assetId);
    // The same failure without recoveryOnly leads to a result in the speech node itself, whose
    // text is still the new one.
    const next = await speak(kept);
    assert.deepEqual([next.nodeId, (await nodeOf()).data.text], ['speech', 'good night']);
  },
);
