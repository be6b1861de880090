// Brings an installation that can't update itself to a newer release, from that release's installer. The new version's own
// program does it, out of wherever the installer has put it.
import { copyFile, mkdir, mkdtemp, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { fail } from '../../config/contracts/release/fail.ts';
import { RELEASE_CONTRACT } from '../../config/contracts/release/release-contract.ts';
import type { WindowsReleaseManifest } from '../../config/contracts/release/release-manifest.ts';
import { compareVersions, parseVersion } from '../../config/contracts/release/release-version.ts';
import { userDataDirectory } from '../app/application-folders.ts';
import { assertInstallationQuiescent } from './installation-processes.ts';
import { EXTRACTOR_FOLDER, verifyWindowsInstallerExtractor } from './installer/installer-extractor.ts';
import { extractWindowsInstallerPayload } from './installer/installer-payload.ts';
import { CURRENT, INSTALLER_NAME, VERIFIED_LAUNCHER } from './runtime-layout.ts';
import { completeRuntimeManifest } from './runtime-manifest.ts';
import { createWindowsReleaseTrust, type WindowsReleaseTrust } from './trust/release-trust.ts';
import { verifyReleaseArtifactFile } from './trust/release-verification.ts';
import { type InstallOptions, installAndRestartVerifiedRuntime } from './updates/update-installation.ts';
import { installedLayout, readOwnership } from './updates/update-plan.ts';
import type { RuntimeUpdateResult } from './updates/update-records.ts';
import { assertPlainAncestors, sha256File } from './windowsRuntimeFilesystem.ts';

/**
 * Lets the installer tell an application that is still open from other failures, which end with 1.
 */
const APP_RUNNING_EXIT_CODE = 4;
const FOLDER = 'fabrio';

export interface LegacyUpgradeSystem extends InstallOptions {
  platform?: string;
  env?: NodeJS.ProcessEnv;
  /** Of the new version: the program that this process runs in. */
  seedExecutable?: string;
  createTrust?(options: { installedExecutable: string }): WindowsReleaseTrust;
  extractorSha256?: Readonly<Record<string, string>>;
}

export async function upgradeExistingWindowsInstallation(
  givenInstaller: string,
  installationRoot: string,
  system: LegacyUpgradeSystem = {},
): Promise<RuntimeUpdateResult> {
  const { platform = process.platform, env = process.env, seedExecutable = process.execPath } = system;
  const { createTrust = createWindowsReleaseTrust } = system;
  // A missing APPDATA becomes an empty string, which is not absolute, so it is refused together
  // with relative paths. The folder's name is compared without regard to case.
  const isServed =
    platform === 'win32' &&
    ['x64', 'arm64'].includes(process.arch) &&
    [givenInstaller, installationRoot, env.APPDATA ?? ''].every(isAbsolute) &&
    basename(installationRoot).toLowerCase() === FOLDER;
  if (!isServed) return fail('UPDATE_INSTALLATION_LAYOUT_UNSUPPORTED');
  const installedExecutable = join(installationRoot, CURRENT, INSTALLER_NAME);
  const root = installedLayout(installedExecutable);
  // Comes before any file is written, so a running application stops the upgrade with nothing to
  // tidy up.
  await assertInstallationQuiescent(root, system);

  const seed = dirname(seedExecutable);
  const { version: currentVersion } = readOwnership(dirname(installedExecutable));
  // The new version is read from the folder of the program that runs this, not from the
  // installer's name. The extraction later requires the payload to carry the same version.
  const { version } = readOwnership(seed);
  const { channel } = parseVersion(version);
  // An equal version compares as 0 and is refused like an older one, so 1.4.0 never replaces
  // 1.4.0. A release of another channel is refused even if it is newer.
  if (compareVersions(version, currentVersion) <= 0 || channel !== 'stable') {
    return fail('UPDATE_RELEASE_NOT_NEWER');
  }
  // Built from the program that is already installed, not from the new one that asks to replace
  // it.
  const { requireTrustedPublisher, verifySignature } = createTrust({ installedExecutable });
  const { signatureAlgorithm: algorithm, publisher, schemaVersion, appId, productName } = RELEASE_CONTRACT;
  const { sha256: certificateThumbprint } = await requireTrustedPublisher();
  const signature = { algorithm, publisher, certificateThumbprint, signedAt: null };
  // Both are checked: the installer supplies the files, and the seed's folder supplies the version
  // and the archive program.
  for (const filePath of [givenInstaller, seedExecutable]) {
    if (!(await verifySignature({ filePath, signature, version })))
      return fail('UPDATE_RUNTIME_SIGNATURE_INVALID');
  }
  const fileName = `${productName}-${version}-${process.arch}.exe`;
  const { size } = await stat(givenInstaller);
  // Size and digest are taken from the given installer before it is copied, so the copy in the
  // stage is held against the file that was measured here.
  const artifact = { fileName, size, sha256: await sha256File(givenInstaller) };
  const manifest: WindowsReleaseManifest = {
    ...{ schemaVersion, appId, productName, version, channel, artifact, signature },
  };

  // An empty variable counts as unset and leads to the usual folder. A relative one is refused,
  // not resolved against the working directory.
  const explicitProfile = env.FABRIO_UPGRADE_USER_DATA_DIRECTORY || undefined;
  if (explicitProfile && !isAbsolute(explicitProfile)) return fail('UPDATE_PROFILE_MISMATCH');
  const updates = join(explicitProfile ?? userDataDirectory([]), 'verified-updates');
  // Has to precede the mkdir, which would otherwise already have created folders along an
  // unchecked path.
  assertPlainAncestors(updates);
  await mkdir(updates, { recursive: true });
  // A fresh folder for each attempt, because the extraction refuses a stage that holds anything
  // besides the installer.
  const stage = await mkdtemp(join(updates, 'candidate-'));
  const installer = join(stage, fileName);
  await copyFile(givenInstaller, installer);
  // Taken from the new version's own resources. Its digests are checked while the arguments are
  // put together, before the extraction begins.
  const extractor = join(seed, 'resources', EXTRACTOR_FOLDER);
  const runtime = await extractWindowsInstallerPayload({
    installer,
    stage,
    arch: process.arch,
    version,
    extractor: await verifyWindowsInstallerExtractor(extractor, system.extractorSha256),
    verifyInstaller: (filePath) => verifyReleaseArtifactFile({ manifest, filePath, verifySignature }),
  });
  // Can only be put together after the extraction. It holds digests of the installed program and
  // launcher as they are now, next to those of the new files. The new launcher is measured in the
  // stage, since the extraction has moved it out of the runtime.
  const plan = {
    installationRoot: root,
    installedExecutable,
    currentVersion,
    ...(explicitProfile && { explicitProfile }),
    manifest,
    sourceSha256: await sha256File(installedExecutable),
    launcherSha256: await sha256File(join(root, INSTALLER_NAME)),
    expectedFiles: await completeRuntimeManifest(runtime),
    releaseLauncherSha256: await sha256File(join(stage, VERIFIED_LAUNCHER)),
  };
  return installAndRestartVerifiedRuntime({ stage, plan, runtime }, system);
}

/** For the installer that has started the upgrade. */
export function upgradeExitCode({ status, error }: Partial<RuntimeUpdateResult>): number {
  // Looked at before the status, so a running application gives 4 whatever the status says.
  if (error === 'INSTALLED_APP_RUNNING') return APP_RUNNING_EXIT_CODE;
  // Anything other than "installed" or "unconfirmed", a missing status included, ends as 1.
  return status === 'installed' ? 0 : status === 'unconfirmed' ? 3 : 1;
}
