/*
 * Drives the execution service against an in-memory run service and a repository that is fixed at
 * revision 3. Each test supplies its own `queue` function, which decides how a submission is
 * answered and may cancel the group in the middle of it. What was submitted is collected in `runs`
 * and what was stopped in `cancelled`, and the assertions read mostly these two. Names such as 'w'
 * and 'mine' choose whether a workflow has declared slots or must be understood from its graph.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { messageFor } from '../../../config/contracts/messages/message-for.ts';
import {
  type ComfyRun,
  type ComfyRunPort,
  createCanvasComfyExecutionService,
} from './canvas-comfy-execution-service.ts';

const node = (id: string, data: JsonObject, type = 'image'): CanvasNode => ({
  id,
  type,
  parentId: 'g',
  position: { x: 0, y: 0 },
  size: { width: 1, height: 1 },
  data,
});
const encoder = (text: string) => ({ class_type: 'CLIPTextEncode', inputs: { text } });
/**
 * In 'mine' the sampler's links tell the positive encoder, node 1, from the negative one. In
 * 'unclear' two encoders stand side by side with nothing to choose between them, and 'enlarge' has
 * no text input at all.
 */
const GRAPHS: Record<string, JsonObject> = {
  mine: {
    1: encoder('a castle'),
    2: encoder('blurred'),
    3: { class_type: 'KSampler', inputs: { positive: ['1', 0], negative: ['2', 0] } },
  },
  unclear: { 1: encoder('a castle'), 2: encoder('a house') },
  enlarge: { 1: { class_type: 'ImageScale', inputs: { width: 2048 } } },
};
/**
 * The revision must equal the one that openProject gives below, or the run is answered with a
 * conflict.
 */
const request = { projectId: 'film', groupId: 'g', agentRequestId: 'r', expectedRevision: 3 };

function setUp(nodes: CanvasNode[], queue: (request: JsonObject) => Promise<ComfyRun>) {
  const runs: (ComfyRun & JsonObject)[] = [];
  const cancelled: unknown[] = [];
  // Text leads to b and b leads to a, so b must be queued first although the tests list a before
  // it.
  const edges = [
    { id: 'e', sourceNodeId: 'text', targetNodeId: 'b' },
    { id: 'f', sourceNodeId: 'b', targetNodeId: 'a' },
  ];
  // An edge stays only if its source node is part of the test.
  const present = new Set(nodes.map(({ id }) => id));
  const document = { nodes, edges: edges.filter(({ sourceNodeId }) => present.has(sourceNodeId)) };
  const comfyRunService: ComfyRunPort = {
    async queue(run) {
      const answer = await queue(run);
      // Recorded only after the answer, so `list` doesn't show a run that is still being prepared.
      // The answer is spread last and can thereby replace the promptId, as one test does with an
      // empty one.
      runs.push({ ...run, promptId: 'p', ...answer });
      return answer;
    },
    list: async () => ({ runs }),
    async cancel({ runId }) {
      const run = runs.find((each) => each.runId === runId);
      // A run without a promptId can't be stopped; the throw comes before it is noted as
      // cancelled.
      if (run && !run.promptId) throw new Error('comfy_submission_outcome_unknown');
      if (run) run.status = 'cancelled';
      cancelled.push(runId);
    },
    recover: async () => ({ recovered: runs }),
  };
  const service = createCanvasComfyExecutionService({
    repository: {
      // The canvas 'other' is empty but has the same revision, so a run there fails for want of
      // tasks, not through a conflict.
      openProject: async (_: string, { canvasId }: { canvasId?: string } = {}) =>
        canvasId === 'other'
          ? { projectId: 'film', revision: 3, document: { nodes: [], edges: [] }, updatedAt: 0 }
          : { projectId: 'film', revision: 3, document, updatedAt: 0 },
      listAssets: async () => [],
    } as never,
    comfyRunService,
    frozenPolicy: {
      // Only 'w' has declared slots; for other workflows the words must find their place through
      // the graph.
      bindSemanticValues: (workflowId, values) => (workflowId === 'w' ? [{ workflowId, ...values }] : []),
    },
    workflowCatalog: { detail: async ({ id }) => ({ graph: GRAPHS[id] }) },
  });
  return { service, runs, cancelled };
}

const workflow = { workflowId: 'w', comfySemanticValues: { prompt: 'own', seed: 1 } };

test('the nodes of a group are queued in the order of their edges, with what is connected to them', async () => {
  const nodes = [node('a', workflow), node('b', workflow), node('text', { text: '雨夜' }, 'text')];
  const { service, runs } = setUp(nodes, async ({ sourceNodeId }) => ({
    ok: true,
    runId: `run-${sourceNodeId}`,
    status: 'queued',
  }));
  const answer = await service.run(request);
  assert.equal(answer.ok, true);
  assert.deepEqual(
    runs.map(({ sourceNodeId }) => sourceNodeId),
    ['b', 'a'],
  );
  // The connected text replaces the node's own semantic prompt 'own', while the seed, to which
  // nothing is connected, stays.
  assert.deepEqual(runs[0]?.inputValues, [{ workflowId: 'w', prompt: '雨夜', seed: 1 }]);
  await service.run({ ...request, canvasId: 'second' });
  assert.equal(runs.at(-1)?.canvasId, 'second', 'wherever the user has gone meanwhile');
  await assert.rejects(service.run({ ...request, canvasId: 'other' }));
  const { executions } = await service.recover({ projectId: 'film' });
  // The two successful runs each queued two nodes under an id of their own, hence two executions.
  // None of their runs has finished.
  assert.deepEqual([executions.length, executions[0]?.groupId, executions[0]?.terminal], [2, 'g', false]);
  assert.equal((await service.run({ ...request, expectedRevision: 2 })).ok, false);
});

test('a workflow gets the words that are written in its card, wherever it takes them', async () => {
  const card = (workflowId: string, data: JsonObject = {}) =>
    node('b', { workflowId, prompt: 'a red boat', ...data });
  // Gives the input values of the first queued run or, if none was queued, the code of the first
  // refusal.
  const asked = async (...nodes: CanvasNode[]) => {
    const { service, runs } = setUp(nodes, async () => ({ ok: true }));
    const { refused } = await service.run(request);
    return runs[0]?.inputValues ?? failureOf(refused?.[0]).code;
  };
  const words = (value: string) => [{ node_id: '1', parameter: 'text', value }];
  assert.deepEqual(await asked(card('mine')), words('a red boat'));
  const rain = node('text', { text: 'in the rain' }, 'text');
  // The words of the card come first, then the connected ones on a new line.
  assert.deepEqual(await asked(card('mine'), rain), words('a red boat\nin the rain'));
  assert.deepEqual(await asked(card('w')), [{ workflowId: 'w', prompt: 'a red boat' }]);
  // A graph without a place for text is no fault: the run is queued without the words.
  assert.deepEqual(await asked(card('enlarge')), []);
  // Guessing between the two encoders is refused before the run service is asked.
  assert.equal(await asked(card('unclear')), 'MEDIA_WORKFLOW_INPUT_AMBIGUOUS');
});

test('refused runs are reported, and a group of which nothing runs is no success', async () => {
  const nodes = [node('a', workflow), node('b', workflow)];
  const refusing = (refuses: string[]) => async (run: JsonObject) =>
    refuses.includes(run.sourceNodeId as string) ? { ok: false, error: 'model_missing' } : { ok: true };
  const partly = await setUp(nodes, refusing(['b'])).service.run(request);
  // One accepted run is enough for `ok`; the refused node is still listed with its error.
  assert.deepEqual([partly.ok, partly.refused], [true, [{ nodeId: 'b', error: 'model_missing' }]]);
  const none = await setUp(nodes, refusing(['a', 'b'])).service.run(request);
  assert.deepEqual([none.ok, none.refused?.length], [false, 2]);
  // If nothing runs, the reason of the first refused node becomes that of the whole group.
  assert.equal(failureOf(none).code, 'model_missing');
  const values = { types: 'RareSampler' };
  const lacking = {
    ok: false,
    error: 'comfy_generation_preparation_failed',
    code: 'node_type_missing',
    values,
  };
  const { refused } = await setUp([node('a', workflow)], async () => lacking).service.run(request);
  // The specific code and its values win over the general error text.
  assert.deepEqual(failureOf(refused?.[0]), { code: 'node_type_missing', values }, 'as for a single node');
  const unready = {
    ok: false,
    error: 'comfy_preflight_failed',
    issues: [{ code: 'model_file_missing', model: 'a.pt' }],
  };
  const whole = await setUp([node('a', workflow)], async () => unready).service.run(request);
  // The issues reach the top level too, so the message can name the missing file.
  assert.match(messageFor(failureOf(whole), 'en'), /the model file a\.pt is missing/);
});

test('a cancelled group submits nothing more, and its queued runs are stopped', async () => {
  const nodes = [node('a', workflow), node('b', workflow)];
  const { service, runs, cancelled } = setUp(nodes, async ({ sourceNodeId }) => {
    await new Promise((resolve) => setImmediate(resolve));
    // Not awaited: the cancellation falls into the preparation of b, which takes another 20 ms and
    // then still answers as queued.
    if (sourceNodeId === 'b') void service.cancel({ projectId: 'film', groupId: 'g' });
    await new Promise((resolve) => setTimeout(resolve, 20));
    return { ok: true, runId: `run-${sourceNodeId}`, status: 'queued' };
  });
  await assert.rejects(service.run(request), { message: 'canvas_execution_cancelled' });
  assert.deepEqual(
    runs.map(({ sourceNodeId }) => sourceNodeId),
    ['b'],
  );
  await service.cancel({ projectId: 'film', executionId: runs[0]?.executionGroupId });
  // Listed once: the service stopped run-b when its submission came back, and this second
  // cancellation finds it already cancelled.
  assert.deepEqual(cancelled, ['run-b']);
  // Permission to interrupt doesn't say what is to be stopped.
  await assert.rejects(service.cancel({ projectId: 'film', allowGlobalInterrupt: true }), {
    message: 'canvas_execution_cancel_target_required',
  });
});

test('what was being prepared when its group was stopped is stopped as soon as it is queued', async () => {
  const { service, cancelled } = setUp([node('a', workflow)], async () => {
    // Awaited inside the submission, so the cancellation is complete before the run has an id.
    // Only the submission itself can stop it afterwards.
    await service.cancel({ projectId: 'film', groupId: 'g' });
    return { ok: true, runId: 'late', status: 'queued' };
  });
  await assert.rejects(service.run(request), { message: 'canvas_execution_cancelled' });
  assert.deepEqual(cancelled, ['late']);
});

test('a run that nobody can stop is told of once the others are stopped', async () => {
  const nodes = ['a', 'b', 'c'].map((id) => node(id, workflow));
  const { service, cancelled } = setUp(nodes, async ({ sourceNodeId }) => ({
    ok: true,
    runId: String(sourceNodeId),
    ...(sourceNodeId === 'b' && { promptId: '' }),
  }));
  // All submissions are over by now, so the cancellation below finds the runs by the executionId
  // that they carry.
  const { executionId } = await service.run(request);
  await assert.rejects(
    service.cancel({ projectId: 'film', executionId }),
    /comfy_submission_outcome_unknown/,
  );
  // b fails, yet a and c are both stopped. Sorted, because the order of stopping isn't what is
  // tested.
  assert.deepEqual(cancelled.sort(), ['a', 'c']);
});

test('groups without a workflow, or with another provider, are refused before anything is queued', async () => {
  // Any submission would fail the test with 'queued' instead of the expected message.
  const queue = async () => assert.fail('queued');
  const text = setUp([node('text', {}, 'text')], queue).service;
  await assert.rejects(text.run(request), { message: 'canvas_execution_no_comfy_task' });
  // One node with a foreign provider refuses the whole group, including node a, which could have
  // run.
  const cloud = setUp([node('a', workflow), node('c', { ...workflow, provider: 'cloud' })], queue).service;
  await assert.rejects(cloud.run(request), { message: 'canvas_execution_provider_forbidden' });
});
