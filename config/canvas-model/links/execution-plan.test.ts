/*
 * Checks how the nodes of a group are sorted into levels, what each task receives over its edges,
 * and how the levels are then run. The helpers build nodes inside the group 'g' and compile them;
 * the last two tests hand such a plan to executeByLevel with small workers that record their
 * progress.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import type { CanvasEdge, CanvasNode } from '../../contracts/canvas-document.ts';
import { compileCanvasExecutionPlan, type ExecutionTask, executeByLevel } from './execution-plan.ts';

/**
 * The default workflow id has spaces around it, and a later test expects ' w-a ' to arrive trimmed
 * as 'w-a'.
 */
function node(id: string, type = 'image', data: object = { comfyWorkflowId: ` w-${id} ` }): CanvasNode {
  return {
    id,
    type,
    parentId: 'g',
    position: { x: 0, y: 0 },
    size: { width: 1, height: 1 },
    data: { ...data },
  };
}

/** "a>b" joins a to b. */
function plan(nodes: CanvasNode[], links: string[], more: Partial<CanvasEdge> = {}, executableOnly = false) {
  const edges = links.map((link, index) => {
    const [sourceNodeId, targetNodeId] = link.split('>') as [string, string];
    return { id: `e${index}`, sourceNodeId, targetNodeId, ...more };
  });
  const assets = [{ assetId: 'asset:a', artifactPath: '/a.png', mimeType: 'image/png' }];
  return compileCanvasExecutionPlan({ nodes, edges }, 'g', assets, { executableOnly });
}

function levels({ layers }: { layers: { tasks: ExecutionTask[] }[] }) {
  return layers.map(({ tasks }) => tasks.map(({ nodeId }) => nodeId).join(''));
}

test('a node runs one level after the last that it needs', () => {
  const three = ['z', 'y', 'x'].map((id) => node(id));
  assert.deepEqual(levels(plan(three, ['x>y', 'y>z', 'x>z'])), ['x', 'y', 'z']);
  // The repeated y>x must not hold x back, and the first level is expected as 'yz' although the
  // list starts with z.
  assert.deepEqual(levels(plan(three, ['z>x', 'y>x', 'y>x'])), ['yz', 'x']);
  // A node linked to itself is a cycle too, and an executable plan refuses cycles just the same.
  for (const cycle of [['x>y', 'y>x'], ['z>z']]) {
    assert.throws(() => plan(three, cycle, {}, true), { message: 'canvas_execution_cycle_detected' });
  }
  assert.deepEqual(levels(plan([], [])), []);
});

test('what cannot run again leaves the levels of an executable plan', () => {
  const busy = node('n', 'image', { workflowId: 'w', status: 'generating' });
  const blank = node('m', 'image', { comfyWorkflowId: ' ', workflowId: 'w' });
  const nodes = [node('a'), busy, node('b'), node('s', 'group'), blank];
  // n stands between a and b but is generating, so it drops out; b moves from the third level to
  // the second and the numbering keeps no gap. m is left out although its workflowId is set, for
  // its comfyWorkflowId is blank.
  const compiled = plan(nodes, ['a>n', 'n>b', 'a>m'], {}, true);
  assert.deepEqual(levels(compiled), ['a', 'b']);
  assert.deepEqual(
    compiled.layers.map(({ level }) => level),
    [0, 1],
  );
  assert.deepEqual(compiled.skipped, { nonExecutable: ['n', 's', 'm'] });
  // The node and edge counts include what was skipped; only the last number leaves it out.
  assert.deepEqual([compiled.nodeCount, compiled.edgeCount, compiled.executableCount], [5, 3, 2]);
  assert.equal(compiled.layers[0]!.tasks[0]!.workflowId, 'w-a');
});

test('what flows over an edge', () => {
  // Text that arrives at in_image is still a prompt. A listed asset gives its artifact path ahead
  // of the node's url; 'b' is not listed, so the video address stands. A source with nothing to
  // give leaves key and value undefined.
  const cases: [Partial<CanvasEdge>, CanvasNode, string | undefined, string | undefined][] = [
    [{ targetPortId: 'in_image' }, node('s', 'text', { text: ' T ' }), 'prompt', 'T'],
    [{ targetPortId: 'in' }, node('s', 'file', { assetId: 'asset:a', url: 'u' }), 'image', '/a.png'],
    [
      { targetPortId: 'in' },
      node('s', 'video', { assetId: 'b', videoUrl: 'file:///v' }),
      'video',
      'file:///v',
    ],
    [{ targetPortId: 'mask', semanticType: 'text' }, node('s', 'file', {}), undefined, undefined],
  ];
  for (const [edge, source, semanticKey, value] of cases) {
    const [, { tasks }] = plan([source, node('t')], ['s>t'], edge).layers as [
      unknown,
      { tasks: ExecutionTask[] },
    ];
    const [input] = tasks[0]!.inputs;
    assert.deepEqual([input!.semanticKey, input!.value], [semanticKey, value], JSON.stringify(edge));
  }
});

test('lore comes from all nodes before, the nearest first', () => {
  const lore = (id: string, kind = 'scene') =>
    node(id, 'image', { loreAnchor: { kind, canonicalId: id, assetIds: ['asset:a'] } });
  // far reaches t only through near and still counts, after it. prop is joined directly, yet its
  // kind is not among the expected anchors.
  const compiled = plan(
    [lore('far'), lore('near'), lore('prop', 'prop'), node('t')],
    ['far>near', 'near>t', 'prop>t'],
  );
  const { loreAnchors } = compiled.layers[2]!.tasks[0]!;
  assert.deepEqual(
    loreAnchors.map(({ nodeId, canonicalId }) => [nodeId, canonicalId]),
    [
      ['near', 'near'],
      ['far', 'far'],
    ],
  );
});

test('levels run one after another, each with bounded parallelism', async () => {
  const compiled = plan(
    ['a', 'b', 'c', 'd'].map((id) => node(id)),
    ['a>d', 'b>d', 'c>d'],
  );
  let running = 0;
  let most = 0;
  const last = Promise.withResolvers<void>();
  const results = await executeByLevel(compiled, async ({ nodeId }) => {
    running += 1;
    most = Math.max(most, running);
    // a waits until c has begun, and with two at once c begins only after b has ended. The longer
    // delay of a then lets c end first, so results come in order of ending: B, C, A.
    if (nodeId === 'a') await last.promise;
    if (nodeId === 'c') last.resolve();
    await delay(1);
    if (nodeId === 'a') await delay(5);
    running -= 1;
    return nodeId.toUpperCase();
  });
  assert.equal(most, 2);
  assert.deepEqual(
    results.map(({ level, result }) => `${level}${result}`),
    ['0B', '0C', '0A', '1D'],
  );
  for (const count of [0, 17, 1.5]) {
    await assert.rejects(
      executeByLevel(compiled, async () => 1, count),
      { message: 'canvas_execution_worker_invalid' },
    );
  }
});

test('an abort or a failure starts nothing more', async () => {
  const compiled = plan(
    ['a', 'b', 'c'].map((id) => node(id)),
    ['a>c'],
  );
  const started: string[] = [];
  const abort = new AbortController();
  // With one worker at a time, b would follow a. The abort during a prevents that, and the run is
  // rejected although the worker itself returned normally.
  const aborting = executeByLevel(
    compiled,
    async ({ nodeId }) => {
      started.push(nodeId);
      abort.abort();
    },
    1,
    abort.signal,
  );
  await assert.rejects(aborting, { code: 'canvas_execution_cancelled' });
  const failing = executeByLevel(compiled, async ({ nodeId }) => {
    started.push(nodeId);
    throw new Error('worker broke');
  });
  await assert.rejects(failing, { message: 'worker broke' });
  // The first 'a' comes from the aborted run. In the failing one, a and b start side by side
  // before the failure is seen, and c on the next level never starts.
  assert.deepEqual(started, ['a', 'a', 'b']);
});
