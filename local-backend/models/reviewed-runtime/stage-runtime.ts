// Builds a reviewed ComfyUI in a folder of its own, which takes its name in one step when everything in it is proven.

import { randomUUID } from 'node:crypto';
import { constants, existsSync, mkdirSync, symlinkSync } from 'node:fs';
import { copyFile, mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { listOf } from '../../../config/contracts/json-values.ts';
import { comfyCore } from '../../comfy/comfy-folders.ts';
import { inspectPreservedCustomNodes, treeHash } from '../../comfy/runtime-digests.ts';
import { DESCRIPTOR, DESCRIPTOR_SCHEMA, verifyManagedRuntimeProfile } from '../../comfy/runtime-profile.ts';
import { flushFolder, renameSyncWithSharingRetry } from '../../files/atomic-file.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { hashInBlocks } from '../../files/metered-copy.ts';
import { flushTree } from '../../files/tree-files.ts';
import type { runPreparationPython } from './preparation-script.ts';
import {
  CUSTOM_NODES_SOURCE,
  type ExtensionRelocation,
  indented,
  moduleFolder,
  PRESERVED_NODES,
  type PreparedRuntimeAnswer,
  type RuntimeCandidate,
  relocationsIn,
  scriptArguments,
  writeReceipt,
} from './runtime-candidate.ts';

/**
 * Unpacks, patches and fills a staging folder beside the final one, checking the content against
 * the profile's digests along the way, and renames it at the end. The core is checked before and
 * after it is patched; the custom nodes are compared with the user's before relocation changes
 * them. The receipt is written while the folder still has its staging name, and the descriptor is
 * then rewritten for the final one. A failure before the rename leaves nothing under the final
 * name, and the staging folder is removed.
 */
const MODEL_PATHS = `fabrio_preserved_custom_nodes:
    base_path: .
    custom_nodes: ../custom_nodes_preserved
`;
const REMOVAL_RETRIES = 3;

export async function stageRuntime(
  candidate: RuntimeCandidate,
  { cache, runPython }: { cache: string; runPython: typeof runPreparationPython },
): Promise<PreparedRuntimeAnswer> {
  const { profile, root, sourceRoot, nodes, sharedPython, manifestSha256 } = candidate;
  // In the same parent as the root, so the rename stays on one volume. The random part keeps
  // attempts apart.
  const staging = `${root}.staging-${randomUUID()}`;
  mkdirSync(staging);
  try {
    // A junction needs no special rights on Windows; elsewhere the type is ignored. Removing the
    // staging folder removes this link and not the interpreter behind it.
    symlinkSync(dirname(sharedPython.executable), join(staging, 'python_embeded'), 'junction');
    const unpack = [...scriptArguments(profile, staging), '--extract-cache', cache];
    await runPython(sharedPython.executable, unpack);
    // Has to come before the patches, since this digest describes the core as it was archived.
    if ((await treeHash(comfyCore(staging), { core: true })) !== profile.core.archiveTreeSha256) {
      throw failure('COMFY_RUNTIME_ARCHIVE_TREE_MISMATCH');
    }
    await patchCore(candidate, comfyCore(staging));

    const kept = join(staging, PRESERVED_NODES);
    await copyCustomNodes(candidate, kept);
    await relocate(candidate, kept);
    // Taken after the relocation, so it differs from `nodes.sha256` as soon as one file was
    // rewritten. The descriptor and the receipt carry this one.
    const preserved = await inspectPreservedCustomNodes(kept, profile.extensionAssets ?? []);
    const relocations = await relocationsIn(candidate, kept);

    // Called twice: the checks need a descriptor that names the folder they look at, and the
    // published one must name the root.
    const describe = (managedRoot: string) => {
      const runtimeProfile = { id: profile.id, manifestSha256, customNodesSha256: preserved.sha256 };
      const descriptor = { $schema: DESCRIPTOR_SCHEMA, managedRoot, runtimeProfile };
      return writeFile(join(staging, DESCRIPTOR), indented(descriptor));
    };
    // The path is relative to the core, where this file lies, so it still holds after the rename.
    await writeFile(join(comfyCore(staging), 'extra_model_paths.yaml'), MODEL_PATHS);
    await writeFile(join(staging, CUSTOM_NODES_SOURCE), indented({ sourceRoot, ...nodes }));
    await describe(staging);
    await verifyManagedRuntimeProfile(staging);
    const receipt = await writeReceipt(candidate, staging, { preserved, relocations, runPython });
    await describe(root);
    // Flushed before the rename, so that a crash can't leave the final name on files that never
    // reached the disk. The parent is flushed afterwards, for the rename itself.
    await flushTree(staging);
    renameSyncWithSharingRetry(staging, root);
    flushFolder(dirname(root));
    return receipt;
  } finally {
    // After a successful rename nothing has this name any more, and `force` lets that pass.
    await rm(staging, { recursive: true, force: true, maxRetries: REMOVAL_RETRIES });
  }
}

/** Exactly one place is meant: none, or several, and the file isn't the one that was reviewed. */
function replaceOnce(text: string, find: string, replacement: string): string | undefined {
  // One occurrence gives two parts, none gives one, two give three. Joining also puts a `$` in the
  // replacement in as it stands.
  const parts = text.split(find);
  return parts.length === 2 ? parts.join(replacement) : undefined;
}

/**
 * Patches apply in their order, and each reads the file anew. A second patch of one file must
 * therefore name the first one's `afterSha256` as its `beforeSha256`. A result with the wrong
 * digest is never written.
 */
async function patchCore({ profile }: RuntimeCandidate, core: string): Promise<void> {
  for (const { file, beforeSha256, find, replace, afterSha256 } of profile.patches ?? []) {
    const bytes = await readFile(join(core, file));
    const patched =
      sha256(bytes) === beforeSha256 ? replaceOnce(bytes.toString('utf8'), find, replace) : undefined;
    if (patched === undefined) throw failure('COMFY_RUNTIME_COMPATIBILITY_PATCH_BASIS_MISMATCH');
    if (sha256(patched) !== afterSha256) throw failure('COMFY_RUNTIME_COMPATIBILITY_PATCH_HASH_MISMATCH');
    await writeFile(join(core, file), patched);
  }
}

async function copyCustomNodes(
  { profile, sourceRoot, nodes }: RuntimeCandidate,
  kept: string,
): Promise<void> {
  await mkdir(kept);
  // Copies what the inventory lists; what it excluded stays with the user.
  for (const { relative, sha256: known } of nodes.files) {
    const target = join(kept, relative);
    await mkdir(dirname(target), { recursive: true });
    // Clones the blocks where the file system can, and copies otherwise. A target that exists
    // already is an error.
    await copyFile(join(sourceRoot, relative), target, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    // The copy is hashed, not the source, so an edit since the inventory and a bad copy are both
    // noticed.
    if ((await hashInBlocks(target)).sha256 !== known) {
      throw failure('COMFY_RUNTIME_EXTENSION_SOURCE_CHANGED');
    }
  }
  const copied = await inspectPreservedCustomNodes(kept, profile.extensionAssets ?? []);
  if (copied.sha256 !== nodes.sha256) throw failure('COMFY_RUNTIME_EXTENSION_CONTENT_MISMATCH');
}

async function relocate({ profile, sourceRoot }: RuntimeCandidate, kept: string): Promise<void> {
  for (const each of listOf(profile.extensionRelocations) as ExtensionRelocation[]) {
    const file = join(kept, each.file);
    // The user needn't have this custom node.
    if (!existsSync(file)) continue;
    const bytes = await readFile(file);
    // As a JSON string the path is quoted for Python too. For `mine` the line ends in
    // `custom_nodes/mine")`.
    const place = `PROJECT_ROOT = Path(${JSON.stringify(moduleFolder(sourceRoot, each))})`;
    // A node in another state than the reviewed one stops the preparation, even if the text to
    // replace is in it.
    const relocated =
      sha256(bytes) === each.sourceSha256 ? replaceOnce(bytes.toString('utf8'), each.find, place) : undefined;
    if (relocated === undefined) throw failure('COMFY_RUNTIME_EXTENSION_RELOCATION_BASIS_MISMATCH');
    await writeFile(file, relocated);
  }
}
