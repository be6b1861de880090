/*
 * Checks that a trial which is refused asks for the connector list again and goes on with the tool
 * its server calls harmless.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { testBackend } from '../../../../backend/test-backend.ts';
import { triedConnector } from './connector-trial.ts';

test('a connection is tried by what its server calls harmless, where a file had said otherwise', async () => {
  const named = (mutates: boolean) =>
    ({ id: 'notes', methods: [{ name: 'write_note', mutates }, { name: 'echo' }] }) as never;
  const called: string[] = [];
  const backend = testBackend({
    connectorList: async () => ({ connectors: [named(true)] }),
    connectorInvoke: async ({ method }: { method: string }) => {
      called.push(method);
      if (method !== 'echo') throw new Error('connector_approval_required');
      return { ok: true };
    },
  });
  // The caller's copy calls write_note harmless, so it is tried and refused; the list then marks
  // it as mutating, which leaves echo.
  assert.equal((await triedConnector(backend, named(false))).state, 'success');
  assert.deepEqual(called, ['write_note', 'echo']);
});
