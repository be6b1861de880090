/*
 * These tests feed hand-made history entries, in the shape ComfyUI reports them, to the code that
 * judges a finished prompt. Most go through `outcomeOf`, which weighs the entry against the run's
 * own record: its status, its graph and the outputs that were refused. The others check the
 * failure text that people get to see and the fault that names a process by its pid and
 * generation. Nothing here needs a running ComfyUI.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import { describeOutput } from './outputs/output-identity.ts';
import { outcomeOf } from './run-refresh.ts';
import { comfyRunDeviceFault, comfyRunFailure, refusedOutputsOf } from './run-results.ts';

const failing = (data: object) => ({ status: { messages: [['execution_error', data]] } });

test('a failure says what went wrong, and nothing of the machine', () => {
  // Within quotes a path may hold blanks and goes up to the closing quote. Without them it ends at
  // a blank, a quote or an angle bracket, so the `),` after `a.py` goes with it. The slashes in
  // '1/2' follow a digit and don't begin a path.
  const cases: [message: string, shown: string][] = [
    ["No such file: '/home/anna/my pictures/a.png'", "No such file: '[path]'"],
    ['Can’t open "C:\\Users\\Anna Smith\\a.png" now', 'Can’t open "[path]" now'],
    ['in (/home/anna/a.py), line 3', 'in ([path] line 3'],
    ['path=/home/anna/a.py', 'path=[path]'],
    ['see file:///home/anna/a.py\n\t here', 'see [path] here'],
    ['1/2 of 3/4', '1/2 of 3/4'],
  ];
  for (const [exception_message, shown] of cases) {
    assert.equal(comfyRunFailure(failing({ exception_message }))?.exceptionMessage, shown);
  }
  // A type with a blank in it doesn't fit the pattern for class names and gives way to the general
  // one; the numeric node id becomes text.
  const told = { exception_message: 'x', exception_type: 'two words', node_id: 7, node_type: 'KSampler' };
  assert.deepEqual(comfyRunFailure(failing(told)), {
    exceptionType: 'ComfyExecutionError',
    exceptionMessage: 'x',
    nodeId: '7',
    nodeType: 'KSampler',
  });
  // A message that is empty after trimming yields no failure at all, even though the entry holds
  // an `execution_error`.
  assert.equal(comfyRunFailure(failing({ exception_message: '  ' })), undefined);
  const runtime = { ownership: 'managed', pid: 3, generation: 2 } as never;
  // This message must match as a whole, and then neither the exception type nor the accelerator
  // matters.
  const failure = { exceptionType: 'x', exceptionMessage: 'aimdo memory compile error' };
  assert.deepEqual(comfyRunDeviceFault(failure, runtime), { pid: 3, generation: 2 });
});

test('ComfyUI’s account decides how a run ended', () => {
  // Type 'input' marks an upload that ComfyUI names again. It is no result, so a run with nothing
  // else fails in spite of 'success'.
  const file = (type = 'output') => ({ 9: { images: [{ filename: 'a.png', type }] } });
  // The id must equal the 'p' given to `outcomeOf`, or the interruption would belong to another
  // prompt.
  const interrupted = [['execution_interrupted', { prompt_id: 'p' }]];
  const cases: [run: object, history: object, status: string, error?: string][] = [
    [{}, { outputs: file(), status: { status_str: 'success' } }, 'succeeded'],
    [{}, { outputs: file('input'), status: { status_str: 'success' } }, 'failed', 'comfy_output_missing'],
    [{ workflowId: 'native:A' }, { status: { status_str: 'success' } }, 'succeeded'],
    [
      { status: 'running' },
      { status: { status_str: 'error', messages: interrupted } },
      'failed',
      'comfy_history_error',
    ],
    [{ status: 'cancelling' }, { status: { status_str: 'error', messages: interrupted } }, 'cancelled'],
    [
      { status: 'cancelling' },
      { status: { status_str: 'error', messages: [...interrupted, ['execution_error', {}]] } },
      'failed',
      'comfy_history_error',
    ],
  ];
  // The same interruption ends a run as cancelled only where the run was already 'cancelling', and
  // an `execution_error` beside it outweighs that.
  for (const [run, history, status, error] of cases) {
    const outcome = outcomeOf(run as ComfyRunReceipt, 'p', history as never);
    assert.deepEqual([outcome.status, outcome.error], [status, error]);
  }
  const product = {
    productExecutionSnapshot: { outputs: [{ kind: 'image', role: 'primary' }] },
    executionSnapshot: { 9: { class_type: 'SaveImage', inputs: { images: ['1', 0] } } },
  };
  // `b.png` has no type and counts as 'output', yet it is left out: the product declares one
  // primary picture, and node 9 is the graph's only `SaveImage`.
  const history = { outputs: { ...file(), 4: { images: [{ filename: 'b.png' }] } }, status: {} };
  const { outputs } = outcomeOf(product as never, 'p', history as never);
  assert.deepEqual(
    outputs?.map(({ filename }) => filename),
    ['a.png'],
  );
});

test('what a workflow shows on the way doesn’t stand for a picture that ComfyUI refused to save', () => {
  // The fault lies in node 3, but what counts is the output that depends on it: `refusedOutputsOf`
  // returns ['9'].
  const errors = { 3: { errors: [{ type: 'custom_validation_failed' }], dependent_outputs: ['9'] } };
  const shown = { 5: { images: [{ filename: 'edges.png', type: 'temp' }] } };
  const run = {
    refusedOutputs: refusedOutputsOf(errors),
    executionSnapshot: { 5: { class_type: 'PreviewImage' }, 9: { class_type: 'SaveImage' } },
  };
  const statusOf = (outputs: object) =>
    outcomeOf(run as never, 'p', { outputs, status: { status_str: 'success' } } as never).status;
  assert.equal(statusOf(shown), 'failed');
  // A file of type 'output' from another node is enough, although node 9 is still refused.
  assert.equal(statusOf({ ...shown, 7: { images: [{ filename: 'fox.png', type: 'output' }] } }), 'succeeded');
});

test('where ComfyUI’s answer to the order was lost, its account tells that the picture was refused', () => {
  const snapshot = { 5: { class_type: 'PreviewImage' }, 9: { class_type: 'SaveImage' } };
  // `taken` is the fifth entry of the prompt in ComfyUI's history: the output nodes that it
  // accepted for execution.
  const statusOf = (taken: string[], run: object = { submissionRecovered: true }) =>
    outcomeOf({ ...run, executionSnapshot: snapshot } as never, 'p', {
      prompt: [1, 'p', {}, {}, taken],
      outputs: { 5: { images: [{ filename: 'edges.png', type: 'temp' }] } },
      status: { status_str: 'success' },
    }).status;
  assert.equal(statusOf(['5']), 'failed');
  // The files are the same as before; only the acceptance of node 9 makes the difference.
  assert.equal(statusOf(['5', '9']), 'succeeded');
  assert.equal(statusOf(['5'], {}), 'succeeded', 'the answer said that nothing was refused');
});

test('what a workflow saves comes before what it only shows on the way', () => {
  const shown = { 5: { images: [{ filename: 'edges.png', type: 'temp' }] } };
  const saved = { 9: { images: [{ filename: 'fox.png', type: 'output' }] } };
  // Keys that look like integers are walked in ascending order, so node 5 comes before node 9
  // however the objects are spread. Only the sort by type puts `fox.png` first.
  const history = { outputs: { ...shown, ...saved }, status: { status_str: 'success' } };
  const { outputs } = outcomeOf({} as ComfyRunReceipt, 'p', history);
  assert.deepEqual(
    outputs?.map(({ filename }) => filename),
    ['fox.png', 'edges.png'],
  );
});

test('a sound is a result in each format that ComfyUI saves', () => {
  const types = [
    ['.mp3', 'audio/mpeg'],
    ['.flac', 'audio/flac'],
    ['.opus', 'audio/ogg'],
  ];
  for (const [extension, mimeType] of types) {
    // Without a type the file counts as 'output', and without a status text the file alone has to
    // make it a result.
    const history = { outputs: { 9: { audio: [{ filename: `wind${extension}` }] } }, status: {} };
    const [sound] = outcomeOf({} as ComfyRunReceipt, 'p', history).outputs ?? [];
    assert.deepEqual(describeOutput(sound!), { kind: 'audio', dataType: 'audio', mimeType });
  }
});
