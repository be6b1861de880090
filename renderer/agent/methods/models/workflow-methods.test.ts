/*
 * Checks when the workflow methods ask the user, and what they show him. Both tests call the
 * methods directly, with a made-up editor in place of the real one and a test backend that opens a
 * small canvas. The first follows a run from one method to another, so both must come from the
 * same createWorkflowMethods call. The second builds new methods for each preview and compares
 * their targets and hashes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { canvas, textNode } from '../../../../local-backend/repositories/database/test-project.ts';
import { testBackend } from '../../../backend/test-backend.ts';
import type { MethodCall } from '../agent-method.ts';
import { createWorkflowMethods } from './workflow-methods.ts';

test('an agent stops the run that it has begun itself, and that of its user once he agrees', async () => {
  // The run in the editor counts as begun by hand until workflow.queue replaces this id.
  let promptId = 'by-hand';
  const methods = createWorkflowMethods({
    list: () => [{ nodeId: 'flow' }] as never,
    onChanged: () => () => {},
    // Every method gets the same kind of answer; only queueing changes which run it names.
    async executeAsync(_, method) {
      if (method === 'workflow.queue') promptId = 'by-agent';
      return { ok: true, data: { promptId } };
    },
  });
  const named = (name: string) => methods.find(({ declaration }) => declaration.method === name)!;
  const node = { id: 'flow', type: 'file', position: { x: 0, y: 0 }, data: { title: 'A long film' } };
  const call = {
    place: { projectId: 'film', canvasId: 'film', threadKey: 'chat_1', requestId: 'r1', provider: 'local' },
    actionId: 'action_1',
    signal: new AbortController().signal,
    backend: testBackend({ projectOpen: async () => ({ revision: 1, document: canvas(node as never) }) }),
  } as MethodCall;
  const stop = named('workflow.interrupt');
  assert.equal(await stop.isAskedHere!({}, call), true);
  const { targets } = await stop.preview!({}, call);
  assert.deepEqual(targets, [{ id: 'flow', title: 'A long film' }]);
  // The order matters: the same question is answered with true before this call and with false
  // after it, because the run is now the agent's own.
  await named('workflow.queue').execute({ parametersConfirmed: true }, call);
  assert.equal(await stop.isAskedHere!({}, call), false);
});

/**
 * The whole sentence is expected among the targets, so a shortened text would fail the test.
 */
const NOTE = 'A boat in a storm, far out at sea, as seen from the lighthouse';

test('whoever lets a workflow run reads what it makes something of, and nothing else is run', async () => {
  const editors = (text: string) => ({
    list: () => [{ nodeId: 'flow' }] as never,
    onChanged: () => () => {},
    // The prompt mixes a text with a sampler name, a number and links between nodes. Of all these
    // only the text, "boat", is expected among the targets.
    executeAsync: async () => ({
      ok: true as const,
      data: {
        apiPrompt: {
          3: { class_type: 'KSampler', inputs: { sampler_name: 'euler', positive: ['6', 0], steps: 20 } },
          6: { class_type: 'CLIPTextEncode', inputs: { text, clip: ['4', 1] } },
        },
      },
    }),
  });
  const asked = async (text: string, note: string) => {
    const flow = { ...textNode('flow'), type: 'file', data: { title: 'Posters' } };
    // This edge leads from the note into the workflow, which makes the note part of what is shown.
    const edges = [{ id: 'edge', sourceNodeId: 'note', targetNodeId: 'flow' }];
    const document = { ...canvas(flow, textNode('note', { title: 'Note', text: note })), edges };
    const call = {
      place: { projectId: 'film', canvasId: 'film' },
      signal: new AbortController().signal,
      backend: testBackend({ projectOpen: async () => ({ revision: 1, document }) }),
    } as unknown as MethodCall;
    const method = createWorkflowMethods(editors(text)).find(
      ({ declaration }) => declaration.method === 'workflow.queue',
    )!;
    return method.preview!({ parametersConfirmed: true }, call);
  };
  const { targets = [], documentHash } = await asked('boat', NOTE);
  assert.deepEqual(
    targets.map(({ title }) => title),
    ['Posters', 'boat', `Note: ${NOTE}`],
  );
  // Unchanged content has to give the same hash again, or the comparisons below would prove
  // nothing.
  assert.equal((await asked('boat', NOTE)).documentHash, documentHash);
  // Each pair changes one thing, the text in the workflow or the note that leads into it, and
  // either must change the hash.
  for (const [text, note] of [
    ['passport', NOTE],
    ['boat', 'My diary'],
  ] as const)
    assert.notEqual((await asked(text, note)).documentHash, documentHash);
});
