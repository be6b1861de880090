/*
 * Runs the plug-in queue against a canvas that only keeps a revision and a backend that answers
 * after a short wait. It follows three endings through the same path: success, a refusal by the
 * service, and no answer at all. All failures are told to the user, but only the last kind makes a
 * later flush fail as well.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { callerText, type Failure, failure } from '../../../config/contracts/failure.ts';
import { testBackend } from '../../backend/test-backend.ts';
import type { CanvasStore } from '../../model/canvas-store.ts';
import { flushPersistenceScope, hasExitGuard } from '../../persistence/persistence-registry.ts';
import { createPluginNodes } from './plugin-nodes.ts';

test('plug-ins come onto the canvas one after the other, and only an unknown end is told again', async (t) => {
  let revision = 4;
  const told: string[] = [];
  const seen: string[] = [];
  let fault: Error | undefined;
  const canvas = {
    projectId: 'film',
    getState: () => ({ status: 'ready' }),
    async writeInStore(write: (basis: object) => Promise<{ ok: boolean; revision: number }>) {
      // The basis is read when the write begins, so a queued write sees the revision that the one
      // before it left.
      const answer = await write({ projectId: 'film', canvasId: 'one', expectedRevision: revision });
      // A refusal leaves the revision as it was.
      if (!answer.ok) throw failure('plugin_disabled');
      revision = answer.revision;
      return answer;
    },
  } as unknown as CanvasStore;
  const backend = testBackend({
    async pluginInstantiate({ pluginId, expectedRevision }: { pluginId: string; expectedRevision: number }) {
      seen.push(`${pluginId} ${expectedRevision}`);
      // The wait gives a second request time to overlap; without the queue both would be sent with
      // revision 4.
      await new Promise((resolve) => setTimeout(resolve, 5));
      if (fault) throw fault;
      if (pluginId === 'off') return { ok: false, error: 'plugin_disabled' };
      return { ok: true, revision: expectedRevision + 1, nodeId: `node-${pluginId}` };
    },
  });
  const nodes = createPluginNodes(canvas, backend, ({ code, values }: Failure) =>
    told.push([code, values.reason && callerText(values.reason as Failure)].join(' ')),
  );
  t.after(nodes.dispose);
  const add = (pluginId: string) => nodes.handleInstantiatePlugin(pluginId, { x: 0, y: 0 }, []);
  const flush = () => flushPersistenceScope({ projectId: 'film' });

  const both = Promise.all([add('clip'), add('stage')]);
  // The guard is registered before the first await, so it is there as soon as add has been called.
  assert.ok(hasExitGuard(), 'a window does not close meanwhile');
  await flush();
  // The first write goes out on 4 and is answered with 5, which the second one then uses.
  assert.deepEqual(seen, ['clip 4', 'stage 5']);
  assert.deepEqual(await both, [{ nodeId: 'node-clip' }, { nodeId: 'node-stage' }]);

  assert.equal(await add('off'), undefined);
  // A refusal is a known end: nothing was stored, so this flush resolves.
  await flush();
  // This code is one of the two that the queue counts as unanswered.
  fault = new Error('local_backend_unreachable');
  assert.equal(await add('clip'), undefined);
  assert.deepEqual(told, [
    'plugin_instantiation_failed plugin_disabled',
    'plugin_instantiation_failed local_backend_unreachable',
  ]);
  // The same error comes out that the backend threw.
  await assert.rejects(flush(), fault);
  // The flush before has used the failure up, so this one resolves.
  await flush();
  assert.equal(hasExitGuard(), false);
});
