/*
 * Drives the worker-backed project store manager from outside, each test on a temporary folder of
 * its own. openManager makes the folder and registers the cleanup, so a test creates its projects
 * first and then checks answers, events and worker state through the same manager. What needs a
 * second process is written as a module: managerIn supplies its opening lines, run executes it and
 * hands back its output. The cases cover crossing calls, edits from two processes, a worker's
 * death, event order, errors, closing and resuming, and the release of idle projects.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import workerThreads, { Worker } from 'node:worker_threads';
import type { ProjectChangeEvent } from '../../../config/contracts/project-answers.ts';
import { until } from '../../../journeys/until.ts';
import { canvas, textNode } from '../database/test-project.ts';
import { createProjectFileLock } from '../projects/project-lock.ts';
import { createWorkerProjectStoreManager } from './worker-manager.ts';

/**
 * Edits that each of the two processes makes. The default of 30 leads to revision 1 + 2 * 30 = 61.
 */
const EDITS = Number(process.env.FABRIO_TEST_EDITS ?? 30);

function openManager(context: TestContext, options?: { idleMs?: number }) {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-worker-'));
  const manager = createWorkerProjectStoreManager(root, options);
  // The manager closes before its folder goes, since close waits for the calls in flight and ends
  // the worker. A test that has closed it already just gets the result of that close again.
  context.after(async () => {
    await manager.close();
    rmSync(root, { recursive: true, force: true });
  });
  return { root, manager };
}

/**
 * The path ending in "-" appends to the node list, so patches made from different revisions never
 * depend on a position.
 */
const addNode = (expectedRevision: number, id: string) => ({
  expectedRevision,
  patch: [{ op: 'add' as const, path: '/nodes/-', value: textNode(id) }],
});

/** Runs a module in a process of its own and answers what it printed. */
async function run(root: string, code: string): Promise<string> {
  // The random name keeps two runs in one root apart. The .mjs ending makes Node read the file as
  // an ES module, which its import and top-level await need.
  const script = join(root, `.script-${randomUUID()}.mjs`);
  writeFileSync(script, code);
  const child = spawn(process.execPath, [script], { stdio: ['ignore', 'pipe', 'inherit'] });
  // Reading starts before the wait: "close" comes only once the output stream has ended, and a
  // full pipe that nobody reads would hold the child up.
  const output = child.stdout.setEncoding('utf8').toArray();
  const [exitCode] = await once(child, 'close');
  assert.equal(exitCode, 0);
  return (await output).join('');
}

/**
 * The import is an absolute URL because the script lies in the temporary folder. JSON.stringify
 * turns the values into literals, so backslashes or quotes in a path stay intact.
 */
const managerIn = (root: string, options = {}) => `
  import { createWorkerProjectStoreManager } from '${new URL('./worker-manager.ts', import.meta.url)}';
  const manager = createWorkerProjectStoreManager(${JSON.stringify(root)}, ${JSON.stringify(options)});`;

// Each title equals its project id, so an answer that reached the wrong caller shows as a
// mismatch.
test('answers that cross each other bring each its own canvas', async (context) => {
  const { manager } = openManager(context);
  const projects = ['film', 'clip', 'play'];
  const told: unknown[] = [];
  manager.onChanged(({ projectId, document }) => told.push([projectId, document?.title]));
  for (const id of projects) await manager.createProject(id, { ...canvas(), title: id });
  const answers = await Promise.all(
    Array.from({ length: 60 }, async (_, index) => {
      // Of 60 calls each project gets 20, half of them patches. Index 7 opens "clip", index 8
      // patches "play".
      const projectId = projects[index % 3]!;
      if (index % 2) return [projectId, (await manager.openProject(projectId)).document.title];
      // Other patches may land between this read and the write. A refusal is therefore a normal
      // outcome here, and its current document is checked instead.
      const { revision } = await manager.openProject(projectId);
      const answer = await manager.canonicalPatch(projectId, addNode(revision, `n${index}`));
      return [projectId, answer.ok ? answer.document.title : answer.current.document.title];
    }),
  );
  for (const [projectId, title] of [...answers, ...(told as string[][])]) assert.equal(title, projectId);
});

test('two processes edit one project and neither loses an edit', async (context) => {
  const { root, manager } = openManager(context);
  await manager.createProject('film', canvas());
  // A refused edit is tried again with the same id at the revision that the answer names; only an
  // accepted one moves the counter on.
  const editor = (name: string) => `${managerIn(root)}
    let { revision } = await manager.openProject('film');
    for (let edit = 0; edit < ${EDITS}; ) {
      const value = { id: '${name}' + edit, type: 'text', position: { x: 0, y: 0 }, size: { width: 1, height: 1 }, data: { title: '', text: '' } };
      const answer = await manager.canonicalPatch('film', {
        expectedRevision: revision, patch: [{ op: 'add', path: '/nodes/-', value }] });
      revision = answer.ok ? answer.revision : answer.current.revision;
      if (answer.ok) edit += 1;
    }`;
  await Promise.all([run(root, editor('a')), run(root, editor('b'))]);
  const { revision, document } = await manager.openProject('film');
  // Creation is revision 1 and each accepted edit adds one. This manager wrote revision 1 before
  // the others began, so it must also take up what they wrote since.
  assert.equal(revision, 1 + 2 * EDITS);
  // Counting distinct ids shows an edit that was overwritten even if the revision is right.
  assert.equal(new Set(document.nodes.map(({ id }) => id)).size, 2 * EDITS);
  assert.equal((await manager.diagnostics('film')).ledgerEntries, 1 + 2 * EDITS);
});

test('a worker that dies fails its calls and leaves no lock behind', async (context) => {
  const workers: Worker[] = [];
  // Records each worker so that the test can end one from outside. The replacement has to be in
  // place before the first call, because the manager starts its worker only then.
  workerThreads.Worker = class extends Worker {
    constructor(...args: ConstructorParameters<typeof Worker>) {
      super(...args);
      workers.push(this);
    }
  };
  // Carries the replaced property over to named imports of the built-in module.
  syncBuiltinESMExports();
  const { root, manager } = openManager(context);
  await manager.createProject('a', canvas());
  await manager.createProject('b', canvas());
  // This thread holds "b", so the move below can't finish before the worker is ended.
  const release = await createProjectFileLock(root).acquire(['b']);
  // The first call holds "a" while it waits for "b", the second waits behind it.
  const calls = [manager.moveProject('a', 'b'), manager.openProject('a')];
  // Attached before the worker ends, so that no rejection goes unhandled.
  const settled = Promise.allSettled(calls);
  // One marker is the test's own for "b", the other the worker's for "a".
  await until(() => markers(root).length >= 2, 'both calls at work');
  await workers[0]!.terminate();
  for (const call of await settled) {
    assert.equal(call.status === 'rejected' && call.reason.message, 'project_repository_worker_exited:1');
  }
  // Only the marker for "b" is left, which this test still holds.
  assert.equal(markers(root).length, 1);
  release();
  // The move left no trace in "a", and this call started the second worker.
  assert.equal((await manager.openProject('a')).revision, 1);
  assert.deepEqual(manager.workerState(), { generation: 2, running: true });
});

function markers(root: string): string[] {
  return readdirSync(join(root, '.locks')).filter((name) => name.endsWith('.lock'));
}

test('one event for each write, in order and before its answer, with the document at its revision', async (context) => {
  const { manager } = openManager(context);
  await manager.createProject('film', canvas());
  const events: ProjectChangeEvent[] = [];
  // Registered first, so the listener after it gets its events only if this error is contained.
  manager.onChanged(() => {
    throw new Error('a window went away');
  });
  const stop = manager.onChanged((event) => events.push(event));
  for (let revision = 1; revision <= 3; revision += 1) {
    const answer = await manager.canonicalPatch('film', addNode(revision, `n${revision}`));
    // Checked straight after the answer, so an event that came later would fail here.
    assert.equal(answer.ok && events.at(-1)?.revision, revision + 1);
  }
  // The project stands at revision 4, so a patch based on 1 is refused and must add no event.
  assert.equal((await manager.canonicalPatch('film', addNode(1, 'stale'))).ok, false);
  assert.deepEqual(
    events.map(({ kind, canvasId, revision, document }) => [
      kind,
      canvasId,
      revision,
      document?.nodes.length,
    ]),
    [
      ['document', 'film', 2, 1],
      ['document', 'film', 3, 2],
      ['document', 'film', 4, 3],
    ],
  );
  stop();
  await manager.updateProjectMetadata('film', { displayName: '新片', expectedRevision: 4 });
  assert.equal(events.length, 3);
});

test('what fails in the worker fails outside with its code', async (context) => {
  const { root, manager } = openManager(context);
  // A plain file where the lock folder belongs makes the open fail with a real system error inside
  // the worker.
  writeFileSync(join(root, '.locks'), '');
  await assert.rejects(manager.openProject('film'), { code: 'ENOTDIR', message: /^ENOTDIR: / });
});

test('a manager that was closed for a moment goes on, with its listeners', async (context) => {
  const { manager } = openManager(context);
  await manager.createProject('film', canvas());
  let events = 0;
  manager.onChanged(() => {
    events += 1;
  });
  assert.deepEqual(await manager.close({ recoverable: true }), { closed: true });
  // A recoverable close refuses calls too, until resume.
  await assert.rejects(manager.openProject('film'), /^Error: project_repository_closed$/);
  // The close has settled, so there is no worker left to end.
  assert.deepEqual(await manager.abortClose(), { stopped: true });
  assert.deepEqual(await manager.resume(), { resumed: true });
  assert.equal((await manager.canonicalPatch('film', addNode(1, 'n'))).ok, true);
  // The listener outlived the first worker: the patch ran on a new one.
  assert.equal(events, 1);
  await manager.close();
  await assert.rejects(manager.resume(), /^Error: project_repository_resume_not_allowed$/);
});

test('after the last release the worker ends and the process with it', async (context) => {
  const { root, manager } = openManager(context);
  await manager.createProject('film', canvas());
  // The script never closes its manager, so run returns only if the idle worker doesn't keep the
  // process alive.
  const code = `${managerIn(root, { idleMs: 1 })}
    await manager.openProject('film');
    await new Promise((resolve) => setTimeout(resolve, 5));
    const released = await manager.collectIdleProjects();
    while (manager.workerState().running) await new Promise((resolve) => setTimeout(resolve, 5));
    await manager.openProject('film');
    console.log(JSON.stringify([released, manager.workerState()]));`;
  assert.deepEqual(JSON.parse(await run(root, code)), [['film'], { generation: 2, running: true }]);
});

test('a project that a result is to come into stays in memory until its generation is over', async (context) => {
  const { root, manager } = openManager(context);
  await manager.createProject('film', canvas());
  // The gc function comes from a fresh context because the flag is set after the main one was
  // created. Finalizers run some time after a collection, hence the repeated rounds; after 200
  // without a release the list stays empty and the assertion fails.
  const code = `${managerIn(root, { idleMs: 1 })}
    import { setFlagsFromString } from 'node:v8';
    import { runInNewContext } from 'node:vm';
    setFlagsFromString('--expose-gc');
    const collectGarbage = runInNewContext('gc');
    const released = async () => {
      await new Promise((resolve) => setTimeout(resolve, 5));
      return manager.collectIdleProjects();
    };
    let basis = await manager.captureGeneratedOutputBasis('film');
    const meanwhile = await released();
    basis = undefined;
    let afterwards = [];
    for (let round = 0; round < 200 && afterwards.length === 0; round += 1) {
      collectGarbage();
      afterwards = await released();
    }
    console.log(JSON.stringify([meanwhile, afterwards]));`;
  assert.deepEqual(JSON.parse(await run(root, code)), [[], ['film']]);
});
