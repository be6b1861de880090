// What is known of a reviewed ComfyUI while it is prepared, and the receipt that proves it afterwards.
import { existsSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { type JsonObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { CustomNodeInventory } from '../../comfy/runtime-digests.ts';
import { bootstrapPath, type ComfyRuntimeProfile, manifestPath } from '../../comfy/runtime-profile.ts';
import { writeFlushedFileSync } from '../../files/atomic-file.ts';
import { isInside } from '../../files/contained-path.ts';
import { hashInBlocks } from '../../files/metered-copy.ts';
import type { runPreparationPython } from './preparation-script.ts';
import type { ReviewedFile } from './reviewed-download.ts';

export type PreparedRuntimeAnswer = JsonObject & {
  readonly status: 'runtime-prepared' | 'runtime-unprepared';
  readonly profileId: string;
  readonly manifestSha256: string;
  readonly candidateRoot: string;
  readonly activated: false;
  readonly reused?: true;
};

export interface CompatibilityPatch {
  /** Relative to the core. */
  readonly file: string;
  readonly beforeSha256: string;
  readonly find: string;
  readonly replace: string;
  readonly afterSha256: string;
}

/** A custom node that finds its data by its own place: it is told where they lie in the user's ComfyUI. */
export interface ExtensionRelocation {
  /** Relative to the custom nodes. */
  readonly file: string;
  readonly sourceSha256: string;
  readonly find: string;
  readonly moduleRoot: string;
}

export interface PreparationProfile extends ComfyRuntimeProfile {
  readonly platform: string;
  readonly architecture: string;
  readonly core: ComfyRuntimeProfile['core'] & ReviewedFile & { readonly archiveTreeSha256: string };
  readonly wheels: readonly ReviewedFile[];
  readonly patches?: readonly CompatibilityPatch[];
  readonly extensionRelocations?: readonly ExtensionRelocation[];
}

export interface RuntimeCandidate {
  readonly profile: PreparationProfile;
  readonly manifestSha256: string;
  /** Where it will stand. */
  readonly root: string;
  /** The custom nodes of the user's ComfyUI, and what they are now. */
  readonly sourceRoot: string;
  readonly nodes: CustomNodeInventory;
  readonly sharedPython: { readonly executable: string; readonly sha256: string };
}

export interface Relocated {
  readonly file: string;
  readonly sourceSha256: string;
  readonly preservedSha256: string;
  readonly sharedRuntimeRoot: string;
}

export const RECEIPT = 'comfy-runtime-prepared.json';
export const CUSTOM_NODES_SOURCE = 'custom-nodes-source.json';
export const PRESERVED_NODES = 'custom_nodes_preserved';
/** What its readers accept. */
const MAX_RECEIPT_BYTES = 65_536;

export const indented = (value: unknown): string => JSON.stringify(value, undefined, 2);

/** How the preparation script is called for this candidate, in a folder. */
export const scriptArguments = (profile: PreparationProfile, root: string): string[] => [
  bootstrapPath,
  ...['--manifest', manifestPath, '--profile', profile.id, '--root', root],
];

export const moduleFolder = (sourceRoot: string, { moduleRoot }: ExtensionRelocation): string =>
  join(sourceRoot, moduleRoot).replaceAll('\\', '/');

/** Of a folder whose custom nodes were relocated already. */
export function relocationsIn(
  { profile, sourceRoot }: Pick<RuntimeCandidate, 'profile' | 'sourceRoot'>,
  folder: string,
): Promise<Relocated[]> {
  const present = listOf(profile.extensionRelocations)
    .map((each) => each as ExtensionRelocation)
    .filter(({ file }) => existsSync(join(folder, file)));
  return Promise.all(
    present.map(async (each) => ({
      file: each.file,
      sourceSha256: each.sourceSha256,
      preservedSha256: (await hashInBlocks(join(folder, each.file))).sha256,
      sharedRuntimeRoot: moduleFolder(sourceRoot, each),
    })),
  );
}

/** Looks where the modules of a folder come from, and writes down what was found. */
export async function writeReceipt(
  candidate: RuntimeCandidate,
  folder: string,
  {
    preserved,
    relocations,
    runPython,
  }: {
    preserved: CustomNodeInventory;
    relocations: readonly Relocated[];
    runPython: typeof runPreparationPython;
  },
): Promise<PreparedRuntimeAnswer> {
  const { profile, manifestSha256, root, sourceRoot, nodes, sharedPython } = candidate;
  const { executable } = sharedPython;
  const answer = await runPython(executable, [...scriptArguments(profile, folder), '--inspect']);
  if (answer.modelsLoaded !== false || answer.serviceStarted !== false) {
    throw failure('COMFY_RUNTIME_PREPARATION_RECEIPT_INVALID');
  }
  const receiptWith = (excluded: readonly string[]) => ({
    schema: 'fabrio.comfy-runtime-prepared.v1',
    status: 'runtime-prepared' as const,
    profileId: profile.id,
    manifestSha256,
    sourceCommit: profile.commit,
    archiveSha256: profile.core.sha256,
    coreTreeSha256: profile.core.treeSha256,
    overlayTreeSha256: profile.overlayTreeSha256,
    sharedPython,
    imports: { ...answer, modules: publishedLocations(answer.modules, folder, root) },
    candidateRoot: root,
    activated: false as const,
    preparedAt: new Date().toISOString(),
    customNodes: {
      sourceRoot,
      sourceSha256: nodes.sha256,
      sha256: preserved.sha256,
      files: preserved.files.length,
      bytes: preserved.bytes,
      modules: [...new Set(preserved.files.map(({ relative }) => relative.split('/')[0]!))],
      excluded,
      relocations,
    },
  });
  let excluded: readonly string[] = nodes.excluded;
  // A receipt that is too long would never be read. The whole list stands beside it.
  while (excluded.length > 0 && Buffer.byteLength(indented(receiptWith(excluded))) > MAX_RECEIPT_BYTES) {
    excluded = excluded.slice(0, Math.floor(excluded.length / 2));
  }
  const receipt = receiptWith(excluded);
  writeFlushedFileSync(join(folder, RECEIPT), indented(receipt), 'wx');
  return receipt;
}

/** The folder in which they were found may still be on its way to its place. */
function publishedLocations(modules: unknown, folder: string, root: string): JsonObject {
  const home = realpathSync(folder);
  const published = (location: unknown) => {
    const path = realpathSync(textOf(location));
    return isInside(home, path) ? join(root, path.slice(home.length)) : path;
  };
  return Object.fromEntries(
    Object.entries(objectOf(modules)).map(([name, locations]) => {
      if (listOf(locations).length === 0) throw failure('COMFY_RUNTIME_IMPORT_SOURCE_MISMATCH');
      return [name, listOf(locations).map(published)];
    }),
  );
}
