// Which ComfyUI folder a run uses: the user's own, or the one that belongs to the product's model package.
import { isAbsolute } from 'node:path';
import type { ComfyRunReceipt } from '../../../config/contracts/comfy/comfy-run.ts';
import type { CompiledRequest, ProductExecution } from '../../../config/contracts/comfy/product-execution.ts';
import { isNonEmptyText, textOf } from '../../../config/contracts/json-values.ts';
import { modelPackageComfyRoot, startableRoot } from '../../comfy/managed-root.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { ownMarks } from '../../files/own-marks.ts';

export interface RuntimeSelectionCollaborators {
  getManagedRoot(): unknown;
  getLaunchArgs(): unknown;
  /** Prepares the runtime of a reviewed profile beside the given one. */
  runtimePreparation?: {
    prepare(request: {
      profileId: string;
      sharedRoot: string;
      inspectOnly: boolean;
    }): Promise<{ candidateRoot?: unknown }>;
  };
}

export interface SavedRuntimeOptions {
  managedRoot?: string;
  enforceRoot?: true;
  disablePinnedMemoryOnWindowsRocm?: boolean;
}

/** By their digests. The record of a run says where its ComfyUI lies, and may have come with somebody else's projects. */
const ownRoots = ownMarks('comfyui-of-runs');

function noted(root: string): string {
  const name = sha256(root);
  if (!ownRoots.has(name)) ownRoots.add(name);
  return root;
}

export function createComfyRunRuntimeSelection({
  getManagedRoot,
  getLaunchArgs,
  runtimePreparation,
}: RuntimeSelectionCollaborators) {
  const attempt = async (read: () => unknown) => Promise.try(read).catch(() => undefined);

  return Object.freeze({
    /** Empty when none is known. */
    async resolveStoredManagedRoot(
      request?: CompiledRequest,
      { prepareReviewedRuntime = false } = {},
    ): Promise<string> {
      const { snapshot } = request?.productExecution ?? {};
      if (!snapshot?.runtimeSelection) {
        const stored = textOf(await attempt(getManagedRoot)).trim();
        return noted(startableRoot(stored || (process.env.QUILLION_COMFY_ROOT ?? '').trim()));
      }
      const sharedRoot = packageRoot(snapshot);
      const profileId = snapshot.reviewedProfileId;
      if (!profileId) return noted(sharedRoot);
      if (!runtimePreparation) throw new Error('COMFY_RUNTIME_PREPARATION_UNAVAILABLE');
      const { candidateRoot } = await runtimePreparation.prepare({
        profileId,
        sharedRoot,
        inspectOnly: !prepareReviewedRuntime,
      });
      if (!isNonEmptyText(candidateRoot) || !isAbsolute(candidateRoot)) {
        throw new Error('COMFY_RUNTIME_CANDIDATE_PATH_INVALID');
      }
      return noted(candidateRoot);
    },

    /** Nothing else than what was chosen here is started for a run: otherwise its results come from the user's own ComfyUI. */
    savedRuntimeOptions({
      productExecutionSnapshot,
      managedRuntimeRoot: named = '',
    }: Pick<ComfyRunReceipt, 'productExecutionSnapshot' | 'managedRuntimeRoot'>): SavedRuntimeOptions {
      const { disablePinnedMemoryOnWindowsRocm, runtimeSelection } = productExecutionSnapshot ?? {};
      const managedRuntimeRoot = ownRoots.has(sha256(named)) ? named : '';
      const options =
        disablePinnedMemoryOnWindowsRocm === undefined ? {} : { disablePinnedMemoryOnWindowsRocm };
      if (!runtimeSelection && !managedRuntimeRoot) return options;
      if (!managedRuntimeRoot || !isAbsolute(managedRuntimeRoot)) {
        throw new Error('COMFY_MODEL_RUNTIME_BINDING_MISSING');
      }
      return { managedRoot: managedRuntimeRoot, enforceRoot: true, ...options };
    },

    async resolveStoredLaunchArgs(): Promise<string> {
      const stored = await attempt(getLaunchArgs);
      return Array.isArray(stored) ? stored.join(' ') : textOf(stored).trim();
    },
  });
}

function packageRoot({ runtimeSelection, artifacts }: ProductExecution): string {
  const artifact = artifacts?.find(({ artifactId }) => artifactId === runtimeSelection?.artifactId);
  if (runtimeSelection?.strategy !== 'model-package' || !artifact) {
    throw new Error('MODEL_PACKAGE_COMFY_FILES_INVALID');
  }
  return modelPackageComfyRoot(artifact.files?.map(({ realPath, filePath }) => realPath ?? filePath));
}
