// Brings what was spoken into its project, against what the canvas was when the speech began.
import { randomUUID } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type AudioGenerationRecipe,
  audioGenerationRecipe,
  audioGenerationRecipeMatches,
} from '../../../config/canvas-model/kinds/audio-recipe.ts';
import { type JsonObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { MediaProbeService } from '../../assets/media-probe-service.ts';
import { makeFolderIn } from '../../files/folder-in.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import {
  createGeneratedOutputSettlement,
  type GeneratedOutputRepository,
  KeptOutputError,
  mediaUrlOf,
} from '../../media/settlement/generated-output.ts';
import type { GeneratedOutputBasis } from '../../repositories/generations/generated-output-basis.ts';
import type { ConditioningRequest } from '../adapters/conditioning.ts';
import type { SpeechRequest } from './speech-request.ts';

/**
 * The repository has to serve two users: the settlement of outputs, and the resolving of linked
 * recordings in the speech generation.
 */
export interface SpeechGenerationOptions {
  readonly projectRepository: GeneratedOutputRepository & ConditioningRequest['projectRepository'];
  readonly fileStorage: Pick<ProjectFileStorage, 'roots' | 'resolveAsset'>;
  readonly mediaProbe: Pick<MediaProbeService, 'inspect' | 'probe'>;
}

/**
 * Made by `capture` before the sound exists and handed back to `settle` unchanged, so both look at
 * the same moment of the canvas.
 */
export interface OutputBasis {
  readonly basis: GeneratedOutputBasis;
  /** What the sound is made from, where an audio node asked for it. */
  readonly recipe: AudioGenerationRecipe | undefined;
}

type Provider = 'cosyvoice' | 'rvc';

/**
 * `file` is set for a conversion by weight. If settling fails, the error can point to that file
 * and no second copy is written.
 */
export interface FinishedSound {
  readonly bytes: Buffer;
  /** Where it lies already. */
  readonly file?: string;
}

/** Of a project: sounds that aren't finished yet. */
export const WORK_FOLDER = '.tts-runs';

/** A recording that was said again in another voice names that one: its words are spoken with it from now on. */
export function recipeInVoiceOf(
  { voicePath, voiceText }: JsonObject,
  { sourceNodeId, data }: AudioGenerationRecipe,
): AudioGenerationRecipe {
  // Takes off the five fields that describe the former voice, so none of them outlives the change.
  // The underscored names serve just to leave them out, and the given recipe isn't altered.
  const { speakerVoicePath: _path, speakerVoiceText: _text, voiceReferenceSource: _source, ...rest } = data;
  const { voiceFileReference: _file, voiceRecordedReference: _recorded, ...others } = rest;
  return {
    sourceNodeId,
    data: {
      ...others,
      speakerVoice: '',
      voiceGenerationMode: 'clone',
      ...(textOf(voicePath) && { speakerVoicePath: voicePath }),
      ...(textOf(voiceText) && { speakerVoiceText: voiceText }),
    },
  };
}

/**
 * `capture` comes before the model is asked and `settle` after it. `keepSpoken` is the way out
 * when something fails in between or while settling.
 */
export function createSpeechSettlement({
  projectRepository,
  fileStorage,
  mediaProbe,
}: SpeechGenerationOptions) {
  const projectFolder = (projectId: string) => fileStorage.roots(projectId).project;
  const settlement = createGeneratedOutputSettlement({
    repository: projectRepository,
    storage: fileStorage,
    mediaProbe,
  });

  // Fixes the state of the canvas that the sound will be settled against. It also stops a request
  // whose recipe no longer matches its node, before any time is spent on speaking.
  async function capture({ given, projectId, sourceNodeId, outputBinding, input }: SpeechRequest) {
    const { canvasId, generationRecipe, expectedRevision, audioTextSourceNodeIds = [] } = given;
    const { document, revision } = await projectRepository.openProject(projectId, {
      ...(canvasId && { canvasId }),
    });
    // Undefined when the request names no node or one that is gone; a replacement that carries a
    // recipe is then compared with nothing.
    const source = document.nodes.find(({ id }) => id === sourceNodeId);
    const replaces = outputBinding === 'replace-source';
    if (replaces && generationRecipe && !audioGenerationRecipeMatches(generationRecipe, source)) {
      throw new Error('generated_output_recipe_changed');
    }
    // A revision named by the request comes before the one just read. Only a sound that replaces
    // its node gets a basis scoped to that node, its text nodes and its linked assets; otherwise
    // the last argument is undefined.
    const basis = await settlement.capture(
      ...([projectId, expectedRevision ?? revision, sourceNodeId, canvasId] as const),
      replaces && sourceNodeId !== ''
        ? {
            sourceScoped: true,
            sourceNodeIds: audioTextSourceNodeIds,
            sourceAssetIds: listOf(input.conditioning).map((item) => textOf(objectOf(item).assetId)),
          }
        : undefined,
    );
    // The recipe is read from the node on the canvas, not taken from the request.
    return { basis, recipe: audioGenerationRecipe(source) } satisfies OutputBasis;
  }

  /** Speech took minutes, and stays as it was spoken when something after it fails. */
  async function keepSpoken(projectId: string, bytes: Buffer, reason: unknown): Promise<never> {
    const keepIn = async (name: string) => {
      const folder = await makeFolderIn(projectFolder(projectId), name);
      const file = join(folder, `generated-cosyvoice-${randomUUID()}.wav`);
      try {
        // The flag "wx" makes writing fail when the file exists, so an earlier sound can't be
        // overwritten.
        await writeFile(file, bytes, { flag: 'wx' });
      } catch (error) {
        // A full disk can leave half a file behind. It goes before the error is passed on, so the
        // next folder is tried without a broken sound remaining here.
        await rm(file, { force: true });
        throw error;
      }
      return file;
    };
    let file: string;
    try {
      // Tries the exports of the project first, and the work folder when that fails.
      file = await keepIn('exports').catch(() => keepIn(WORK_FOLDER));
    } catch {
      // With nowhere to keep the sound, the first failure is reported, not the one from writing,
      // and no path is promised.
      throw reason;
    }
    // Both ways out throw, hence `Promise<never>`: callers can put this in a `catch` and still
    // have the type of a success.
    throw new KeptOutputError(reason, file);
  }

  // Names the sound, notes where it came from and hands it to the shared settlement. Whichever
  // step fails there, the caller gets an error that tells where the sound lies, if it could be
  // stored at all.
  async function settle(
    { given, projectId, sourceNodeId, outputBinding, isConversion, input }: SpeechRequest,
    providerId: Provider,
    { bytes, file }: FinishedSound,
    voiceMetadata: JsonObject,
    { basis, recipe }: OutputBasis,
  ): Promise<JsonObject> {
    const id = randomUUID();
    // One id serves the file, the label, the asset and the node, so they can be matched. The asset
    // and the node carry it without hyphens, 32 characters in place of 36.
    const plainId = id.replaceAll('-', '');
    const modelId = `local:${providerId}`;
    // A recipe is kept for "cosyvoice" alone. After a conversion it names the new voice, so
    // speaking the node again doesn't return to the old one.
    const outputMetadata = {
      ...voiceMetadata,
      ...(providerId === 'cosyvoice' &&
        recipe && { generationRecipe: isConversion ? recipeInVoiceOf(input, recipe) : recipe }),
    };
    const { actualVoiceWeightPath } = voiceMetadata;
    const provenance = {
      source: isConversion ? 'native-voice-conversion' : 'native-tts',
      providerId,
      modelId,
      ...(actualVoiceWeightPath !== undefined && { actualVoiceWeightPath }),
      ...(sourceNodeId && { sourceNodeId }),
    };
    const settling = settlement.settle({
      projectId,
      canvasId: given.canvasId,
      basis,
      sourceNodeId,
      bytes,
      kind: 'audio',
      outputBinding,
      outputName: `generated-${providerId}-${id}`,
      label: `${providerId}-${id}.wav`,
      assetId: `asset:${providerId}_${plainId}`,
      nodeId: `${providerId}_${plainId}`,
      position: given.position,
      forceCopy: true,
      outputMetadata,
      provenance,
    });
    // An error that already names a kept file goes on as it is, so the sound isn't stored twice.
    // Next comes the file that exists, and last a new copy of the bytes.
    const settled = await settling.catch((reason) => {
      if (reason instanceof KeptOutputError) throw reason;
      if (file) throw new KeptOutputError(reason, file);
      return keepSpoken(projectId, bytes, reason);
    });
    // Read back, because the answer below offers a media address for this asset. If its file path
    // is missing, the error points to the settled output instead.
    const asset = await projectRepository.getAsset(projectId, settled.assetId);
    if (!asset?.artifactPath) {
      throw new KeptOutputError(new Error('COSYVOICE_IMPORTED_ASSET_MISSING'), settled.outputPath);
    }
    // The later spread wins: what was noted about this speech replaces fields of the same name in
    // the settled metadata.
    return {
      ...settled,
      backend: 'native-tts',
      providerId,
      modelId,
      mediaUrl: mediaUrlOf(projectId, settled.assetId),
      metadata: { ...settled.metadata, ...outputMetadata, provenance },
    };
  }

  return { projectFolder, capture, settle, keepSpoken };
}
