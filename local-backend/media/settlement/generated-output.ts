/*
 * Brings what a model has made into the project: first as a file in the "exports" folder, then onto the canvas, against the
 * basis that the generation began with. When the canvas no longer takes it, the file stays and the failure names it: nobody
 * has to make it twice.
 */

import { constants, existsSync } from 'node:fs';
import { copyFile, open, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { audioGenerationRecipeMatches } from '../../../config/canvas-model/kinds/audio-recipe.ts';
import type { Point } from '../../../config/contracts/canvas-document.ts';
import { messageOf } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { onNewest } from '../../../config/contracts/on-newest.ts';
import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import type { MediaProbeInfo } from '../../assets/media-probe-service.ts';
import { inspectModel } from '../../assets/owned-model.ts';
import { flushFolder } from '../../files/atomic-file.ts';
import { errorCode } from '../../files/error-code.ts';
import { makeFolderIn } from '../../files/folder-in.ts';
import { hashInBlocks } from '../../files/metered-copy.ts';
import type {
  GeneratedAssetAnswer,
  GeneratedAssetImport,
} from '../../repositories/generations/generated-asset-import.ts';
import type {
  BasisOptions,
  GeneratedOutputBasis,
} from '../../repositories/generations/generated-output-basis.ts';
import { USUAL_POSITION } from './import-items.ts';

/**
 * The basis taken by `captureGeneratedOutputBasis` goes back into `importGeneratedAsset`, which
 * measures the canvas against it.
 */
export interface GeneratedOutputRepository {
  openProject(projectId: string, view?: { canvasId?: string }): Promise<ProjectSnapshot>;
  captureGeneratedOutputBasis(
    projectId: string,
    expectedRevision?: unknown,
    sourceNodeId?: string,
    canvasId?: string,
    options?: BasisOptions,
  ): Promise<GeneratedOutputBasis>;
  /**
   * A refusal comes as an answer whose `ok` is false; `settle` turns it into an exception.
   */
  importGeneratedAsset(
    projectId: string,
    basis: GeneratedOutputBasis,
    payload: GeneratedAssetImport,
  ): Promise<GeneratedAssetAnswer>;
}

/**
 * Without `mediaProbe` only "3d" outputs can be settled. The others fail, but after their file has
 * been kept.
 */
export interface GeneratedOutputContext {
  readonly repository: GeneratedOutputRepository;
  readonly storage: { roots(projectId: string): { readonly project: string } };
  readonly mediaProbe?: {
    inspect(file: string, kind?: 'image' | 'video' | 'audio'): Promise<MediaProbeInfo>;
  };
}

export type GeneratedKind = 'image' | 'video' | 'audio' | '3d';

export interface GeneratedOutput {
  readonly projectId: string;
  readonly canvasId?: string | undefined;
  /** Taken before the model began; without it the settlement takes one itself. */
  readonly basis?: GeneratedOutputBasis | undefined;
  /**
   * Naming a revision, like naming a basis, ties the output to one state of the project; with
   * neither, it goes onto the newest.
   */
  readonly expectedRevision?: number | undefined;
  readonly sourceNodeId?: string;
  /**
   * Wins over `sourcePath` when both are given. One of the two is needed, and a `preserved` output
   * needs `sourcePath`.
   */
  readonly bytes?: Uint8Array;
  readonly sourcePath?: string;
  readonly kind: GeneratedKind;
  /** Without an extension. */
  readonly outputName: string;
  /** What people read; the name of the exported file without it. */
  readonly label?: string;
  /**
   * What the output asks to be called. The store may answer with other ids, and the result carries
   * those.
   */
  readonly assetId: string;
  readonly nodeId: string;
  readonly position?: Point | undefined;
  readonly provenance: JsonObject;
  readonly forceCopy?: boolean;
  /** `sourcePath` is the exported file of an earlier attempt. */
  readonly preserved?: boolean;
  /**
   * "replace-source" sets a binding for audio and video only. For audio it also narrows the basis
   * to the source node.
   */
  readonly outputBinding?: 'replace-source' | 'derive' | undefined;
  /** What was asked for, where that is known: an edit changes the medium of its source. */
  readonly operation?: string | undefined;
  /**
   * Compared with the source node only when audio replaces its source and the settlement takes the
   * basis itself.
   */
  readonly generationRecipe?: unknown;
  /**
   * What is measured from the file wins over members of the same name here.
   */
  readonly outputMetadata?: JsonObject;
}

/**
 * `outputPath` is the file in "exports". The timing is in milliseconds since the epoch and covers
 * the whole settlement, copying and inspection included.
 */
export interface GeneratedOutputSettlementResult {
  ok: true;
  assetId: string;
  nodeId: string;
  outputPath: string;
  revision: number;
  ledgerId: number | undefined;
  sha256: string;
  metadata: JsonObject;
  writebackTiming: { startedAt: number; endedAt: number };
}

export interface RecoverableFailure extends JsonObject {
  ok: false;
  error: string;
  errorCode: string;
  recoverableOutputPath: string;
}

/**
 * Looked up by the message of the failure, so renaming a message elsewhere quietly changes the
 * code that clients get.
 */
const ERROR_CODES: Readonly<Record<string, string>> = {
  revision_conflict: 'GENERATED_MEDIA_REVISION_CONFLICT',
  generated_output_source_node_missing: 'GENERATED_MEDIA_SOURCE_MISSING',
};

/** An output that exists although nothing shows it. */
export class KeptOutputError extends Error {
  readonly recoverableOutputPath: string;

  /**
   * The message is taken over unchanged because the error codes are found by it; the first error
   * stays within reach as `cause`.
   */
  constructor(reason: unknown, recoverableOutputPath: string) {
    super(messageOf(reason), { cause: reason });
    this.recoverableOutputPath = recoverableOutputPath;
  }
}

/** Nothing for any other failure. */
export function recoverableGeneratedOutputFailure(error: unknown): RecoverableFailure | undefined {
  if (!(error instanceof KeptOutputError)) return undefined;
  const { message, recoverableOutputPath } = error;
  // "revision_conflict" has a code of its own, while "generated_output_recipe_changed" isn't in
  // the table and gets the general one.
  const errorCode = ERROR_CODES[message] ?? 'GENERATED_MEDIA_SETTLEMENT_FAILED';
  return { ok: false, error: message, errorCode, recoverableOutputPath };
}

/** Where pages and clients get a file of a project. */
export const mediaUrlOf = (projectId: string, assetId: string): string =>
  `/files/id/${encodeURIComponent(assetId)}?projectId=${encodeURIComponent(projectId)}`;

export type GeneratedOutputSettlement = ReturnType<typeof createGeneratedOutputSettlement>;

export function createGeneratedOutputSettlement({ repository, storage, mediaProbe }: GeneratedOutputContext) {
  // Keeps the file, takes the basis, learns the type, gives the file its final name, hashes it and
  // imports it. A failure after the first step becomes a `KeptOutputError` as long as the file
  // exists; one while keeping it is thrown as it is.
  async function settle(output: GeneratedOutput): Promise<GeneratedOutputSettlementResult> {
    const startedAt = Date.now();
    const folder = await makeFolderIn(storage.roots(output.projectId).project, 'exports');
    // The extension is known only after the inspection, so new content starts as ".bin". From here
    // on `exported` names the file that a failure would point to.
    let exported = await keep(output, join(folder, `${output.outputName}.bin`));
    try {
      // Undefined means that the basis is taken just before the import, below.
      const captured = isOnNewest(output) ? undefined : await captureEarly(output);
      const { extension, ...metadata } = await inspect(exported, output.kind);
      if (!output.preserved) {
        // With the name "clip" and the extension ".mp4", "clip.bin" becomes "clip.mp4". If that
        // file exists already, the copy fails and the failure still names "clip.bin".
        const typed = join(folder, `${output.outputName}${extension}`);
        await copyFile(exported, typed, constants.COPYFILE_EXCL);
        await flush(typed);
        // `exported` moves on before the old file goes, so that a failing removal names the typed
        // file.
        const untyped = exported;
        exported = typed;
        await rm(untyped, { force: true });
      }
      flushFolder(folder);
      // Only now, so that a kept file has its name and type.
      if (captured && 'failure' in captured) throw captured.failure;
      const { sha256, size } = await hashInBlocks(exported);
      const item = importItem(output, exported, { sha256, size, ...metadata });
      const write = (basis: GeneratedOutputBasis) =>
        repository.importGeneratedAsset(output.projectId, basis, item);
      // A captured basis gets a single attempt. Otherwise `onNewest` takes the basis and writes,
      // and may do both again on a newer state.
      const answer = await (captured ? write(captured.basis) : onNewest(() => capture(output), write));
      // Thrown inside the `try`, so that a refusal names the kept file too.
      if (!answer.ok) throw new Error(answer.error || 'generated_output_commit_conflict');
      return {
        ok: true,
        assetId: answer.assetId || output.assetId,
        nodeId: answer.nodeId || output.nodeId,
        outputPath: exported,
        revision: answer.revision,
        ledgerId: answer.ledgerId,
        sha256,
        metadata,
        writebackTiming: { startedAt, endedAt: Date.now() },
      };
    } catch (error) {
      // It went with its project, when that was deleted meanwhile.
      throw existsSync(exported) ? new KeptOutputError(error, exported) : error;
    }
  }

  async function inspect(file: string, kind: GeneratedKind) {
    if (kind === '3d') return inspectModel(file);
    if (!mediaProbe) throw new Error('generated_media_probe_unavailable');
    return mediaProbe.inspect(file, kind);
  }

  // Hands a failure back instead of throwing it: `settle` first finishes the file and raises the
  // failure after that.
  async function captureEarly(output: GeneratedOutput) {
    try {
      return { basis: output.basis ?? (await capture(output)) };
    } catch (failure) {
      return { failure };
    }
  }

  /** For results that arrive without a basis. */
  async function capture(output: GeneratedOutput): Promise<GeneratedOutputBasis> {
    const { projectId, canvasId, expectedRevision, sourceNodeId = '', kind, generationRecipe } = output;
    const replaces = kind === 'audio' && output.outputBinding === 'replace-source';
    // The source node must still fit the recipe that the audio was made from, or new audio would
    // replace something that has been changed since.
    if (replaces && generationRecipe) {
      const { document } = await repository.openProject(projectId, { canvasId });
      const source = document.nodes.find(({ id }) => id === sourceNodeId);
      if (!audioGenerationRecipeMatches(generationRecipe, source)) {
        throw new Error('generated_output_recipe_changed');
      }
    }
    const options = replaces && sourceNodeId !== '' ? { sourceScoped: true } : undefined;
    return repository.captureGeneratedOutputBasis(
      ...([projectId, expectedRevision, sourceNodeId, canvasId, options] as const),
    );
  }

  return Object.freeze({
    // Passes straight through to the repository: the recipe check of the inner `capture` isn't
    // made here.
    capture: (
      projectId: string,
      expectedRevision: unknown,
      sourceNodeId = '',
      canvasId?: string,
      options?: BasisOptions,
    ) => repository.captureGeneratedOutputBasis(projectId, expectedRevision, sourceNodeId, canvasId, options),
    settle,
  });
}

/** People go on with the canvas while the file is looked at: who has named no state of it isn't held up by them. */
const isOnNewest = ({ basis, expectedRevision }: GeneratedOutput): boolean =>
  basis === undefined && expectedRevision === undefined;

/** Never writes over another output's file. */
async function keep({ preserved, bytes, sourcePath }: GeneratedOutput, target: string): Promise<string> {
  // The file of the earlier attempt is used where it lies, without another copy.
  if (preserved) return sourcePath!;
  try {
    if (bytes) await writeFile(target, bytes, { flag: 'wx' });
    else await copyFile(sourcePath!, target, constants.COPYFILE_EXCL);
    await flush(target);
  } catch (error) {
    // With EEXIST the file belongs to another output and must stay. After any other error it may
    // be a partial file of this one, so it goes.
    if (errorCode(error) !== 'EEXIST') await rm(target, { force: true });
    throw error;
  }
  return target;
}

/** The next step may delete the only other copy. */
async function flush(file: string): Promise<void> {
  // Opened for writing although nothing is written, because Windows refuses to flush a handle that
  // can only read.
  const handle = await open(file, 'r+');
  try {
    await handle.sync();
  } finally {
    await handle.close();
  }
}

/**
 * A "3d" output is stored as a "file". `isEdit` is left out when the operation is unknown, which
 * is different from false. In the metadata, measured members win over those of the caller, and
 * `provenance` wins over both.
 */
function importItem(
  output: GeneratedOutput,
  exported: string,
  { sha256, size, ...media }: JsonObject & { sha256: string; size: number },
): GeneratedAssetImport {
  const { assetId, nodeId, kind, sourceNodeId, forceCopy, position = USUAL_POSITION } = output;
  return {
    sourcePath: exported,
    assetId,
    nodeId,
    sha256,
    byteSize: size,
    position,
    kind: kind === '3d' ? 'file' : kind,
    ...(kind === 'audio' && { bindGeneratedAudio: output.outputBinding === 'replace-source' }),
    ...(kind === 'video' &&
      output.outputBinding === 'replace-source' && { bindGeneratedClip: true as const }),
    ...(forceCopy && { forceCopy }),
    ...(sourceNodeId && { sourceNodeId }),
    ...(output.label && { label: output.label }),
    ...(output.operation !== undefined && { isEdit: output.operation === 'edit' }),
    mimeType: String(media.mimeType),
    metadata: { ...output.outputMetadata, ...media, provenance: output.provenance },
  };
}
