// Installations and their deployments as the planner of releases sees them: only what an inspection has confirmed counts,
// and only the very record that was issued for it.
import { isAbsolute, resolve } from 'node:path';
import { fail } from '../../../config/contracts/release/fail.ts';
import { RELEASE_CONTRACT } from '../../../config/contracts/release/release-contract.ts';
import {
  exactKeys,
  type ReleaseArch,
  SAFE_NAME,
  SHA256,
} from '../../../config/contracts/release/release-manifest.ts';
import { parseVersion, type ReleaseChannel } from '../../../config/contracts/release/release-version.ts';
import {
  closed,
  either,
  holds,
  type Of,
  oneOf,
  text,
  textLike,
  where,
  wholeBetween,
} from '../../../config/contracts/schema.ts';

/**
 * Turns claims about an installation, or about an empty folder, into records that the planner
 * accepts. A claim is checked for its shape, copied, frozen and shown to an inspector, and only
 * then entered in a private set. Later checks ask whether this very object is in the set, so an
 * equal copy or a parsed one doesn't count. The helpers below compare deployments, work out
 * expected states and freeze the records on which all this rests.
 */
const { appId, productName, publisher } = RELEASE_CONTRACT;
const ARCH = oneOf('x64', 'arm64');

export const absolutePath = where(text, isAbsolute);
export const safeName = textLike(SAFE_NAME);

/** What tells one deployment from every other. */
export const DEPLOYMENT = closed({
  version: text,
  artifactSha256: textLike(SHA256),
  arch: ARCH,
  deploymentId: safeName,
  updateSequence: wholeBetween(1, Number.MAX_SAFE_INTEGER),
});
export type DeploymentIdentity = Of<typeof DEPLOYMENT>;

/**
 * The members of a deployment lie directly in the state, so an installed state can be passed
 * wherever a deployment identity is asked for.
 */
const INSTALLED = closed({
  appId: oneOf(appId),
  productName: oneOf(productName),
  publisher: oneOf(publisher),
  channel: oneOf('alpha', 'beta', 'rc', 'stable'),
  installRoot: absolutePath,
  pendingOperationId: either(oneOf(null), safeName),
  ...DEPLOYMENT.members,
});
export type InstalledState = Of<typeof INSTALLED>;
export type VerifiedInstallation = InstalledState & { readonly verified: true };

export interface EmptyInstallTarget {
  readonly installRoot: string;
  readonly platform: 'win32';
  readonly arch: ReleaseArch;
  readonly empty: true;
}

/**
 * Held weakly: a record that nobody uses any more can be collected, and its entry goes with it.
 */
const installations = new WeakSet<object>();
const emptyTargets = new WeakSet<object>();

export const isVerifiedInstallation = (value: unknown): value is VerifiedInstallation =>
  isIssued(installations, value);
export const isEmptyTarget = (value: unknown): value is EmptyInstallTarget => isIssued(emptyTargets, value);

export async function verifyInstalledApplication({
  state,
  inspectInstalled,
}: {
  state: unknown;
  inspectInstalled?: (installation: VerifiedInstallation) => unknown;
}): Promise<VerifiedInstallation> {
  exactKeys(state, Object.keys(INSTALLED.members), 'INSTALLED_STATE_INVALID');
  const { channel } = parseVersion(state.version);
  // The channel is stated twice, by itself and within the version, and both must agree.
  if (!holds(INSTALLED, state) || state.channel !== channel) return fail('INSTALLED_STATE_INVALID');
  if (!inspectInstalled) return fail('INSTALLED_AUTHORITY_UNAVAILABLE');
  // The inspector sees the copy with its resolved path, which is the object issued afterwards.
  // Being frozen, it can't change while the inspection is awaited.
  const installation = frozen({
    ...state,
    installRoot: resolve(state.installRoot),
    verified: true as const,
  });
  // Only `true` itself confirms; another truthy answer, such as an object, is a refusal.
  if ((await inspectInstalled(installation)) !== true) return fail('INSTALLED_STATE_UNVERIFIED');
  installations.add(installation);
  return installation;
}

export async function verifyEmptyInstallTarget({
  installRoot,
  platform,
  arch,
  inspectEmpty,
}: {
  installRoot: string;
  platform: string;
  arch: string;
  inspectEmpty?: (target: EmptyInstallTarget) => unknown;
}): Promise<EmptyInstallTarget> {
  const isComplete = holds(absolutePath, installRoot) && platform === 'win32' && holds(ARCH, arch);
  // Without an inspector there is no answer at all, rather than an unconfirmed one.
  if (!isComplete || !inspectEmpty) return fail('INSTALL_TARGET_AUTHORITY_UNAVAILABLE');
  const target: EmptyInstallTarget = frozen({
    installRoot: resolve(installRoot),
    platform: 'win32',
    arch,
    empty: true,
  });
  if ((await inspectEmpty(target)) !== true) return fail('INSTALL_TARGET_NOT_EMPTY');
  emptyTargets.add(target);
  return target;
}

/**
 * Picks the five members in a fixed order and drops the rest. `isSameDeployment` needs both, since
 * it compares the JSON text.
 */
export const deploymentOf = (state: DeploymentIdentity): DeploymentIdentity => ({
  version: state.version,
  artifactSha256: state.artifactSha256,
  arch: state.arch,
  deploymentId: state.deploymentId,
  updateSequence: state.updateSequence,
});

/**
 * Nothing is the same as no deployment: two nulls answer false. An installed state and a bare
 * identity can be equal, whatever else the state holds.
 */
export const isSameDeployment = (
  one: DeploymentIdentity | null | undefined,
  other: DeploymentIdentity | null | undefined,
): boolean =>
  Boolean(one && other) && JSON.stringify(deploymentOf(one!)) === JSON.stringify(deploymentOf(other!));

/** What an inspection ought to find of a deployment. */
export const expectedState = (
  deployment: DeploymentIdentity,
  installRoot: string,
  pendingOperationId: string | null,
): InstalledState =>
  frozen({
    appId,
    productName,
    publisher,
    ...deploymentOf(deployment),
    channel: parseVersion(deployment.version).channel as ReleaseChannel,
    installRoot,
    pendingOperationId,
  });

/** Down to its last member. */
export function frozen<Value>(value: Value): Value {
  // Something already frozen is returned as it is, without a look at its members. An object is
  // frozen after its members, so a value that contains itself would never come to an end.
  if (typeof value === 'object' && value !== null && !Object.isFrozen(value)) {
    Object.values(value).forEach(frozen);
    Object.freeze(value);
  }
  return value;
}

export const isIssued = (records: WeakSet<object>, value: unknown): boolean =>
  typeof value === 'object' && value !== null && records.has(value);
