// How the process that installed an update learns that the new version has come up: its first window says so in a file,
// with a number that only this start was given.
import type { ChildProcess } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { basename, join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fail } from '../../config/contracts/release/fail.ts';
import { holds, record, text, textLike } from '../../config/contracts/schema.ts';
import { writeFlushedFileSync } from '../../local-backend/files/atomic-file.ts';
import { errorCode } from '../../local-backend/files/error-code.ts';
import { smallTextOf } from '../../local-backend/files/path-facts.ts';
import { isCandidateName, RESULT_FILE, readSmallRecord } from './updates/update-records.ts';
import { assertPlainAncestors, isThere } from './windowsRuntimeFilesystem.ts';

export const STARTUP_PLAN = 'runtime-update-startup.json';
export const STARTUP_PASS = 'runtime-update-started';
export const STARTUP_FAILURE = 'runtime-update-startup-failed';

const ARGUMENT = '--runtime-update-startup=';
/**
 * Matches the 24 random bytes of scheduleUpdatedStartup written as hex: two digits a byte make 48,
 * in lower case.
 */
const NONCE = /^[a-f\d]{48}$/;
const RENDERER_CODE = /^E_RENDERER_[A-Z\d_-]{1,80}$/;
const READY_MS = 120_000;
const POLL_MS = 250;
const MAX_MARKER_BYTES = 4096;

const PLAN = record({ version: text, nonce: textLike(NONCE), executable: text });
const FAILURE = record({ nonce: text, code: textLike(RENDERER_CODE) });

export interface ScheduledStartup {
  argument: string;
  marker: string;
  failure: string;
  nonce: string;
}

/**
 * The error stays declared on a start that succeeded, so a caller can read it without first
 * telling the states apart. Unconfirmed means that the time ran out while the process neither
 * reported nor ended.
 */
export type ObservedStartup =
  { status: 'started'; error?: undefined } | { status: 'failed' | 'unconfirmed'; error: string };

export interface StartupIdentity {
  version: string;
  executable: string;
}

export function scheduleUpdatedStartup(stage: string, version: string, executable: string): ScheduledStartup {
  const name = basename(stage);
  if (!isCandidateName(name)) return fail('UPDATE_RUNTIME_STAGE_INVALID');
  const nonce = randomBytes(24).toString('hex');
  // The plan has to be on the disk before the argument is handed out, because the new process
  // compares its nonce with the one in this file. The flag wx refuses a second plan in the same
  // stage.
  writeFlushedFileSync(join(stage, STARTUP_PLAN), JSON.stringify({ version, nonce, executable }), 'wx');
  return {
    argument: `${ARGUMENT}${name}:${nonce}`,
    marker: join(stage, STARTUP_PASS),
    failure: join(stage, STARTUP_FAILURE),
    nonce,
  };
}

/** Ends with the first word of the new version, with its end, or once it was waited for long enough. */
export async function observeUpdatedProcess(
  child: ChildProcess,
  { marker, failure, nonce }: ScheduledStartup,
  { timeout = READY_MS }: { timeout?: number } = {},
): Promise<ObservedStartup> {
  // A process that could not be spawned has no pid. The listener also matters for its own sake: an
  // error event that nobody listens to would be thrown in this process.
  let hasFailed = child.pid === undefined;
  child.once('error', () => {
    hasFailed = true;
  });
  const deadline = performance.now() + timeout;
  // Looks about four times a second, so the default of 120,000 ms allows for some 480 looks. A
  // timeout of zero skips the loop and answers unconfirmed.
  while (performance.now() < deadline) {
    // Asked before the marker is looked at: what was written last counts.
    const hasEnded = child.exitCode !== null || child.signalCode !== null;
    // Comes before both failures, so a process that wrote its marker and then ended still counts
    // as started. A marker with another nonce is passed over.
    if (plainText(marker) === nonce) return { status: 'started' };
    if (hasFailed) return { status: 'failed', error: 'UPDATE_RESTART_FAILED' };
    if (hasEnded) {
      const said = readOptional(failure);
      // A failure file counts only with the nonce of this start. Otherwise the caller gets the
      // general code for an early end.
      const isOurs = holds(FAILURE, said) && said.nonce === nonce;
      return { status: 'failed', error: isOurs ? said.code : 'UPDATE_NEW_RUNTIME_EXITED_BEFORE_READY' };
    }
    await sleep(POLL_MS);
  }
  return { status: 'unconfirmed', error: 'UPDATE_NEW_RUNTIME_READY_TIMEOUT' };
}

/** To be called for each window, once its page loads. */
export function observeUpdatedDesktopStartup({
  app,
  window,
  argv = process.argv,
  executable = process.execPath,
}: {
  app: {
    readonly isPackaged: boolean;
    readonly version: string;
    path(folder: 'userData'): string;
    exit(code: number): void;
  };
  window: {
    readonly destroyed: boolean;
    readonly rendererStartup: Promise<{ applicationReady: boolean; frameReady: boolean }>;
  };
  argv?: readonly string[];
  executable?: string;
}): void {
  const given = argv.find((each) => each.startsWith(ARGUMENT))?.slice(ARGUMENT.length);
  if (!app.isPackaged || given === undefined) return;
  const [name = '', nonce = '', ...more] = given.split(':');
  // The name becomes part of a path below, so it has to pass as a candidate name first. A
  // malformed argument is ignored, and the application runs on as in a usual start.
  if (more.length > 0 || !isCandidateName(name) || !NONCE.test(nonce)) return;
  const stage = join(app.path('userData'), 'verified-updates', name);
  const identity = { version: app.version, executable };
  // Reads the plan anew at each call, and writes nothing unless version, executable and nonce all
  // agree. True means that this call created the file.
  const write = (file: string, content: string) =>
    readStartupPlan(stage, identity)?.nonce === nonce && writeOnce(join(stage, file), content);
  window.rendererStartup
    .then(
      ({ applicationReady, frameReady }) => {
        // If either of the two is false, nothing is written, and the observing process waits until
        // its time is up or this process ends.
        if (applicationReady && frameReady && !window.destroyed) write(STARTUP_PASS, nonce);
      },
      (error) => {
        const code = errorCode(error) ?? '';
        // The substitute matches RENDERER_CODE too. A code that didn't would make the observer
        // reject the whole record.
        const said = { nonce, code: RENDERER_CODE.test(code) ? code : 'E_RENDERER_STARTUP' };
        // Who installed the update waits for this, and brings the old version back.
        if (write(STARTUP_FAILURE, JSON.stringify(said)) && !isThere(join(stage, RESULT_FILE))) app.exit(1);
      },
    )
    .catch((error) => console.error('UPDATE_STARTUP_RECEIPT_FAILED', errorCode(error)));
}

/** Whether this very version once said that it came up after this update. */
export function hasAuthenticatedStartup(stage: string, identity: StartupIdentity): boolean {
  const plan = readStartupPlan(stage, identity);
  // The plan is tested first: with both files missing, undefined would otherwise be compared with
  // undefined and pass for a start.
  return plan !== undefined && plainText(join(stage, STARTUP_PASS)) === plan.nonce;
}

function readStartupPlan(stage: string, { version, executable }: StartupIdentity) {
  try {
    const plan = readSmallRecord(join(stage, STARTUP_PLAN))?.content;
    if (!holds(PLAN, plan) || plan.version !== version) return undefined;
    // Windows paths ignore case, so both are made absolute and lowered before they are compared.
    const isOurs = resolve(plan.executable).toLowerCase() === resolve(executable).toLowerCase();
    return isOurs ? plan : undefined;
  } catch (error) {
    // A missing plan is an ordinary answer and stays silent; other failures are logged, and also
    // count as no plan.
    if (errorCode(error) !== 'ENOENT') {
      console.error('UPDATE_STARTUP_RECEIPT_READ_FAILED', errorCode(error));
    }
    return undefined;
  }
}

/** Answers whether it is the first to say it. */
function writeOnce(path: string, content: string): boolean {
  try {
    writeFlushedFileSync(path, content, 'wx');
    return true;
  } catch (error) {
    // EEXIST is expected when several windows report: the first one wins, and the others get
    // false.
    if (errorCode(error) !== 'EEXIST') console.error('UPDATE_STARTUP_RECEIPT_FAILED', errorCode(error));
    return false;
  }
}

/**
 * Here an unreadable file is the same as none, since the observer has a general code to fall back
 * on.
 */
function readOptional(path: string): unknown {
  try {
    return readSmallRecord(path)?.content;
  } catch {
    return undefined;
  }
}

function plainText(path: string): string | undefined {
  assertPlainAncestors(path);
  return smallTextOf(path, MAX_MARKER_BYTES);
}
