// Models of this machine at work, as clients of the server have them make something.
import assert from 'node:assert/strict';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { until } from '../journeys/until.ts';
import { isProcessAlive } from '../local-backend/processes/process-alive.ts';
import { standForPage } from '../renderer/backend/test-page.ts';
import { executeMediaGeneration } from '../renderer/media-generation/media-generation.ts';
import { installWorkers, paintingAdapter, speakingAdapter } from '../stand-ins/workers/worker-resources.ts';
import { startTestServer } from './test-server.ts';

/**
 * Spread over a painting adapter in setUp, these fields replace its id, family, kind and match,
 * and what else that adapter holds stays, so the sculptor runs by the painter's settings. The
 * pattern fits the file sculptor-1.safetensors that setUp writes.
 */
const SCULPTOR = { id: 'sculptor', family: 'sculptors', kind: '3d', match: { filePatterns: ['sculptor-*'] } };
/**
 * The data given comes after the status, so a caller can replace 'idle', as the 3D test does with
 * 'missing'. The id is fixed, so a second card in one document needs its own id spread over the
 * result.
 */
const cardOf = (type: string, data: object) => ({
  id: 'card',
  type,
  position: { x: 0, y: 0 },
  size: { width: 300, height: 80 },
  data: { status: 'idle', ...data },
});

/**
 * Gives a test its own home folder, resources and server, so no test sees the processes, models or
 * nodes of another. The order counts: the server must know the folder of models and the adapters
 * before the ids of the models are looked up.
 */
async function setUp(t: TestContext) {
  const home = mkdtempSync(join(tmpdir(), 'fabrio-talk-'));
  const resources = installWorkers();
  const [log, pids] = [join(home, 'log'), join(home, 'pids')];
  const server = await startTestServer({
    QUILLION_RESOURCE_ROOT: resources.root,
    SPEAKING_WORKER_LOG: log,
    SPEAKING_WORKER_PIDS: pids,
  });
  // Registered before the assertions below, so a setup that fails halfway is still cleared away.
  // The server goes first, since the folders removed after it are the ones it was started with.
  t.after(() => {
    server.remove();
    resources.remove();
    rmSync(home, { recursive: true, force: true });
  });
  const models = join(home, 'models');
  mkdirSync(join(models, 'tts'), { recursive: true });
  // The files hold nothing but zeros, so the index makes them differ at least in length: 1024,
  // 1025 and 1026 bytes.
  for (const [index, name] of ['talker-1', 'painter-1', 'sculptor-1'].entries()) {
    writeFileSync(join(models, `tts/${name}.safetensors`), Buffer.alloc(1024 + index));
  }
  const { config } = await server.ask('/api/models/config', { roots: [models] }, 'PUT');
  const register = (manifest: object, more = {}) =>
    server.ask('/api/model-adapters/register', { manifest, ...more });
  // The whole answer is kept, since some tests go on to change the file it names or look the
  // adapter up by its id.
  const registered = await register(speakingAdapter(resources.worker));
  assert.equal(registered.ok, true, JSON.stringify(registered));
  assert.equal((await register(paintingAdapter())).ok, true);
  assert.equal((await register({ ...paintingAdapter(), ...SCULPTOR })).ok, true);
  const listed: { id: string; name: string }[] = (await server.ask('/api/models')).models;
  // The ids come in the order of the names in the array. A model that isn't listed gives undefined
  // here and doesn't fail yet, which is why later uses carry a "!".
  const [modelId, painterId, sculptorId] = ['talker', 'painter', 'sculptor'].map(
    (name) => listed.find((model) => model.name.startsWith(name))?.id,
  );
  const projectId = 'film';
  await server.ask('/api/projects', { projectId, initialDocument: { nodes: [], edges: [] } });
  // What is in more comes last and replaces whole fields: an input given there drops the prompt of
  // the first argument, and a modelId there takes the place of the talker.
  const generate = (prompt: string, more = {}) =>
    server.ask('/api/model-adapters/generate', { projectId, modelId, input: { prompt }, ...more });
  const canvas = () => server.ask(`/api/projects/${projectId}`);
  // Reads the canvas first, because a save names the revision it builds on. The nodes are replaced
  // as a whole while edges and other fields stay, so write([]) takes away all cards.
  const write = async (nodes: object[]) => {
    const { revision: expectedRevision, document } = await canvas();
    const edited = { ...document, nodes };
    const request = { projectId, expectedRevision, document: edited, action: 'project.update' };
    assert.equal((await server.ask('/api/canvas', request)).ok, true);
  };
  // The folder of projects is found from a path in the server's own configuration: two levels up
  // from the audioClone file, then down into projects/film.
  const project = join(dirname(dirname(config.audioClone.file)), 'projects', projectId);
  // Until a worker has written its pid there is no file, which counts as no processes. Pids of
  // ended processes stay in the list, so tests compare how far it has grown. Without trim, a
  // newline at the end would be read as pid 0.
  const startedProcesses = () =>
    existsSync(pids) ? readFileSync(pids, 'utf8').trim().split(/\s+/).map(Number) : [];
  // Throws if the folder doesn't exist, so it is asked after a generation has been tried. An empty
  // list means that no run has left its working folder behind.
  const runs = () => readdirSync(join(project, '.adapter-runs'));
  // Takes the first task in the list, so one must be at work by then: with none, task is undefined
  // and reading its taskId throws.
  const cancel = async () => {
    const [task] = (await server.ask(`/api/media/local-inference/activity?projectId=${projectId}`)).tasks;
    return server.ask('/api/media/local-inference/cancel', { taskId: task.taskId });
  };
  return {
    server,
    register,
    registered,
    modelId,
    painterId,
    sculptorId,
    generate,
    canvas,
    write,
    project,
    projectId,
    startedProcesses,
    runs,
    cancel,
    worker: resources.worker,
    log,
  };
}

test('a local model speaks onto the canvas, and says by what', async (t) => {
  const { generate, canvas, modelId, server, runs } = await setUp(t);
  const check = (more = {}) => server.ask('/api/model-adapters/preflight', { modelId, ...more });
  // With runProbe off the answer still names the adapter that fits the model. The next check
  // leaves the probe on, and that one reports the runtime as verified.
  assert.deepEqual((await check({ runProbe: false })).adapter, { id: 'speaker', family: 'speakers' });
  assert.equal((await check()).compatibility.runtimeVerified, true);
  const { compatibility } = await server.ask('/api/model-adapters/inspect', { modelId });
  assert.equal(compatibility.status, 'runtime-configured');
  const answer = await generate('hello world');
  assert.equal(answer.ok, true, JSON.stringify(answer));
  const [node, ...others] = (await canvas()).document.nodes;
  // No source node was given, so the sound gets a node of its own, and a count of 0 others shows
  // that it was added once.
  assert.deepEqual([node.id, node.type, others.length], [answer.nodeId, 'audio', 0]);
  assert.ok(answer.metadata.duration > 0.3);
  const headers = { 'X-Quillion-Token': server.token };
  const sound = await fetch(server.origin + answer.mediaUrl, { headers });
  // A WAV file begins with the four letters RIFF. Latin-1 turns each byte into one character, so
  // the first four bytes can be compared as text.
  assert.equal(Buffer.from(await sound.arrayBuffer()).toString('latin1', 0, 4), 'RIFF');
  const { source, modelId: by, generationRequestId } = node.data.provenance;
  assert.deepEqual([source, by, generationRequestId], ['model-adapter', modelId, answer.generationRequestId]);
  assert.deepEqual(runs(), []);
});

test('a program that a file in the folder of adapters names is started once its user has read it', async (t) => {
  const { generate, modelId, server, registered, startedProcesses } = await setUp(t);
  const stored = JSON.parse(readFileSync(registered.file, 'utf8'));
  // The stored file is changed behind the server's back: one more argument and another working
  // folder make it a different program from the one that was registered.
  const args = [...stored.runtime.args, '--theirs'];
  const cwd = dirname(registered.file);
  writeFileSync(registered.file, JSON.stringify({ ...stored, runtime: { ...stored.runtime, args, cwd } }));
  // Counted before inspect, preflight and the first generate, so none of the three may start the
  // changed program, not even to probe it.
  const before = startedProcesses().length;
  await server.ask('/api/model-adapters/inspect', { modelId });
  await server.ask('/api/model-adapters/preflight', { modelId });
  const { ok, submitted, code, values } = await generate('hello');
  assert.deepEqual([ok, submitted, code], [false, false, 'model_program_unread']);
  // What the user gets to read ends with the new argument and, on the next line, the folder it
  // runs in, so both changes are in view before consent is given.
  assert.ok(values.code.endsWith(`--theirs\n${cwd}`), values.code);
  assert.equal(startedProcesses().length, before);
  // Consent is given by sending back the digest that came with the refusal, which ties it to the
  // text just shown. The call after this one sends no digest and still succeeds, so the consent is
  // remembered.
  const spoken = await generate('hello', { readCode: [values.digest] });
  assert.equal(spoken.ok, true, JSON.stringify(spoken));
  assert.equal((await generate('hello again')).ok, true);
});

test('a local model draws into the card that waits for it, and the next picture from that one', async (t) => {
  const { generate, canvas, write, painterId: modelId } = await setUp(t);
  await write([cardOf('image', { slots: [] })]);
  const drawn = await generate('a house', { modelId, sourceNodeId: 'card' });
  assert.deepEqual([drawn.nodeId, drawn.metadata.width], ['card', 64], JSON.stringify(drawn));
  const { requested, effective } = drawn.seedResolution.seed;
  // The request names no seed, which is recorded as a requested 0, while the effective seed is the
  // positive number that was really used.
  assert.ok(requested === 0 && effective > 0);
  const edited = await generate('a red house', { modelId, sourceNodeId: 'card', operation: 'edit' });
  const { nodes, edges } = (await canvas()).document;
  // The edit starts from the card, so an edge must lead from the card to the node that holds the
  // new picture.
  assert.deepEqual([edges[0].sourceNodeId, edges[0].targetNodeId], ['card', edited.nodeId]);
  // The provenance of the edited picture lists what it was made from. Its first entry must be the
  // asset drawn before, which shows that the edit worked on that picture and not just on the
  // prompt.
  const [reference] = nodes.find(({ id }: { id: string }) => id === edited.nodeId).data.provenance
    .conditioning;
  assert.equal(reference.assetId, drawn.assetId);
});

test('the page has a local model draw and speak into the cards that ask for it', async (t) => {
  const { server, canvas, write, painterId, modelId, projectId } = await setUp(t);
  await standForPage(server);
  const speech = { ...cardOf('audio', { text: 'hello', speed: 1, pitch: 0, duration: 0 }), id: 'speech' };
  await write([cardOf('image', { slots: [], prompt: 'a house' }), speech]);
  for (const [id, kind, model] of [
    ['card', 'image', painterId],
    ['speech', 'audio', modelId],
  ] as const) {
    // The canvas is read anew in each round, because the picture of the first round has changed
    // the document by the time the speech is asked for.
    const node = (await canvas()).document.nodes.find((each: { id: string }) => each.id === id);
    const route = { source: 'local', providerId: 'local-adapter', modelId: model! } as const;
    const result = await executeMediaGeneration({ projectId, node, kind, operation: 'generate', route });
    assert.deepEqual([result.backend, result.nodeId], ['model-adapter', id]);
  }
  // The next nodes of these kinds begin with the same models.
  const lastUsed = async () => (await server.ask('/api/comfyui/connection')).mediaModelRoutes?.lastUsed ?? {};
  // The model last used may be recorded after the result has come back, hence the wait. Until
  // there is a record, the empty object in lastUsed makes this poll see undefined instead of
  // throwing.
  await until(async () => (await lastUsed()).audio, 'the model last used');
  assert.equal((await lastUsed()).image.modelId, painterId);
});

test('a 3D model is made into the node that waits for it', async (t) => {
  const { server, canvas, write, sculptorId, projectId } = await setUp(t);
  await standForPage(server);
  await write([cardOf('file', { status: 'missing', customNodePreviewKind: 'model', prompt: 'a vase' })]);
  const [node] = (await canvas()).document.nodes;
  const route = { source: 'local', providerId: 'local-adapter', modelId: sculptorId! } as const;
  const request = { projectId, node, kind: '3d', operation: 'generate', route } as const;
  assert.equal((await executeMediaGeneration(request)).nodeId, 'card');
  const [made] = (await canvas()).document.nodes;
  // This is the media type of binary glTF. The node asked for began as a file with status
  // 'missing', so the type shows that the result was put into it.
  assert.equal(made.data.mimeType, 'model/gltf-binary', JSON.stringify(made));
});

test('one worker speaks all lines of a batch, and ends with the last', async (t) => {
  const { generate, log } = await setUp(t);
  // The same id on all three requests makes them one batch, and the flag on the third tells the
  // server that nothing follows.
  const id = '0123abcd-0000-4000-8000-000000000000';
  for (const last of [false, false, true]) {
    assert.equal((await generate('hello', { audioBatch: { id, last } })).ok, true);
  }
  // The second word of a log line is the pid of the worker that wrote it. A set keeps equal pids
  // once, so a size of 1 means that one process spoke all the lines.
  const workers = new Set(
    readFileSync(log, 'utf8')
      .trim()
      .split('\n')
      .map((line) => Number(line.split(' ')[1])),
  );
  assert.equal(workers.size, 1);
  // The worker may outlive the last answer for a moment, so its end is waited for and not asserted
  // at once.
  await until(() => [...workers].every((pid) => !isProcessAlive(pid)), 'the end of the workers');
});

test('what a worker names as its output counts only as a real file of its own folder', async (t) => {
  const { generate, canvas, runs, project } = await setUp(t);
  const faults: [string, RegExp][] = [
    ['link:', /^model_adapter_output_invalid$/],
    ['empty:', /^model_adapter_output_invalid$/],
    ['elsewhere:hello', /^model_adapter_output_outside_run_directory$/],
    ['refuse', /^model_adapter_generation_failed:TEXT_REFUSED: no voice in \[local-path\]$/],
    ['exit:token=top-secret', /^model_adapter_failed:3:/],
  ];
  for (const [prompt, code] of faults) {
    const { error } = await generate(prompt);
    assert.match(error, code, prompt);
    assert.doesNotMatch(error, /top-secret/);
    assert.deepEqual(runs(), [], prompt);
  }
  assert.deepEqual((await canvas()).document.nodes, []);
  // The prompt beginning with 'exit' ran after 'refuse', yet the record still holds the code of
  // the refusal.
  const record = join(project, '.quillion/runtime-diagnostics/model-adapter-last-failure.json');
  assert.equal(JSON.parse(readFileSync(record, 'utf8')).code, 'TEXT_REFUSED');
});

test('a request that can’t be met asks no worker, and says so', async (t) => {
  const { generate, startedProcesses, server } = await setUp(t);
  const voice = { configuration: { python: 'python' }, more: 1 };
  const { error } = await server.ask('/api/model-adapters/qwen-voice-clone/register', voice);
  assert.equal(error, 'QWEN_TTS_RUNTIME_CONFIG_INVALID');
  // Each object is spread over an otherwise valid request and spoils it in one respect: the first,
  // for instance, replaces the talker's id with an empty one. The two with an input of their own
  // replace the prompt 'slow:' as well.
  const refused: [object, string][] = [
    [{ modelId: '' }, 'model_adapter_generation_request_invalid'],
    [{ modelId: 'local:unknown' }, 'model_not_found'],
    [{ modelId: 'local:rvc' }, 'RVC_VOICE_CHANGE_REQUIRED'],
    [{ operation: 'edit', sourceNodeId: 'x' }, 'MODEL_OPERATION_UNSUPPORTED'],
    [{ sourceNodeId: 'nowhere' }, 'model_adapter_source_node_missing'],
    [{ voiceAdjustment: { speed: 9 } }, 'AUDIO_VOICE_ADJUSTMENT_INVALID'],
    [{ input: { prompt: 'a', duration: 5 } }, 'AUDIO_FIXED_DURATION_UNSUPPORTED'],
    [{ input: { prompt: 'a', controls: { tone: 1 } } }, 'AUDIO_CONTROL_UNSUPPORTED'],
  ];
  for (const [request, code] of refused) {
    const answer = await generate('slow:', request);
    assert.deepEqual([answer.submitted, answer.code], [false, code]);
  }
  // The list can be compared with an empty one because setUp itself starts no worker either.
  assert.deepEqual(startedProcesses(), []);
});

test('speech is ended by its user or with the program, and leaves no process behind', async (t) => {
  const { generate, server, startedProcesses, cancel, canvas, runs, project } = await setUp(t);
  const cancelled = generate('slow:');
  // The cancel waits for the second process, so that it has to end both and not just the one that
  // was started first.
  await until(() => startedProcesses().length === 2, 'a second process');
  await cancel();
  assert.equal((await cancelled).error, 'model_adapter_cancelled');
  for (const pid of startedProcesses()) assert.ok(!isProcessAlive(pid));
  assert.deepEqual([runs(), (await canvas()).document.nodes], [[], []]);
  // A cancelled run must not block the next one.
  assert.equal((await generate('again')).ok, true);

  // The catch is attached at once, because the connection may break while the server stops, and a
  // rejection that nobody handles would fail the test.
  const forsaken = generate('slow:').catch(() => {});
  // The list still holds the two ended processes. The run 'again' and this one add two more
  // between them, which makes four.
  await until(() => startedProcesses().length === 4, 'a fourth process');
  await server.stop();
  await forsaken;
  for (const pid of startedProcesses()) assert.ok(!isProcessAlive(pid));

  await server.start();
  const exported = () => readdirSync(join(project, 'exports')).length;
  const before = exported();
  const finished = generate('to the end');
  // A new file in exports means that the sound is made and kept, though its answer may still be on
  // the way. Stopping now must let that last step finish, not drop it.
  await until(() => exported() > before, 'a kept sound');
  await server.stop();
  assert.equal((await finished).ok, true);
  await server.start();
  // The two nodes are those of 'again' and 'to the end'. The cancelled and the forsaken speech
  // have left none, and both nodes are still there after the restart.
  assert.equal((await canvas()).document.nodes.length, 2);
});

test('a result whose place is gone stays on disk and is named, unless its project is gone with it', async (t) => {
  const { generate, server, startedProcesses, write, projectId, project, runs } = await setUp(t);
  const node = cardOf('audio', { text: 'hello', duration: 0 });
  await write([node]);
  const speech = generate('pause:hello', { sourceNodeId: 'card' });
  await until(() => startedProcesses().length > 0, 'a process');
  // The card is taken away while the worker is still at work, so the finished sound has no node to
  // go to.
  await write([]);
  const kept = await speech;
  // The answer isn't ok, yet the sound exists: retryGeneration is false because the file can be
  // used and need not be made again.
  assert.deepEqual([kept.ok, kept.status, kept.retryGeneration], [false, 'recoverable-output', false]);
  assert.equal(readFileSync(kept.recoverableOutputPath, 'latin1').slice(0, 4), 'RIFF');
  assert.deepEqual(runs(), []);

  await write([node]);
  // With the card back in place the same kind of request succeeds, so the earlier failure has left
  // nothing that stands in its way.
  const placed = await generate('hello', { sourceNodeId: 'card' });
  assert.deepEqual([placed.ok, placed.nodeId], [true, 'card']);

  const exported = () => readdirSync(join(project, 'exports')).length;
  const before = exported();
  const late = generate('hello');
  await until(() => exported() > before, 'a kept sound');
  // The project is deleted after the sound was kept but before its answer is awaited. The answer
  // must then name no path, and nothing that finishes late may bring the folder back.
  assert.equal((await server.ask(`/api/projects/${projectId}/delete`, {})).ok, true);
  assert.equal((await late).recoverableOutputPath, undefined);
  assert.equal(existsSync(project), false);
});

test('an edit by hand is never written over by one who has not seen it', async (t) => {
  const { register, registered, server, worker } = await setUp(t);
  // Finds the stored configuration of this adapter together with the digest of its source, which a
  // later register sends back to show which state it has seen.
  const read = async () =>
    (await server.ask('/api/model-adapters')).adapterConfigurations.find(
      ({ adapterId }: { adapterId: string }) => adapterId === registered.adapter.id,
    );
  const entry = await read();
  const renamed = { ...speakingAdapter(worker), label: 'Renamed' };
  // Without a digest, an adapter whose id is already taken is refused, whatever has changed in it.
  assert.equal((await register(renamed)).error, 'model_adapter_already_exists');
  const byHand = `${JSON.stringify({ ...entry.configuration, label: 'By hand' })}\n`;
  writeFileSync(registered.file, byHand);
  // This digest was read before the edit by hand, so it is out of date by now and must lead to a
  // conflict.
  const expectedSourceDigest = entry.sourceDigest;
  assert.equal(
    (await register(renamed, { expectedSourceDigest })).error,
    'model_adapter_configuration_conflict',
  );
  // The refused attempt must leave the file as it was, down to the last byte. A digest read after
  // the edit then lets the same registration through.
  assert.equal(readFileSync(registered.file, 'utf8'), byHand);
  const { sourceDigest } = await read();
  assert.equal((await register(renamed, { expectedSourceDigest: sourceDigest })).ok, true);
});
