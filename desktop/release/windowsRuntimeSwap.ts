// Puts another runtime in the place of the one that is installed, by two renames. What comes between them is undone: at
// once, or before the next start.
import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { messageOf } from '../../config/contracts/failure.ts';
import { fail } from '../../config/contracts/release/fail.ts';
import { flushNames, renameSyncWithSharingRetry } from '../../local-backend/files/atomic-file.ts';
import { isSamePath } from '../../local-backend/files/contained-path.ts';
import { errorCode } from '../../local-backend/files/error-code.ts';
import { smallTextOf } from '../../local-backend/files/path-facts.ts';
import {
  CANDIDATE_CURRENT,
  CURRENT,
  DEPLOYMENTS,
  PENDING_RECOVERY,
  PREVIOUS_CURRENT,
  PROMOTED_RUNTIME,
  ROLLBACK,
} from './runtime-layout.ts';
import {
  assertPlainAncestors,
  isThere,
  publishMarker,
  withInstallationDeploymentLock,
} from './windowsRuntimeFilesystem.ts';

const MAX_MARKER_BYTES = 1024;
const DEPLOYMENT_ID = /^[A-Za-z\d][A-Za-z\d._-]{0,127}$/;

export interface RuntimeSwap<Promoted> {
  active: string;
  /** Where the active one goes. */
  previous: string;
  staged: string;
  assertQuiescent(): Promise<{ checked: number }>;
  verifyPromotion(quiet: { checked: number }): Promise<Promoted>;
  verifyRestoration(): Promise<unknown>;
}

/** The caller has checked both runtimes, and holds the lock of the installation. */
export async function replaceRuntimeDirectory<Promoted>(swap: RuntimeSwap<Promoted>): Promise<Promoted> {
  const { active, previous, staged } = swap;
  const quiet = await swap.assertQuiescent();
  const root = dirname(resolve(active));
  const deployment = dirname(resolve(previous));
  const id = basename(deployment);
  if (!DEPLOYMENT_ID.test(id) || !isSamePath(previous, join(root, DEPLOYMENTS, id, PREVIOUS_CURRENT))) {
    return fail('UPDATE_RECOVERY_LOCATION_INVALID');
  }
  const marker = join(root, PENDING_RECOVERY);
  publishMarker(marker, `${id}\n${process.pid}\n`);
  let isMoved = false;
  let isPromoted = false;
  try {
    rename(active, previous);
    isMoved = true;
    rename(staged, active);
    isPromoted = true;
    const promoted = await swap.verifyPromotion(quiet);
    publishMarker(join(deployment, PROMOTED_RUNTIME), `${id}\n`);
    await removeMarker(marker);
    return promoted;
  } catch (error) {
    if (isMoved) {
      try {
        await swap.assertQuiescent();
        if (isPromoted) rename(active, staged);
        rename(previous, active);
        await swap.verifyRestoration();
      } catch (second) {
        return fail('COMPLETE_RUNTIME_ROLLBACK_FAILED', `${messageOf(error)};${messageOf(second)}`);
      }
    }
    await removeMarker(marker);
    return fail('COMPLETE_RUNTIME_PROMOTION_FAILED', errorCode(error) ?? messageOf(error));
  }
}

/**
 * After a crash in the middle of a swap the installation may have no runtime at all. Brings back the one from before it,
 * and answers the folder of the deployment that has thereby failed. A rollback is finished instead: what it left didn't
 * start.
 */
export async function recoverInterruptedSwap(root: string): Promise<string | undefined> {
  const marker = join(root, PENDING_RECOVERY);
  if (!existsSync(marker)) return undefined;
  return withInstallationDeploymentLock(root, async () => {
    const [id = ''] = (smallTextOf(marker, MAX_MARKER_BYTES) ?? '').split('\n');
    // The swap has ended meanwhile, or somebody else wrote the file.
    if (!DEPLOYMENT_ID.test(id)) return undefined;
    const deployment = join(root, DEPLOYMENTS, id);
    assertPlainAncestors(deployment);
    const [active, previous, staged] = [
      join(root, CURRENT),
      join(deployment, PREVIOUS_CURRENT),
      join(deployment, CANDIDATE_CURRENT),
    ];
    const isRollback = id.endsWith(ROLLBACK);
    const isDone = isThere(join(deployment, PROMOTED_RUNTIME));
    if (isRollback && !isDone && isThere(staged)) {
      if (isThere(active)) rename(active, previous);
      rename(staged, active);
    }
    if (!isRollback && !isDone && isThere(previous)) {
      if (isThere(active)) rename(active, staged);
      rename(previous, active);
    }
    await rm(marker, { force: true });
    flushNames(root);
    return isRollback || isDone ? undefined : deployment;
  });
}

function rename(source: string, target: string): void {
  renameSyncWithSharingRetry(source, target);
  flushNames(dirname(source));
  flushNames(dirname(target));
}

async function removeMarker(marker: string): Promise<void> {
  try {
    await rm(marker, { force: true });
  } catch (error) {
    console.error('UPDATE_RECOVERY_MARKER_CLEANUP_FAILED', errorCode(error));
  }
}
