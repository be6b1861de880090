// What the application writes down for the process that installs an update, and how both read the installation.
import { readFileSync } from 'node:fs';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { parsedJson } from '../../../config/contracts/json-values.ts';
import { fail } from '../../../config/contracts/release/fail.ts';
import type { WindowsReleaseManifest } from '../../../config/contracts/release/release-manifest.ts';
import { count, holds, type Of, object, optional, record, text } from '../../../config/contracts/schema.ts';
import { CURRENT, INSTALLER_NAME, OWNERSHIP_MANIFEST } from '../runtime-layout.ts';
import { RUNTIME_MANIFEST } from '../runtime-manifest.ts';
import { assertPlainAncestors } from '../windowsRuntimeFilesystem.ts';

const PLAN = record({
  installationRoot: text,
  installedExecutable: text,
  currentVersion: text,
  /** The user data, where the application was started with some of its own. */
  explicitProfile: optional(text),
  manifest: object,
  parentPid: optional(count),
  sourceSha256: text,
  launcherSha256: text,
  expectedFiles: RUNTIME_MANIFEST,
  releaseLauncherSha256: text,
});

export type RuntimeUpdatePlan = Omit<Of<typeof PLAN>, 'manifest'> & {
  /** As it was announced; whoever reads the plan checks it again. */
  readonly manifest: WindowsReleaseManifest;
};

/** Of a runtime: what it is, and where it expects to be installed. */
const OWNERSHIP = record({
  version: text,
  currentDirectory: text,
  application: text,
  launcher: text,
  modelPolicy: optional(text),
});
export type InstallOwnershipManifest = Of<typeof OWNERSHIP>;

export function readPlan(bytes: Buffer): RuntimeUpdatePlan {
  const plan = parsedJson(bytes.toString('utf8'));
  return holds(PLAN, plan) ? (plan as unknown as RuntimeUpdatePlan) : fail('UPDATE_RUNTIME_PLAN_CHANGED');
}

export function readOwnership(runtime: string): InstallOwnershipManifest {
  const found = parsedJson(readFileSync(join(runtime, OWNERSHIP_MANIFEST), 'utf8'));
  return holds(OWNERSHIP, found) ? found : fail('UPDATE_RUNTIME_IDENTITY_MISMATCH');
}

/** The folder of an installation, by the program that runs from it. */
export function installedLayout(executable: string): string {
  const isOurs =
    isAbsolute(executable) &&
    isSameName(basename(executable), INSTALLER_NAME) &&
    isSameName(basename(dirname(executable)), CURRENT);
  if (!isOurs) return fail('UPDATE_INSTALLATION_LAYOUT_UNSUPPORTED');
  const root = dirname(dirname(executable));
  assertPlainAncestors(executable);
  assertPlainAncestors(join(root, INSTALLER_NAME));
  return root;
}

const isSameName = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();
