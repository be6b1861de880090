// The program that shortcuts start outlives the versions of the application. Here it is replaced, and put back.
import { constants, copyFileSync } from 'node:fs';
import { join } from 'node:path';
import { fail } from '../../config/contracts/release/fail.ts';
import { renameSyncWithSharingRetry } from '../../local-backend/files/atomic-file.ts';
import { VERIFIED_LAUNCHER } from './runtime-layout.ts';
import { assertPlainAncestors, isPlainFile, sha256File } from './windowsRuntimeFilesystem.ts';

/**
 * Replaces the launcher that stands outside the versions, and puts the former one back when a
 * deployment is undone. Both ways rest on digests: each file is hashed before it is moved, and the
 * launcher once more afterwards. The folder of the deployment holds the backup between the two
 * calls, so undoing needs the same folder that promoting was given.
 */
const PREVIOUS = 'previous-launcher.exe';
const CANDIDATE = 'candidate-launcher.exe';

/** Answers the digest of the launcher that is there afterwards. */
export async function promoteVerifiedStableLauncher({
  stage,
  directory,
  launcher,
  replacedHash,
  verifiedHash,
}: {
  stage: string;
  /** Of the deployment. */
  directory: string;
  launcher: string;
  replacedHash: string;
  verifiedHash: string | undefined;
}): Promise<string> {
  // Without a new launcher, or with the same one, nothing is touched and no backup is made.
  if (!verifiedHash || verifiedHash === replacedHash) return replacedHash;
  const source = join(stage, VERIFIED_LAUNCHER);
  if (!(await isPlainFileOf(source, verifiedHash))) return fail('UPDATE_LAUNCHER_SIGNATURE_PAYLOAD_CHANGED');
  const [previous, candidate] = [join(directory, PREVIOUS), join(directory, CANDIDATE)];
  // Copying fails where a backup already exists, so a second attempt in the same folder can't
  // overwrite the first backup.
  copyFileSync(launcher, previous, constants.COPYFILE_EXCL);
  copyFileSync(source, candidate, constants.COPYFILE_EXCL);
  // Hashed after the copying: the backup and the launcher must both still be the one that is to be
  // replaced.
  const isUnchanged =
    (await sha256File(previous)) === replacedHash &&
    (await sha256File(launcher)) === replacedHash &&
    (await sha256File(candidate)) === verifiedHash;
  if (!isUnchanged) return fail('UPDATE_LAUNCHER_CHANGED');
  renameSyncWithSharingRetry(candidate, launcher);
  if ((await sha256File(launcher)) === verifiedHash) return verifiedHash;
  // The backup is moved, not copied, so it is gone from the folder afterwards.
  renameSyncWithSharingRetry(previous, launcher);
  return fail('UPDATE_LAUNCHER_CHANGED');
}

export async function restoreVerifiedStableLauncher(
  directory: string,
  launcher: string,
  currentHash: string,
  previousHash: string,
): Promise<void> {
  // Equal digests mean that promoting left no backup, so there is nothing to look for.
  if (currentHash === previousHash) return;
  const previous = join(directory, PREVIOUS);
  const isSound =
    (await isPlainFileOf(previous, previousHash)) && (await sha256File(launcher)) === currentHash;
  if (!isSound) return fail('UPDATE_LAUNCHER_ROLLBACK_MISMATCH');
  renameSyncWithSharingRetry(previous, launcher);
  if ((await sha256File(launcher)) !== previousHash) return fail('UPDATE_LAUNCHER_ROLLBACK_MISMATCH');
}

async function isPlainFileOf(path: string, sha256: string): Promise<boolean> {
  assertPlainAncestors(path);
  return isPlainFile(path) && (await sha256File(path)) === sha256;
}
