/*
 * Checks the job runner against a small server in memory that hands out each job once and keeps
 * the receipts. The same work is announced in several ways at once, and the test then looks at
 * what was executed and what was told back. At the end it stops the runner and sees that nothing
 * more is begun.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { RemoteNodeActionCommand } from '../../../config/contracts/remote/remote-node-actions.ts';
import { createRemoteNodeJobs } from './remote-node-jobs.ts';

const COMMAND: RemoteNodeActionCommand = { projectId: 'a', nodeId: 'n', action: 'generate' };

/** A server with these jobs, each for the first who claims it. */
function server(waiting: Record<string, RemoteNodeActionCommand>) {
  const receipts: unknown[] = [];
  const send = async (_path: string, { method, body }: { method: string; body?: string }) => {
    if (method === 'GET') return Response.json({ ids: Object.keys(waiting) });
    const { id, lease, receipt } = JSON.parse(body!);
    if (receipt) {
      receipts.push([id, lease, receipt]);
      return Response.json({ ok: true });
    }
    const command = waiting[id];
    // Deleted before anything is awaited, so a second claim of the same id gets a null job.
    delete waiting[id];
    return Response.json({ job: command ? { command, lease: `lease-${id}` } : null });
  };
  return { send, receipts };
}

test('each job is done once, however often it is announced, and its failure is told', async () => {
  const { send, receipts } = server({ one: COMMAND, two: { ...COMMAND, action: 'promote' } });
  const done: string[] = [];
  const jobs = createRemoteNodeJobs({
    send,
    async execute({ action }) {
      done.push(action);
      if (action === 'promote') throw new Error('remote_asset_not_saved');
      return 7;
    },
  });
  // The first call claims 'one' at once, the second finds it in flight, catchUp is left with
  // 'two', and 'gone' gets no job.
  await Promise.all([jobs.take('one'), jobs.take('one'), jobs.catchUp(), jobs.take('gone')]);
  assert.deepEqual(done.toSorted(), ['generate', 'promote']);
  assert.partialDeepStrictEqual(receipts.toSorted(), [
    ['one', 'lease-one', { ok: true, value: 7 }],
    ['two', 'lease-two', { ok: false, error: '该节点的资产未保存。' }],
  ]);
  jobs.stop();
  // After stop this returns before it asks the server.
  await jobs.take('later');
  assert.equal(done.length, 2);
});
