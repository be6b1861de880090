// Real processes, journals on disk, and a program that is killed in the middle of its work.
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { until } from '../../journeys/until.ts';
import { startChild } from '../processes/child-process.ts';
import { freePort } from '../processes/free-port.ts';
import { isProcessAlive } from '../processes/process-alive.ts';
import {
  inferenceJournalFile,
  openInferenceJournal,
  readLocalInferenceJournal,
} from './inference-journal.ts';
import { adapterRunsLocally } from './inference-task.ts';
import { createLocalInferenceActivity } from './local-inference.ts';
import { startForsakenInference } from './test-inference.ts';

/**
 * Holds the roots of all tests, so that one removal at the end clears every journal.
 */
const folder = mkdtempSync(join(tmpdir(), 'fabrio-inference-'));
after(() => rmSync(folder, { recursive: true }));
const newRoot = () => mkdtempSync(join(folder, 'root-'));
/**
 * A snapshot leaves out finished tasks, so an empty list here means that everything has settled,
 * not that nothing ever ran.
 */
const statuses = (activity: ReturnType<typeof createLocalInferenceActivity>) =>
  activity.snapshot().tasks.map(({ status }) => status);

test('a task lasts until its processes have ended, each bound to the task that started it', async () => {
  const activity = createLocalInferenceActivity();
  const root = newRoot();
  activity.configure(root, 'bridge');
  // The pause before bindProcess lets the two runs overlap. The child must then find its task
  // through the async scope of its own run; going by the task begun last would bind both to 'two'.
  const start = async (label: string) => {
    const child = startChild('sleep', ['60'], { stdio: 'ignore' });
    await activity.run({ label, kind: 'image' }, async () => {
      await sleep(1);
      activity.bindProcess(child.process);
    });
    return child;
  };
  const [first, second] = await Promise.all([start('one'), start('two')]);
  // Both runs have returned, yet their processes are open. So finish only noted 'succeeded' as
  // pendingTerminal, and the tasks stay in the snapshot until 'close' arrives.
  assert.deepEqual(
    activity.snapshot().tasks.map(({ processes, pendingTerminal }) => [processes?.[0]?.pid, pendingTerminal]),
    [
      [first.process.pid, 'succeeded'],
      [second.process.pid, 'succeeded'],
    ],
  );
  // The wait for 'close' is set up before stop is called, so the event can't be missed. The
  // listener of bindProcess was added earlier and runs first, so the task has settled by the time
  // this resolves.
  await Promise.all([once(first.process, 'close'), first.stop()]);
  assert.deepEqual(
    activity.snapshot().tasks.map(({ label }) => label),
    ['two'],
  );
  assert.equal(readLocalInferenceJournal(root, 'bridge')?.tasks[0]?.label, 'two');
  await Promise.all([once(second.process, 'close'), second.stop()]);
  assert.equal(activity.hasForegroundWork(), false);
  // Outside of run there is no current task, so this must return quietly and bind nothing.
  activity.bindProcess(first.process);
});

test('how a run ends is what is known of it', async () => {
  const fails = (name: string, message: string) => async () => {
    throw Object.assign(new Error(message), { name });
  };
  // The last column is what stays in the snapshot. An answer with ok false settles as failed,
  // without an exception. 'fetch failed' leaves doubt only for loopback-http, where a separate
  // server may still be working; the same error from stdio-json is a plain failure. An AbortError
  // is in doubt by its name alone, while 'refused' matches none of the patterns for a lost
  // connection.
  const cases: [route: string, work: () => Promise<unknown>, left: string[]][] = [
    ['stdio-json', async () => ({ ok: false }), []],
    ['stdio-json', fails('Error', 'fetch failed'), []],
    ['loopback-http', fails('Error', 'fetch failed'), ['outcome-unknown']],
    ['loopback-http', fails('AbortError', 'stopped'), ['outcome-unknown']],
    ['loopback-http', fails('Error', 'refused'), []],
  ];
  for (const [route, work, left] of cases) {
    const activity = createLocalInferenceActivity();
    // run passes on what the work threw; only the state left behind matters here.
    await activity.run({ route }, work).catch(() => {});
    assert.deepEqual(statuses(activity), left);
  }
  const activity = createLocalInferenceActivity();
  const { ready, release } = activity.reserveDispatch();
  await ready;
  assert.equal(activity.hasForegroundWork(), true);
  // The second release must not count. Otherwise reservations would drop to -1, and the next
  // reservation would bring it to 0 and go unseen by hasForegroundWork.
  for (const _ of [1, 2]) release();
  assert.equal(activity.hasForegroundWork(), false);
  activity.begin({ taskId: 'a' });
  // Task 'a' is still unfinished, so run may not share its entry and appends a colon and a random
  // id.
  await activity.run({ taskId: 'a' }, (taskId) => assert.match(taskId, /^a:/));
  // The status is checked before the task is looked up, so a wrong one throws whatever state the
  // task is in.
  assert.throws(() => activity.finish('a', 'running' as never), /local_inference_terminal_required/);
});

test('what is made stays made when the list of tasks can’t be written any more', async () => {
  const activity = createLocalInferenceActivity();
  const root = newRoot();
  activity.configure(root, 'bridge');
  const journal = inferenceJournalFile(root, 'bridge');
  const result = await activity.run({ label: 'one' }, async () => {
    // An ordinary file takes the place of the journal's folder, so each later write fails. The
    // write in begin had already succeeded; the one in finish fails, is logged, and must not cost
    // the caller its result.
    rmSync(dirname(journal), { recursive: true });
    writeFileSync(dirname(journal), '');
    return 'a picture';
  });
  assert.deepEqual([result, statuses(activity)], ['a picture', []]);
  let isEnded = false;
  // This handler ends the work but never calls finish, so after the cancel the task stays at
  // 'cancelling' until finish is called below.
  const taskId = activity.begin({ label: 'fills the disk' }, () => {
    isEnded = true;
  });
  await activity.cancel(taskId);
  assert.deepEqual([isEnded, statuses(activity)], [true, ['cancelling']]);
  activity.finish(taskId, 'cancelled');
  assert.equal(activity.hasForegroundWork(), false);
});

test('what is told again is not written again', async () => {
  const activity = createLocalInferenceActivity();
  const root = newRoot();
  activity.configure(root, 'bridge');
  const taskId = activity.begin({ label: 'a run' });
  activity.update(taskId, { status: 'running', label: 'a run' });
  const { observedAt } = readLocalInferenceJournal(root, 'bridge')!;
  // Lets the clock move on, so that a needless second write would show as a later observedAt.
  await sleep(5);
  activity.update(taskId, { status: 'running', label: 'a run' });
  assert.equal(readLocalInferenceJournal(root, 'bridge')?.observedAt, observedAt);
  // A changed status is no mere progress, so it is written at once and not after the delay of a
  // second.
  activity.update(taskId, { status: 'unknown' });
  assert.notEqual(readLocalInferenceJournal(root, 'bridge')?.observedAt, observedAt);
});

test('a cancel ends once, and a failed one changes nothing', async () => {
  const activity = createLocalInferenceActivity();
  const { promise, reject } = Promise.withResolvers<void>();
  // The handler hangs on a promise that the test controls. The first cancel sets 'cancelling'
  // before it waits, so the second finds that status and answers without calling the handler
  // again.
  activity.begin({ taskId: 'a' }, () => promise);
  const first = activity.cancel('a');
  assert.deepEqual(await activity.cancel('a'), { ok: true, pending: true });
  reject(new Error('no'));
  await assert.rejects(first, /no/);
  // The rejected handler puts the status back from 'cancelling' to 'running', so that the task can
  // be cancelled again.
  assert.deepEqual(statuses(activity), ['running']);
  // Since 'a' is unfinished, begin starts nothing new and only swaps the cancel handler. This one
  // finishes the task within the cancel, hence pending is false; the next cancel finds it settled.
  activity.begin({ taskId: 'a' }, () => activity.finish('a', 'cancelled'));
  assert.deepEqual(await activity.cancel('a'), { ok: true, pending: false });
  assert.deepEqual(await activity.cancel('a'), { ok: true, alreadySettled: true });
  activity.begin({ taskId: 'b' });
  assert.equal((await activity.cancel('b')).ok, false);
});

test('what a killed program left at work is found, and ended with all that it started', async () => {
  const root = newRoot();
  const left = await startForsakenInference(root, 'bridge');
  assert.deepEqual(left.map(isProcessAlive), [true, true]);
  const activity = createLocalInferenceActivity();
  activity.configure(root, 'bridge');
  // The recorded work is still alive, so reconciling must leave the task in doubt and not settle
  // it as failed.
  await activity.reconcile();
  const [task] = activity.snapshot().tasks;
  assert.deepEqual([task?.status, task?.canCancel, task?.observationLost], ['outcome-unknown', true, true]);
  assert.deepEqual(await activity.cancel(task!.taskId), { ok: true, pending: false });
  assert.deepEqual(left.map(isProcessAlive), [false, false]);
});

test('a process that has got the id of an ended one is left alone', async () => {
  const root = newRoot();
  const stranger = spawn('sleep', ['60'], { detached: true, stdio: 'ignore' });
  const journal = inferenceJournalFile(root, 'bridge');
  mkdirSync(dirname(journal), { recursive: true });
  // The id belongs to a living process, but the recorded creation does not fit it, so the task's
  // own process counts as ended. Without a creation, as in the second entry, a living id proves
  // nothing either way.
  const task = { status: 'running', processes: [{ pid: stranger.pid, creation: '1', ended: false }] };
  const unnamed = { status: 'running', processes: [{ pid: stranger.pid, ended: false }] };
  const tasks = [
    { taskId: 'a', ...task },
    { taskId: 'b', ...unnamed },
  ];
  writeFileSync(journal, JSON.stringify({ instanceId: 'x', observedAt: 1, tasks }));
  const activity = createLocalInferenceActivity();
  activity.configure(root, 'bridge');
  assert.deepEqual(await activity.cancel('a'), { ok: true, pending: false });
  await activity.reconcile();
  assert.deepEqual(statuses(activity), ['outcome-unknown'], 'nobody knows whose it is');
  // No process of 'b' can be shown to be its own, so none is stopped; the task is merely taken off
  // the list.
  assert.deepEqual(await activity.cancel('b'), { ok: true, pending: false });
  assert.ok(isProcessAlive(stranger.pid!));
  stranger.kill('SIGKILL');
});

test('work that nobody can be at any more has failed; what may still go on can be taken off the list', async () => {
  const model = createServer().listen(0, '127.0.0.1');
  await once(model, 'listening');
  const at = (port: number) => ({ route: 'loopback-http', endpoint: `http://127.0.0.1:${port}/generate` });
  const [there, gone] = [at((model.address() as AddressInfo).port), at(await freePort())];
  const root = newRoot();
  // Stands for a program that ended mid-work: its tasks are begun and never finished, so the
  // journal still lists them for the next activity.
  const killed = createLocalInferenceActivity();
  killed.configure(root, 'bridge');
  // Has neither a process nor a server of its own, so once restored it can only have ended with
  // its program.
  killed.begin({ taskId: 'within', route: 'native-local-inference' });
  killed.begin({ taskId: 'gone', ...gone });
  killed.begin({ taskId: 'there', ...there });

  const activity = createLocalInferenceActivity();
  activity.configure(root, 'bridge');
  const lost = async () => {
    throw new Error('fetch failed');
  };
  for (const details of [gone, there]) await assert.rejects(activity.run(details, lost));
  await activity.reconcile();
  // Runs that lost their server settle in the background after they have thrown, so the test has
  // to wait. Of five tasks, the two at the listening port remain: one restored, one lost here.
  await until(() => activity.snapshot().tasks.length <= 2, 'the end of other tasks');
  const { tasks } = activity.snapshot();
  assert.deepEqual(
    tasks.map(({ endpoint, canCancel }) => [endpoint, canCancel]),
    [
      [there.endpoint, true],
      [there.endpoint, true],
    ],
  );
  for (const { taskId } of tasks)
    assert.deepEqual(await activity.cancel(taskId), { ok: true, pending: false });
  assert.equal(activity.hasForegroundWork(), false);
  model.close();
});

test('a damaged list of tasks is kept aside', () => {
  const root = newRoot();
  const journal = inferenceJournalFile(root, 'bridge');
  mkdirSync(dirname(journal), { recursive: true });
  // An empty file is not valid JSON, so it counts as damaged and not as an empty list.
  writeFileSync(journal, '');
  const unreadable = { message: 'local_inference_journal_unreadable' };
  assert.throws(() => createLocalInferenceActivity().configure(root, 'bridge'), unreadable);
  assert.equal(readLocalInferenceJournal(root, 'bridge'), null);
  const activity = createLocalInferenceActivity();
  // Unlike configure alone, which throws, this moves the damaged file out of the way and goes on.
  // The folder therefore holds two files at the end: the one set aside and the new journal.
  openInferenceJournal(activity, root, 'bridge');
  assert.equal(existsSync(journal), false);
  activity.begin({ taskId: 'a' });
  assert.match(readFileSync(journal, 'utf8'), /"taskId":"a"/);
  assert.equal(readdirSync(dirname(journal)).length, 2);
});

test('an adapter runs here when its worker or its server is on this machine', () => {
  const http = (endpoint: string) => ({ transport: 'loopback-http', endpoint });
  // Each false row breaks one condition: 'describe' generates nothing, 'text' is no media kind,
  // https is not accepted even on loopback, media.test is another host, and '?' does not parse as
  // a URL.
  const cases: [kind: string, runtime: object, action: string, runsHere: boolean][] = [
    ['image', { transport: 'stdio-json' }, 'generate', true],
    ['image', { transport: 'stdio-json' }, 'describe', false],
    ['text', { transport: 'stdio-json' }, 'generate', false],
    ['audio', http('http://[::1]:9000'), 'voice-change', true],
    ['audio', http('https://127.0.0.1:9000'), 'generate', false],
    ['audio', http('http://media.test'), 'generate', false],
    ['audio', http('?'), 'generate', false],
  ];
  for (const [kind, runtime, action, runsHere] of cases) {
    assert.equal(adapterRunsLocally({ kind, runtime }, action), runsHere);
  }
});
