// The process that installs an update. It runs out of the new version, which it proves again, and waits for the old one to
// quit. What the application and it have to say to each other stands in files that are written once.
import { readFile } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { fail } from '../../../config/contracts/release/fail.ts';
import { validateManifestShape } from '../../../config/contracts/release/release-manifest.ts';
import { compareVersions } from '../../../config/contracts/release/release-version.ts';
import { writeFlushedFileSync } from '../../../local-backend/files/atomic-file.ts';
import { isSamePath } from '../../../local-backend/files/contained-path.ts';
import { assertInstallationQuiescent } from '../installation-processes.ts';
import { CANDIDATE_RUNTIME, INSTALLER_NAME, VERIFIED_LAUNCHER } from '../runtime-layout.ts';
import { requireSameRuntime } from '../runtime-manifest.ts';
import { createWindowsReleaseTrust } from '../trust/release-trust.ts';
import { verifyReleaseArtifactFile } from '../trust/release-verification.ts';
import { assertPlainAncestors, sha256File } from '../windowsRuntimeFilesystem.ts';
import { COMMIT_FILE, READY_FILE } from './update-apply.ts';
import {
  codeOf,
  type InstallOptions,
  installAndRestartVerifiedRuntime,
  profileArguments,
  waitForCleanExit,
} from './update-installation.ts';
import { installedLayout, type RuntimeUpdatePlan, readOwnership, readPlan } from './update-plan.ts';
import { HANDOFF_FILE, writeUpdateResult } from './update-records.ts';

export interface WorkerSystem extends InstallOptions {
  /**
   * Both fall back to the values of the running process; a caller can replace them to run the
   * worker elsewhere.
   */
  platform?: string;
  /** The program that this process runs in. */
  executable?: string;
  createTrust?: typeof createWindowsReleaseTrust;
}

/** Sets the exit code; fails only where nobody would find a result. */
export async function runWindowsRuntimeUpdate(
  planFile: string,
  expectedPlanSha256: string,
  system: WorkerSystem = {},
): Promise<void> {
  const { platform = process.platform, executable = process.execPath } = system;
  // The stage is derived from the plan's path, so until path and program are accepted there is no
  // folder to write a result in, and these refusals are thrown.
  if (platform !== 'win32' || !isAbsolute(planFile) || basename(planFile) !== HANDOFF_FILE) {
    return fail('UPDATE_RUNTIME_STAGE_INVALID');
  }
  const stage = dirname(planFile);
  const runtime = join(stage, CANDIDATE_RUNTIME);
  const isOurs = resolve(executable).toLowerCase() === resolve(runtime, INSTALLER_NAME).toLowerCase();
  if (!isOurs) return fail('UPDATE_RUNTIME_PROCESS_MISMATCH');
  // Declared outside the try so that the catch can name the version; it stays undefined when the
  // plan could not be read.
  let plan: RuntimeUpdatePlan | undefined;
  try {
    assertPlainAncestors(planFile);
    // The digest arrives as an argument, apart from the plan. A mismatch throws into the catch
    // below and is recorded as a failed update.
    if ((await sha256File(planFile)) !== expectedPlanSha256) return fail('UPDATE_RUNTIME_PLAN_CHANGED');
    plan = readPlan(await readFile(planFile));
    await proveAll({ plan, stage, runtime, executable, system });
    // Written only after every proof has passed. With 'wx' an existing file makes the write fail,
    // so a stage is announced as ready once.
    writeFlushedFileSync(join(stage, READY_FILE), expectedPlanSha256, 'wx');
    // With a parentPid the 120 seconds start when the commit file appears, so the wait before that
    // has no limit but ends on cancellation or when the parent is gone. Without one they start at
    // once.
    await waitForCleanExit(plan.installationRoot, join(stage, COMMIT_FILE), {
      check: (root) => assertInstallationQuiescent(root, system),
      parentPid: plan.parentPid,
    });
  } catch (error) {
    writeUpdateResult(stage, {
      status: 'failed',
      version: String(plan?.manifest.version ?? ''),
      error: codeOf(error),
    });
    process.exitCode = 1;
    return;
  }
  // Kept outside the try because it records its own outcome, and a second result for the same
  // stage would fail with EEXIST.
  const { status } = await installAndRestartVerifiedRuntime({ stage, plan, runtime }, system);
  // An unconfirmed start counts as success here, since the new version stays in place.
  process.exitCode = status === 'failed' ? 1 : 0;
}

/**
 * Throws at the first proof that fails. The checks of the plan and the installation come first,
 * before the installer, the running program and the unpacked files are verified.
 */
async function proveAll({
  plan,
  stage,
  runtime,
  executable,
  system: { createTrust = createWindowsReleaseTrust },
}: {
  plan: RuntimeUpdatePlan;
  stage: string;
  runtime: string;
  executable: string;
  system: WorkerSystem;
}): Promise<void> {
  // Called only for its check, which throws when the stage does not lie in that profile's
  // verified-updates folder; the arguments are built again at installation.
  profileArguments(stage, plan.explicitProfile);
  // Reading the plan established only that the manifest is an object, so its fields are not used
  // before this.
  const { version, artifact } = validateManifestShape(plan.manifest);
  const { installedExecutable, currentVersion } = plan;
  // The installation must still be the one the plan describes. With 1.9.0 installed and planned,
  // 2.0.0 passes; 1.9.0 again is refused, and so is 2.0.0 if the installed version has changed
  // since.
  const isExpected =
    isSamePath(installedLayout(installedExecutable), plan.installationRoot) &&
    readOwnership(dirname(installedExecutable)).version === currentVersion &&
    compareVersions(version, currentVersion) > 0 &&
    artifact.arch === process.arch;
  if (!isExpected) return fail('UPDATE_RUNTIME_IDENTITY_MISMATCH');
  // Trust is built from the installed program, not from the new version that is being proved.
  const { verifySignature } = createTrust({ installedExecutable });
  const { signature } = await verifyReleaseArtifactFile({
    manifest: plan.manifest,
    filePath: join(stage, artifact.fileName),
    verifySignature,
  });
  // The signature obtained from the installer is then required of the program that this process
  // runs in.
  if (!(await verifySignature({ filePath: executable, signature, version }))) {
    return fail('UPDATE_RUNTIME_SIGNATURE_INVALID');
  }
  await requireSameRuntime(runtime, plan.expectedFiles);
  if ((await sha256File(join(stage, VERIFIED_LAUNCHER))) !== plan.releaseLauncherSha256) {
    return fail('UPDATE_LAUNCHER_SIGNATURE_PAYLOAD_CHANGED');
  }
}
