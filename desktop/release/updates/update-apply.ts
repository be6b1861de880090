/*
 * Hands an unpacked release to a detached worker process that takes over once the application has
 * quit, and later reads how the last update ended. Both sides talk through files in the stage
 * folder: a plan goes out, a ready file or a result comes back, then a go or a cancel marker
 * follows. The order carries the guarantees: versions, signatures and hashes are checked before
 * the plan is written, and the quit is requested only after the worker has answered with the hash
 * of that same plan.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { fail } from '../../../config/contracts/release/fail.ts';
import { validateManifestShape } from '../../../config/contracts/release/release-manifest.ts';
import { compareVersions } from '../../../config/contracts/release/release-version.ts';
import type { LastInstall } from '../../../config/contracts/release/update-status.ts';
import { writeFlushedFileSync } from '../../../local-backend/files/atomic-file.ts';
import { errorCode } from '../../../local-backend/files/error-code.ts';
import { INSTALLER_NAME, SCRIPT_SWITCH, UPDATE_WORKER, VERIFIED_LAUNCHER } from '../runtime-layout.ts';
import { completeRuntimeManifest, requireSameRuntime } from '../runtime-manifest.ts';
import { verifyReleaseArtifactFile } from '../trust/release-verification.ts';
import { assertPlainAncestors, isPlainFile, sha256File } from '../windowsRuntimeFilesystem.ts';
import { hasAuthenticatedStartup, type StartupIdentity } from '../windowsRuntimeStartup.ts';
import type { InstallationRequest } from './update-delivery.ts';
import { CANCEL_FILE, cleanWorkerEnvironment, hasStarted, startDetached } from './update-installation.ts';
import { installedLayout, type RuntimeUpdatePlan } from './update-plan.ts';
import {
  HANDOFF_FILE,
  listCompletedUpdates,
  RESULT_FILE,
  readSmallRecord,
  stageOf,
} from './update-records.ts';

export const READY_FILE = 'runtime-update-ready';
export const COMMIT_FILE = 'runtime-update-go';

/**
 * Six minutes, looked at ten times a second.
 */
const WORKER_READY_WAIT_MS = 360_000;
const POLL_MS = 100;
const MAX_ERROR_LENGTH = 200;

/** Answers once the installing process is ready and the application was asked to quit. */
export async function prepareWindowsRuntimeApply({
  installer,
  stage,
  manifest,
  runtime,
  installedExecutable,
  currentVersion,
  explicitProfile,
  trust,
  afterQuit,
  requestQuit,
}: Omit<InstallationRequest, 'verifyInstaller'> & {
  /** Unpacked, in the stage. */
  runtime: string;
  installedExecutable: string;
  currentVersion: string;
  explicitProfile: string | undefined;
  /** Calls back at the end of a quit for this update; the answer takes that back. */
  afterQuit(callback: () => void): () => void;
  /** Has the application quit after this call; the callback tells that it stays open. */
  requestQuit(cancel: () => void): void;
}): Promise<void> {
  const installationRoot = installedLayout(installedExecutable);
  const { version, signature } = validateManifestShape(manifest);
  // An equal version is refused too: 2.0.0 over 2.0.0 compares to 0 and ends here.
  if (compareVersions(version, currentVersion) <= 0) return fail('UPDATE_RELEASE_NOT_NEWER');
  const executable = join(runtime, INSTALLER_NAME);
  const worker = join(runtime, UPDATE_WORKER);
  if (!isPlainFile(worker)) return fail('UPDATE_RUNTIME_WORKER_MISSING');
  const { verifySignature } = trust;
  if (!(await verifySignature({ filePath: executable, signature, version }))) {
    return fail('UPDATE_RUNTIME_SIGNATURE_INVALID');
  }
  await verifyReleaseArtifactFile({ manifest, filePath: installer, verifySignature });
  const expectedFiles = await completeRuntimeManifest(runtime);
  const plan: RuntimeUpdatePlan = {
    installationRoot,
    installedExecutable,
    currentVersion,
    ...(explicitProfile !== undefined && { explicitProfile }),
    manifest,
    parentPid: process.pid,
    sourceSha256: await sha256File(installedExecutable),
    launcherSha256: await sha256File(join(installationRoot, INSTALLER_NAME)),
    expectedFiles,
    releaseLauncherSha256: await sha256File(join(stage, VERIFIED_LAUNCHER)),
  };
  const planFile = join(stage, HANDOFF_FILE);
  // With 'wx' an existing plan is an error, so one stage can't be handed over twice.
  writeFlushedFileSync(planFile, JSON.stringify(plan), 'wx');
  // Taken from the file as written. The worker gets it as an argument and has to give it back in
  // its ready file, which ties its answer to this plan.
  const planSha256 = await sha256File(planFile);
  // Hashing takes a while, so the runtime is compared with its list once more right before
  // something in it is started.
  await requireSameRuntime(runtime, expectedFiles);
  const child = startDetached(executable, [worker, planFile, planSha256], {
    ...cleanWorkerEnvironment(),
    [SCRIPT_SWITCH]: '1',
  });
  await hasStarted(child);
  const cancel = () => writeMarker(join(stage, CANCEL_FILE), 'cancelled\n');
  try {
    await waitForWorkerReady(stage, planSha256, child);
  } catch (error) {
    // After a timeout the worker may still be running, so the marker is left for it before the
    // error goes on.
    cancel();
    throw error;
  }
  // The go marker is written at the end of the quit, not now: until then the application may still
  // stay open.
  const forget = afterQuit(() => writeMarker(join(stage, COMMIT_FILE), 'quit\n'));
  requestQuit(() => {
    // Taken back first, or a later quit would put a go marker beside the cancel marker.
    forget();
    cancel();
  });
}

/**
 * Polls until one of four ends: a ready file, a result file, a worker that has exited, or the
 * deadline. The files are looked at before the exit, so a worker that wrote its error and ended at
 * once is told by that error.
 */
async function waitForWorkerReady(
  stage: string,
  planSha256: string,
  worker: { exitCode: number | null; signalCode: string | null },
): Promise<void> {
  const [ready, result] = [join(stage, READY_FILE), join(stage, RESULT_FILE)];
  const deadline = performance.now() + WORKER_READY_WAIT_MS;
  while (performance.now() < deadline) {
    // Asked first: what it wrote last counts.
    const hasEnded = worker.exitCode !== null || worker.signalCode !== null;
    if (isPlainFile(ready)) {
      assertPlainAncestors(ready);
      if ((await readFile(ready, 'utf8')) === planSha256) return;
      return fail('UPDATE_RUNTIME_WORKER_IDENTITY_CHANGED');
    }
    if (isPlainFile(result)) {
      const { error } = (readSmallRecord(result)?.content ?? {}) as { error?: unknown };
      return fail(typeof error === 'string' ? error : 'UPDATE_RUNTIME_WORKER_FAILED');
    }
    if (hasEnded) return fail('UPDATE_RUNTIME_WORKER_FAILED');
    await sleep(POLL_MS);
  }
  return fail('UPDATE_RUNTIME_WORKER_READY_TIMEOUT');
}

/** How the last update ended, as far as anybody knows. */
export function readLastWindowsRuntimeUpdate(
  directory: string,
  identity: StartupIdentity,
): LastInstall | undefined {
  // The first entry with a version counts, so the order of the list decides which update is the
  // last.
  const last = listCompletedUpdates(directory).find(({ content }) => content.version !== '');
  if (!last) return undefined;
  const { status, version, error, rollbackError } = last.content;
  // An unconfirmed update becomes installed only if the running version is the one it brought and
  // its startup is authenticated for this identity.
  const isConfirmed =
    status === 'unconfirmed' &&
    version === identity.version &&
    hasAuthenticatedStartup(stageOf(last), identity);
  if (isConfirmed) return { status: 'installed', version };
  // A failed rollback outweighs the error that led to it.
  const said = rollbackError ? `UPDATE_ROLLBACK_FAILED: ${rollbackError}` : error;
  return { status, version, ...(said && { error: said.slice(0, MAX_ERROR_LENGTH) }) };
}

function writeMarker(path: string, content: string): void {
  try {
    writeFlushedFileSync(path, content, 'wx');
  } catch (error) {
    // A marker that exists already has said what it should, so asking twice does no harm.
    if (errorCode(error) !== 'EEXIST') throw error;
  }
}
