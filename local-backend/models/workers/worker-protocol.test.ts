/*
 * Runs the adapter invocation against real worker processes and a local HTTP server, and checks
 * both the answers and which processes are alive. `setUp` gives each test its own folder, activity
 * and invocation, and points the workers through environment variables at two files in that
 * folder. The tests read these files back: the log tells which process answered each request, the
 * other holds ids of started processes. Because the variables belong to the whole test process,
 * these tests have to run one after another.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { until } from '../../../journeys/until.ts';
import { installWorkers, PYTHON, speakingAdapter } from '../../../stand-ins/workers/worker-resources.ts';
import { createLocalInferenceActivity } from '../../inference/local-inference.ts';
import { isProcessAlive } from '../../processes/process-alive.ts';
import { createApplicationResourceLayout } from '../../runtime/application-resources.ts';
import { validateAdapterManifest } from '../adapters/adapter-manifest.ts';
import { createAdapterInvocation } from './invoke-adapter.ts';

/**
 * Lacks its last digit. Each test appends one, which completes the twelve digits of the last group
 * and gives a separate batch id.
 */
const BATCH = '0123abcd-0000-4000-8000-00000000000';

function setUp(t: TestContext, more: object = {}) {
  const resources = installWorkers();
  const folder = mkdtempSync(join(tmpdir(), 'fabrio-speech-'));
  const [log, pids] = [join(folder, 'log'), join(folder, 'pids')];
  // Must be set before a worker starts, since `startWorker` copies the environment at that moment.
  Object.assign(process.env, { SPEAKING_WORKER_LOG: log, SPEAKING_WORKER_PIDS: pids });
  const layout = createApplicationResourceLayout(resources.root);
  const shown = createLocalInferenceActivity();
  const phases = new Set<unknown>();
  const activity: typeof shown = {
    ...shown,
    // Notes each telemetry phase and passes the change on, so the real activity behaves as usual.
    // The invocation has to get this wrapped object, or no phase would be seen.
    update: (taskId, change) => {
      phases.add((change.executionTelemetry as { phase?: string } | undefined)?.phase);
      return shown.update(taskId, change);
    },
  };
  const invocation = createAdapterInvocation(layout, activity);
  const adapter = validateAdapterManifest(speakingAdapter(resources.worker, more), layout.workerRoot);
  // The workers are ended first; they may still be using the files that are removed next.
  t.after(async () => {
    await invocation.shutdownAdapterSessions();
    resources.remove();
    rmSync(folder, { recursive: true, force: true });
  });
  const speak = (prompt: string, options = {}) =>
    invocation.invokeAdapter(
      adapter,
      'generate',
      { model: { id: 'm', path: '/m' }, input: { prompt }, outputDirectory: folder },
      options,
    );
  // A file that no worker has written yet counts as an empty list, so a test can poll before the
  // first start.
  const numbersIn = (file: string) =>
    existsSync(file) ? readFileSync(file, 'utf8').trim().split(/\s+/).map(Number) : [];
  const prepare = () =>
    invocation.invokeAdapter(
      adapter,
      'probe',
      { model: { id: 'm', path: '/m' }, operation: 'generate' },
      { prepareRuntime: true },
    );
  /** Who answered, request by request. */
  const workers = () =>
    readFileSync(log, 'utf8')
      .trim()
      .split('\n')
      .map((line) => Number(line.split(' ')[1]));
  // The file grows through the whole test and ended processes stay in it. Tests therefore compare
  // with an earlier length or check each id for life.
  const startedProcesses = () => numbersIn(pids);
  return { ...invocation, activity, phases, adapter, speak, prepare, folder, workers, startedProcesses };
}

test('a worker speaks once, and says what went wrong without telling secrets', async (t) => {
  const { speak, folder, activity, phases } = setUp(t);
  const answer = await speak('hello world');
  assert.equal(answer?.ok, true);
  assert.equal(readFileSync(join(folder, 'speech.wav'), 'latin1').slice(0, 4), 'RIFF');
  // More than one distinct phase shows that telemetry came through while the worker ran, not just
  // its initial value.
  assert.ok(phases.size > 1);
  // A refusal is a valid answer with `ok` false, so the call resolves. Only a worker that exits
  // with an error, as in the next step, makes it reject.
  assert.equal((await speak('refuse'))?.code, 'TEXT_REFUSED');
  await assert.rejects(speak('exit:token=top-secret'), (error: Error) => {
    assert.match(error.message, /^model_adapter_failed:3:.*\[redacted\]/s);
    assert.doesNotMatch(error.message, /top-secret/);
    return true;
  });
  // Success, refusal and failure must each take their task off the list.
  assert.deepEqual(activity.snapshot().tasks, []);
});

test('a program that is not there is named', async (t) => {
  const { invokeAdapter, adapter } = setUp(t);
  const runtime = { transport: 'stdio-json' as const, command: '/missing/python', args: [] };
  // 'describe' runs without a task, so the start failure reaches the caller straight from the
  // one-shot call.
  const call = invokeAdapter({ ...adapter, runtime }, 'describe');
  await assert.rejects(call, /^Error: model_adapter_start_failed:.*missing/);
});

test('one process serves a whole batch and ends with it, or when another needs its place', async (t) => {
  const { speak, workers } = setUp(t);
  for (const last of [false, false, true]) await speak('one', { audioBatch: { id: `${BATCH}1`, last } });
  const [first, ...others] = workers();
  assert.deepEqual(others, [first, first]);
  // The last reply resolves the call while the worker is still closing, so its end has to be
  // awaited.
  await until(() => !isProcessAlive(first!), 'the end of the first');

  await speak('two', { audioBatch: { id: `${BATCH}2`, last: false } });
  const second = workers().at(-1)!;
  assert.ok(isProcessAlive(second));
  await speak('three', { audioBatch: { id: `${BATCH}3`, last: false } });
  // No waiting needed here: the third call starts its own worker only after the second has ended,
  // so its answer already proves it.
  assert.ok(!isProcessAlive(second));
  const third = workers().at(-1)!;
  await speak('alone');
  assert.ok(!isProcessAlive(third));
});

test('a worker that was made ready serves the first request, and never displaces work under way', async (t) => {
  const { speak, prepare, workers, startedProcesses, activity } = setUp(t);
  assert.equal((await prepare())?.ok, true);
  const again = await prepare();
  assert.equal((await speak('one'))?.ok, true);
  const [first, second] = workers();
  // The same process id twice: preparation and speech didn't use separate workers.
  assert.ok(again && first === second);
  await until(() => !isProcessAlive(first!), 'the end of the first');

  const batch = { audioBatch: { id: `${BATCH}5`, last: false } };
  const speech = speak('slow:', batch).catch(() => {});
  await until(() => startedProcesses().length === 2, 'a second process');
  // The warm worker has a pending request and isn't in preparation, so the preparation gives way
  // and answers undefined.
  assert.equal(await prepare(), undefined);
  // The preparation isn't a task, so the first task in the list is the slow speech.
  await activity.cancel(activity.snapshot().tasks[0]!.taskId);
  await speech;
  await speak('alone');
  await prepare();
  const ready = workers().at(-1)!;
  // The batch has another owner than the preparation, yet gets the same worker, because the
  // runtime key matches.
  await speak('two', batch);
  assert.equal(workers().at(-1), ready);
});

test('whatever ends a call ends all that it started, and the next one works', async (t) => {
  const { speak, activity, startedProcesses, shutdownAdapterSessions } = setUp(t);
  // Kept in one variable because the loop recognises the batch cases by this very object; a copy
  // would fail the comparison.
  const batch = { audioBatch: { id: `${BATCH}4`, last: false } };
  const ends: [string, object, (call: AbortController) => unknown][] = [
    ['the caller', {}, (call) => call.abort()],
    ['a person', {}, () => activity.cancel(activity.snapshot().tasks[0]!.taskId)],
    ['a person, in a batch', batch, () => activity.cancel(activity.snapshot().tasks[0]!.taskId)],
    ['the end of the program', batch, () => shutdownAdapterSessions()],
  ];
  for (const [name, options, end] of ends) {
    const known = startedProcesses().length;
    const call = new AbortController();
    const speech = speak('slow:', { ...options, signal: call.signal });
    // Attached before the call is ended, so that the rejection finds a handler.
    const failed = assert.rejects(speech, /model_adapter_cancelled/, name);
    await until(() => startedProcesses().length === known + 2, 'two more processes');
    // In the batch cases a second call waits behind the slow one when the end comes. Its error
    // becomes a plain value, as either outcome is accepted; it only has to settle.
    const waiting = options === batch ? speak('next', batch).catch((error: Error) => error) : undefined;
    await end(call);
    await failed;
    await waiting;
    for (const pid of startedProcesses()) assert.ok(!isProcessAlive(pid), name);
    // Works after a shutdown too: the closing state is cleared once it is done, and the new call
    // takes the raised epoch.
    assert.equal((await speak('again', options))?.ok, true, name);
  }
});

test('a worker at an address of this machine is asked there, and believed only in its own form', async (t) => {
  // Replaced for each case. It gets the id of the request, so an answer can repeat it or give a
  // wrong one.
  let reply: (id: string) => [number, unknown] = () => [200, {}];
  const server = createServer(async (request, response) => {
    let text = '';
    for await (const chunk of request) text += chunk;
    const [status, body] = reply(JSON.parse(text).requestId);
    response.writeHead(status, { location: '/' }).end(JSON.stringify(body));
  }).listen(0, '127.0.0.1');
  await new Promise((resolve) => server.once('listening', resolve));
  t.after(() => server.close());
  const endpoint = `http://127.0.0.1:${(server.address() as AddressInfo).port}/infer`;
  const { speak } = setUp(t, { runtime: { transport: 'loopback-http', endpoint } });
  const good = (requestId: string) => ({ protocol: 'fabrio.inference.v1', requestId, ok: true });
  reply = (id) => [200, good(id)];
  assert.equal((await speak('hello'))?.ok, true);
  // One case each for a well-formed answer to another request, an error status, and a redirect,
  // which is refused instead of followed.
  const refused: [typeof reply, RegExp][] = [
    [() => [200, good('another')], /model_adapter_response_invalid/],
    [() => [503, {}], /model_adapter_http_503/],
    [() => [302, {}], /fetch failed|redirect/],
  ];
  for (const [answer, code] of refused) {
    reply = answer;
    await assert.rejects(speak('hello'), code);
  }
});

test('a worker that is started by the name of a module takes none that lies among the projects', async (t) => {
  const { invokeAdapter, adapter, folder } = setUp(t);
  const before = process.cwd();
  // Python started with `-m` looks for modules in its working folder, so the current folder must
  // be the one with the planted package.
  process.chdir(folder);
  t.after(() => process.chdir(before));
  // A package, and something that is called as its module is.
  mkdirSync('fabrio_songs');
  writeFileSync('fabrio_songs.worker', '');
  writeFileSync('fabrio_songs/worker.py', 'open("started", "w")');
  const start = (...args: string[]) => {
    const runtime = { transport: 'stdio-json' as const, command: PYTHON, args };
    return invokeAdapter({ ...adapter, runtime }, 'describe');
  };
  // The message shows that the module wasn't found at all, rather than found and failed.
  await assert.rejects(start('-m', 'fabrio_songs.worker'), /No module named/);
  assert.equal(existsSync('started'), false);
  // Who names the file by its place there means that one.
  await assert.rejects(start('fabrio_songs/worker.py'));
  assert.equal(existsSync('started'), true);
});
