/*
 * Plays both sides of the first start after an update: the new application, which confirms its
 * start or leaves a failure, and the update, which watches the process and decides what became of
 * it. The two meet only through files in the stage folder, tied together by the nonce of the
 * scheduled start. Application and window are plain objects here, while the watched processes are
 * real ones.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, test } from 'node:test';
import { failure } from '../../config/contracts/failure.ts';
import { writeUpdateResult } from './updates/update-records.ts';
import {
  hasAuthenticatedStartup,
  observeUpdatedDesktopStartup,
  observeUpdatedProcess,
  type ScheduledStartup,
  scheduleUpdatedStartup,
} from './windowsRuntimeStartup.ts';

/**
 * Serves only for comparison; the tests make no such file.
 */
const executable = '/opt/Fabrio/current/Fabrio.exe';
let userData: string;
let stage: string;
let scheduled: ScheduledStartup;

// Schedules a new start for each test, so no marker or failure of an earlier one can count.
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), 'fabrio-startup-'));
  stage = join(userData, 'verified-updates/candidate-a1');
  mkdirSync(stage, { recursive: true });
  scheduled = scheduleUpdatedStartup(stage, '2.0.0', executable);
});
afterEach(() => rmSync(userData, { recursive: true }));

/** Starts a window of the new version, and answers the code with which the application ends thereby. */
async function startWindow(
  change: { argv?: string[]; version?: string; error?: Error; executable?: string } = {},
) {
  // Without changes this is the start that was asked for. The path of the program is given in
  // capitals by default, so a confirmed start also shows that its case doesn't matter.
  const { argv = [scheduled.argument], version = '2.0.0', error } = change;
  let ended: number | undefined;
  observeUpdatedDesktopStartup({
    app: {
      isPackaged: true,
      version,
      path: () => userData,
      // Only notes the code, as a real exit would end the test.
      exit(code) {
        ended = code;
      },
    },
    window: {
      destroyed: false,
      rendererStartup: error
        ? Promise.reject(error)
        : Promise.resolve({ applicationReady: true, frameReady: true }),
    },
    argv: ['node', ...argv],
    executable: change.executable ?? executable.toUpperCase(),
  });
  // Lets the callbacks of the settled promise run first. Undefined afterwards means that the
  // application stayed open.
  await new Promise(setImmediate);
  return ended;
}

/**
 * Leaves out the record of the schedule, so that only what a start has added is listed.
 */
const markers = () => readdirSync(stage).filter((name) => !name.endsWith('startup.json'));
/** A process that goes on, or has ended. */
const processOf = (command: string) => spawn('/bin/sh', ['-c', command], { stdio: 'ignore' });

test('only the very start that an update asked for confirms it', async () => {
  const { argument, nonce } = scheduled;
  // Each entry differs from the right start in one point. Unlike the path of the program, the
  // nonce has to match in its case too.
  const wrong = [
    { argv: [`${argument}:more`] },
    { argv: [argument.replace(nonce, nonce.toUpperCase())] },
    { argv: [argument.replace(nonce, '0'.repeat(48))] },
    { argv: [argument.replace('candidate-a1', 'candidate-a.1')] },
    { version: '1.0.0' },
    { executable: '/opt/Other/current/Fabrio.exe' },
  ];
  for (const change of wrong) {
    await startWindow(change);
    assert.deepEqual(markers(), [], JSON.stringify(change));
  }
  const identity = { version: '2.0.0', executable };
  assert.equal(hasAuthenticatedStartup(stage, identity), false);
  // The second start with the same argument must neither fail nor leave another marker.
  await startWindow();
  await startWindow();
  assert.deepEqual(markers(), ['runtime-update-started']);
  assert.equal(hasAuthenticatedStartup(stage, identity), true);
  assert.equal(hasAuthenticatedStartup(stage, { ...identity, version: '1.0.0' }), false);
  // Lives longer than the check needs: the marker is there already, and the process has not ended.
  const running = processOf('sleep 5');
  assert.deepEqual(await observeUpdatedProcess(running, scheduled), { status: 'started' });
  running.kill();
});

test('a version that can’t show itself ends while its update waits for it, and says why', async () => {
  const error = failure('E_RENDERER_ROOT_EMPTY');
  assert.equal(await startWindow({ error }), 1);
  // The process only tells that it ended; the reason comes from the failure that the window left
  // in the stage.
  const failed = await observeUpdatedProcess(processOf('exit 1'), scheduled);
  assert.deepEqual(failed, { status: 'failed', error: 'E_RENDERER_ROOT_EMPTY' });
  // A word for another start is none.
  writeFileSync(scheduled.failure, JSON.stringify({ nonce: 'other', code: 'E_RENDERER_STARTUP' }));
  const { error: silent } = await observeUpdatedProcess(processOf('exit 1'), scheduled);
  assert.equal(silent, 'UPDATE_NEW_RUNTIME_EXITED_BEFORE_READY');
  // The process outlives the 100 ms of the timeout. It may still succeed, so the answer is
  // `unconfirmed` and not `failed`.
  const late = await observeUpdatedProcess(processOf('sleep 1'), scheduled, { timeout: 100 });
  assert.deepEqual(late, { status: 'unconfirmed', error: 'UPDATE_NEW_RUNTIME_READY_TIMEOUT' });
  // A program that doesn't exist never starts, so the child reports an error instead of an exit
  // code.
  const missing = spawn(join(userData, 'none'));
  assert.equal((await observeUpdatedProcess(missing, scheduled)).error, 'UPDATE_RESTART_FAILED');
});

test('once nobody waits any more, the application stays open with its failure', async () => {
  // A result on the disk means that the update has finished its waiting, so ending the application
  // would help nobody.
  writeUpdateResult(stage, { status: 'unconfirmed', version: '2.0.0' });
  assert.equal(await startWindow({ error: new Error('no window') }), undefined);
  // The failure is written all the same. An error without a code of its own gets the general one.
  assert.equal(JSON.parse(readFileSync(scheduled.failure, 'utf8')).code, 'E_RENDERER_STARTUP');
});
