import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CanvasDocument, CanvasNode } from '../../config/contracts/canvas-document.ts';
import { failure } from '../../config/contracts/failure.ts';
import { testBackend } from '../backend/test-backend.ts';
import type {
  MediaGenerationRequest,
  MediaGenerationResult,
} from '../media-generation/generation-request.ts';
import { createNodeGeneration } from './node-generation.ts';
import { createNodeResults } from './node-result.ts';

const scope = { projectId: 'film', canvasId: 'board' };
const picture = (data: Record<string, unknown> = {}): CanvasNode => ({
  id: 'n',
  type: 'image',
  position: { x: 0, y: 0 },
  size: { width: 350, height: 300 },
  data: { status: 'idle', slots: [], ...data },
});
const board = (...nodes: CanvasNode[]): CanvasDocument => ({
  version: 1,
  title: '',
  nodes,
  edges: [],
  canonicalCanvasId: 'board',
});

/**
 * By default the store holds an untouched card at revision 4. Each call builds a generator with
 * its own running generations, so nothing carries over from one case to the next.
 */
function generation(
  execute: (request: MediaGenerationRequest) => Promise<MediaGenerationResult>,
  stored: () => { document: CanvasDocument; revision: number } = () => ({
    document: board(picture()),
    revision: 4,
  }),
) {
  const written: [string, object][] = [];
  const shown: string[] = [];
  const taken: number[] = [];
  const settled: string[] = [];
  const generate = createNodeGeneration({
    openCanvas: () => ({ ...scope, document: board(picture()) }),
    prepareDocument: async (document) => document,
    fitted: async (_, node) => node,
    bindInputs: async (_, request) => request,
    execute,
    claim: async () => () => {},
    settleOrder: async (_, orderId) => void settled.push(orderId),
    recordFailure() {},
    // Only an error with a told property has a description. Without one, the failure written into
    // the node comes from the error itself.
    describeFailure: (error) => (error as { told?: Record<string, unknown> }).told,
    // The stored answer is asked for anew at each read, which lets a test change the canvas
    // between two reads.
    backend: () => testBackend({ projectOpen: async () => ({ projectId: 'film', ...stored() }) }),
    commitResult: async (_, nodeId, patch) => void written.push([nodeId, patch]),
    expectResults: () => () => {},
    arrange: async () => {},
    // Called only for a result that is already complete on the open canvas, so taken and written
    // tell the two ways of landing apart.
    onCanonicalResult: ({ revision }) => taken.push(revision),
    publishOperation: (_, __, { operationId, stage }) => shown.push(`${operationId} ${stage}`),
    clearOperation: (_, operationId) => shown.push(`${operationId} ended`),
  });
  return { generate, written, shown, taken, settled };
}
/**
 * It names no canonical revision, so landing accepts the first read and writes the ready state
 * itself.
 */
const made: MediaGenerationResult = { backend: 'comfyui-workflow', status: 'succeeded', nodeId: 'n' };

test('a result that is on the canvas already is taken over as it is, at the revision it was written in', async () => {
  const done = picture({ status: 'ready', progress: 100, assetId: 'a' });
  // The result claims revision 8. The first read answers 7 and is refused, the second answers 8
  // and is accepted; a third is not tried.
  let revision = 7;
  const audioBatch = { id: crypto.randomUUID(), last: true };
  const { generate, written, shown, taken } = generation(
    async ({ onOperation, ...request }) => {
      // The strict comparison asks for the very same object, so the batch has to pass through the
      // request without being copied.
      assert.equal(request.audioBatch, audioBatch);
      onOperation?.({
        operationId: 'comfy:1',
        stage: 'comfy-submitted',
        status: 'running',
        progress: 0,
        cancelable: true,
      });
      return { ...made, canonicalRevision: 8 };
    },
    // The first read is older than the result.
    () => ({ document: board(done), revision: revision++ }),
  );
  await generate('n', undefined, undefined, { audioBatch });
  // The card is ready, at 100 percent and without an error, so nothing is written and the snapshot
  // is taken over at revision 8.
  assert.deepEqual([written, taken], [[], [8]]);
  // The executor reports under another operation id, so the preparation entry is cleared before
  // the new one is published. The last id is cleared when the generation ends.
  assert.deepEqual(shown, [
    'generation:n preparation',
    'generation:n ended',
    'comfy:1 comfy-submitted',
    'comfy:1 ended',
  ]);
});

test('whoever deletes the result or its source at once is told of no failure', async () => {
  // The result lies in another node than its source, so landing has to look at both of them.
  const result = { ...made, nodeId: 'beside', canonicalRevision: 4 };
  const beside = { ...picture({ status: 'ready', progress: 100, assetId: 'a' }), id: 'beside' };
  const failed = picture({ status: 'error', errorMessage: 'of an earlier attempt' });
  // Each case pairs the stored nodes with the ids that may be written. With the source gone, the
  // finished result needs no write; with both gone, nothing is left to write to. In the last case
  // the result is gone, but the source still shows an old error and has to be reset.
  const cases: [CanvasNode[], string[]][] = [
    [[beside], []],
    [[], []],
    [[failed], ['n']],
  ];
  for (const [nodes, expected] of cases) {
    const stored = () => ({ document: board(...nodes), revision: 5 });
    const { generate, written } = generation(async () => result, stored);
    await generate('n');
    assert.deepEqual(
      written.map(([nodeId]) => nodeId),
      expected,
    );
  }
});

test('what is ordered of a card that shows its result already is made once all is noted of that', async () => {
  const steps: string[] = [];
  let next: Promise<unknown> | undefined;
  // Replaced only after the generator exists, because the store's answer below has to call
  // generate.
  let orderNext = () => {};
  const { generate } = generation(
    async () => {
      steps.push('made');
      return made;
    },
    () => {
      // The store is first read while the result lands, when the generation counts as made but has
      // not ended. An order at this moment is accepted and waits, where an earlier one would be
      // rejected.
      steps.push('noted');
      orderNext();
      return { document: board(picture()), revision: 4 };
    },
  );
  orderNext = () => {
    // The second generation reads the store as well; the assignment happens only once, so it does
    // not order a third.
    next ??= generate('n');
  };
  await generate('n');
  await next;
  // Each generation reads the store once, since its result names no revision to wait for.
  assert.deepEqual(steps, ['made', 'noted', 'made', 'noted']);
});

test('a node is generated once at a time; a failure is written into it and told', async () => {
  const fails: ((error: Error) => void)[] = [];
  // The executor hangs until the test calls the reject function that it has put into fails.
  const { generate, written } = generation(() => new Promise((_, reject) => fails.push(reject)));
  const failing = async (error: Error) => {
    const attempt = generate('n');
    // The first call enters itself as running before it waits for anything, so a second one in the
    // same turn is already refused.
    await assert.rejects(generate('n'), { code: 'generation_already_running' });
    // Claiming, preparing and binding all wait before the executor is reached, so its reject
    // function is not there at once.
    while (fails.length === 0) await new Promise(setImmediate);
    fails.pop()!(error);
    await assert.rejects(attempt, error);
    // Fields that the patch resets to undefined are dropped, since a strict deep comparison would
    // count them as differences.
    return Object.fromEntries(Object.entries(written.pop()![1]).filter(([, value]) => value !== undefined));
  };
  const told = { status: 'outcome-unknown', runId: '1' };
  assert.deepEqual(await failing(Object.assign(new Error('COMFY_RUN_OUTCOME_UNKNOWN'), { told })), {
    status: 'status_unknown',
    progress: 0,
    errorMessage: 'COMFY_RUN_OUTCOME_UNKNOWN',
    generationFailure: told,
  });
  // An aborted generation goes back to idle with an empty message: it is noted as cancelled, not
  // as an error.
  assert.deepEqual(await failing(failure('SURFACE_ABORTED')), {
    status: 'idle',
    progress: 0,
    errorMessage: '',
    generationFailure: { status: 'cancelled' },
  });
});

test('a result that was only kept is brought in at once; what can’t be brought in is told as it was', async () => {
  const told = { status: 'recoverable-output', recoverableOutputPath: '/exports/a.png' };
  const error = Object.assign(new Error('GENERATED_MEDIA_REVISION_CONFLICT'), { told });
  let isThere = true;
  // The first call fails; the second comes as recoveryOnly, with the failure already merged into
  // the node's data.
  const { generate, written } = generation(async ({ recoveryOnly, node }) => {
    if (!recoveryOnly || !isThere) throw error;
    assert.equal(node.data.generationFailure, told);
    return { ...made, status: 'recovered' };
  });
  // The description has no code here, unlike in the next test. That is why a single generation
  // fetches its result without waiting for the user.
  assert.equal((await generate('n')).status, 'recovered');
  // The failure is written before the fetch is tried, so the node still knows of the kept output
  // if the fetch fails.
  assert.deepEqual(
    written.map(([, patch]) => (patch as { status: string }).status),
    ['recoverable_error', 'ready'],
  );
  isThere = false;
  await assert.rejects(generate('n'), error);
  assert.equal((written.at(-1)![1] as { generationFailure: unknown }).generationFailure, told);

  // Somebody works on the canvas while a film arrives that was ordered before the window was opened.
  const cloud = { source: 'cloud', providerId: 'custom', modelId: 'm' };
  const arrival = generation(async ({ node }) => {
    if (node.data.generationFailure !== told) throw error;
    return { ...made, status: 'recovered' };
  });
  // This request only fetches from the start. Its node named no kept output yet, so the first
  // failure, which does name one, still leads to a second attempt.
  const takeUp = arrival.generate('n', picture({ mediaRoute: cloud }), undefined, { recoveryOnly: true });
  assert.equal((await takeUp).status, 'recovered');
});

test('a result that the canvas has outrun waits for its user, unless several were asked for together', async () => {
  const told = {
    status: 'recoverable-output',
    recoverableOutputPath: '/exports/a.png',
    code: 'GENERATED_MEDIA_REVISION_CONFLICT',
  };
  const error = Object.assign(new Error(told.code), { told });
  const { generate, written } = generation(async ({ recoveryOnly }) => {
    if (!recoveryOnly) throw error;
    return { ...made, status: 'recovered' };
  });
  // The description carries the conflict code, the route is not cloud and nothing else runs, so
  // the error goes to the user and no fetch is tried.
  await assert.rejects(generate('n'), error);
  assert.partialDeepStrictEqual(written, [['n', { status: 'recoverable_error', generationFailure: told }]]);
  const cloud = { source: 'cloud', providerId: 'custom', modelId: 'm' };
  // A cloud route brings the result in despite the same code.
  assert.equal((await generate('n', picture({ mediaRoute: cloud }))).status, 'recovered');
  // Belonging to a batch is enough, even if no other generation runs at this moment.
  assert.equal((await generate('n', undefined, undefined, { inBatch: true })).status, 'recovered');
  assert.equal((await generate('n', undefined, undefined, { recoveryOnly: true })).status, 'recovered');
  // Whoever begins two at once has edited nothing.
  const both = await Promise.all([generate('n'), generate('m', { ...picture(), id: 'm' })]);
  // The second start marks both as part of several, so the first one is covered although it began
  // alone.
  assert.deepEqual([both[0].status, both[1].status], ['recovered', 'recovered']);
  // With both ended, a single generation has to wait for its user again: the mark belongs to one
  // run, not to the node.
  await assert.rejects(generate('n'), error);
});

// Works on createNodeResults directly. The clock is mocked so that every attempt to write costs
// two seconds.
test('a result is written although the canvas keeps changing, and a late "queued" takes nothing back', async (context) => {
  context.mock.timers.enable({ apis: ['Date'] });
  const clip: CanvasNode = {
    ...picture({ status: 'completed', assetId: 'a', provenance: { runId: '1' } }),
    type: 'clip',
  };
  const sent: { expectedRevision: number; patch: { value: CanvasNode }[] }[] = [];
  // The revision read is 10 minus the conflicts left: 7, 8, 9 and then 10.
  let conflicts = 3;
  const backend = {
    projectOpen: async () => ({ document: board(clip), revision: 10 - conflicts }),
    async projectCanonicalPatch(request: (typeof sent)[0]) {
      sent.push(request);
      conflicts -= 1;
      context.mock.timers.tick(2000);
      return conflicts < 0 ? { ok: true } : { ok: false, error: 'revision_conflict' };
    },
  } as never;
  const commit = createNodeResults({ placeOf: () => ({ ...scope, backend }), updateOpenNode: () => false });
  await commit(scope, 'n', { status: 'queued', pendingClipRun: { runId: '1' }, errorMessage: undefined });
  // Three attempts are refused and the fourth is taken. It expects revision 10, which shows that
  // the document is read again before each attempt.
  assert.deepEqual([sent.length, sent.at(-1)!.expectedRevision], [4, 10]);
  // The patch says queued for run 1, but the stored clip has already completed that run, so its
  // status stays.
  assert.equal(sent.at(-1)!.patch[0]!.value.data.status, 'completed');
  // More conflicts than the commit will sit out, so it ends with its own conflict error.
  conflicts = 100;
  await assert.rejects(commit(scope, 'n', { status: 'ready' }), /MEDIA_NODE_RESULT_COMMIT_CONFLICT/);
});

test('what a full disk doesn’t take waits on the canvas with its other changes', async () => {
  const kept: unknown[] = [];
  const backend = {
    projectOpen: async () => ({ document: board(picture()), revision: 1 }),
    projectCanonicalPatch: async () => Promise.reject(new Error('ENOSPC')),
  } as never;
  const commit = createNodeResults({
    placeOf: () => ({ ...scope, backend }),
    // push answers the new length, so the first call says that the open canvas took the patch and
    // every later one says that it did not.
    updateOpenNode: (_, nodeId, patch) => kept.push([nodeId, patch]) === 1,
  });
  await commit(scope, 'n', { status: 'recoverable_error' });
  assert.deepEqual(kept, [['n', { status: 'recoverable_error' }]]);
  // This time the open canvas does not take the patch, so the error of the store reaches the
  // caller.
  await assert.rejects(commit(scope, 'n', { status: 'ready' }), { code: 'ENOSPC' });
});

test('a tool that fails leaves its medium as it was, unless there is something to fetch', async () => {
  // Read at the moment of the throw, so the same generator can fail first without a description
  // and later with one.
  let told: object | undefined;
  const { generate, written } = generation(async () => {
    throw Object.assign(new Error('MEDIA_TRANSFORM_FAILED'), { told });
  });
  // An edit on a node that has an asset: the one combination in which a failure may leave the node
  // alone.
  const shown = picture({ status: 'ready', assetId: 'a', operation: 'edit' });
  await assert.rejects(generate('n', shown), /MEDIA_TRANSFORM_FAILED/);
  assert.deepEqual(written, []);
  // A cloud service had taken it: nobody has to look for that any more.
  const generationFailure = { status: 'submitted', taskId: 't' };
  await assert.rejects(
    generate('n', picture({ ...shown.data, generationFailure })),
    /MEDIA_TRANSFORM_FAILED/,
  );
  // Only the note of the cloud task is cleared; status and asset are not touched. The splice
  // empties the list for the next case.
  assert.deepEqual(written.splice(0), [['n', { generationFailure: undefined }]]);
  told = { status: 'recoverable-output', recoverableOutputPath: '/exports/a.png' };
  await assert.rejects(generate('n', shown), /MEDIA_TRANSFORM_FAILED/);
  // With an output to fetch, even a tool writes its failure. The fetch that follows fails too, so
  // this stays the only write and the error is still thrown.
  assert.partialDeepStrictEqual(written, [['n', { status: 'recoverable_error' }]]);
});
