// Installs a checked runtime, starts it, and brings the old one back when it doesn't come up.
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { dirname, isAbsolute, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { failure, messageOf } from '../../../config/contracts/failure.ts';
import { fail } from '../../../config/contracts/release/fail.ts';
import { isSamePath } from '../../../local-backend/files/contained-path.ts';
import { errorCode } from '../../../local-backend/files/error-code.ts';
import { isProcessAlive } from '../../../local-backend/processes/process-alive.ts';
import { assertInstallationQuiescent } from '../installation-processes.ts';
import { CURRENT, INSTALLER_NAME, SCRIPT_SWITCH } from '../runtime-layout.ts';
import { assertPlainAncestors, isThere } from '../windowsRuntimeFilesystem.ts';
import { observeUpdatedProcess, scheduleUpdatedStartup } from '../windowsRuntimeStartup.ts';
import {
  applyAuthenticatedWindowsRuntime,
  discardDeployment,
  type InstallationSystem,
  type RuntimeDeployment,
  restorePreviousWindowsRuntime,
} from '../windowsRuntimeUpdate.ts';
import type { RuntimeUpdatePlan } from './update-plan.ts';
import { type RuntimeUpdateResult, writeUpdateResult } from './update-records.ts';
import { prunePriorDeployments, reportCleanup } from './update-retention.ts';

export const CANCEL_FILE = 'runtime-update-cancel';

export const INSTALL_WAIT_MS = 120_000;
const POLL_MS = 250;
/** What makes Node do something else than the application. */
const SCRIPT_VARIABLES = ['NODE_OPTIONS', 'NODE_PATH', 'NODE_REPL_EXTERNAL_MODULE', SCRIPT_SWITCH];

export type InstallOptions = InstallationSystem & {
  /** How long the new version may take to come up. */
  startupMs?: number;
};

/** Always ends with a word on how it went, which stands in the stage too. */
export async function installAndRestartVerifiedRuntime(
  { stage, plan, runtime }: { stage: string; plan: RuntimeUpdatePlan; runtime: string },
  { processes, acl, startupMs }: InstallOptions = {},
): Promise<RuntimeUpdateResult> {
  const { installationRoot: root, installedExecutable, manifest } = plan;
  const { version } = manifest;
  const profile = profileArguments(stage, plan.explicitProfile);
  let deployment: RuntimeDeployment | undefined;
  let launched: ChildProcess | undefined;
  let hasFailedToStart = false;
  let outcome: RuntimeUpdateResult;
  try {
    const startup = scheduleUpdatedStartup(stage, version, installedExecutable);
    deployment = await applyAuthenticatedWindowsRuntime({ plan, runtime, stage, processes, acl });
    const args = [...profile, startup.argument];
    launched = startDetached(join(root, INSTALLER_NAME), args, cleanWorkerEnvironment());
    const observed = await observeUpdatedProcess(launched, startup, startupMs ? { timeout: startupMs } : {});
    hasFailedToStart = observed.status === 'failed';
    if (observed.status === 'failed') throw failure(observed.error);
    const { archiveSha256 } = deployment;
    outcome =
      observed.status === 'started'
        ? { status: 'installed', version, archiveSha256 }
        : { status: 'unconfirmed', version, archiveSha256, error: observed.error };
  } catch (error) {
    outcome = { status: 'failed', version, error: codeOf(error) };
    const hasEnded =
      !launched || hasFailedToStart || launched.exitCode !== null || launched.signalCode !== null;
    const rollbackError =
      deployment && hasEnded ? await rolledBack(plan, deployment, { processes }) : undefined;
    if (rollbackError) outcome = { ...outcome, rollbackError };
    const isBack = !deployment || (hasEnded && !rollbackError);
    if (isBack && outcome.error !== 'INSTALLED_APP_RUNNING') restartRetainedApplication(root, profile);
  }
  writeUpdateResult(stage, outcome);
  if (outcome.status === 'installed') {
    await prunePriorDeployments(root, deployment!.directory).catch(reportCleanup);
  } else if (outcome.status === 'failed' && deployment && !outcome.rollbackError) {
    await discardDeployment(root, deployment.directory).catch(reportCleanup);
  }
  return outcome;
}

/** Answers the code of what went wrong. */
async function rolledBack(
  plan: RuntimeUpdatePlan,
  deployment: RuntimeDeployment,
  { processes }: InstallationSystem,
): Promise<string | undefined> {
  try {
    const check = (root: string) => assertInstallationQuiescent(root, { processes });
    await waitForCleanExit(plan.installationRoot, undefined, { check });
    await restorePreviousWindowsRuntime(plan, deployment, { processes });
    return undefined;
  } catch (error) {
    return codeOf(error);
  }
}

/** Who starts the application again has it use the same user data. */
export function profileArguments(stage: string, profile: string | undefined): string[] {
  if (profile === undefined) return [];
  const isOurs = isAbsolute(profile) && isSamePath(join(profile, 'verified-updates'), dirname(stage));
  return isOurs ? [`--user-data-dir=${profile}`] : fail('UPDATE_PROFILE_MISMATCH');
}

function restartRetainedApplication(root: string, profileArgs: readonly string[]): void {
  if (!existsSync(join(root, CURRENT, INSTALLER_NAME))) return;
  const child = startDetached(join(root, INSTALLER_NAME), profileArgs, cleanWorkerEnvironment());
  child.once('error', (error) => console.error('UPDATE_RESTART_FAILED', errorCode(error)));
}

/**
 * Waits until nothing runs out of the installation. Where a marker is named, the wait begins with it, and ends at once when
 * the update is cancelled or when the application that would write the marker is gone.
 */
export async function waitForCleanExit<Result>(
  root: string,
  marker: string | undefined,
  {
    timeout = INSTALL_WAIT_MS,
    check,
    parentPid,
  }: { timeout?: number; check: (root: string) => Promise<Result>; parentPid?: number | undefined },
): Promise<Result> {
  let deadline = parentPid === undefined ? performance.now() + timeout : undefined;
  while (deadline === undefined || performance.now() < deadline) {
    if (marker && isThere(join(dirname(marker), CANCEL_FILE))) return fail('UPDATE_INSTALL_CANCELLED');
    // Looked at before the marker: the application writes it last.
    const isParentGone = parentPid !== undefined && !isProcessAlive(parentPid);
    if (!marker || isThere(marker)) {
      if (marker) assertPlainAncestors(marker);
      deadline ??= performance.now() + timeout;
      try {
        return await check(root);
      } catch (error) {
        if (errorCode(error) !== 'INSTALLED_APP_RUNNING') throw error;
      }
    } else if (isParentGone) {
      return fail('UPDATE_EXIT_NOT_COMPLETED');
    }
    await sleep(POLL_MS);
  }
  return fail('UPDATE_EXIT_NOT_COMPLETED');
}

/** It outlives this process, and shares nothing with it. */
export function startDetached(
  executable: string,
  args: readonly string[],
  env: NodeJS.ProcessEnv,
): ChildProcess {
  const child = spawn(executable, args, {
    cwd: dirname(executable),
    detached: true,
    stdio: 'ignore',
    windowsHide: true,
    env,
  });
  // Whoever waits for it hears of a failure; nobody has to.
  child.on('error', () => {});
  child.unref();
  return child;
}

export async function hasStarted(child: ChildProcess): Promise<void> {
  await once(child, 'spawn');
}

/** With the switch for scripts, the application would start as a mere script runner, and end. */
export function cleanWorkerEnvironment(env: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv {
  const names = Object.keys(env).filter((name) => !SCRIPT_VARIABLES.includes(name.toUpperCase()));
  return Object.fromEntries(names.map((name) => [name, env[name]]));
}

export const codeOf = (error: unknown): string => errorCode(error) ?? messageOf(error);
