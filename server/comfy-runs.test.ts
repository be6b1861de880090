// Generations on ComfyUI through the running server. What a person pays for comes once, whoever dies in between.
import assert from 'node:assert/strict';
import {
  copyFileSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { after, before, test } from 'node:test';
import { WebSocket } from 'ws';
import { until } from '../journeys/until.ts';
import { requestJson } from '../local-backend/comfy/comfy-health.ts';
import { enterSmallInternet } from '../local-backend/network/test-public-network.ts';
import { comfyBehaviour, copyComfyFolder } from '../stand-ins/comfy/comfy-folder.ts';
import { nativeCanvas, textToImage, textToSound } from './test-comfy-canvas.ts';
import { installProduct, spoilTemplate } from './test-product-installation.ts';
import { type Answer, startTestServer, type TestServer } from './test-server.ts';

/**
 * Where the small network can't be entered, `skip` is true and the tests that take these options
 * don't run.
 */
const options = { skip: !enterSmallInternet({ addresses: [], hosts: [['comfy.test', '127.0.0.1']] }) };
const PORT = 18188;
/**
 * A copy, because the tests add models, inputs and outputs to it and move its folders about.
 */
const { root, remove } = copyComfyFolder();
const dataRoot = join(root, 'data');
const product = installProduct();
const models = join(root, 'ComfyUI', 'models');
mkdirSync(dataRoot);
let server: TestServer;
let catalogue: Answer;

before(async () => {
  // `skip` is handed to the tests alone, so the hook has to look at it itself.
  if (options.skip) return;
  server = await startTestServer({
    QUILLION_COMFY_ROOT: root,
    QUILLION_RESOURCE_ROOT: product.root,
    QUILLION_PROJECT_ROOT: dataRoot,
    QUILLION_PROJECTS_ROOT: dataRoot,
    QUILLION_DESKTOP_COMFY_PREWARM: '1',
  });
  const { ok, error } = await server.ask('/api/runtime/ensure', { kind: 'comfyui' });
  assert.notEqual(ok, false, error);
  // The node classes that ComfyUI offers, read while it is held by `ensure`. The hold is given
  // back right after, as the first test expects to end with no lease at all.
  catalogue = await requestJson(PORT, '/object_info');
  await server.ask('/api/runtime/release', { kind: 'comfyui' });
  await importWorkflow('fox.json', textToImage());
});
after(async () => {
  // The server is undefined when the tests were skipped, while the copied folders exist in any
  // case.
  await server?.stop();
  server?.remove();
  remove();
  product.remove();
});

const ask = (path: string, body?: object) => server.ask(path, body);
/**
 * Returns the id under which runs name the workflow: `fox.json` becomes `user:fox.json`. The graph
 * travels as base64 within the JSON body.
 */
async function importWorkflow(filename: string, graph: object): Promise<string> {
  const dataBase64 = Buffer.from(JSON.stringify(graph)).toString('base64');
  const { workflow, error } = await ask('/api/comfyui/workflows/import', { filename, dataBase64 });
  assert.equal(workflow?.id, `user:${filename}`, error);
  return workflow.id;
}
const open = (projectId: string) => ask(`/api/projects/${projectId}`);
/**
 * The number of holds on ComfyUI. Tests compare it to see that a run which has ended gives its
 * hold back.
 */
const leases = async () => (await ask('/api/runtime/status')).leases.comfyui;

/** A canvas with an idea, and the request to make a picture of it. */
async function openCanvas(
  projectId: string,
  { seed = 7, steps = 4, ckpt_name = 'stand-in.safetensors' } = {},
) {
  const idea = {
    id: 'idea',
    type: 'text',
    position: { x: 0, y: 0 },
    size: { width: 300, height: 200 },
    data: { title: '', text: 'a fox' },
  };
  const { ok, error } = await ask('/api/projects', {
    projectId,
    initialDocument: { nodes: [idea], edges: [] },
  });
  // Just a plain `false` counts as a failure, so an answer without the field passes.
  assert.ok(ok !== false, error);
  // Each entry sets one input of one node in the graph. The ids are those of `fox.json`, so a
  // request for a graph with other nodes has to leave these values out.
  const inputValues = [
    { node_id: 'sampler', parameter: 'seed', value: seed },
    { node_id: 'sampler', parameter: 'steps', value: steps },
    { node_id: 'model', parameter: 'ckpt_name', value: ckpt_name },
  ];
  // This is a complete request for a run, which the tests spread and change. The canvas has the
  // same id as its project.
  return { projectId, canvasId: projectId, workflowId: 'user:fox.json', sourceNodeId: 'idea', inputValues };
}

/**
 * For runs that have to be accepted; a test that expects a refusal calls `ask` itself. The message
 * is cut at 600 characters, because a run carries its whole graph.
 */
async function queued(request: object): Promise<Answer> {
  const run = await ask('/api/comfyui/runs', request);
  assert.equal(run.ok, true, JSON.stringify(run).slice(0, 600));
  return run;
}
/**
 * Gives the run as it stands after at most a minute, whether it succeeded or not, so the caller
 * has to check the status.
 */
const wait = ({ projectId, runId }: Answer) =>
  ask(`/api/comfyui/runs/${runId}/wait`, { projectId, timeoutMs: 60_000 });
/**
 * The second half of a generation: a run that has succeeded leaves its outputs with ComfyUI until
 * this brings them onto the canvas.
 */
const promote = ({ projectId, runId }: Answer) => ask('/api/comfyui/outputs/promote', { projectId, runId });
const picturesOf = async (projectId: string): Promise<Answer[]> =>
  (await open(projectId)).document.nodes.filter(({ type }: Answer) => type === 'image');

test(
  'a graph runs once, and its picture comes onto the canvas once, linked to its source',
  options,
  async () => {
    const run = await queued(await openCanvas('once'));
    // The answer comes when ComfyUI has taken the prompt, not when the picture is done.
    assert.deepEqual([run.status, run.submissionPhase], ['queued', 'accepted']);
    const done = await wait(run);
    assert.deepEqual([done.status, done.outputs?.length], ['succeeded', 1], JSON.stringify(done.failure));

    const { ok, outputs, error } = await promote(run);
    assert.ok(ok, error);
    const [picture, ...others] = await picturesOf('once');
    // The picture has to be the node that the answer names, with no other beside it.
    assert.deepEqual([picture.id, others.length], [outputs[0].nodeId, 0]);
    const { document, revision } = await open('once');
    assert.ok(
      document.edges.some(
        ({ sourceNodeId, targetNodeId, purpose }: Answer) =>
          sourceNodeId === 'idea' && targetNodeId === picture.id && purpose === 'provenance',
      ),
    );
    const again = await promote(run);
    // The equal revision shows that the second call wrote nothing to the canvas, beyond what
    // `idempotent` claims.
    assert.deepEqual([again.ok, again.idempotent, (await open('once')).revision], [true, true, revision]);
    assert.equal(readdirSync(join(dataRoot, 'once', 'exports')).length, 1);
    // The run held ComfyUI while it worked; a hold that stayed would keep it in use for nothing.
    assert.equal(await leases(), 0);
  },
);

test('a generation waits for a ComfyUI that is loading a model', options, async () => {
  const request = await openCanvas('silent', { seed: 19 });
  // Set after the canvas is ready, so that the two and a half seconds of silence fall on the
  // submission and not on the preparation.
  await comfyBehaviour(PORT, { silentMs: 2500 });
  assert.equal((await wait(await queued(request))).status, 'succeeded');
});

test('a prompt whose answer was lost is found again, not sent again', options, async () => {
  const request = await openCanvas('lost', { seed: 11 });
  // The call changes the behaviour and returns the state in one go. `prompts` is the count before
  // the run; ComfyUI takes the next prompt, but its answer gets lost.
  const { prompts } = await comfyBehaviour(PORT, { loseAnswers: 1, stepMs: 200 });
  const run = await queued(request);
  assert.deepEqual([run.submissionRecovered, Boolean(run.promptId)], [true, true]);
  assert.equal((await wait(run)).status, 'succeeded');
  // One more than before: a second submission would have made it two. Setting `stepMs` back to 0
  // keeps the next tests fast.
  assert.equal((await comfyBehaviour(PORT, { stepMs: 0 })).prompts, prompts + 1);
});

test('a killed server finds its run again, with one prompt and one picture', options, async () => {
  const request = await openCanvas('killed', { seed: 12 });
  // Four steps of 500 ms make about two seconds, enough for the kill to hit a run that is still
  // going.
  const { prompts } = await comfyBehaviour(PORT, { stepMs: 500 });
  const run = await queued(request);
  process.kill(server.pid, 'SIGKILL');
  await server.start();
  // Gives a pid only if the server counts ComfyUI as managed, that is, as its own process and not
  // as one that somebody else runs.
  const ofBefore = async () => {
    const { helpers } = await ask('/api/runtime/status');
    return helpers.find(({ name, ownership }: Answer) => name === 'comfyui' && ownership === 'managed')?.pid;
  };
  await until(async () => (await ofBefore()) !== undefined, 'the result of before');
  // ComfyUI outlived the server, and the new server has to take over that very process. Starting
  // another would lose the prompt.
  assert.equal(await ofBefore(), (await comfyBehaviour(PORT)).pid, 'it is the server’s own again');
  const { recovered, error } = await ask('/api/comfyui/runs/recover', { projectId: 'killed' });
  assert.ok(recovered, error);
  // Recovery finds the run under its old id, so the `run` from before the kill still serves for
  // waiting and settling.
  assert.deepEqual([recovered.length, recovered[0].runId], [1, run.runId]);
  assert.equal((await wait(run)).status, 'succeeded');
  const { ok, error: refusal } = await promote(run);
  assert.ok(ok, refusal);
  assert.equal((await picturesOf('killed')).length, 1);
  assert.equal((await comfyBehaviour(PORT, { stepMs: 0 })).prompts, prompts + 1);
});

test(
  'a project that gets another id keeps its runs, and the picture that it waits for',
  options,
  async () => {
    const run = await queued(await openCanvas('former'));
    assert.equal((await wait(run)).status, 'succeeded');
    const moved = await ask('/api/projects/former/move', { nextProjectId: 'latter' });
    assert.ok(moved.ok, moved.error);
    const { runs } = await ask('/api/comfyui/runs?projectId=latter');
    // The record itself has to name the new project, not merely be listed under it.
    assert.deepEqual(
      runs.map((each: Answer) => [each.runId, each.projectId]),
      [[run.runId, 'latter']],
    );
    // `run` still carries the former project, so its id is replaced; the run's own id stays.
    const { ok, outputs, error } = await promote({ ...run, projectId: 'latter' });
    assert.ok(ok, error);
    assert.deepEqual(
      (await picturesOf('latter')).map(({ id }) => id),
      [outputs[0].nodeId],
    );
  },
);

test('a clip that is asked for twice at once is made once', options, async () => {
  const { projectId } = await openCanvas('clip');
  const clip = { id: 'clip', type: 'clip', position: { x: 0, y: 0 }, data: { startTime: 0 } };
  // The clip is added by a write to the canvas, because `openCanvas` makes the idea alone.
  const { document, revision } = await open(projectId);
  const nodes = [...document.nodes, clip];
  const saved = await ask('/api/canvas', {
    projectId,
    expectedRevision: revision,
    document: { ...document, nodes },
  });
  assert.ok(saved.ok, saved.error);
  // Both requests carry this id, and it is what makes them one task and not two runs that happen
  // to look alike.
  const clipTaskId = 'node:clip:run:1';
  const request = { projectId, workflowId: 'user:fox.json', sourceNodeId: 'clip', clipTaskId };
  const { prompts } = await comfyBehaviour(PORT);
  // Sent together, so that neither can simply find the finished run of the other.
  const [one, other] = await Promise.all([queued(request), queued(request)]);
  assert.deepEqual([other.runId, other.promptId], [one.runId, one.promptId]);
  assert.equal((await wait(one)).status, 'succeeded');
  assert.equal((await comfyBehaviour(PORT)).prompts, prompts + 1);
});

test('a run tells once that it counts its steps, and is cancelled alone', options, async (t) => {
  // Forty steps of 500 ms take twenty seconds, which leaves time for all the cancelling below
  // while the first run is still going.
  await comfyBehaviour(PORT, { stepMs: 500 });
  const asked = await openCanvas('first', { seed: 13, steps: 40 });
  const events = `${server.origin.replace('http', 'ws')}/api/events?projectId=first`;
  // The token goes along as a subprotocol, since a WebSocket in a page can't set headers.
  const socket = new WebSocket(events, [`ql-token.${server.token}`]);
  // Also closes the socket when a check fails, so that it doesn't keep the process alive.
  t.after(() => socket.terminate());
  const counted: Answer[] = [];
  socket.on('message', (message) => {
    const { progress } = JSON.parse(String(message));
    // Notes the total of steps from each event that tells progress. Two such events would make the
    // list longer than the one 40 expected at the end.
    if (progress) counted.push(progress.max);
  });
  const first = await queued(asked);
  // The first run occupies ComfyUI, so this one waits in the queue and can be taken out without
  // interrupting anything.
  const second = await queued(await openCanvas('second', { seed: 14 }));
  const cancel = ({ projectId, runId }: Answer, allowGlobalInterrupt = false) =>
    ask(`/api/comfyui/runs/${runId}/cancel`, { projectId, allowGlobalInterrupt });
  assert.equal((await cancel(second)).status, 'cancelled');
  const firstRun = `/api/comfyui/runs/${first.runId}?projectId=first`;
  await until(async () => (await ask(firstRun)).status === 'running', 'the first run');
  await until(() => counted.length > 0, 'its progress');
  // ComfyUI's interrupt stops whatever is running just then. So a running prompt isn't cancelled
  // until the caller agrees to that.
  assert.equal((await cancel(first)).error, 'comfy_global_interrupt_confirmation_required');
  await comfyBehaviour(PORT, { busy: true });
  // Even with that consent the interrupt is refused while ComfyUI is busy with a run of somebody
  // else.
  assert.equal((await cancel(first, true)).error, 'comfy_interrupt_other_run_forbidden');
  await comfyBehaviour(PORT, { busy: false });
  assert.equal((await cancel(first, true)).ok, true);
  assert.equal((await wait(first)).status, 'cancelled');
  assert.deepEqual(counted, [40]);
  await comfyBehaviour(PORT, { stepMs: 0 });
});

test('a prompt that ComfyUI has lost holds its models no longer than ten minutes', options, async () => {
  // Compared with the count before, not with zero, so the test doesn't depend on what others hold.
  const before = await leases();
  await comfyBehaviour(PORT, { stepMs: 300 });
  // Ten steps of 300 ms keep ComfyUI occupied for about three seconds, so the second prompt is
  // still in the queue when it is deleted.
  const first = await queued(await openCanvas('works', { seed: 20, steps: 10 }));
  const lost = await queued(await openCanvas('lacks', { seed: 21 }));
  const body = JSON.stringify({ delete: [lost.promptId] });
  // Goes to ComfyUI directly, past the server, which therefore learns of the loss only by looking.
  await fetch(`http://127.0.0.1:${PORT}/queue`, { method: 'POST', body });
  const look = () => ask(`/api/comfyui/runs/${lost.runId}?projectId=lacks`);
  assert.equal((await look()).status, 'unknown');
  await comfyBehaviour(PORT, { stepMs: 0 });
  assert.equal((await wait(first)).status, 'succeeded');
  // The first run has given its hold back, while the lost one keeps its own: it could still turn
  // up.
  assert.equal(await leases(), before + 1);

  const file = join(dataRoot, '.quillion', 'comfy-runs', 'lacks', `${lost.runId}.json`);
  const record = JSON.parse(readFileSync(file, 'utf8'));
  // Instead of waiting, the record is set back by eleven minutes, 660 000 ms, just beyond the ten
  // that a lost prompt is granted.
  writeFileSync(file, JSON.stringify({ ...record, updatedAt: record.updatedAt - 11 * 60_000 }));
  // Looking is what releases the hold, so it has to come before the count. The status stays
  // `unknown`, as nothing new is known of the prompt.
  assert.equal((await look()).status, 'unknown');
  assert.equal(await leases(), before);
});

test('a run that dies with its ComfyUI is known to be lost', options, async () => {
  const request = await openCanvas('dies', { seed: 15, steps: 40 });
  // Makes sure that ComfyUI runs and tells its pid. This takes a hold of its own, which is given
  // back before the kill so that the last count concerns the run alone.
  const warm = await ask('/api/runtime/ensure', { kind: 'comfyui' });
  assert.equal(warm.ownership, 'managed', JSON.stringify(warm).slice(0, 300));
  await comfyBehaviour(PORT, { stepMs: 500 });
  const run = await queued(request);
  await ask('/api/runtime/release', { kind: 'comfyui' });
  process.kill(warm.pid, 'SIGKILL');
  const ended = await wait(run);
  // The wait has to end with a reason; otherwise it would go on until its minute is over.
  assert.deepEqual([ended.status, ended.error], ['failed', 'comfy_runtime_exited_before_terminal_receipt']);
  assert.equal(await leases(), 0);

  // Without ComfyUI nothing is started only to look.
  const { inputValues: _, ...missing } = await openCanvas('static');
  const graph = textToImage();
  graph.model!.inputs.ckpt_name = 'missing.safetensors';
  const workflowId = await importWorkflow('missing.json', graph);
  const found = await ask('/api/comfyui/runs/preflight', { ...missing, workflowId });
  const absent = found.issues.filter(({ code }: Answer) => code === 'model_file_missing');
  assert.deepEqual(
    absent.map(({ model }: Answer) => model),
    ['missing.safetensors'],
  );
  // With ComfyUI dead the check works from the files in its folder: `static` here, where a running
  // one gives `live`.
  assert.deepEqual(
    [found.mode, found.runtimeStarted, found.managedRootKnown],
    ['static', false, true],
    found.error,
  );
  // Nothing may listen on the port. A ComfyUI started by the check would answer and make this an
  // object.
  assert.equal(await requestJson(PORT, '/queue').catch(() => undefined), undefined);
});

test('a run whose ComfyUI came back without it is known to be lost', options, async () => {
  const restarted = async () => ask('/api/runtime/ensure', { kind: 'comfyui' });
  const first = await restarted();
  await comfyBehaviour(PORT, { stepMs: 500 });
  const run = await queued(await openCanvas('forgotten', { seed: 16, steps: 40 }));
  process.kill(first.pid, 'SIGKILL');
  // The server has to notice the end first, or `ensure` could still hand out the dead process. The
  // index relies on ComfyUI being the second helper in the status.
  await until(async () => (await ask('/api/runtime/status')).helpers[1].status !== 'ready', 'its end');
  assert.notEqual((await restarted()).pid, first.pid);
  // The new ComfyUI answers but knows nothing of the prompt, so a reachable port doesn't mean that
  // the run lives on.
  assert.equal((await wait(run)).error, 'comfy_runtime_exited_before_terminal_receipt');
  // Two calls of `ensure` took two holds, and each needs its own release.
  for (const _ of [1, 2]) await ask('/api/runtime/release', { kind: 'comfyui' });
  assert.equal(await leases(), 0);
});

test('what a workflow only shows comes to its node also after its ComfyUI has ended', options, async () => {
  const graph = textToImage({ seed: 31 });
  // PreviewImage, unlike SaveImage, puts its picture into ComfyUI's temporary folder, from which
  // it can't be expected later.
  graph.save = { class_type: 'PreviewImage', inputs: { images: ['picture', 0] } };
  const workflowId = await importWorkflow('shown.json', graph);
  const { inputValues: _, ...request } = await openCanvas('shown');
  const run = await queued({ ...request, workflowId });
  assert.equal((await wait(run)).status, 'succeeded');
  const { pid } = await comfyBehaviour(PORT);
  // Killed between the end of the run and its settlement, so the picture has to have been put
  // aside by the time the wait returned.
  process.kill(pid, 'SIGKILL');
  await until(async () => (await ask('/api/runtime/status')).helpers[1].status !== 'ready', 'its end');
  const { ok, error } = await promote(run);
  assert.ok(ok, error);
  assert.equal((await picturesOf('shown')).length, 1);
  const folder = join(dataRoot, '.quillion', 'comfy-runs', 'shown');
  // What was put aside is cleared away once the picture is on the canvas.
  assert.deepEqual(
    readdirSync(folder).filter((name) => name.endsWith('.kept')),
    [],
  );
});

test('a hundred nodes start from a mask that ComfyUI’s own editor has saved', options, async () => {
  const folder = join(root, 'ComfyUI', 'input', 'clipspace');
  mkdirSync(folder, { recursive: true });
  // Borrows the picture that the first test has brought into its project, so that test has to have
  // run.
  const exported = join(dataRoot, 'once', 'exports');
  copyFileSync(join(exported, readdirSync(exported)[0]!), join(folder, 'mask 1.png'));
  // Gives a pair of id and node, for `Object.fromEntries`. `scale0` takes the loaded picture and
  // `scale5` takes `scale4`, so the nodes form one long chain.
  const scale = (index: number) => [
    `scale${index}`,
    {
      class_type: 'ImageScale',
      inputs: {
        image: [index === 0 ? 'load' : `scale${index - 1}`, 0],
        upscale_method: 'lanczos',
        // As text, which ComfyUI takes as well.
        width: '64',
        height: 64,
        crop: 'disabled',
      },
    },
  ];
  // One node that loads, 98 that scale, from `scale0` to `scale97`, and one that saves make the
  // hundred. The `[input]` after the name tells ComfyUI in which folder to look.
  const workflowId = await importWorkflow('hundred.json', {
    load: { class_type: 'LoadImage', inputs: { image: 'clipspace/mask 1.png [input]' } },
    ...Object.fromEntries(Array.from({ length: 98 }, (_, index) => scale(index))),
    save: { class_type: 'SaveImage', inputs: { images: ['scale97', 0], filename_prefix: 'hundred' } },
  });
  // The values name nodes such as `sampler`, which this graph doesn't have.
  const { inputValues: _, ...request } = await openCanvas('hundred');
  const run = await queued({ ...request, workflowId });
  assert.equal((await wait(run)).status, 'succeeded');
  assert.equal(Object.keys(run.executionSnapshot).length, 100);
});

test('a settlement that was cut off goes on with what is missing', options, async () => {
  const request = await openCanvas('cut', { seed: 17 });
  // One run then gives six pictures, so that its settlement has several steps between which it can
  // be cut off.
  request.inputValues.push({ node_id: 'size', parameter: 'batch_size', value: 6 });
  const run = await queued(request);
  assert.equal((await wait(run)).outputs.length, 6);
  // Not awaited, since the server is to die in the middle of it; the catch takes up the broken
  // connection.
  const cutOff = promote(run).catch(() => {});
  // Once the first picture is there the settlement has begun, and a kill now can leave others
  // still to come.
  await until(async () => (await picturesOf('cut')).length > 0, 'a picture');
  process.kill(server.pid, 'SIGKILL');
  await cutOff;
  await server.start();
  const { ok, error, outputs } = await promote(run);
  assert.ok(ok, error);
  const pictures = await picturesOf('cut');
  // Six pictures on the canvas and six different nodes in the answer: what was there before the
  // kill is neither doubled nor left out.
  assert.deepEqual([pictures.length, new Set(outputs.map(({ nodeId }: Answer) => nodeId)).size], [6, 6]);
  // The files are counted too, because a copy made twice wouldn't show on the canvas.
  assert.equal(readdirSync(join(dataRoot, 'cut', 'exports')).length, 6);
});

test('pictures and words that are connected reach the graph, or the run is refused', options, async () => {
  const { canvasId, projectId, workflowId } = await openCanvas('connected');
  const target = {
    id: 'target',
    type: 'image',
    position: { x: 500, y: 0 },
    size: { width: 300, height: 200 },
  };
  const edge = (sourceNodeId: string) => ({
    id: `${sourceNodeId}-target`,
    sourceNodeId,
    sourcePortId: 'canvas-source',
    targetNodeId: 'target',
    targetPortId: 'canvas-target',
  });
  const { document, revision } = await open(projectId);
  // An empty picture node, joined to the idea by the edge below. A later check sees whether the
  // result fills this node.
  const nodes = [
    ...document.nodes,
    { ...target, isEmpty: true, data: { status: 'idle', slots: [], currentSlotIndex: 0 } },
  ];
  const saved = await ask('/api/canvas', {
    projectId,
    expectedRevision: revision,
    document: { ...document, nodes, edges: [edge('idea')] },
  });
  assert.ok(saved.ok, saved.error);
  const request = { projectId, canvasId, workflowId, sourceNodeId: 'target' };
  // The canvas has an edge from the idea, but the request doesn't say where its words go. That is
  // refused, as the picture would otherwise be made without them.
  const unmapped = await ask('/api/comfyui/runs', { ...request, sourceBindings: [] });
  assert.equal(unmapped.code, 'comfy_source_edge_unmapped', JSON.stringify(unmapped).slice(0, 300));
  // Sends the text of the idea to the input `text` of the node `prompt`; the snapshot has to show
  // it there.
  const binding = { sourceNodeId: 'idea', node_id: 'prompt', parameter: 'text', kind: 'text' };
  const run = await queued({ ...request, sourceBindings: [binding] });
  assert.equal(run.executionSnapshot.prompt.inputs.text, 'a fox');
  assert.equal((await wait(run)).status, 'succeeded');
  await promote(run);
  assert.equal((await picturesOf(projectId))[0].data.status, 'ready', 'the empty node takes its picture in');

  const sourcePath = join(root, 'large.png');
  const png = readFileSync(join(root, 'ComfyUI', 'output', readdirSync(join(root, 'ComfyUI', 'output'))[0]!));
  // Bytes after the end of a PNG don't hinder reading it, so this is still the same picture, but
  // more than 33 MiB large.
  writeFileSync(sourcePath, Buffer.concat([png, Buffer.alloc(33 * 1024 ** 2)]));
  const imported = await ask('/api/assets/import', {
    projectId,
    expectedRevision: (await open(projectId)).revision,
    kind: 'image',
    nodeId: 'large',
    sourcePath,
  });
  assert.ok(imported.ok, imported.error);
  // The import took the file and the run refuses it, so the limit belongs to what is handed to a
  // graph, not to what a project may hold.
  const tooLarge = await ask('/api/comfyui/runs', {
    projectId,
    canvasId,
    workflowId,
    sourceNodeId: 'idea',
    sourceAssetId: imported.assetId,
    sourceInputNodeId: 'prompt',
  });
  assert.equal(tooLarge.code, 'comfy_source_asset_too_large');
});

test('a sound replaces that of its node only while the node asks for it', options, async () => {
  const bell = {
    id: 'bell',
    type: 'audio',
    isEmpty: true,
    position: { x: 0, y: 0 },
    size: { width: 300, height: 120 },
    data: { text: 'a bell', status: 'idle', duration: 0 },
  };
  const projectId = 'sound';
  const created = await ask('/api/projects', { projectId, initialDocument: { nodes: [bell], edges: [] } });
  assert.ok(created.ok !== false, created.error);
  // The graph is sent with the request and makes a sound, although the id is that of the picture
  // workflow. `replace-source` asks for the result in the node itself.
  const ring = async () => {
    const run = await queued({
      projectId,
      canvasId: projectId,
      workflowId: 'user:fox.json',
      workflowGraph: textToSound(),
      sourceNodeId: 'bell',
      operation: 'generate',
      outputBinding: 'replace-source',
    });
    assert.equal((await wait(run)).status, 'succeeded');
    return run;
  };
  const nodes = async (): Promise<Answer[]> => (await open(projectId)).document.nodes;

  /** As a workflow that is reviewed for voices says in its run. */
  const remember = ({ runId }: Answer, more: object) => {
    // Writes into the record behind the server's back. A field that is set to undefined
    // disappears, because `JSON.stringify` leaves it out.
    const file = join(dataRoot, '.quillion', 'comfy-runs', projectId, `${runId}.json`);
    writeFileSync(file, JSON.stringify({ ...JSON.parse(readFileSync(file, 'utf8')), ...more }));
  };

  const heard = new Set<string>();
  // The second round makes the same sound once more, so the node already has what it is given.
  for (const _ of ['an empty node', 'one that has this very sound already']) {
    const run = await ring();
    for (const isAgain of [false, true]) {
      // The default stands for a first settlement, whose answer may leave the field out; the
      // second has to say true.
      const { ok, idempotent = false, currentGenerationRequired, error } = await promote(run);
      const state = [ok, idempotent, currentGenerationRequired, error];
      assert.deepEqual(state, [true, isAgain, false, undefined]);
    }
    // Leaves the state of a crash between writing the canvas and noting it in the record: the
    // sound is in the node, but the run doesn't know.
    remember(run, { materializedOutputs: undefined });
    assert.equal((await promote(run)).error, undefined, 'a settlement whose end was lost is found again');
    const [node, ...others] = await nodes();
    // Still one node, and its text is kept: replacing the sound must not touch what the person
    // wrote.
    assert.deepEqual([node.id, others.length, node.data.text], ['bell', 0, 'a bell']);
    heard.add(node.assetId);
  }

  const fast = await ring();
  remember(fast, { voiceAdjustment: { speed: 2 }, audioPreview: 'voice' });
  const { preview, error: unheard } = await promote(fast);
  // A WAV file begins with the letters RIFF. An answer without a preview gives an empty string
  // here, and fails with the error as its message.
  assert.equal(Buffer.from(preview?.base64 ?? '', 'base64').toString('latin1', 0, 4), 'RIFF', unheard);
  assert.ok(heard.has((await nodes())[0].assetId), 'a preview is stored nowhere');
  // Without the mark for a preview the same run is settled for good, now at double speed.
  remember(fast, { audioPreview: undefined });
  assert.equal((await promote(fast)).outputs?.[0].voiceAdjustment.speed, 2);
  const [{ assetId: adjusted, data }] = (await nodes()) as [Answer];
  // Double speed halves the length, so about half a second here means about one second before.
  assert.ok(data.duration > 0.4 && data.duration < 0.6, `${data.duration} s`);

  const late = await ring();
  const { document, revision } = await open(projectId);
  // The wish changes after the sound was made: it rang for `a bell`, and the node now asks for `a
  // gong`.
  document.nodes[0].data.text = 'a gong';
  const saved = await ask('/api/canvas', { projectId, expectedRevision: revision, document });
  assert.ok(saved.ok, saved.error);
  // The late sound is refused, and the node keeps the adjusted one from before.
  assert.equal((await promote(late)).error, 'generated_output_basis_invalid');
  assert.equal((await nodes())[0].assetId, adjusted);
  // The sound isn't lost with the refusal: on request it comes to a node of its own, and the
  // answer says that the current wish still needs a generation.
  const kept = await ask('/api/comfyui/outputs/promote', {
    projectId,
    runId: late.runId,
    preserveSource: true,
  });
  assert.deepEqual([kept.ok, kept.currentGenerationRequired], [true, true], kept.error);
  assert.deepEqual([(await nodes()).length, (await nodes())[0].assetId], [2, adjusted]);
});

test('a sound effect can be tried without leaving anything on the canvas', options, async (t) => {
  // Empty files are enough here, as just their presence matters. They go after the test, because a
  // later one lets the shipped workflow choose among the checkpoints.
  for (const name of ['checkpoints/stable_audio_open_1.0', 'text_encoders/t5_base']) {
    const weights = join(root, 'ComfyUI', 'models', `${name}.safetensors`);
    mkdirSync(dirname(weights), { recursive: true });
    writeFileSync(weights, '');
    t.after(() => rmSync(weights));
  }
  const { projectId } = await openCanvas('effect');
  const { revision } = await open(projectId);
  const inputValues = [
    { node_id: '6', parameter: 'text', value: 'rain on a roof' },
    { node_id: '11', parameter: 'seconds', value: 2 },
    { node_id: '3', parameter: 'seed', value: 5 },
  ];
  const request = { projectId, workflowId: 'bundled:sound-effect.json', audioPreview: 'sound-effect' };
  // Dropping the first value leaves the request without its text, and a sound effect can't be
  // tried without one.
  const refused = await ask('/api/comfyui/runs', { ...request, inputValues: inputValues.slice(1) });
  assert.equal(refused.code, 'AUDIO_WORKFLOW_PREVIEW_REQUEST_INVALID');
  const run = await queued({ ...request, inputValues });
  assert.equal((await wait(run)).status, 'succeeded');
  const { preview, error } = await promote(run);
  assert.equal(Buffer.from(preview?.base64 ?? '', 'base64').toString('latin1', 0, 4), 'RIFF', error);
  // The same revision means that neither the run nor its settlement has written to the canvas.
  assert.equal((await open(projectId)).revision, revision);
});

test('the nodes of a canvas run as they are wired', options, async () => {
  const graph = textToImage();
  const initialDocument = nativeCanvas(graph, catalogue);
  const { ok, error } = await ask('/api/projects', { projectId: 'native', initialDocument });
  assert.ok(ok !== false, error);
  // No workflow is named. The graph is gathered from the canvas, starting at the node `save`.
  const node = { nativeNodeClass: 'SaveImage', nativeCanvasGraph: true, sourceNodeId: 'save' };
  const run = await queued({ projectId: 'native', canvasId: 'native', ...node });
  // Turning the graph into canvas nodes and back has to give the very same graph, with nothing
  // added or lost.
  assert.deepEqual(run.executionSnapshot, graph);
  assert.equal((await wait(run)).status, 'succeeded');
});

test(
  'the shipped workflow takes the checkpoint that is there, and draws another seed each time',
  options,
  async () => {
    const { workflows } = await ask('/api/comfyui/workflows');
    const shipped = workflows.find(({ id }: Answer) => id === 'bundled:text-to-image.json');
    // Without the input values neither a checkpoint nor a seed is given, so both have to be found
    // for the run.
    const { inputValues: _, ...canvas } = await openCanvas('shipped');
    const request = { ...canvas, workflowId: shipped.id };
    const found = await ask('/api/comfyui/runs/preflight', request);
    assert.deepEqual([found.ok, found.mode], [true, 'live'], JSON.stringify(found).slice(0, 300));

    const runs = [await queued(request), await queued(request)];
    // Takes the nodes `3` and `4` out of each snapshot, the one with the seed and the one with the
    // checkpoint.
    const [one, other] = runs.map(({ executionSnapshot: { 3: sampler, 4: loader } }) => [sampler, loader]);
    assert.equal(one![1].inputs.ckpt_name, 'stand-in.safetensors');
    assert.notEqual(one![0].inputs.seed, other![0].inputs.seed);
    for (const run of runs) assert.equal((await wait(run)).status, 'succeeded');
    await promote(runs[0]!);
    assert.equal((await picturesOf('shipped'))[0].data.aspectRatio, '1:1');

    const checkpoints = join(root, 'ComfyUI', 'models', 'checkpoints');
    renameSync(checkpoints, `${checkpoints}-away`);
    const refused = await ask('/api/comfyui/runs', request);
    // Moved back before the check, so that a failure there doesn't take the checkpoints away from
    // the tests that follow.
    renameSync(`${checkpoints}-away`, checkpoints);
    // No particular file was asked for, so the issue names the whole folder.
    assert.deepEqual(
      refused.issues.map(({ code, model }: Answer) => [code, model]),
      [['model_file_missing', 'checkpoints/*']],
    );
  },
);

test('what can’t run is said before it is submitted', options, async () => {
  const request = await openCanvas('missing', { ckpt_name: 'missing.safetensors' });
  const refused = await ask('/api/comfyui/runs', request);
  assert.equal(refused.error, 'comfy_preflight_failed', JSON.stringify(refused).slice(0, 300));
  assert.deepEqual(
    refused.issues.map(({ code, value }: Answer) => [code, value]),
    [['choice_unavailable', 'missing.safetensors']],
  );
  // A refused run leaves no record behind that would later be waited for or recovered.
  assert.deepEqual((await ask('/api/comfyui/runs?projectId=missing')).runs, []);
  const proxied = await ask('/api/comfyui/proxy', { path: '/userdata' });
  // The proxy passes on certain routes and not whatever ComfyUI offers: `/userdata` is refused,
  // `/queue` is let through.
  assert.equal(proxied.error, 'COMFY_PROXY_ROUTE_FORBIDDEN');
  assert.equal((await ask('/api/comfyui/proxy', { path: '/queue' })).json.queue_running.length, 0);
});

test('a model product runs as it was chosen, and its record says with what', options, async () => {
  await ask('/api/projects', { projectId: 'product', initialDocument: { nodes: [], edges: [] } });
  product.placeWeights(join(models, 'checkpoints'));
  // The weights lie in the folder already; this tells the server to look for models there.
  await server.ask('/api/models/config', { roots: [models] }, 'PUT');
  const selection = {
    productId: 'painter',
    modeId: 'text-to-image',
    // The seed comes under the name that it has on a card.
    parameters: { prompt: 'a fox', width: 640, noiseSeed: 0 },
  };
  // Compiling gives a digest of what was chosen. The run sends it along, so that a plan which has
  // changed in the meantime is refused and not run.
  const { executionDigest, error } = await ask('/api/models/products/compile', selection);
  assert.ok(executionDigest, error);
  const request = { projectId: 'product', productSelection: selection };
  const check = await ask('/api/comfyui/runs/preflight', request);
  assert.deepEqual([check.ok, check.issues], [true, []], JSON.stringify(check).slice(0, 400));

  const run = await queued({ ...request, expectedExecutionDigest: executionDigest });
  assert.equal((await wait(run)).status, 'succeeded');
  // Read from the file and not from the answer, since the record is what remains of a run.
  const {
    productExecutionSnapshot: snapshot,
    executionSnapshot: graph,
    productExecutionDigest,
  } = JSON.parse(
    readFileSync(join(dataRoot, '.quillion', 'comfy-runs', 'product', `${run.runId}.json`), 'utf8'),
  );
  const { requested, effective } = snapshot.seedResolution.seed;
  // A seed of 0 asks for a drawn one. The record keeps both, 0 as requested and the one drawn, and
  // the latter is what stands in the graph.
  assert.deepEqual([requested, effective > 0, graph[6].inputs.seed], [0, true, effective]);
  assert.deepEqual([snapshot.productId, snapshot.intentExecutionDigest], ['painter', executionDigest]);
  // The drawn seed belongs to what was run but not to what was chosen, so the two digests differ.
  assert.notEqual(productExecutionDigest, executionDigest);
  assert.equal(snapshot.artifacts[0].files[0].runtimeName, 'painter-weight.safetensors');

  const inputs = ['a', 'b', 'c', 'd', 'e'].map((sourceNodeId) => ({
    inputId: 'reference',
    role: 'reference',
    kind: 'image',
    sourceNodeId,
  }));
  // Each row lays one change over a request that has already run. A `productExecution` of null is
  // refused too, so the mere presence of the field counts.
  const refused: [code: string, more: object][] = [
    ['MODEL_INPUT_COUNT_INVALID', { productSelection: { ...selection, inputs } }],
    ['MODEL_EXECUTION_RECEIPT_OVERRIDE_FORBIDDEN', { productExecution: null }],
    ['MODEL_EXECUTION_PAYLOAD_OVERRIDE_FORBIDDEN', { workflowGraph: graph }],
    ['MODEL_EXECUTION_PLAN_CHANGED', { expectedExecutionDigest: 'a'.repeat(64) }],
    ['MODEL_PARAMETER_UNKNOWN', { productSelection: { ...selection, parameters: { stepz: 3 } } }],
  ];
  for (const [code, more] of refused) {
    assert.equal((await ask('/api/comfyui/runs', { ...request, ...more })).code, code);
  }
  // Comes after the table, whose rows need the template as it was to be refused for their own
  // reasons.
  spoilTemplate(product);
  assert.equal((await ask('/api/comfyui/runs', request)).code, 'MODEL_TEMPLATE_GRAPH_HASH_DRIFT');
  // Of all these requests only the first, accepted one has left a run.
  assert.equal((await ask('/api/comfyui/runs?projectId=product')).runs.length, 1);
});

test('six pictures of a storyboard come as one, with the connected words in each', options, async () => {
  const { projectId, canvasId } = await openCanvas('storyboard');
  // Any picture that earlier runs have left will do as the source.
  const picture = readdirSync(join(root, 'ComfyUI', 'output')).find((name) => name.endsWith('.png'))!;
  const imported = await ask('/api/assets/import', {
    projectId,
    expectedRevision: (await open(projectId)).revision,
    kind: 'image',
    nodeId: 'fox',
    sourcePath: join(root, 'ComfyUI', 'output', picture),
  });
  assert.ok(imported.ok, imported.error);
  const { document, revision } = await open(projectId);
  const link = { sourcePortId: 'canvas-source', targetPortId: 'canvas-target' };
  // The words are joined to the picture, not to the run. They have to reach all the cells through
  // the source node `fox`.
  const edges = [{ id: 'words', sourceNodeId: 'idea', targetNodeId: 'fox', ...link }];
  const linked = await ask('/api/canvas', {
    projectId,
    expectedRevision: revision,
    document: { ...document, edges },
  });
  assert.ok(linked.ok, linked.error);
  // Goes row by row: 1.1, 1.2, 1.3, then 2.1, 2.2, 2.3.
  const places = [1, 2].flatMap((row) => [1, 2, 3].map((column) => ({ row, column })));
  const shots = places.map(({ row, column }) => ({ row, column, prompt: `shot ${row}.${column}` }));
  // The numbers have to agree: 1536 / 3 is 512 and 576 / 2 is 288, which makes cells of 16:9, and
  // 1536:576 equals 48:18.
  const productSelection = {
    productId: 'painter',
    modeId: 'storyboard',
    parameters: { prompt: 'a fox', width: 1536, height: 576 },
    inputs: [{ inputId: 'source', role: 'source', kind: 'image', sourceNodeId: 'fox' }],
    storyboardGrid: { columns: 3, rows: 2, ratio: '48:18', cellRatio: '16:9', shots },
  };
  const request = {
    projectId,
    canvasId,
    productSelection,
    sourceNodeId: 'fox',
    mediaActionId: 'image.storyboard-grid',
  };
  const run = await queued(request);
  // Each cell has a text node of its own, found by its place; that of row 2, column 1 is
  // `ql-story-cell-2-1-0`.
  const texts = places.map(
    ({ row, column }) => run.executionSnapshot[`ql-story-cell-${row}-${column}-0`].inputs.text,
  );
  assert.ok(
    texts.every((text) => text.includes('a fox') && text.includes('shot ')),
    texts.join('\n'),
  );
  const done = await wait(run);
  assert.equal(done.status, 'succeeded', JSON.stringify(done.failure));
  const [{ filename }] = done.outputs;
  const png = readFileSync(join(root, 'ComfyUI', 'output', filename));
  // The header of a PNG holds the width at byte 16 and the height at byte 20. The single file has
  // the size of the whole grid, not of one cell.
  assert.deepEqual([png.readUInt32BE(16), png.readUInt32BE(20)], [1536, 576]);

  // Five shots for six cells. The grid has to be filled, so the plan is refused.
  const five = {
    ...productSelection,
    storyboardGrid: { ...productSelection.storyboardGrid, shots: shots.slice(1) },
  };
  const refused = await ask('/api/comfyui/runs', { ...request, productSelection: five });
  assert.equal(refused.code, 'MODEL_STORYBOARD_PLAN_INVALID');
});

test('a size off the grid of the workflow is refused with the nearest that fits', options, async () => {
  const request = await openCanvas('size');
  const sizes = { width: 1001, height: 563 };
  // Replaces the usual values of the request, so the size is the one thing here that can be
  // refused.
  const inputValues = Object.entries(sizes).map(([parameter, value]) => ({
    node_id: 'size',
    parameter,
    value,
  }));
  const check = await ask('/api/comfyui/runs/preflight', { ...request, inputValues });
  assert.equal(check.ok, false);
  // Each side goes to the nearest multiple of 8: 1001 lies 1 above 1000 and 7 below 1008, and 563
  // lies 3 above 560 and 5 below 568.
  assert.deepEqual(
    check.issues[0]?.suggestedDimensions,
    { width: 1000, height: 560 },
    JSON.stringify(check.issues),
  );
});
