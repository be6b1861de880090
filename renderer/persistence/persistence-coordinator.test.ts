/*
 * Runs the coordinator and the real registry against a fake host that records replies and progress
 * labels. The registry keeps its state at module level, so what a test registers would reach the
 * next one; helpers push their undo functions on a shared stack that is emptied after each test.
 * The cases follow a preparation from drafts to reply, its repeated passes, its refusals, and the
 * flush of a single scope, which needs no coordinator.
 */
import assert from 'node:assert/strict';
import { afterEach, test } from 'node:test';
import { humanMessage } from '../../config/contracts/messages/human-message.ts';
import type { WorkspacePersistenceReply } from '../../config/contracts/window-persistence.ts';
import { createWorkspacePersistenceCoordinator } from './persistence-coordinator.ts';
import {
  flushPersistenceScope,
  isPersistencePreparing,
  type PersistenceParticipant,
  registerExitGuard,
  registerPersistenceParticipant,
} from './persistence-registry.ts';

const undo: (() => void)[] = [];
afterEach(() => {
  // Last in, first out: a coordinator made after its participants is disposed before they leave,
  // so a preparation still open can cancel them.
  while (undo.length) undo.pop()?.();
});

const participate = (participant: Partial<PersistenceParticipant>) =>
  undo.push(registerPersistenceParticipant({ scope: { projectId: 'p' }, ...participant }));

/**
 * `drains` lists what successive drains say they waited for; once it is used up they answer 0. The
 * accepted revision stays at 1, so here a positive drain is what asks for another pass by the
 * host's side.
 */
function window(options: { drains?: number[] } = {}) {
  const replies: WorkspacePersistenceReply[] = [];
  const progress: string[] = [];
  const drains = options.drains ?? [];
  const coordinator = createWorkspacePersistenceCoordinator({
    reply: (reply) => replies.push(reply),
    progress: (reply) => progress.push(reply.waitingFor ?? ''),
    flush: async () => {},
    // With `hostHandlesFailure` set, a failure travels in the reply, and a call of this fails the
    // test.
    notify: () => assert.fail('the host tells the user'),
    hostHandlesFailure: true,
    drainAcceptedInvocations: async () => ({ waitedFor: drains.shift() ?? 0, acceptedRevision: 1 }),
  });
  undo.push(coordinator.dispose);
  const prepare = (more = {}) =>
    coordinator.prepare({ token: 't', windowId: 1, reason: 'window-close', ...more });
  return { coordinator, replies, progress, prepare };
}

test('drafts are committed before queues are written, and the input stays blocked until the host answers', async () => {
  const steps: string[] = [];
  participate({
    prepare: async () => void steps.push('prepare'),
    checkpoint: () => steps.push('checkpoint'),
    flush: async () => void steps.push('flush'),
    cancel: () => steps.push('cancel'),
  });
  const { replies, prepare, coordinator } = window();
  await prepare();
  // One pass saves twice because the host offers a drain, while `prepare` runs once before the
  // passes.
  assert.deepEqual(steps, ['prepare', 'checkpoint', 'flush', 'checkpoint', 'flush']);
  assert.deepEqual(replies, [{ token: 't', ok: true }]);
  assert.ok(isPersistencePreparing());
  coordinator.complete({ token: 't', committed: false });
  assert.ok(!isPersistencePreparing());
  assert.equal(steps.at(-1), 'cancel');
});

test('tells each step in words that the host accepts, whatever the editors call themselves', async () => {
  // The first label is one that `humanMessage` would replace; the coordinator has to send its own
  // queue label instead.
  participate({ label: '导出 50%', prepare: () => {}, flush: () => {} });
  participate({ label: '文稿', flush: () => {} });
  const { progress, prepare } = window();
  await prepare();
  assert.deepEqual(
    progress.filter((label) => humanMessage(label, '') !== label),
    [],
  );
  assert.ok(progress.includes('文稿'));
  assert.equal(progress.at(-1), '窗口保存回执');
});

test('saves again while calls were still arriving', async () => {
  let flushes = 0;
  participate({ flush: async () => void flushes++ });
  const { replies, prepare } = window({ drains: [1] });
  await prepare();
  // The first pass drains 1, 0 and 0, a sum above 0, so a second pass follows: two passes with two
  // flushes each make 4.
  assert.equal(flushes, 4);
  assert.equal(replies.at(-1)?.ok, true);
});

test('refuses with the reason a person can read, and lets the window go on', async () => {
  const release = registerExitGuard('window_work_under_way');
  const guarded = window();
  let isStored = false;
  participate({
    dirty: () => !isStored,
    async flush() {
      isStored = true;
    },
  });
  await guarded.prepare({ phase: 'inspect' });
  // The guard still makes the window dirty after the flush, hence `dirty: true` in the first
  // reply.
  assert.ok(isStored, 'who quits all the same loses no edit');
  await guarded.prepare();
  assert.deepEqual(guarded.replies, [
    { token: 't', ok: true, dirty: true },
    {
      token: 't',
      ok: false,
      error: '操作仍在进行，请完成后重试退出。',
      reason: { code: 'window_work_under_way', values: {} },
    },
  ]);
  release();

  participate({ flush: () => Promise.reject(new Error('写入 C:\\a 失败')) });
  const failing = window();
  await failing.prepare();
  // The error text with its path is held back, and the general sentence goes out.
  assert.equal(failing.replies[0]?.error, '未能确认工作区更改已保存。');
  assert.ok(!isPersistencePreparing());
});

test('a flush of one resource leaves the others alone', async () => {
  const flushed: string[] = [];
  for (const resource of ['a', 'b']) {
    participate({ scope: { projectId: 'p', resource }, flush: async () => void flushed.push(resource) });
  }
  await flushPersistenceScope({ projectId: 'p', resource: 'b' });
  // No participant belongs to `q`, so this adds nothing.
  await flushPersistenceScope({ projectId: 'q' });
  assert.deepEqual(flushed, ['b']);
});

test('who has closed while others were saving is not asked any more', async () => {
  let leave = () => {};
  participate({ flush: () => leave() });
  // Assigned after the first participant exists, whose flush calls it through the variable.
  // Participants are flushed in the order they registered, so this one is gone before its turn.
  leave = registerPersistenceParticipant({
    scope: { projectId: 'p' },
    flush: () => assert.fail('it is gone'),
  });
  await flushPersistenceScope({ projectId: 'p' });
});
