/*
 * Drives the supervisor with real child processes of the running Node binary, while ports are just
 * numbers in a set that the tests fill and empty. One supervisor serves all tests but the one that
 * needs a termination held back, so every test uses process names of its own and compares spawn
 * counts as differences. A test asks for a start, stop or restart, then looks at the answered
 * state, at ownership and, where it matters, at whether the process is still alive.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { until } from '../../journeys/until.ts';
import { startChild } from '../processes/child-process.ts';
import { isProcessAlive } from '../processes/process-alive.ts';
import type { RuntimeSpec } from './runtime-start.ts';
import { createRuntimeSupervisor } from './runtime-supervisor.ts';
import { terminateOwnedProcess } from './runtimeProcessBoundary.ts';

const folder = mkdtempSync(join(tmpdir(), 'fabrio-supervisor-'));
after(() => rmSync(folder, { recursive: true }));

let spawned = 0;
const busyPorts = new Set<number>();
const supervisor = createRuntimeSupervisor({
  archiveDirectory: join(folder, 'journal'),
  // Standard error has to be a pipe: observeOutput subscribes to nothing when the child has no
  // such stream.
  spawnProcess({ command, args = [] }) {
    spawned += 1;
    return startChild(command, args, { stdio: ['ignore', 'ignore', 'pipe'] }).process;
  },
  terminateProcess: terminateOwnedProcess,
  terminationTimeoutMs: 60_000,
  inspectPort: async (port) => ({ listening: busyPorts.has(port) }),
});

const spec = (script: string, more: Partial<RuntimeSpec> = {}): RuntimeSpec => ({
  command: process.execPath,
  args: ['-e', script],
  port: 5000,
  startupTimeoutMs: 60_000,
  protocolVersion: 'test.v1',
  // Echoes the pid it was given. The case below that answers pid 1 shows that a foreign pid is
  // refused even with the right protocol version.
  readiness: async ({ pid }) => ({ ready: true, pid, protocolVersion: 'test.v1' }),
  ...more,
});
const WAITING = 'setInterval(() => {}, 1000)';
/**
 * Never settles, so that a start using it can end only by the child's exit, the timeout or a stop.
 */
const never = () => new Promise<never>(() => {});

test('a helper is started once, survives a second request, and its end is a crash', async () => {
  const before = spawned;
  // Both calls are made before anything is awaited. The second finds the first in flight and gets
  // its answer, so its own script, which would exit with 7, is never run.
  const [first, second] = await Promise.all([
    supervisor.start('one', spec(WAITING)),
    supervisor.start('one', spec('process.exit(7)')),
  ]);
  assert.equal(first, second);
  assert.deepEqual([first.status, first.restartCount, spawned - before], ['ready', 0, 1]);
  // The request finds the helper running and changes nothing.
  assert.equal(await supervisor.start('one', spec(WAITING)), first);
  // The signal goes around the supervisor, which therefore sees an end that nobody asked it for.
  // The exit is reported later, hence the wait for ownership to go.
  process.kill(first.pid!, 'SIGKILL');
  await until(() => !supervisor.owns('one'), 'the end of one');
  const { status, errorCode, lastError, pid, command } = supervisor.snapshot('one');
  assert.deepEqual(
    [status, errorCode, lastError, pid, command],
    ['crashed', 'CHILD_EXIT', 'runtime exited after readiness (SIGKILL)', undefined, process.execPath],
  );
  const restarted = await supervisor.restart('one', spec(WAITING));
  assert.deepEqual([restarted.status, restarted.restartCount, restarted.errorCode], ['ready', 1, undefined]);
  assert.equal((await supervisor.stop('one')).status, 'stopped');
  assert.equal(isProcessAlive(restarted.pid!), false);
});

test('a start that fails says why and leaves no process', async () => {
  const stderr = `console.error('Bearer abc password="x y" see https://a.test/?key=1'); ${WAITING}`;
  // Fails only after the child has written to standard error, because a failure before that would
  // leave no tail to compare. It relies on pid and generation being in the state before readiness
  // is asked.
  const onceHeard = async () => {
    const { pid, generation } = supervisor.snapshot('two');
    await new Promise((heard) => supervisor.observeOutput({ name: 'two', pid: pid!, generation }, heard));
    throw new Error('no');
  };
  // All cases run under one name, one after the other, so each also needs the failed start before
  // it to have let go of the name.
  const cases: [code: string, spec: RuntimeSpec, tail?: string][] = [
    ['PORT_OWNED_EXTERNALLY', spec(WAITING, { port: 5001 })],
    ['SPAWN_PROTOCOL_INVALID', spec(WAITING, { command: '/no/such/program' })],
    ['CHILD_EXIT', spec('process.exit(3)', { readiness: never })],
    ['STARTUP_TIMEOUT', spec(WAITING, { readiness: never, startupTimeoutMs: 200 })],
    [
      'READINESS_FAILED',
      spec(stderr, { readiness: onceHeard }),
      'Bearer [redacted] password=[redacted] see [url]\n',
    ],
    [
      'READINESS_PROTOCOL_INVALID',
      spec(WAITING, { readiness: async () => ({ ready: true, pid: 1, protocolVersion: 'test.v1' }) }),
    ],
  ];
  busyPorts.add(5001);
  for (const [code, failing, tail] of cases) {
    const state = await supervisor.start('two', failing);
    assert.equal(state.errorCode, code);
    assert.equal(supervisor.owns('two'), false, code);
    if (tail) assert.equal(state.stderrTail, tail);
  }
  // The journal ends with a newline. Without trimEnd the last element would be an empty string
  // instead of the newest state.
  const lines = readFileSync(join(folder, 'journal', 'two.jsonl'), 'utf8')
    .trimEnd()
    .split('\n');
  assert.equal(JSON.parse(lines.at(-1)!).errorCode, 'READINESS_PROTOCOL_INVALID');
  // A command that is not an absolute path is a broken precondition, so the request rejects
  // instead of answering an error state.
  await assert.rejects(
    supervisor.start('two', spec('', { command: 'node' })),
    /^Error: RUNTIME_SPEC_INVALID$/,
  );
});

test('a stop overtakes a start, whether it checks the port or waits for its child', async () => {
  const starting = supervisor.start('three', spec(WAITING, { readiness: never }));
  // Once the child is owned, the start is past its port check and hangs in readiness, which is the
  // first of the two moments to overtake.
  await until(() => supervisor.owns('three'), 'the start of three');
  const [state, stopped] = await Promise.all([starting, supervisor.stop('three')]);
  assert.deepEqual([state.status, stopped.status], ['stopping', 'stopped']);
  assert.equal(isProcessAlive(state.pid!), false);

  const before = spawned;
  // Nothing is awaited between start and stop here, so the stop comes before a child exists, and
  // the spawn count must stay as it was.
  const checking = supervisor.start('three', spec(WAITING));
  await Promise.all([checking, supervisor.stop('three')]);
  assert.equal((await checking).status, 'stopping');
  assert.equal(spawned, before);
});

test('a restart waits for the port that its own process has held, a start does not', async () => {
  const port = 5002;
  await supervisor.start('four', spec(WAITING, { port }));
  busyPorts.add(port);
  // The port stays busy for a while after the old process is gone. The restart has to sit this
  // out, whereas the plain start below fails at once on the same busy port.
  setTimeout(() => busyPorts.delete(port), 250);
  assert.equal((await supervisor.restart('four', spec(WAITING, { port }))).status, 'ready');
  await supervisor.stop('four');
  busyPorts.add(port);
  assert.equal((await supervisor.start('four', spec(WAITING, { port }))).errorCode, 'PORT_OWNED_EXTERNALLY');
});

test('a process that ends late stays owned until then', async () => {
  let end = () => {};
  const stubborn = createRuntimeSupervisor({
    archiveDirectory: join(folder, 'none'),
    spawnProcess: ({ command, args }) => startChild(command, args!, { stdio: 'ignore' }).process,
    // Termination stays open until the test calls end, so the limit of 50 ms passes first and the
    // stop fails with the child still running.
    terminateProcess: (child) =>
      new Promise<void>((resolve) => {
        end = () => resolve(terminateOwnedProcess(child));
      }),
    terminationTimeoutMs: 50,
  });
  await stubborn.start('five', spec(WAITING));
  const failed = await stubborn.stop('five');
  assert.deepEqual([failed.status, failed.errorCode], ['error', 'TERMINATION_FAILED']);
  // A name whose old child is still owned gets no second process; the start answers the very same
  // failed state.
  assert.equal(await stubborn.start('five', spec(WAITING)), failed);
  end();
  await until(() => !stubborn.owns('five'), 'the end of five');
  assert.equal(stubborn.snapshot('five').status, 'stopped');
});

test('a process of somebody else is observed, never managed', async () => {
  assert.equal(supervisor.observeExternal('six', { port: 8188, ready: true }).status, 'ready');
  await assert.rejects(supervisor.stop('six'), /^Error: EXTERNAL_RUNTIME_NOT_MANAGED$/);
  // This method is not async, so a bad port throws directly: 70000 lies above 65535.
  assert.throws(() => supervisor.observeExternal('six', { port: 70_000 }), /RUNTIME_EXTERNAL_INVALID/);
  const { ownership, status, port } = supervisor.forgetExternal('six');
  assert.deepEqual([ownership, status, port], ['managed', 'stopped', undefined]);
});
