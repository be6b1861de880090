/*
 * A reviewed ComfyUI of a pinned version, prepared next to the user's own: which profiles there are, and whether a folder
 * still holds what was reviewed.
 */
import { existsSync, lstatSync, readFileSync } from 'node:fs';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import {
  hasOnly,
  isDigest,
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../config/contracts/json-values.ts';
import { sha256 } from '../files/catalog-files.ts';
import { isInside } from '../files/contained-path.ts';
import { hashFile } from '../files/file-identity.ts';
import { realPathOf, smallJsonOf } from '../files/path-facts.ts';
import { createApplicationResourceLayout } from '../runtime/application-resources.ts';
import { comfyCore, embeddedPython } from './comfy-folders.ts';
import { inspectPreservedCustomNodes, treeHash } from './runtime-digests.ts';

/**
 * `reviewedComfyProfile` casts a manifest entry to this type after matching only `id` and
 * `replaces`, so the other fields are just as the manifest has them.
 */
export interface ComfyRuntimeProfile extends JsonObject {
  id: string;
  /** Ids of earlier profiles that this one succeeds. */
  replaces?: string[];
  /** What the started ComfyUI must report. */
  version: string;
  /**
   * Must equal the `sourceCommit` of the receipt wherever a preparation has to be proved.
   */
  commit: string;
  /**
   * Taken by `treeHash` with `core: true`. The overlay's digest is taken without that option.
   */
  core: JsonObject & { treeSha256: string };
  overlayTreeSha256: string;
  extensionAssets?: unknown;
}

export interface PreparedRuntime {
  profile: ComfyRuntimeProfile;
  core: string;
  overlay: string;
  manifestPath: string;
  bootstrapPath: string;
  /**
   * What the descriptor declares, not the digest of the manifest now on disk: `checkPreparation`
   * compares the two to see whether the manifest has changed since the folder was prepared.
   */
  manifestSha256: string;
}

/** What a folder says of the runtime that it belongs to, or that it holds. */
export const DESCRIPTOR = 'fabrio-runtime.json';
export const DESCRIPTOR_SCHEMA = 'fabrio.comfy-runtime.v1';
const MAX_DESCRIPTOR_BYTES = 4096;
const RECEIPT = 'comfy-runtime-prepared.json';
const RECEIPT_SCHEMA = 'fabrio.comfy-runtime-prepared.v1';
const MAX_RECEIPT_BYTES = 65_536;

const resources = process.env.QUILLION_RESOURCE_ROOT || resolve(import.meta.dirname, '..', '..');
export const manifestPath = join(
  createApplicationResourceLayout(resources).configRoot,
  'comfy-runtime-profiles.json',
);
export const bootstrapPath = join(resources, 'runtime', 'comfy_runtime_bootstrap.py');

/**
 * Read anew on each call and taken over the raw bytes, so even a changed blank in the manifest
 * makes prepared folders need their receipt.
 */
export const profileManifestDigest = (): string => sha256(readFileSync(manifestPath));

export function reviewedComfyProfile(id: unknown): ComfyRuntimeProfile {
  const { profiles } = objectOf(JSON.parse(readFileSync(manifestPath, 'utf8')));
  // A replaced id leads to its successor: if profile `b` lists `a` in `replaces`, a folder that
  // declares `a` gets `b` and is held to the digests of `b`. The first match in the manifest's
  // order wins.
  const found = listOf(profiles)
    .filter(isObject)
    .find((profile) => profile.id === id || listOf(profile.replaces).includes(id));
  // The search alone is not enough: for an `id` of `undefined` it would match an entry that has no
  // id.
  if (!found || !isNonEmptyText(id)) throw new Error('COMFY_RUNTIME_PROFILE_UNKNOWN');
  return found as ComfyRuntimeProfile;
}

/**
 * The reviewed runtime that a folder says it holds; nothing where it says no such thing. Looks at everything but the
 * contents of the folders, which `verifyManagedRuntimeProfile` compares.
 */
export function readManagedRuntimeProfile(
  root: string,
  { requirePrepared = false } = {},
): PreparedRuntime | undefined {
  const claim = readClaim(root);
  // A folder without a claim gives `undefined` even with `requirePrepared`; the receipt is asked
  // for only where something is claimed.
  if (claim) checkPreparation(root, claim, requirePrepared);
  return claim?.runtime;
}

/** The same, with the contents of all folders. Reads gigabytes. */
export async function verifyManagedRuntimeProfile(
  root: string,
  { requirePrepared = false } = {},
): Promise<PreparedRuntime | undefined> {
  const claim = readClaim(root);
  if (!claim) return undefined;
  const { runtime, declared } = claim;
  const { profile, core, overlay } = runtime;
  // The overlay is read only if the core matches, which spares the second long read after a
  // mismatch.
  const isReviewed =
    (await treeHash(core, { core: true })) === profile.core.treeSha256 &&
    (await treeHash(overlay)) === profile.overlayTreeSha256;
  if (!isReviewed) throw new Error('COMFY_RUNTIME_CONTENT_MISMATCH');
  // `readClaim` has already made sure that a declared digest is well-formed and that its folder
  // exists.
  if (declared.customNodesSha256 !== undefined) {
    const nodes = await inspectPreservedCustomNodes(preserved(root), profile.extensionAssets ?? []);
    if (nodes.sha256 !== declared.customNodesSha256) {
      throw new Error('COMFY_RUNTIME_EXTENSION_CONTENT_MISMATCH');
    }
  }
  checkPreparation(root, claim, requirePrepared);
  return runtime;
}

interface Claim {
  runtime: PreparedRuntime;
  /** The descriptor's own words. */
  declared: JsonObject;
}

function readClaim(root: string): Claim | undefined {
  const descriptor = readDescriptor(root);
  // A folder that claims nothing gives `undefined`, while one whose claim is wrong throws. Without
  // `runtimeProfile` the other members of the descriptor are not checked here.
  if (!descriptor || !('runtimeProfile' in descriptor)) return undefined;
  const declared = declaredProfile(root, descriptor);
  const profile = reviewedComfyProfile(declared.id);
  const { manifestSha256 } = declared;
  if (!isDigest(manifestSha256)) throw new Error('COMFY_RUNTIME_MANIFEST_MISMATCH');
  const core = comfyCore(root);
  const overlay = join(root, 'python_overlay');
  const folders = 'customNodesSha256' in declared ? [core, overlay, preserved(root)] : [core, overlay];
  if (!folders.every((folder) => isOwnFolder(root, folder))) {
    throw new Error('COMFY_RUNTIME_PROFILE_PATH_INVALID');
  }
  // Tested with `in`, so that a member that is present but `null` is refused instead of passing
  // for a folder without custom nodes.
  if ('customNodesSha256' in declared && !isDigest(declared.customNodesSha256)) {
    throw new Error('COMFY_RUNTIME_EXTENSION_CONTENT_MISMATCH');
  }
  return { runtime: { profile, core, overlay, manifestPath, bootstrapPath, manifestSha256 }, declared };
}

/** Nothing where there is none. */
export function readDescriptor(root: string): JsonObject | undefined {
  const file = join(root, DESCRIPTOR);
  if (!lstatSync(file, { throwIfNoEntry: false })) return undefined;
  const descriptor = smallJsonOf(file, MAX_DESCRIPTOR_BYTES);
  if (!isObject(descriptor)) throw invalidDescriptor();
  return descriptor;
}

export const invalidDescriptor = () => new Error('COMFY_MODEL_RUNTIME_DESCRIPTOR_INVALID');

const preserved = (root: string) => join(root, 'custom_nodes_preserved');

function declaredProfile(root: string, descriptor: JsonObject): JsonObject {
  const { $schema, managedRoot, runtimeProfile } = descriptor;
  // Unknown members are refused at both levels. Since `managedRoot` must resolve to the same
  // folder as `root`, a descriptor copied to another folder along with its runtime is refused
  // there.
  const isValid =
    $schema === DESCRIPTOR_SCHEMA &&
    hasOnly(descriptor, ['$schema', 'managedRoot', 'runtimeProfile']) &&
    isNonEmptyText(managedRoot) &&
    isAbsolute(managedRoot) &&
    isSamePath(managedRoot, root) &&
    isObject(runtimeProfile) &&
    hasOnly(runtimeProfile, ['id', 'manifestSha256', 'customNodesSha256']);
  if (!isValid) throw invalidDescriptor();
  return runtimeProfile as JsonObject;
}

function isOwnFolder(root: string, folder: string): boolean {
  if (!existsSync(folder) || lstatSync(folder).isSymbolicLink()) return false;
  // Links further up the path are resolved on both sides before comparing, and the root itself
  // does not count as one of its own folders.
  const [inner, outer] = [realPathOf(folder), realPathOf(root)];
  return inner !== undefined && outer !== undefined && inner !== outer && isInside(outer, inner);
}

/** A new release of the application accepts what an earlier one has prepared, if the receipt proves it. */
function checkPreparation(root: string, { runtime, declared }: Claim, requirePrepared: boolean): void {
  const { profile, core, overlay, manifestSha256: preparedFor } = runtime;
  // A folder prepared for the manifest that now applies needs no receipt, unless the caller
  // insists on one.
  if (!requirePrepared && preparedFor === profileManifestDigest()) return;
  const receipt = smallJsonOf(join(root, RECEIPT), MAX_RECEIPT_BYTES);
  const found = lstatSync(join(root, RECEIPT), { throwIfNoEntry: false });
  if (!found?.isFile() || found.size > MAX_RECEIPT_BYTES) {
    throw new Error('COMFY_RUNTIME_PREPARATION_RECEIPT_REQUIRED');
  }
  const { schema, manifestSha256, sourceCommit, sharedPython, candidateRoot, customNodes, imports } =
    objectOf(receipt);
  const { modelsLoaded, serviceStarted, modules } = objectOf(imports);
  const python = realPathOf(embeddedPython(root));
  // The receipt must agree with the digest that the descriptor declares, not with today's
  // manifest; that is how an earlier preparation stays valid. The embedded Python is hashed as it
  // is now. Where no custom nodes are declared, the receipt must name no digest for them either,
  // and a missing `modelsLoaded` or `serviceStarted` fails because only `false` passes.
  const isValid =
    schema === RECEIPT_SCHEMA &&
    manifestSha256 === declared.manifestSha256 &&
    sourceCommit === profile.commit &&
    python !== undefined &&
    objectOf(sharedPython).sha256 === hashFile(python).sha256 &&
    isSamePath(textOf(candidateRoot), root) &&
    objectOf(customNodes).sha256 === declared.customNodesSha256 &&
    modelsLoaded === false &&
    serviceStarted === false;
  if (!isValid) throw new Error('COMFY_RUNTIME_PREPARATION_RECEIPT_INVALID');

  // The folder that each module must have been imported from; torch has to lie beneath the folder
  // of the embedded Python.
  const homes = { comfy: core, comfy_aimdo: overlay, comfy_kitchen: overlay, torch: dirname(python) };
  for (const [name, home] of Object.entries(homes)) {
    const locations = listOf(objectOf(modules)[name]);
    const isAtHome = (location: unknown) => {
      const path = realPathOf(textOf(location));
      return path !== undefined && isInside(realPathOf(home) ?? home, path);
    };
    // `every` holds for an empty list, so a module that the receipt leaves out has to be caught by
    // the length.
    if (locations.length === 0 || !locations.every(isAtHome)) {
      throw new Error('COMFY_RUNTIME_IMPORT_SOURCE_MISMATCH');
    }
  }
}

function isSamePath(one: string, other: string): boolean {
  const path = realPathOf(one);
  // Two paths that cannot be resolved are not the same, although both give `undefined`.
  return path !== undefined && path === realPathOf(other);
}
