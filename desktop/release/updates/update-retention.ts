// What updates leave behind, and when it goes: never what is in use, and never what still tells how an update ended.
import { lstatSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { failureOf } from '../../../config/contracts/failure.ts';
import { fail } from '../../../config/contracts/release/fail.ts';
import { isSamePath } from '../../../local-backend/files/contained-path.ts';
import { errorCode } from '../../../local-backend/files/error-code.ts';
import {
  CANDIDATE_RUNTIME,
  DEPLOYMENTS,
  PENDING_RECOVERY,
  RECEIPT,
  VERIFIED_LAUNCHER,
} from '../runtime-layout.ts';
import {
  assertPlainAncestors,
  isBeneath,
  isThere,
  withInstallationDeploymentLock,
} from '../windowsRuntimeFilesystem.ts';
import {
  candidateFolders,
  HANDOFF_FILE,
  isCandidateName,
  listCompletedUpdates,
  RESULT_FILE,
  readSmallRecord,
  stageOf,
} from './update-records.ts';

/** So many of the newest updates keep the record of how they ended. */
const RETAIN_RECEIPTS = 2;
const ORPHAN_AGE_MS = 24 * 60 * 60 * 1000;
/** Whoever installs an update needs minutes: after so long he is gone. */
const FORSAKEN_AGE_MS = 7 * ORPHAN_AGE_MS;
const PAYLOADS = [CANDIDATE_RUNTIME, VERIFIED_LAUNCHER, 'partial.exe', 'app-64.7z', 'app-arm64.7z'];
const INSTALLER = /^Fabrio-[a-z\d.-]+-(?:x64|arm64)\.exe$/i;
const DEPLOYMENT = /^(update-candidate-[A-Za-z\d]+)(?:-rollback)?$/;
const PASSING = ['ENOENT', 'EBUSY', 'EPERM', 'EACCES'];

/** Of this process: the folders that it works in. */
const live = new Set<string>();

/** Answers what gives the folder up. */
export function holdUpdateCandidate(stage: string): () => void {
  const path = resolve(stage);
  live.add(path);
  return () => void live.delete(path);
}

/** Leaves a folder alone that this process works in, or that was handed to the process that installs the update. */
export async function discardUnappliedCandidate(parent: string, stage: string): Promise<void> {
  requireCandidate(parent, stage);
  if (live.has(resolve(stage)) || isThere(join(stage, HANDOFF_FILE))) return;
  await removeOwnedUpdatePath(parent, stage);
}

/** An update that has ended needs its installer no more; after two newer ones its record goes too. */
export async function discardCompletedPayloads(parent: string): Promise<void> {
  for (const [place, record] of listCompletedUpdates(parent).entries()) {
    const stage = stageOf(record);
    await reported(PASSING, async () => {
      const isOld = place >= RETAIN_RECEIPTS && record.content.status !== 'unconfirmed';
      for (const name of await readdir(stage)) {
        if (isPayload(name)) await removeOwnedUpdatePath(parent, join(stage, name));
      }
      if (isOld) await removeOwnedUpdatePath(parent, stage);
    });
  }
}

/** What a crash left behind: downloads after a day, updates whose installing process died after a week. */
export async function discardAbandonedCandidates(parent: string, now = Date.now()): Promise<void> {
  assertPlainAncestors(parent);
  if (!isThere(parent)) return;
  for (const stage of candidateFolders(parent)) {
    await reported(['ENOENT'], async () => {
      const age = now - lstatSync(stage).mtimeMs;
      if (age <= ORPHAN_AGE_MS || isThere(join(stage, RESULT_FILE))) return;
      const isForsaken = age > FORSAKEN_AGE_MS && !live.has(resolve(stage));
      await (isForsaken ? removeOwnedUpdatePath : discardUnappliedCandidate)(parent, stage);
    });
  }
}

/** Removes the deployments that are older than the one that was just installed. */
export async function prunePriorDeployments(root: string, retained: string): Promise<void> {
  const deployments = resolve(root, DEPLOYMENTS);
  if (!isSamePath(dirname(resolve(retained)), deployments)) return fail('UPDATE_CLEANUP_PATH_INVALID');
  await withInstallationDeploymentLock(root, async () => {
    assertPlainAncestors(deployments);
    if (isThere(join(root, PENDING_RECOVERY))) return;
    const cutoff = deploymentTime(retained);
    if (cutoff === undefined) return;
    const names = await readdir(deployments);
    // What was rolled back is judged by the record of its deployment, which therefore goes last.
    for (const name of names.sort((one, other) => other.length - one.length)) {
      const [, deployment] = DEPLOYMENT.exec(name) ?? [];
      const path = join(deployments, name);
      if (!deployment || isSamePath(path, retained)) continue;
      await reported(['ENOENT'], async () => {
        // Without a record the copy was never finished, or never taken.
        const isFinished = isThere(join(deployments, deployment, RECEIPT));
        const time = isFinished ? deploymentTime(join(deployments, deployment)) : lstatSync(path).mtimeMs;
        if (time !== undefined && time < cutoff) await removeOwnedUpdatePath(deployments, path);
      });
    }
  });
}

const isPayload = (name: string) => INSTALLER.test(name) || PAYLOADS.includes(name.toLowerCase());

const deploymentTime = (folder: string) => readSmallRecord(join(folder, RECEIPT))?.time;

/** A missing path is no failure. */
async function removeOwnedUpdatePath(parent: string, path: string): Promise<void> {
  if (!isBeneath(parent, path)) fail('UPDATE_CLEANUP_PATH_INVALID');
  assertPlainAncestors(path);
  await rm(path, { recursive: true, force: true, maxRetries: 2 });
}

function requireCandidate(parent: string, stage: string): void {
  const isOurs = isSamePath(dirname(resolve(stage)), parent) && isCandidateName(basename(stage));
  if (!isOurs) fail('UPDATE_CLEANUP_PATH_INVALID');
}

/** Cleaning up fails nobody: what stays is tried again at the next look at the updates. */
async function reported(passing: readonly string[], work: () => Promise<void>): Promise<void> {
  try {
    await work();
  } catch (error) {
    if (!passing.includes(errorCode(error) ?? '')) reportCleanup(error);
  }
}

export function reportCleanup(error: unknown): void {
  console.error('UPDATE_CLEANUP_FAILED', failureOf(error).code);
}
