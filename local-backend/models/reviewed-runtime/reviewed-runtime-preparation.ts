/*
 * Prepares a reviewed ComfyUI beside the user's own, or finds the one that was prepared before. Only the interpreter is
 * shared. Nothing is started, and the user's installation stays as it is.
 */

import { existsSync, lstatSync, mkdirSync, realpathSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { comfyCore, embeddedPython, isManagedRootReady } from '../../comfy/comfy-folders.ts';
import { resolveManagedRoot } from '../../comfy/managed-root.ts';
import { inspectPreservedCustomNodes } from '../../comfy/runtime-digests.ts';
import {
  profileManifestDigest,
  reviewedComfyProfile,
  verifyManagedRuntimeProfile,
} from '../../comfy/runtime-profile.ts';
import { readJson } from '../../files/atomic-file.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { comparablePath, isSamePath } from '../../files/contained-path.ts';
import { hashInBlocks } from '../../files/metered-copy.ts';
import { runPreparationPython } from './preparation-script.ts';
import { downloadReviewedFile } from './reviewed-download.ts';
import {
  CUSTOM_NODES_SOURCE,
  PRESERVED_NODES,
  type PreparationProfile,
  type PreparedRuntimeAnswer,
  RECEIPT,
  type RuntimeCandidate,
  relocationsIn,
  writeReceipt,
} from './runtime-candidate.ts';
import { stageRuntime } from './stage-runtime.ts';

/**
 * Turns a profile id and the user's ComfyUI into a prepared runtime beside it, and answers with
 * its receipt. `prepare` derives the folder's name from the manifest and the custom nodes as they
 * are now, so the same input leads back to the same folder. If that folder stands, `complete`
 * proves it and adds a receipt where none was written; otherwise `create` fetches the archives and
 * has the runtime staged. Callers who want the same folder at the same time share one operation,
 * through a map that belongs to one preparation.
 */
export interface RuntimePreparationRequest {
  readonly profileId: string;
  /** The user's own ComfyUI. */
  readonly sharedRoot: string;
  /**
   * Replaces the derived name, but must still lie directly beside the user's ComfyUI.
   */
  readonly candidateRoot?: string;
  /**
   * Matters when a runtime has to be built, and is bound to the same place as the candidate.
   */
  readonly cacheDirectory?: string;
  /** Only tells whether there is one. */
  readonly inspectOnly?: boolean;
}

export function createReviewedComfyRuntimePreparation({
  download = downloadReviewedFile,
  runPython = runPreparationPython,
}: {
  download?: typeof downloadReviewedFile;
  runPython?: typeof runPreparationPython;
} = {}) {
  // By the lower-cased root, and just while the operation runs.
  const running = new Map<string, Promise<PreparedRuntimeAnswer>>();

  async function prepare(request: RuntimePreparationRequest): Promise<PreparedRuntimeAnswer> {
    const profile = reviewedComfyProfile(request.profileId) as PreparationProfile;
    if (profile.platform !== process.platform || profile.architecture !== process.arch) {
      throw failure('COMFY_RUNTIME_PROFILE_PLATFORM_MISMATCH');
    }
    const found = resolveManagedRoot(request.sharedRoot);
    if (!found || !isManagedRootReady(found)) throw failure('COMFY_MANAGED_ROOT_REQUIRED');
    // Resolved first, so that the parent folder and the derived name come from the real place and
    // not from a link to it.
    const shared = realpathSync(found);
    const own = await verifyManagedRuntimeProfile(shared, { requirePrepared: true });
    // The user's ComfyUI may be a prepared runtime of this profile already. Then its receipt is
    // the answer, and its custom nodes aren't compared.
    if (own?.profile.id === profile.id) return reused(shared);

    const sourceRoot = join(comfyCore(shared), 'custom_nodes');
    const nodes = await inspectPreservedCustomNodes(sourceRoot, profile.extensionAssets ?? []);
    const manifestSha256 = profileManifestDigest();
    const parent = dirname(shared);
    // Eight digits of each digest. A changed manifest, a moved installation or an edited node
    // gives another name, such as `Fabrio-ComfyUI-0.3.68-headless-` and two such groups, so an
    // older runtime is never built over.
    const names = [manifestSha256, sha256(`${sourceRoot}:${nodes.sha256}`)].map((digest) =>
      digest.slice(0, 8),
    );
    const named = `Fabrio-ComfyUI-${profile.version}-headless-${names.join('-')}`;
    const root = resolve(request.candidateRoot ?? join(parent, named));
    if (!isSibling(root, shared)) throw failure('COMFY_RUNTIME_CANDIDATE_PATH_INVALID');
    // Without a receipt nothing is written. With one, the call goes on, and the runtime is
    // verified before it is reported.
    if (request.inspectOnly && !existsSync(join(root, RECEIPT))) {
      const { id: profileId } = profile;
      return {
        status: 'runtime-unprepared',
        profileId,
        candidateRoot: root,
        manifestSha256,
        activated: false,
      };
    }
    // The folder may itself be a link, as in a prepared runtime. Resolving it makes the new link
    // point to the interpreter's real place.
    const python = realpathSync(dirname(embeddedPython(shared)));
    const executable = join(python, 'python.exe');
    const candidate: RuntimeCandidate = {
      profile,
      manifestSha256,
      root,
      sourceRoot,
      nodes,
      sharedPython: { executable, sha256: (await hashInBlocks(executable)).sha256 },
    };

    const key = root.toLowerCase();
    // No `await` may come between this lookup and `running.set`: two callers could then both find
    // nothing and build the same folder.
    const joined = running.get(key);
    if (joined) return joined;
    const operation = existsSync(root) ? complete(candidate) : create(candidate, shared, request);
    running.set(key, operation);
    try {
      // Awaited here so that the entry is removed after the operation has ended, not while it
      // runs. It goes after a failure too, or later callers would be given the old error.
      return await operation;
    } finally {
      running.delete(key);
    }
  }

  /** One that stands already: proven, or inspected now if that never happened. */
  async function complete(candidate: RuntimeCandidate): Promise<PreparedRuntimeAnswer> {
    const { root, profile, manifestSha256, sourceRoot, nodes, sharedPython } = candidate;
    const isProven = existsSync(join(root, RECEIPT));
    // Without a receipt the folder can't be required to be prepared, but the rest of its identity
    // is verified all the same.
    const prepared = await verifyManagedRuntimeProfile(root, { requirePrepared: isProven });
    const receipt = isProven ? await readReceipt(root) : undefined;
    // The two records name things differently. In the receipt, `sha256` belongs to the relocated
    // copy and `sourceSha256` to the user's nodes; the file written during staging has the user's
    // digest under `sha256`.
    const source = receipt
      ? { ...objectOf(receipt.customNodes), sha256: objectOf(receipt.customNodes).sourceSha256 }
      : objectOf(await readJson(join(root, CUSTOM_NODES_SOURCE), undefined));
    // The interpreter's digest is recorded in the receipt alone, so without one its folder is all
    // that can be compared. A mismatch is an error: the folder is neither repaired nor replaced.
    const isSame =
      prepared?.profile.id === profile.id &&
      prepared.manifestSha256 === manifestSha256 &&
      source.sha256 === nodes.sha256 &&
      source.sourceRoot === sourceRoot &&
      (!receipt || objectOf(receipt.sharedPython).sha256 === sharedPython.sha256) &&
      isSamePath(realpathSync(dirname(embeddedPython(root))), dirname(sharedPython.executable));
    if (!isSame) throw failure('COMFY_RUNTIME_CANDIDATE_IDENTITY_MISMATCH');
    if (receipt) return reused(root);
    // These nodes were relocated before the folder got its name, so they are just read again here.
    const kept = join(root, PRESERVED_NODES);
    const preserved = await inspectPreservedCustomNodes(kept, profile.extensionAssets ?? []);
    const relocations = await relocationsIn(candidate, kept);
    return writeReceipt(candidate, root, { preserved, relocations, runPython });
  }

  async function create(
    candidate: RuntimeCandidate,
    shared: string,
    { cacheDirectory }: RuntimePreparationRequest,
  ): Promise<PreparedRuntimeAnswer> {
    const cache = resolve(cacheDirectory ?? join(dirname(shared), 'Fabrio-ComfyUI-runtime-cache'));
    if (!isSibling(cache, shared)) throw failure('COMFY_RUNTIME_CACHE_PATH_INVALID');
    mkdirSync(cache, { recursive: true });
    const { core, wheels } = candidate.profile;
    // One after another. When one fails, those before it stay in the cache for the next attempt.
    for (const file of [core, ...wheels]) await download(file, cache);
    return stageRuntime(candidate, { cache, runPython });
  }

  return Object.freeze({ prepare });
}

/** Directly beside the user's ComfyUI, and really there. */
function isSibling(path: string, shared: string): boolean {
  const isBeside = comparablePath(dirname(path)) === comparablePath(dirname(shared));
  // Looks at the link itself, so one whose target is gone is refused too. A path where nothing
  // stands yet passes.
  const isLink = lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink();
  return isBeside && !isSamePath(path, shared) && !isLink;
}

const readReceipt = async (root: string): Promise<JsonObject> =>
  objectOf(await readJson(join(root, RECEIPT), undefined));

async function reused(root: string): Promise<PreparedRuntimeAnswer> {
  const receipt = (await readReceipt(root)) as PreparedRuntimeAnswer;
  // The fields of this call come last and win over the stored ones, so the answer names the folder
  // in which the receipt was found.
  return { ...receipt, candidateRoot: root, reused: true, activated: false };
}
