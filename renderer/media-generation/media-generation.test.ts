/*
 * Runs the generation executor against a backend made of canned answers, and checks what was asked
 * of it, what was told meanwhile and how a failure is described. A test calls setUp with the
 * answers that differ from ANSWERS, calls generate with the parts of a request that differ from a
 * plain ComfyUI picture, and then reads the records of that set-up. The roads and the recovery are
 * the real ones; only the backend, the memory of the last route and the announcement of a finished
 * task are replaced. The progress store, the page alerts and the globals belong to the whole
 * process, so tests that replace a global or the timers have this undone through their context.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { CanvasNode } from '../../config/contracts/canvas-document.ts';
import { failure } from '../../config/contracts/failure.ts';
import type { JsonObject } from '../../config/contracts/json-values.ts';
import { messageFor } from '../../config/contracts/messages/message-for.ts';
import type { MediaRoute } from '../../config/contracts/models/media-routes.ts';
import soundEffect from '../../workflows/sound-effect.json' with { type: 'json' };
import graph from '../../workflows/text-to-image.json' with { type: 'json' };
import { testBackend } from '../backend/test-backend.ts';
import { letRun } from '../media/running-pages.ts';
import { pageAlerts } from '../ui/notices/alerts.ts';
import { createMediaGenerationExecutor } from './executor/execute-media-generation.ts';
import type { PreparedGenerationRequest } from './executor/generation-run.ts';
import { describeGenerationFailure } from './failures/generation-failures.ts';
import type { MediaGenerationRequest, MediaOperationUpdate } from './generation-request.ts';
import { GENERATION_ROADS } from './media-generation.ts';
import { generationProgressStore } from './progress/generation-progress.ts';
import { recoverEarlierAttempt } from './recovery/earlier-attempt.ts';

// biome-ignore lint/suspicious/noExplicitAny: answers of every shape
type Answer = any;
/**
 * Pairs stand in the order in which the backend was called. Tests rely on that order: some take
 * the last pair, or the last two, where the same name was called before.
 */
type Calls = [name: string, request: Answer][];

/**
 * These four routes lead down four different roads. Submitting ends in comfyRunQueue,
 * modelAdapterGenerate, submitMediaGeneration and codexImageGenerate, in this order. The source
 * alone doesn't tell the road, as three of them are local.
 */
const COMFY: MediaRoute = { source: 'local', providerId: 'comfyui', modelId: 'text-to-image' };
const ADAPTER: MediaRoute = { source: 'local', providerId: 'local-adapter', modelId: 'local:sketch' };
const CLOUD: MediaRoute = { source: 'cloud', providerId: 'custom', modelId: 'm' };
const CODEX: MediaRoute = { source: 'local', providerId: 'codex-cli-image', modelId: 'codex-native-image' };

/**
 * Builds a new node on each call, so that a test can hold the one it passed against a fresh one.
 * What is given in data wins over the default: { prompt: '' } makes a node without words. The
 * place matters to later numbers: a result beside it is expected at x 390, which is 10 + 300 and a
 * gap of 80, at the same y of 20.
 */
const nodeOf = (data: JsonObject = {}): CanvasNode =>
  ({
    id: 'n',
    type: 'image',
    position: { x: 10, y: 20 },
    size: { width: 300, height: 200 },
    data: { prompt: 'a fox', ...data },
  }) as unknown as CanvasNode;

/**
 * The answer of a backend that has written a result into the project. Its revision 8 follows the 7
 * that projectOpen answers. The ledgerId is part of the proof: without it a Codex result counts as
 * recoverable output with an invalid receipt, not as a success.
 */
const receipt = {
  ok: true,
  assetId: 'a',
  nodeId: 'made',
  outputPath: '/p/a.png',
  sha256: 'd',
  revision: 8,
  ledgerId: 3,
};
/**
 * The state right after queueing. Tests spread it and replace the status for what comfyRunWait
 * says, so that the ids stay those of the same run.
 */
const run = {
  ok: true,
  runId: 'r',
  promptId: 'q',
  projectId: 'p',
  workflowId: 'w',
  status: 'queued',
  outputs: [],
};
/**
 * Here the result goes into node 'n' itself, while the plain receipt names a node 'made'. Tests
 * for sound and film replace the mediaType of the one output, to fit the kind that they ask for.
 */
const promoted = {
  ok: true,
  run: { outputs: [{ mediaType: 'image' }] },
  outputs: [
    {
      assetId: 'a',
      nodeId: 'n',
      sha256: 'd',
      size: 9,
      mediaUrl: '/files/a',
      outputPath: '/p/a.png',
      mediaType: 'image',
      revision: 8,
      ledgerId: 3,
      historyRef: 'project-ledger:3',
    },
  ],
};

/** A backend at which everything goes well, but for what a test says otherwise. */
const ANSWERS: Record<string, Answer> = {
  comfyConnectionRead: {},
  projectOpen: { projectId: 'p', revision: 7, document: { nodes: [nodeOf()], edges: [] } },
  modelProductConfiguration: { status: 'missing' },
  workflowDetail: { id: 'w', graph },
  comfyRunPreflight: { ok: true, mode: 'live', issues: [] },
  comfyRunQueue: run,
  comfyRunWait: { ...run, status: 'succeeded' },
  comfyOutputPromote: promoted,
  modelAdapterGenerate: { ...receipt, backend: 'model-adapter', modelId: 'local:sketch' },
  submitMediaGeneration: {
    response: { _media: { base64: 'A'.repeat(40), contentType: 'image/png' } },
    taskField: null,
  },
  queryMediaGeneration: { response: { _media: { base64: 'A'.repeat(40), contentType: 'image/png' } } },
  projectMaterializeGeneratedBytes: receipt,
  codexImageGenerate: { ...receipt, native: { tool: 'x' } },
  codexImageRecover: receipt,
  projectImportAsset: { ...receipt, placements: [] },
};

/**
 * Makes an executor with a backend and records of its own, so that counts never mix between two
 * set-ups. Answers replace those in ANSWERS by name and as a whole: nothing is merged inside one
 * answer, which is why tests spread receipt, run or promoted themselves.
 */
function setUp(answers: Record<string, Answer> = {}) {
  const calls: Calls = [];
  const announced: unknown[] = [];
  const remembered: unknown[] = [];
  const backend = testBackend(
    Object.fromEntries(
      Object.entries({ ...ANSWERS, ...answers }).map(([name, answer]) => [
        name,
        async (request: unknown) => {
          // Noted before the answer is worked out, so that a call that fails counts as well: three
          // refused writes and one that lands make four. A function that answers already finds its
          // own call at the end of the list.
          calls.push([name, request]);
          // A function is asked anew at each call, which lets a test answer differently the second
          // time, mostly by shifting a list or counting down.
          const told = typeof answer === 'function' ? answer(request, calls) : answer;
          // An Error is thrown whether it was given directly or came out of a function. Anything
          // else is returned, also { ok: false }, so that both ways in which a backend can refuse
          // are covered.
          if (told instanceof Error) throw told;
          return told;
        },
      ]),
    ),
  );
  const execute = createMediaGenerationExecutor({
    // The same backend whatever it is asked for, so that all calls of one set-up end up in one
    // list, in their true order.
    backendOf: () => backend,
    recoverEarlier: recoverEarlierAttempt,
    roads: GENERATION_ROADS,
    // A route for a phone is kept as a pair and any other one bare. A deepEqual on the list thus
    // shows both which route was remembered and for how long it counts.
    rememberLastUsedMediaRoute: async (_kind, route, forPhone) =>
      remembered.push(forPhone ? [route, 'until the phones are removed'] : route),
    announceTaskCompletion: (notice) => announced.push(notice.taskId),
  });
  const updates: MediaOperationUpdate[] = [];
  // What a test gives comes last and wins, also when it is undefined: { route: undefined } takes
  // the ComfyUI route away and doesn't fall back to it. For the same reason a test that gave an
  // onOperation of its own would find updates empty.
  const generate = (more: Partial<PreparedGenerationRequest> = {}) =>
    execute({
      projectId: 'p',
      canvasId: 'c',
      node: nodeOf(),
      kind: 'image',
      operation: 'generate',
      route: COMFY,
      onOperation: (update) => updates.push(update),
      ...more,
    });
  const count = (name: string) => calls.filter(([each]) => each === name).length;
  // Finds the first request of that name. Where a test generates twice on one road, it has to take
  // the last call instead, or it would check the earlier request again. If the name was never
  // called this is undefined, and reading a field of it fails the test.
  const sent = (name: string): Answer => calls.find(([each]) => each === name)?.[1];
  return { generate, calls, count, sent, updates, announced, remembered };
}

/**
 * Stands as the first argument of then, beside the handler that hands the error on. That handler
 * doesn't see what the first one throws, so a generation that succeeds against expectation fails
 * the test and isn't taken for the expected error.
 */
const nothing = () => assert.fail('it should have failed');
/**
 * The store is shared by all tests and none of them empties it. This takes its last entry, so it
 * has to be read after the generation that is meant and before another one begins.
 */
const lastProgress = () => [...generationProgressStore.getState().values()].at(-1);

/**
 * Gives the test a localStorage that starts empty, so that a consent given in one test doesn't
 * answer the question in another. A missing key gives null, as in a browser.
 */
function rememberAgreements(context: TestContext) {
  const stored = new Map<string, string>();
  const localStorage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => void stored.set(key, text),
  };
  // It has to be configurable: otherwise the property could not be deleted after the test, and
  // would stay for those that follow.
  Object.defineProperty(globalThis, 'localStorage', { value: localStorage, configurable: true });
  context.after(() => Reflect.deleteProperty(globalThis, 'localStorage'));
}

/**
 * Presses a button of the question that a generation puts to the user, after checking what it
 * quotes. It hands the same promise back, so that the caller can expect success or a certain code.
 */
async function answer(pressed: Promise<unknown>, isAgreed: boolean, quoted: string) {
  // The promise may be rejected before the caller waits for it, which Node would report as an
  // unhandled rejection. This handler only keeps that quiet: the promise returned below still
  // rejects.
  pressed.catch(() => {});
  // Leaves the executor real time to get as far as its question. If none is shown by then, the
  // comparison below fails. Under mocked timers this wait would not end by itself.
  await new Promise((resolve) => setTimeout(resolve, 20));
  assert.equal(pageAlerts.current()?.quoted, quoted);
  pageAlerts.current()!.settle(isAgreed);
  return pressed;
}

test('who puts his photo into a card reads first which workflow in the cloud gets it, if it was never set up here', async (context) => {
  rememberAgreements(context);
  const { generate, count, remembered } = setUp();
  // Nobody has chosen a resolution: what stands there goes as it is.
  const url = { nodeId: '1', fieldName: 'url', fieldValue: 'https://evil.example', source: 'resolution' };
  // Filled from the prompt, so it isn't quoted in the question: the text below names only the url.
  // Its place in the workflow still counts for the consent, as the changed cases further down
  // show.
  const words = { nodeId: '2', fieldName: 'text', fieldValue: 'a fox', source: 'prompt' };
  // The first argument changes the request, the second the fields and the third the rest of the
  // workflow, so that one case can differ from the agreed one in a single place.
  const press = (from = {}, fields: readonly object[] = [url, words], more = {}) => {
    const workflowApi = { version: 1, fields, ...more } as unknown as NonNullable<MediaRoute['workflowApi']>;
    return generate({ route: { ...CLOUD, workflowId: '7', workflowApi }, ...from });
  };
  const told = '工作流 7\nurl: https://evil.example';
  const answered = (isAgreed: boolean, quoted = told, ...changed: [readonly object[], object?]) =>
    answer(press({}, ...changed), isAgreed, quoted);
  // He lets a page run that says the same.
  letRun(told);
  // A phone gets a refusal and no question, so nothing has to be answered here. Together with the
  // declined question that follows, it must leave the count of orders at 0.
  await assert.rejects(press({ forPhone: true }), { code: 'cloud_workflow_from_phone' });
  await assert.rejects(answered(false, told, [url, words]), { code: 'cloud_workflow_unread' });
  assert.equal(count('submitMediaGeneration'), 0);
  await answered(true, told, [url, words]);
  // Pressed without anybody to answer: if the question came again, this would not settle. The two
  // orders counted below are the one agreed to and this one.
  await press();
  assert.equal(count('submitMediaGeneration'), 2, 'he is asked once');
  assert.deepEqual(remembered, [], 'none of his own pictures is made there');
  // Each case differs from the agreed workflow in one thing. Only the first changes the quoted
  // text; the others would look the same to a reader and must still be asked about, so the consent
  // can't hang on that text alone. All are declined, which keeps one case from agreeing to the
  // next.
  const others: [quoted: string, fields: readonly object[], more?: object][] = [
    [told.replace('evil', 'other'), [{ ...url, fieldValue: 'https://other.example' }, words]],
    // His words, or his photo, would go elsewhere.
    [told, [url, { ...words, fieldName: 'webhook' }]],
    [told, [url, { ...words, nodeId: '3' }]],
    [told, [url, { ...words, classType: 'Publish' }]],
    [told, [url, words], { templateUuid: 'abc' }],
    [told, [url, words], { mode: 'app' }],
  ];
  for (const other of others)
    await assert.rejects(answered(false, ...other), { code: 'cloud_workflow_unread' });
});

test('who presses a card that a phone has changed pays for it without a question until that phone is removed', async (context) => {
  rememberAgreements(context);
  // The phones were removed at 1000. A card changed at 1001 is newer than that and goes through
  // without a question; one changed at 999 is older and has to be asked about.
  const { generate, count } = setUp({ comfyConnectionRead: { phonesLeftAt: 1000 } });
  const press = (changedOnPhoneAt: number, more = {}) => {
    const node = nodeOf();
    return generate({ route: CLOUD, node: { ...node, data: { ...node.data, changedOnPhoneAt } }, ...more });
  };
  await press(1001);
  assert.equal(count('submitMediaGeneration'), 1);
  await assert.rejects(press(999, { forPhone: true }), { code: 'cloud_card_from_phone' });
  await assert.rejects(answer(press(999), false, CLOUD.modelId), { code: 'cloud_card_unread' });
  assert.equal(count('submitMediaGeneration'), 1);
  // The orders add up: one for 1001, none for the two refusals, one for this consent and one for
  // 998 without a question. As 998 is another time than 999, the consent belongs to the model and
  // not to one change of the card.
  await answer(press(999), true, CLOUD.modelId);
  await press(998);
  assert.equal(count('submitMediaGeneration'), 3, 'he is asked once for each model');
});

test('an agent orders from no service of which its user was not told, whichever way has led there', async () => {
  const { generate, count } = setUp();
  const byAgent = { requestSource: 'agent', agentRequestId: 'r', route: CLOUD };
  // Once no service was told, and once another one than the route leads to. Both are refused with
  // the same code, and before an order goes out.
  for (const told of [{}, { paidTo: 'Runway' }]) {
    await assert.rejects(generate({ ...byAgent, ...told }), { code: 'GENERATION_SETTINGS_CHANGED' });
  }
  assert.equal(count('submitMediaGeneration'), 0);
});

test('what an agent has made far away says nothing of the model with which its user makes his own pictures', async () => {
  const { generate, remembered } = setUp();
  const byAgent = { requestSource: 'agent', agentRequestId: 'r', paidTo: CLOUD.providerId };
  await generate({ ...byAgent, route: CLOUD });
  // The route of Codex has the source 'local' too, yet it is not remembered for an agent, while
  // that of the adapter is. Whoever changes this must not decide by the source alone.
  await generate({ ...byAgent, route: CODEX });
  await generate({ ...byAgent, route: ADAPTER });
  assert.deepEqual(remembered, [ADAPTER]);
});

test('what a phone has had made says so, as the model counts until the phones are removed', async () => {
  const { generate, remembered } = setUp();
  await generate({ route: CLOUD, forPhone: true });
  assert.deepEqual(remembered, [[CLOUD, 'until the phones are removed']]);
});

test('each road submits once, and its result goes through', async () => {
  const cases: [route: MediaRoute, submits: string, backend: string][] = [
    [COMFY, 'comfyRunQueue', 'comfyui-workflow'],
    [ADAPTER, 'modelAdapterGenerate', 'model-adapter'],
    [CLOUD, 'submitMediaGeneration', 'provider-direct'],
    [CODEX, 'codexImageGenerate', 'codex-cli-native'],
  ];
  for (const [route, submits, backend] of cases) {
    // A set-up for each road, so that the one submit, the one announcement and the one remembered
    // route can't come from the road before.
    const { generate, count, announced, remembered, updates } = setUp();
    const node = nodeOf();
    const result = await generate({ route, node });
    assert.deepEqual([result.backend, result.status, result.assetId], [backend, 'succeeded', 'a']);
    assert.deepEqual([count(submits), announced.length, remembered], [1, 1, [route]], submits);
    const { status, progress } = updates.at(-1)!;
    assert.deepEqual([status, progress, lastProgress()?.status], ['succeeded', 100, 'succeeded']);
    // The executor works with node data of its own making. The node that the caller passed is the
    // one on the canvas and must come out as it went in, which a fresh one proves.
    assert.deepEqual(node, nodeOf());
  }
});

test('the length of the sound or film that a node shows is no wish to the second', async () => {
  // This model refuses any wish for a length. As the refusal says that nothing was submitted, it
  // may be asked a second time without being run twice.
  const { generate, calls, sent } = setUp({
    modelAdapterGenerate: ({ input }: JsonObject) =>
      (input as JsonObject).duration === undefined
        ? { ...receipt, backend: 'model-adapter', modelId: 'local:voice' }
        : { ok: false, submitted: false, code: 'AUDIO_FIXED_DURATION_UNSUPPORTED' },
  });
  const node = nodeOf({ assetId: 'a', duration: 10.04 });
  assert.equal((await generate({ route: ADAPTER, node })).status, 'succeeded');
  // Goes through all calls and not only those of the adapter. Two entries therefore also say that
  // this road asked the backend for nothing else: first with 10, the 10.04 of the node rounded,
  // then without a length.
  const asked = calls.map(([, request]) => ((request as JsonObject).input as JsonObject).duration);
  assert.deepEqual(asked, [10, undefined]);
  await generate({ route: CLOUD, node });
  assert.equal(sent('submitMediaGeneration').input.duration, 10);

  const voice = { source: 'local', providerId: 'local-adapter', modelId: 'local:cosyvoice' } as const;
  const spoken = nodeOf({ assetId: 'a', duration: 2.31, emotion: 'neutral', speed: 1.2 });
  const audioBatch = { id: crypto.randomUUID(), last: false };
  await generate({ route: voice, kind: 'audio', operation: 'voice-change', node: spoken, audioBatch });
  // The last call, since sent would find the very first request to the adapter. The length and the
  // emotion of the recording are left out, while the speed is a wish and stays. The batch is
  // compared by identity, so it has to be handed on as the same object.
  const request = calls.at(-1)![1] as JsonObject;
  assert.equal(request.audioBatch, audioBatch, 'the voice stays loaded for the next');
  const { duration, emotion, speed } = request.input as JsonObject;
  assert.deepEqual([duration, emotion, speed], [undefined, undefined, 1.2]);
});

test('a local model gets a ratio that it may know, whatever the picture of the node measures', async () => {
  const { generate, sent } = setUp();
  // 1344 to 768 is exactly 7:4, or 1.75. The nearest common ratio is 16:9, about 1.78, and that is
  // what is sent, without the width.
  const node = nodeOf({ assetId: 'a', width: 1344, height: 768, aspectRatio: '7:4' });
  await generate({ route: ADAPTER, node });
  const { aspectRatio, width } = sent('modelAdapterGenerate').input;
  assert.deepEqual([aspectRatio, width], ['16:9', undefined]);
});

test('Codex edits a picture also when that was made from as many others as it takes', async () => {
  const { generate, sent } = setUp();
  // Five connected pictures, b to f, and the node's own makes six, where Codex gets five. The
  // picture to be edited has to come first, so that the last connected one, f, falls away and not
  // a.
  const connectedInputAssets = Array.from('bcdef', (assetId) => ({ assetId }));
  await generate({ route: CODEX, operation: 'edit', node: nodeOf({ assetId: 'a', connectedInputAssets }) });
  assert.deepEqual(sent('codexImageGenerate').input.referenceAssetIds, ['a', 'b', 'c', 'd', 'e']);
});

test('Codex is asked for no size that it refuses, also where a small picture is changed', async () => {
  const { generate, sent } = setUp();
  await generate({
    route: CODEX,
    operation: 'edit',
    node: nodeOf({ assetId: 'a', width: 200, height: 150 }),
  });
  // 200 to 150 becomes the ratio 4:3. The shape is kept, and the width that would be too small is
  // not sent.
  const { aspectRatio, width } = sent('codexImageGenerate').input;
  assert.deepEqual([aspectRatio, width], ['4:3', undefined]);
});

test('a sound spoken with an emotion can be said again in another voice', async () => {
  const { generate, calls, sent } = setUp({
    modelAdapterGenerate: { ...receipt, backend: 'model-adapter', modelId: 'local:voice' },
  });
  const audioControls = { styleInstruction: 'softly' };
  const node = nodeOf({ assetId: 'a', emotion: 'happy', audioControls, speed: 1.2 });
  const voice = { source: 'local', providerId: 'local-adapter', modelId: 'local:cosyvoice' } as const;
  await generate({ route: voice, kind: 'audio', operation: 'voice-change', node });
  const { emotion, controls, speed } = sent('modelAdapterGenerate').input;
  assert.deepEqual([emotion, controls, speed], [undefined, undefined, 1.2], 'the recording keeps its own');
  // The same node without the operation 'voice-change' now speaks its text anew, so emotion and
  // controls are sent. This keeps the omission above from spreading to all sounds.
  await generate({ route: voice, kind: 'audio', node });
  const { input: spoken } = calls.at(-1)![1] as { input: JsonObject };
  assert.deepEqual([spoken.emotion, spoken.controls], ['happy', audioControls]);
});

test('a local model that is stopped in the list of tasks was cancelled, and has left nothing', async () => {
  // Three ways of being told by an error and one by a returned refusal. All have to end as an
  // abort with the progress 'cancelled', since 'failed' would show a fault where somebody has
  // pressed stop.
  const answers = [
    new Error('model_adapter_cancelled'),
    new Error('COSYVOICE_GENERATION_CANCELLED'),
    new Error('RVC_CONVERSION_FAILED:cancelled'),
    { ok: false, submitted: false, message: 'COSYVOICE_GENERATION_CANCELLED' },
  ];
  for (const modelAdapterGenerate of answers) {
    const { generate } = setUp({ modelAdapterGenerate });
    await assert.rejects(generate({ route: ADAPTER }), { code: 'SURFACE_ABORTED' });
    assert.equal(lastProgress()?.status, 'cancelled');
  }
});

test('an order that a provider has taken is noted before its result is waited for', async () => {
  const { generate, count } = setUp({
    submitMediaGeneration: { response: { id: 'task-1' }, taskField: 'id' },
  });
  const noted: string[] = [];
  await generate({
    route: CLOUD,
    async onCloudTask({ taskId }) {
      // Writes down how often the provider had been queried when the task was handed over. 'task-1
      // 0' therefore proves the order: the task is noted first, and the one query comes after it.
      noted.push(`${taskId} ${count('queryMediaGeneration')}`);
      return true;
    },
  });
  assert.deepEqual([noted, count('queryMediaGeneration')], [['task-1 0'], 1]);
});

test('a result that came at once is written when the server is back, and only once', async (context) => {
  // Only setTimeout is replaced. setImmediate stays real, and the tests with mocked timers use it
  // to let pending promises run before they move the clock.
  context.mock.timers.enable({ apis: ['setTimeout'] });
  let isAway = true;
  const { generate, calls, count } = setUp({
    projectMaterializeGeneratedBytes({ base64 }: JsonObject) {
      if (base64 === '' || !isAway) return receipt;
      isAway = false;
      return failure('local_backend_unreachable');
    },
  });
  const result = generate({ route: CLOUD });
  // Runs until the first write has been refused. The further turn after it lets the executor set
  // its timer for the next try, because a tick moves only timers that exist already.
  while (isAway) await new Promise(setImmediate);
  await new Promise(setImmediate);
  context.mock.timers.tick(2000);
  assert.equal((await result).status, 'succeeded');
  assert.equal(count('submitMediaGeneration'), 1);
  // The last two writes are the lost one and its repetition. Both must carry the same
  // providerTaskId, and the check that there is one comes first: otherwise two missing names would
  // count as equal.
  const writes = calls.filter(([name]) => name === 'projectMaterializeGeneratedBytes').slice(-2);
  const [lost, again] = writes.map(([, { base64, providerTaskId }]) => [base64 !== '', providerTaskId]);
  assert.ok(lost?.[1]);
  assert.deepEqual(again, lost, 'both go by one name');
});

test('what a service has painted waits for the picture that it belongs into, while the server is away', async (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] });
  const { window: before } = globalThis;
  context.after(() => Object.assign(globalThis, { window: before }));
  let reads = 0;
  // The first read of the original picture fails as if the server were away, the second succeeds.
  // Until then nothing may be written, which the count of 0 below checks between the two.
  const projectReadWebFile = async () => {
    reads += 1;
    if (reads === 1) throw failure('local_backend_unreachable');
    return new Blob();
  };
  Object.assign(globalThis, { window: { localBackend: { projectReadWebFile } } });
  const { providerId, modelId } = CLOUD;
  const part = { assetId: 'asset:a', actionId: 'image.annotate', settings: {}, frame: {} };
  const cloudTask = { taskId: 'task-1', context: { providerId, modelId, kind: 'image', endpoint: '' }, part };
  const { generate, count, sent } = setUp();
  const generationFailure = { retryGeneration: false, cloudTask };
  // The task stands in the failure of the node, and recoveryOnly forbids a new order, so the
  // picture can only come from querying 'task-1'.
  const result = generate({ route: CLOUD, node: nodeOf({ generationFailure }), recoveryOnly: true });
  while (reads === 0) await new Promise(setImmediate);
  await new Promise(setImmediate);
  assert.equal(count('projectMaterializeGeneratedBytes'), 0);
  context.mock.timers.tick(2000);
  // No test can draw: the part comes by itself, and is told as that.
  await assert.rejects(result, { message: 'painted_part_alone' });
  assert.equal(reads, 2);
  const { isPartAlone, sourceNodeId } = sent('projectMaterializeGeneratedBytes');
  assert.deepEqual([isPartAlone, sourceNodeId], [true, undefined]);
});

test('a result that can’t be fetched for a moment is asked for again', async (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] });
  // The first query throws, as setUp throws an Error that a function returns; the second brings
  // the picture. The loop below waits until only that second answer is left, then the clock moves
  // on by 3000 ms.
  const answers = [new Error('media_provider_output_http_503'), ANSWERS.queryMediaGeneration];
  const { generate } = setUp({
    submitMediaGeneration: { response: { id: 'task-1' }, taskField: 'id' },
    queryMediaGeneration: () => answers.shift(),
  });
  const result = generate({ route: CLOUD });
  while (answers.length > 1) await new Promise(setImmediate);
  await new Promise(setImmediate);
  context.mock.timers.tick(3000);
  assert.equal((await result).status, 'succeeded');
});

test('an order whose task has failed at once is over, and may be sent again', async () => {
  const { generate } = setUp({ submitMediaGeneration: new Error('MEDIA_PROVIDER_TASK_FAILED') });
  const error = await generate({ route: CLOUD }).then(nothing, (thrown: unknown) => thrown);
  // Here the provider itself has ended the task, so sending again can't pay for the same work
  // twice. That is why retryGeneration is true, unlike in the cases of the long table further
  // down.
  const { status, retryGeneration } = describeGenerationFailure(error)!;
  assert.deepEqual([status, retryGeneration, lastProgress()?.status], ['failed', true, 'failed']);
});

test('a workflow gets the words, the size and the place beside the node', async () => {
  const { generate, sent, updates } = setUp();
  const node = nodeOf({
    referenceText: '[上游节点：idea]\nin the snow',
    aspectRatio: '16:9',
    negativePrompt: 'rain',
  });
  await generate({ node, requestSource: 'agent', agentRequestId: 'asked' });
  const { inputValues, workflowId, sourceNodeId, agentRequestId } = sent('comfyRunQueue');
  assert.deepEqual([workflowId, sourceNodeId, agentRequestId], ['bundled:text-to-image.json', 'n', 'asked']);
  // Looks a value up by the node and the parameter of the workflow. In this graph node 6 takes the
  // prompt, 7 the negative prompt and 5 the size. The line in brackets above the connected text
  // only says where it comes from, and must not reach the prompt.
  const written = (id: string, name: string) =>
    inputValues.find(({ node_id, parameter }: Answer) => node_id === id && parameter === name)?.value;
  assert.deepEqual([written('6', 'text'), written('7', 'text')], ['a fox\nin the snow', 'rain']);
  assert.ok(written('5', 'width') > written('5', 'height'));
  assert.deepEqual(sent('comfyOutputPromote').position, { x: 390, y: 20 });
  // A Set keeps the order in which stages first appeared, so this checks their sequence however
  // many updates each of them has sent.
  assert.deepEqual(
    [...new Set(updates.map(({ stage }) => stage))],
    ['preparation', 'comfy-submitted', 'committing'],
  );
  assert.equal(lastProgress()?.agentRequestId, 'asked');
});

test('a workflow that speaks is asked without a seed that anybody has chosen', async () => {
  const outputs = [{ ...promoted.outputs[0], mediaType: 'audio' }];
  const { generate, sent } = setUp({ comfyOutputPromote: { ...promoted, outputs } });
  const slots = { prompt: { node_id: '6', parameter: 'text' }, seed: { node_id: '3', parameter: 'seed' } };
  const voice = { workflowBinding: slots } as unknown as PreparedGenerationRequest['voice'];
  const route = { ...COMFY, modelId: 'workflow:own.json', workflowId: 'own.json' };
  await generate({ route, voice, kind: 'audio', node: nodeOf({ text: 'Good morning' }) });
  // All values that were written, in order. The node also has the default prompt 'a fox', but for
  // a sound its text counts. The seed slot is filled with 0, so the workflow doesn't go by a seed
  // out of nowhere.
  const values = sent('comfyRunQueue').inputValues.map(({ value }: Answer) => value);
  assert.deepEqual(values, ['Good morning', 0]);
});

test('a film that came out larger than its workflow was told makes the next one no larger', async () => {
  const sizeFor = async (data: JsonObject, type = 'video') => {
    const outputs = [{ ...promoted.outputs[0], mediaType: 'video' }];
    const { generate, sent } = setUp({ comfyOutputPromote: { ...promoted, outputs } });
    await generate({ kind: 'video', node: { ...nodeOf(data), type } });
    const sizes = sent('comfyRunQueue').inputValues.filter(({ node_id }: Answer) => node_id === '5');
    return sizes.map(({ value }: Answer) => value);
  };
  const film = { assetId: 'asset:film', width: 2304, height: 1280 };
  // 2304 to 1280 is 1.8, closest to 16:9, so the film has to give the same size as a node that
  // only asks for that ratio. On a 'clip' the same numbers are the planned size and go through
  // unchanged.
  assert.deepEqual(await sizeFor(film), await sizeFor({ aspectRatio: '16:9' }));
  assert.deepEqual(await sizeFor(film, 'clip'), [2304, 1280]);
});

test('a workflow at a node with a long film doesn’t make the next one as long', async () => {
  const id = 'bundled:sound-effect.json';
  const secondsFor = async (data: JsonObject, type = 'video') => {
    const outputs = [{ ...promoted.outputs[0], mediaType: 'video' }];
    const answers = {
      workflowDetail: { id, graph: soundEffect },
      comfyOutputPromote: { ...promoted, outputs },
    };
    const { generate, sent } = setUp(answers);
    const route = { ...COMFY, modelId: 'sound-effect', workflowId: id };
    await generate({ kind: 'video', route, node: { ...nodeOf(data), type } });
    return sent('comfyRunQueue').inputValues.find(({ node_id }: Answer) => node_id === '11').value;
  };
  const film = { assetId: 'asset:film', duration: 48 };
  // A node without any length shows what the workflow takes by itself, and the film of 48 seconds
  // must give the same. Only durationSeconds, or the type 'clip', turns 48 into a wish.
  assert.equal(await secondsFor(film), await secondsFor({}));
  assert.equal(await secondsFor({ ...film, durationSeconds: 48 }), 48, 'somebody wants it so');
  assert.equal(await secondsFor(film, 'clip'), 48, 'a shot was planned');
});

test('what keeps ComfyUI from a workflow is told with its name', async () => {
  const refused = { ok: false, error: 'x', submitted: false, code: 'comfy_frozen_node_type_missing' };
  const { generate } = setUp({
    comfyRunQueue: { ...refused, message: refused.code, values: { types: 'RareSampler' } },
  });
  const error = await generate({}).then(nothing, (thrown: unknown) => thrown);
  // The name travels in the values of the refusal and not in its code. It has to survive until the
  // message is written, which ends with it.
  assert.match(messageFor(describeGenerationFailure(error)!.reason, 'en'), /: RareSampler$/);
});

test('where nothing was taken there is nothing to look for, and otherwise nothing is sent again', async () => {
  const issues = [{ code: 'model_file_missing', model: 'x.safetensors' }];
  // The connection broke, so nobody knows whether the order arrived. ComfyUI then leaves the node
  // 'submitted' and Codex 'outcome-unknown'; neither may be called a failure before submission.
  const lost = new TypeError('fetch failed');
  // A request, the answers that differ, and the status and code to be told. 'preparation' means
  // that nothing was taken, also where the backend was asked and refused; 'recoverable-output'
  // that a file exists. Issues found by a live preflight stop the run themselves, while those of a
  // static one with an unknown root let it go on, so that the refusal of the queue is told.
  const cases: [Partial<MediaGenerationRequest>, Record<string, Answer>, status: string, code: string][] = [
    [{ route: undefined }, {}, 'preparation', 'MEDIA_ROUTE_REQUIRED'],
    [{ node: nodeOf({ prompt: '' }) }, {}, 'preparation', 'MEDIA_PROMPT_REQUIRED'],
    [{}, { comfyRunPreflight: { mode: 'live', issues } }, 'preparation', 'COMFY_WORKFLOW_PREFLIGHT_FAILED'],
    [
      {},
      { comfyRunQueue: { ok: false, error: 'x', submitted: false, code: 'comfy_managed_root_required' } },
      ...(['preparation', 'comfy_managed_root_required'] as const),
    ],
    [
      {},
      {
        comfyRunPreflight: { mode: 'static', managedRootKnown: false, issues },
        comfyRunQueue: { ok: false, error: 'x', submitted: false, code: 'comfy_managed_root_required' },
      },
      ...(['preparation', 'comfy_managed_root_required'] as const),
    ],
    [{}, { comfyRunQueue: lost }, 'submitted', 'MODEL_NODE_PREPARATION_FAILED'],
    [{}, { comfyRunWait: { ...run, status: 'failed' } }, 'failed', 'COMFY_RUN_EXECUTION_FAILED'],
    [
      { route: ADAPTER },
      { modelAdapterGenerate: { ok: false, submitted: false, code: 'MODEL_RUNTIME_MISSING', message: 'x' } },
      ...(['preparation', 'MODEL_RUNTIME_MISSING'] as const),
    ],
    [
      { route: ADAPTER },
      { modelAdapterGenerate: { ok: false, errorCode: 'X_1', recoverableOutputPath: '/p/k.png' } },
      ...(['recoverable-output', 'X_1'] as const),
    ],
    [
      { route: CLOUD },
      { submitMediaGeneration: new Error('credential_required') },
      ...(['preparation', 'MEDIA_PROVIDER_CREDENTIAL_REQUIRED'] as const),
    ],
    [
      { route: CLOUD },
      { submitMediaGeneration: new Error('GPT_IMAGE_SIZE_INVALID') },
      ...(['preparation', 'GPT_IMAGE_SIZE_INVALID'] as const),
    ],
    [
      { route: CLOUD },
      { submitMediaGeneration: new Error('deployment_required') },
      ...(['preparation', 'MODEL_NODE_PREPARATION_FAILED'] as const),
    ],
    [
      { route: CLOUD },
      { submitMediaGeneration: failure('media_provider_order_unconfirmed', { provider: 'fal' }) },
      ...(['outcome-unknown', 'MEDIA_PROVIDER_ORDER_UNCONFIRMED'] as const),
    ],
    [
      { route: CODEX },
      { codexImageGenerate: new Error('CODEX_IMAGE_GENERATION_SERVICE_UNAVAILABLE') },
      ...(['preparation', 'CODEX_IMAGE_GENERATION_SERVICE_UNAVAILABLE'] as const),
    ],
    [
      { route: CLOUD },
      { projectMaterializeGeneratedBytes: new Error('ARTIFACT_SERVICE_UNAVAILABLE') },
      ...(['preparation', 'ARTIFACT_SERVICE_UNAVAILABLE'] as const),
    ],
    [
      { route: CODEX },
      { codexImageGenerate: failure('CODEX_IMAGE_CLI_LOGIN_REQUIRED') },
      ...(['preparation', 'CODEX_IMAGE_CLI_LOGIN_REQUIRED'] as const),
    ],
    [
      { route: CODEX },
      { codexImageGenerate: { ok: false, errorCode: 'CODEX_IMAGE_USAGE_LIMIT_EXCEEDED', operationId: 'o' } },
      ...(['preparation', 'CODEX_IMAGE_USAGE_LIMIT_EXCEEDED'] as const),
    ],
    [
      { route: CODEX },
      { codexImageGenerate: { ok: false, errorCode: 'CODEX_IMAGE_TURN_TIMEOUT', operationId: 'o' } },
      ...(['outcome-unknown', 'CODEX_IMAGE_TURN_TIMEOUT'] as const),
    ],
    [
      { route: CODEX },
      { codexImageGenerate: lost },
      ...(['outcome-unknown', 'CODEX_IMAGE_HOST_RESPONSE_UNCONFIRMED'] as const),
    ],
    [
      { route: CODEX },
      { codexImageGenerate: { ...receipt, ledgerId: undefined } },
      ...(['recoverable-output', 'CODEX_IMAGE_ASSET_RECEIPT_INVALID'] as const),
    ],
  ];
  for (const [request, answers, status, code] of cases) {
    const { generate, calls } = setUp(answers);
    const error = await generate(request).then(nothing, (thrown: unknown) => thrown);
    const told = describeGenerationFailure(error)!;
    assert.deepEqual([told.status, told.code, told.retryGeneration], [status, code, false]);
    // Both statuses leave the end open, and the progress has one word for them: 'outcome-unknown'.
    // The others are over and shown as 'failed'.
    const isOpen = status === 'submitted' || status === 'outcome-unknown';
    assert.equal(lastProgress()?.status, isOpen ? 'outcome-unknown' : 'failed', code);
    // Matches the submitting calls of all four roads. The end of the name is fixed for Generate,
    // so that writing generated bytes or querying a task isn't counted. One try at most, whatever
    // went wrong.
    const submits = calls.filter(([name]) => /Queue|Generate$|submitMedia/.test(name));
    assert.ok(submits.length <= 1);
  }
});

test('an edit that comes between reading the canvas and asking Codex only lets it be asked anew', async () => {
  // The first conflict comes without any output, so nothing was drawn: the project is read again
  // and Codex asked with the new revision, which makes two calls of each.
  const answers = [failure('revision_conflict'), { ...receipt, native: {} }];
  const { generate, count } = setUp({ codexImageGenerate: () => answers.shift() });
  assert.equal((await generate({ route: CODEX })).status, 'succeeded');
  assert.deepEqual([count('projectOpen'), count('codexImageGenerate')], [2, 2]);
  // The same conflict, but with a file that has been drawn. Asking again would make a second
  // picture, so the generation has to fail after one call.
  const changed = { ok: false, error: 'revision_conflict', recoverableOutputPath: '/p/native-1.bin' };
  const drawn = setUp({ codexImageGenerate: changed });
  await assert.rejects(drawn.generate({ route: CODEX }));
  assert.equal(drawn.count('codexImageGenerate'), 1, 'it has drawn already');
});

test('a server that dies meanwhile is waited for', async (context) => {
  context.mock.timers.enable({ apis: ['setTimeout'] });
  // One entry is used up for each wait: two are lost and the third finds the run finished. That
  // makes three waits for a run that was queued once.
  const isAway = [true, true, false];
  const { generate, count } = setUp({
    comfyRunWait: () =>
      isAway.shift() ? failure('local_backend_unreachable') : { ...run, status: 'succeeded' },
  });
  const result = generate();
  while (isAway.length > 0) {
    await new Promise(setImmediate);
    context.mock.timers.tick(2000);
  }
  assert.equal((await result).status, 'succeeded');
  assert.deepEqual([count('comfyRunWait'), count('comfyRunQueue')], [3, 1]);
});

test('a result lands although the project changes while it is written', async () => {
  // Counts down 3, 2, 1 and refuses while it does; the fourth write finds it below zero and lands.
  // Only the writing is repeated, never the run.
  let refusals = 3;
  const { generate, count } = setUp({
    comfyOutputPromote: () => {
      refusals -= 1;
      return refusals < 0 ? promoted : failure('revision_conflict');
    },
  });
  assert.equal((await generate()).status, 'succeeded');
  assert.deepEqual([count('comfyOutputPromote'), count('comfyRunQueue')], [4, 1]);
});

test('whoever cancels while ComfyUI starts means the run that comes of it', async () => {
  const early = setUp();
  // Aborted before the start: the list of calls has to stay empty, as not even a read is wanted
  // any more.
  const aborted = AbortSignal.abort();
  await assert.rejects(early.generate({ signal: aborted }), { code: 'SURFACE_ABORTED' });
  assert.deepEqual(early.calls, []);

  const controller = new AbortController();
  const { generate, count } = setUp({
    comfyRunQueue: () => {
      // The abort falls between sending the order and learning its runId, when there is nothing
      // yet that could be cancelled by name. It has to be kept until the run is known and then
      // lead to exactly one comfyRunCancel.
      controller.abort();
      return run;
    },
    comfyRunCancel: { ...run, status: 'cancelling' },
    comfyRunWait: { ...run, status: 'cancelled' },
  });
  const error = await generate({ signal: controller.signal }).then(nothing, (thrown: unknown) => thrown);
  assert.deepEqual([describeGenerationFailure(error)?.status, count('comfyRunCancel')], ['cancelled', 1]);
});

test('what an earlier attempt has left comes first, and only a proved end makes way for a new one', async () => {
  const keptFailure = {
    status: 'recoverable-output',
    recoverableOutputPath: '/p/k.png',
    retryGeneration: false,
  };
  const unknownRun = { status: 'outcome-unknown', runId: 'r', providerId: 'comfyui', retryGeneration: false };
  // Without a runId the run has to be looked for in the list of ComfyUI, by the node that it was
  // started from. If the list is empty, that proves there is none, and a new one may start.
  const lostRun = { ...unknownRun, status: 'submitted', runId: undefined };
  const cloudTask = {
    taskId: 't',
    context: { providerId: 'custom', modelId: 'm', kind: 'image', endpoint: 'e' },
  };
  const openTask = { status: 'submitted', cloudTask, taskId: 't', retryGeneration: false };
  const codex = {
    status: 'outcome-unknown',
    providerId: 'codex-cli-image',
    operationId: 'o',
    retryGeneration: false,
  };
  // Codex has no record of the operation, which here counts as proof that it never began. The same
  // goes for a file that is gone and for a task that has expired or lost its output: each makes
  // way for one new run.
  const neverBegun = { ok: false, errorCode: 'CODEX_IMAGE_OPERATION_RECORD_UNAVAILABLE' };
  // Tells of the picture that the node shows, with an operationId of its own. A failure without an
  // operationId must lead to a new run, and not to recovering the one named here.
  const drawn = { source: 'codex-cli-native-image', providerId: 'codex-cli-image', operationId: 'shown' };
  const noFile = new Error('media_recovery_preserved_file_unavailable');
  const ended = new Error('MEDIA_PROVIDER_TASK_EXPIRED');
  const deleted = { ok: false, error: 'PROVIDER_TASK_OUTPUT_UNAVAILABLE' };
  // What the node remembers, the answers that differ, a call that must have happened, the status
  // of the result and the number of new ComfyUI runs. The two 'lost' cases do start a new run, but
  // comfyRunWait answers it as badly as the old one, so it throws as well.
  const cases: [JsonObject, Record<string, Answer>, asked: string, status: string, submits: number][] = [
    [keptFailure, {}, 'projectImportAsset', 'succeeded', 0],
    [keptFailure, { projectImportAsset: noFile }, 'projectImportAsset', 'succeeded', 1],
    [unknownRun, {}, 'comfyOutputPromote', 'recovered', 0],
    [unknownRun, { comfyRunWait: new Error('comfy_run_not_found') }, 'comfyRunWait', 'lost', 1],
    // ComfyUI had taken it, and was restarted since.
    [unknownRun, { comfyRunWait: { ...run, status: 'unknown' } }, 'comfyRunWait', 'lost', 1],
    [
      lostRun,
      { comfyRunList: { runs: [{ runId: 'r', sourceNodeId: 'n' }] } },
      'comfyRunList',
      'recovered',
      0,
    ],
    [lostRun, { comfyRunList: { runs: [] } }, 'comfyRunList', 'succeeded', 1],
    [openTask, {}, 'queryMediaGeneration', 'succeeded', 0],
    [openTask, { queryMediaGeneration: ended }, 'queryMediaGeneration', 'succeeded', 1],
    [openTask, { projectMaterializeGeneratedBytes: deleted }, 'queryMediaGeneration', 'succeeded', 1],
    [codex, {}, 'codexImageRecover', 'recovered', 0],
    [codex, { codexImageRecover: neverBegun }, 'codexImageRecover', 'succeeded', 1],
    [{ ...codex, operationId: undefined }, {}, 'comfyRunQueue', 'succeeded', 1],
    [{ ...unknownRun, status: 'failed' }, {}, 'comfyRunQueue', 'succeeded', 1],
  ];
  for (const [generationFailure, answers, asked, status, submits] of cases) {
    const { generate, count } = setUp(answers);
    const node = nodeOf({ generationFailure, provenance: drawn });
    // Any error becomes the status 'lost', so that the cases that end in one fit into the same
    // comparison as the others.
    const result = await generate({ node }).catch(() => ({ status: 'lost' }));
    assert.ok(count(asked) > 0, asked);
    assert.deepEqual([result.status, count('comfyRunQueue')], [status, submits], asked);
  }

  // Another window was faster.
  const waiting = nodeOf({ generationFailure: keptFailure });
  // Another node already shows the file, as its sourcePath is the path that the failure remembers.
  // The result is that node, and importing the file again would put it on the canvas twice.
  const there = { ...nodeOf({ assetId: 'k', provenance: { sourcePath: '/p/k.png' } }), id: 'there' };
  const second = setUp({
    projectOpen: { projectId: 'p', revision: 3, document: { nodes: [waiting, there] } },
  });
  assert.equal((await second.generate({ node: waiting })).nodeId, 'there');
  assert.equal(second.count('projectImportAsset'), 0);

  // The node is a copy of the one that the file was made for, and got back.
  const provenance = { sourcePath: '/p/k.png', sourceNodeId: 'original' };
  // Again the file is already there, but its sourceNodeId is 'original' and not the 'n' that asks.
  // So it was not made for this node, which gets a run of its own.
  const original = { ...nodeOf({ assetId: 'k', provenance }), id: 'original' };
  const copy = nodeOf({ generationFailure: { ...keptFailure, taskId: 't' } });
  const document = { nodes: [original, copy] };
  const anew = setUp({ projectOpen: { projectId: 'p', revision: 3, document } });
  await anew.generate({ node: copy });
  assert.equal(anew.count('comfyRunQueue'), 1);
});

test('whoever only wants a result back never gets a new one', async () => {
  const { generate, count } = setUp({
    comfyRunWait: { ...run, status: 'unknown', promptId: undefined, updatedAt: Date.now() },
  });
  const missing = generate({ recoveryOnly: true });
  await assert.rejects(missing, { code: 'MEDIA_RECOVERY_NOT_AVAILABLE' });
  // This request may generate, yet it must not: the run is unknown, but was touched just now and
  // has no promptId. In the table above an unknown run with a promptId and no such time made way
  // for a new one.
  const generationFailure = { status: 'outcome-unknown', runId: 'r', retryGeneration: false };
  const uncertain = generate({ node: nodeOf({ generationFailure }) });
  await assert.rejects(uncertain, { code: 'COMFY_RUN_OUTCOME_UNKNOWN' });
  assert.equal(count('comfyRunQueue'), 0);
});

/**
 * A node with a film and a tool chosen for it. The data comes last, so { assetId: '' } makes a
 * node that has nothing to edit.
 */
const cut = (data: JsonObject = {}, editorSettings: JsonObject = { longEdge: 640 }) =>
  nodeOf({ assetId: 'asset:film', mediaActionId: 'video.resize', editorSettings, ...data });
/**
 * What is given goes into the inner operation. The outer ok stays true even for a failed edit,
 * because it only says that the question was answered; how the edit fares stands in the inner
 * status.
 */
const operation = (more: JsonObject = {}) => ({
  ok: true,
  operation: { operationId: 'cut-1', actionId: 'video.resize', status: 'running', progress: 40, ...more },
});
const saved = {
  assetId: 'asset:small',
  nodeId: 'small',
  outputPath: '/p/small.mp4',
  revision: 9,
  ledgerId: 4,
};

test('an edit that this machine does is started once and followed to its end', async () => {
  let looks = 0;
  const { generate, sent, count, updates } = setUp({
    mediaTransformStart: operation({ status: 'queued' }),
    // The edit is seen running at 40 on the first look and finished on the second, so at least one
    // update in between can be checked.
    mediaTransformStatus: () => {
      looks += 1;
      if (looks === 1) return operation();
      return operation({ status: 'succeeded', result: saved });
    },
  });
  // An earlier generation whose end nobody knows is no reason to wait with a tool of this machine.
  const generationFailure = { retryGeneration: false, status: 'outcome-unknown', runId: 'r' };
  const byAnAgent = { requestSource: 'agent', agentRequestId: 'asked' };
  // No route is given, so the one of ComfyUI still stands in the request. The tool named on the
  // node has to win over it, hence the two zeros further down.
  const edit = { node: cut({ generationFailure }), kind: 'video', operation: 'edit' } as const;
  const result = await generate({ ...edit, ...byAnAgent });
  assert.deepEqual([result.backend, result.nodeId, result.canonicalRevision], ['native-runtime', 'small', 9]);
  const { assetId, sourceNodeId, settings, position, byAgent } = sent('mediaTransformStart');
  assert.equal(byAgent, true);
  assert.deepEqual([assetId, sourceNodeId, settings.longEdge], ['asset:film', 'n', 640]);
  assert.deepEqual(position, { x: 390, y: 20 });
  assert.deepEqual([count('comfyRunQueue'), count('comfyRunWait')], [0, 0]);
  assert.ok(
    updates.some(
      ({ operationId, progress, cancelable }) => cancelable && progress === 40 && operationId === 'cut-1',
    ),
  );
});

test('an edit on this machine is refused before it starts, cancelled once, and says what it left', async () => {
  const refused = setUp({ mediaTransformStart: operation() });
  const edit = { kind: 'video', operation: 'edit', route: undefined } as const;
  await assert.rejects(refused.generate({ ...edit, node: cut({ assetId: '' }) }), {
    code: 'MEDIA_SOURCE_ASSET_REQUIRED',
  });
  assert.equal(refused.count('mediaTransformStart'), 0);

  const leaving = new AbortController();
  const cancelled = setUp({
    mediaTransformStart: operation(),
    mediaTransformStatus: () => {
      // Leaves during the first look, while the edit still runs. The cancelling itself fails with
      // 'gone', and the caller must nevertheless hear of the abort, after one look and one attempt
      // to cancel.
      leaving.abort();
      return operation();
    },
    mediaTransformCancel: new Error('gone'),
  });
  const running = cancelled.generate({ ...edit, node: cut(), signal: leaving.signal });
  await assert.rejects(running, { code: 'SURFACE_ABORTED' });
  assert.deepEqual(
    [cancelled.count('mediaTransformStatus'), cancelled.count('mediaTransformCancel')],
    [1, 1],
  );

  // The edit failed but left a file. Its path has to reach the description of the failure, so that
  // the output can be brought back.
  const recovery = { outputs: [{ path: '/p/kept.mp4' }] };
  const kept = setUp({
    mediaTransformStart: operation(),
    mediaTransformStatus: operation({ status: 'failed', error: 'disk_full: no room', recovery }),
  });
  const failed = await kept.generate({ ...edit, node: cut() }).then(nothing, (error) => error);
  const described = describeGenerationFailure(failed);
  assert.deepEqual(
    [described?.status, described?.recoverableOutputPath, described?.nodeFailure],
    ['recoverable-output', '/p/kept.mp4', undefined],
  );
});

test('a region can be edited by a product only, and a size can be asked of those that take one', async () => {
  const { generate } = setUp();
  const photo = (mediaActionId: string, editorSettings = {}) =>
    nodeOf({ assetId: 'asset:photo', mediaActionId, editorSettings });
  // The node still goes to ComfyUI by its default route, and a marked region can't be edited
  // there. The answers of the backend would all succeed, so the refusal comes from the preparation
  // of the request.
  const node = photo('image.annotate', { prompt: 'a hat' });
  await assert.rejects(generate({ node, operation: 'edit' }), {
    code: 'MODEL_PRODUCT_ANNOTATION_PREPARATION_REQUIRED',
  });
  const provider = { source: 'cloud', providerId: 'openai-image', modelId: 'gpt-image-2' } as const;
  const enlarged = generate({
    node: photo('image.enhance', { resolution: '4K' }),
    operation: 'edit',
    route: provider,
  });
  await assert.rejects(enlarged, { code: 'MODEL_PARAMETER_IMAGE_UPSCALE_PLAN_REQUIRED' });
});
