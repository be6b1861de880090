// Deploys a checked runtime into an installation, and takes that back. Everything is compared before and after each step.
import { constants } from 'node:fs';
import { cp, mkdir, open, readdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { fail } from '../../config/contracts/release/fail.ts';
import { flushNames, writeFlushedFileSync } from '../../local-backend/files/atomic-file.ts';
import { isSamePath } from '../../local-backend/files/contained-path.ts';
import { errorCode } from '../../local-backend/files/error-code.ts';
import { assertInstallationQuiescent, type ReadProcesses } from './installation-processes.ts';
import {
  APPLICATION_ARCHIVE,
  CANDIDATE_CURRENT,
  CURRENT,
  DEPLOYMENTS,
  INSTALLER_NAME,
  PENDING_RECOVERY,
  PREVIOUS_CURRENT,
  RECEIPT,
  ROLLBACK,
} from './runtime-layout.ts';
import {
  completeRuntimeManifest,
  type RuntimeManifestEntry,
  requireSameRuntime,
} from './runtime-manifest.ts';
import { promoteVerifiedStableLauncher, restoreVerifiedStableLauncher } from './stable-launcher.ts';
import { installedLayout, type RuntimeUpdatePlan } from './updates/update-plan.ts';
import { isCandidateName } from './updates/update-records.ts';
import {
  assertPlainAncestors,
  sha256File,
  withInstallationDeploymentLock,
} from './windowsRuntimeFilesystem.ts';
import {
  type GrantReadAccess,
  grantWindowsRuntimeSandboxReadAccess,
  type SandboxReadAccessGrant,
} from './windowsRuntimeSandboxAcl.ts';
import { replaceRuntimeDirectory } from './windowsRuntimeSwap.ts';

export interface DeploymentReceipt {
  status: 'swapped';
  version: string;
  archiveSha256: string;
  sandboxReadAccess: SandboxReadAccessGrant;
}

export interface RuntimeDeployment extends DeploymentReceipt {
  directory: string;
  /** Of the runtime that was active before. */
  previousFiles: readonly RuntimeManifestEntry[];
  /**
   * Hash of the launcher that the deployment put in place. A rollback compares with it first, and
   * stops if the launcher has been replaced since.
   */
  activeLauncherSha256: string;
}

/** After these, the folder of the deployment may hold the only runtime or launcher that works. */
const IRREPLACEABLE = ['COMPLETE_RUNTIME_ROLLBACK_FAILED', 'UPDATE_LAUNCHER_ROLLBACK_MISMATCH'];

type Deployable = Pick<
  RuntimeUpdatePlan,
  | 'installationRoot'
  | 'installedExecutable'
  | 'sourceSha256'
  | 'launcherSha256'
  | 'releaseLauncherSha256'
  | 'expectedFiles'
  | 'manifest'
>;

/** What of an installation is Windows' to tell. */
export interface InstallationSystem {
  /**
   * Left out, assertInstallationQuiescent gets undefined and has to find its own way to the list.
   */
  processes?: ReadProcesses | undefined;
  acl?: GrantReadAccess | undefined;
}

/** A failure leaves the installation as it was, and nothing of the new runtime in it. */
export async function applyAuthenticatedWindowsRuntime({
  plan,
  runtime,
  stage,
  processes,
  acl = grantWindowsRuntimeSandboxReadAccess,
}: { plan: Deployable; runtime: string; stage: string } & InstallationSystem): Promise<RuntimeDeployment> {
  // The root is derived from the path of the executable and must agree with the one in the plan,
  // since all further paths are built on it.
  const root = installedLayout(plan.installedExecutable);
  if (!isSamePath(root, plan.installationRoot)) return fail('UPDATE_INSTALLATION_LAYOUT_UNSUPPORTED');
  if (!isCandidateName(basename(stage))) return fail('UPDATE_RUNTIME_STAGE_INVALID');
  const { expectedFiles, launcherSha256 } = plan;
  const [active, launcher] = [join(root, CURRENT), join(root, INSTALLER_NAME)];
  // Stage candidate-a1 gives update-candidate-a1. The swap writes this name into its pending
  // marker, and recovery finds the folder again by it.
  const directory = join(root, DEPLOYMENTS, `update-${basename(stage)}`);
  const [staged, previous] = [join(directory, CANDIDATE_CURRENT), join(directory, PREVIOUS_CURRENT)];
  const assertQuiescent = () => assertInstallationQuiescent(root, { processes });

  // Up to the launcher, all work is done on a copy inside the deployment folder, and the active
  // runtime is only read. The caller holds the lock and has created the folder.
  async function deploy(previousFiles: readonly RuntimeManifestEntry[]): Promise<RuntimeDeployment> {
    await copyRuntime(runtime, staged);
    const sandboxReadAccess = await acl(staged, { allowedParent: directory });
    // Compared after the access was granted, so that the check covers the copy as it will be
    // moved.
    await requireSameRuntime(staged, expectedFiles);
    // Copying takes time, so the active runtime is compared again, and the processes are looked at
    // again, before anything is replaced.
    await requireSameRuntime(active, previousFiles);
    await assertQuiescent();
    const activeLauncherSha256 = await promoteVerifiedStableLauncher({
      stage,
      directory,
      launcher,
      replacedHash: launcherSha256,
      verifiedHash: plan.releaseLauncherSha256,
    });
    // From here on the new launcher is in place, so any failure of the swap has to bring the old
    // one back as well.
    try {
      return await replaceRuntimeDirectory({
        active,
        previous,
        staged,
        assertQuiescent,
        async verifyPromotion() {
          await requireSameRuntime(active, expectedFiles, true);
          // The runtime moved aside is what a rollback copies from, so it is checked too before
          // the deployment counts as good.
          await requireSameRuntime(previous, previousFiles);
          if ((await sha256File(launcher)) !== activeLauncherSha256) return fail('UPDATE_LAUNCHER_CHANGED');
          const receipt: DeploymentReceipt = {
            status: 'swapped',
            version: plan.manifest.version,
            archiveSha256: await sha256File(join(active, APPLICATION_ARCHIVE)),
            sandboxReadAccess,
          };
          // Written only after all comparisons. If this write fails, verifyPromotion fails with
          // it, and the swap is undone.
          writeFlushedFileSync(join(directory, RECEIPT), JSON.stringify(receipt), 'wx');
          return { ...receipt, directory, previousFiles, activeLauncherSha256 };
        },
        verifyRestoration: () => requireSameRuntime(active, previousFiles),
      });
    } catch (error) {
      // By now replaceRuntimeDirectory has dealt with the runtime. If this throws, its error takes
      // the place of the first one, and the outer block decides by that code whether the folder is
      // kept.
      await restoreVerifiedStableLauncher(directory, launcher, activeLauncherSha256, launcherSha256);
      throw error;
    }
  }

  return withInstallationDeploymentLock(root, async () => {
    assertPlainAncestors(directory);
    await assertQuiescent();
    const isUnchanged =
      (await sha256File(plan.installedExecutable)) === plan.sourceSha256 &&
      (await sha256File(launcher)) === launcherSha256;
    if (!isUnchanged) return fail('UPDATE_INSTALLED_RUNTIME_CHANGED');
    // Who starts the application past its launcher has nothing recovered. That it ran, and asked for this update, confirms
    // what an installing process left when it died.
    await rm(join(root, PENDING_RECOVERY), { force: true });
    // Taken under the lock, once the hashes of program and launcher were found to fit the plan.
    // Later checks of the old runtime, those of a rollback included, compare with this list.
    const previousFiles = await completeRuntimeManifest(active);
    await requireSameRuntime(runtime, expectedFiles);
    await mkdir(join(root, DEPLOYMENTS), { recursive: true });
    // Not recursive on purpose: an existing folder gives EEXIST. As this stands before the try,
    // the folder of an earlier deployment isn't discarded.
    await mkdir(directory);
    try {
      return await deploy(previousFiles);
    } catch (error) {
      if (!IRREPLACEABLE.includes(errorCode(error) ?? '')) await discard(directory);
      throw error;
    }
  });
}

/** Undoes a deployment with a copy of the runtime that was active before it. */
export async function restorePreviousWindowsRuntime(
  plan: Deployable,
  deployment: RuntimeDeployment,
  { processes }: InstallationSystem = {},
): Promise<void> {
  const { installationRoot: root, expectedFiles, launcherSha256 } = plan;
  const { directory, previousFiles, activeLauncherSha256 } = deployment;
  const [active, launcher] = [join(root, CURRENT), join(root, INSTALLER_NAME)];
  // A folder beside that of the deployment. Its ending is how recoverInterruptedSwap tells a
  // rollback, which it finishes, from a deployment, which it undoes.
  const rollback = `${directory}${ROLLBACK}`;
  const staged = join(rollback, CANDIDATE_CURRENT);
  const assertQuiescent = () => assertInstallationQuiescent(root, { processes });
  await withInstallationDeploymentLock(root, async () => {
    await assertQuiescent();
    assertPlainAncestors(rollback);
    // A rollback only starts from exactly what the deployment left: its launcher, its runtime, and
    // the old runtime untouched.
    if ((await sha256File(launcher)) !== activeLauncherSha256) fail('UPDATE_LAUNCHER_CHANGED');
    await requireSameRuntime(active, expectedFiles);
    await requireSameRuntime(join(directory, PREVIOUS_CURRENT), previousFiles);
    await mkdir(rollback);
    // A copy is moved into place, so the deployment folder keeps its own previous runtime,
    // whatever becomes of the swap.
    await copyRuntime(join(directory, PREVIOUS_CURRENT), staged);
    await requireSameRuntime(staged, previousFiles);
    await replaceRuntimeDirectory({
      active,
      previous: join(rollback, PREVIOUS_CURRENT),
      staged,
      assertQuiescent,
      // The launcher goes back last. If that fails, the swap undoes its renames and the newer
      // runtime is active again.
      async verifyPromotion() {
        await requireSameRuntime(active, previousFiles, true);
        await restoreVerifiedStableLauncher(directory, launcher, activeLauncherSha256, launcherSha256);
      },
      // Undoing a rollback brings back the deployed runtime, hence the expected files here and not
      // the previous ones.
      verifyRestoration: () => requireSameRuntime(active, expectedFiles),
    });
  });
}

/** What is left of a deployment that was taken back. */
export const discardDeployment = (root: string, directory: string): Promise<void> =>
  withInstallationDeploymentLock(root, async () => {
    assertPlainAncestors(directory);
    // No rollback folder need exist: discard passes over a missing one.
    await discard(`${directory}${ROLLBACK}`);
    await discard(directory);
  });

/**
 * Never throws for a failed removal, so that a leftover folder doesn't hide the error its caller
 * is about to pass on.
 */
async function discard(directory: string): Promise<void> {
  try {
    await rm(directory, { recursive: true, force: true, maxRetries: 2 });
  } catch (error) {
    console.error('UPDATE_CLEANUP_FAILED', errorCode(error));
  }
}

/** Ends when the disk has it all: the renames that follow must not outlast what they name. */
async function copyRuntime(source: string, target: string): Promise<void> {
  // Nothing existing is overwritten: a file already in the target is an error. Where the file
  // system can share blocks the copy is a clone, elsewhere an ordinary one.
  await cp(source, target, {
    recursive: true,
    force: false,
    errorOnExist: true,
    mode: constants.COPYFILE_FICLONE,
    preserveTimestamps: true,
  });
  // Goes through subfolders as well, flushing files for their content and folders for the names in
  // them. The target itself isn't among the entries and follows at the end.
  for (const entry of await readdir(target, { withFileTypes: true, recursive: true })) {
    const path = join(entry.parentPath, entry.name);
    if (entry.isDirectory()) flushNames(path);
    if (entry.isFile()) await flush(path);
  }
  flushNames(target);
}

async function flush(path: string): Promise<void> {
  try {
    // Opened for writing although nothing is written, because Windows flushes a file only through
    // a handle with write access.
    const file = await open(path, 'r+');
    await file.sync().finally(() => file.close());
  } catch (error) {
    // One that nobody may write is flushed by the system, a little later.
    if (!['EACCES', 'EPERM'].includes(errorCode(error) ?? '')) throw error;
  }
}
