// What a request to make something with a local model must look like, before anything runs.

import { randomBytes } from 'node:crypto';
import { audioGenerationRecipeMatches } from '../../../config/canvas-model/kinds/audio-recipe.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isFiniteNumber,
  isNonBlank,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type {
  AdapterManifest,
  AdapterVoiceCatalog,
} from '../../../config/contracts/models/adapter-manifest.ts';
import type { ModelAdapterRequest } from '../../../config/contracts/models/adapter-requests.ts';
import { audioControlInputIssue } from '../../../config/contracts/models/audio-controls.ts';
import { isGenerationOperation } from '../../../config/contracts/models/generation-operations.ts';
import {
  type MediaSeedRange,
  resolveGenerationSeed,
} from '../../../config/contracts/models/media-controls.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';
import { assertSpeechPreview } from '../../media/recipes/speech-output.ts';
import type { ResolvedConditioning } from '../adapters/conditioning.ts';
import type { QwenCloneContract } from '../adapters/qwen/clone-contract.ts';

/**
 * Keeps what was asked for beside the number really used, so that a random choice can be repeated.
 */
export interface SeedResolution {
  seed: { requested: unknown; effective: number };
}

/**
 * Counts for each transcript by itself, in UTF-16 units, not for all of them together.
 */
const MAX_TRANSCRIPT = 12_000;

/**
 * Doesn't throw on a bad request but reports it in isValid, so the caller still has the fields
 * that could be read.
 */
export function readTarget(request: ModelAdapterRequest) {
  const operation = textOf(request.operation) || 'generate';
  const target = {
    projectId: textOf(request.projectId) || 'default',
    sourceNodeId: textOf(request.sourceNodeId),
    modelId: textOf(request.modelId),
    operation,
  };
  // Only generate can do without a source node. Any other operation with an empty sourceNodeId is
  // invalid, even when its name is known.
  const isValid =
    target.modelId !== '' &&
    isGenerationOperation(operation) &&
    (operation === 'generate' || target.sourceNodeId !== '');
  return { ...target, isValid };
}

/**
 * Checks what was asked against what the voice catalogue offers and throws at the first mismatch.
 * Missing capabilities count as an empty set, so nothing optional is offered then.
 */
export function requireSpeechRequest(
  request: ModelAdapterRequest,
  input: JsonObject,
  { task, capabilities = {} }: Partial<AdapterVoiceCatalog>,
): void {
  assertSpeechPreview(request, capabilities.inlineDirections === true);
  const isVoice = request.preview !== undefined || request.voiceAdjustment !== undefined;
  if (isVoice && task !== 'speech') throw new Error('AUDIO_VOICE_OPERATION_REQUIRES_SPEECH');
  const issue = audioControlInputIssue(input, capabilities);
  if (issue) throw new Error(`AUDIO_CONTROL_UNSUPPORTED:${issue}`);
  // durationSeconds goes before duration, and zero stands for no fixed length. With a range of 1
  // to 30, a length of 12 passes and 45 is refused.
  const length = input.durationSeconds ?? input.duration ?? 0;
  const { duration } = capabilities;
  const isOffered =
    duration && isFiniteNumber(length) && length >= duration.minimum && length <= duration.maximum;
  // Zero passes even where no range is offered. A length that isn't a finite number, such as the
  // text "12", is refused.
  if (length !== 0 && !isOffered) throw new Error('AUDIO_FIXED_DURATION_UNSUPPORTED');
}

/** Settings that were changed since the request are those of another sound. */
export function requireSameRecipe({ generationRecipe }: ModelAdapterRequest, source: CanvasNode | undefined) {
  // A request without a recipe has nothing to compare and passes.
  if (generationRecipe && !audioGenerationRecipeMatches(generationRecipe, source)) {
    throw new Error('generated_output_recipe_changed');
  }
}

/** A voice that is made from its description needs one. */
export function withVoiceDescription(
  input: JsonObject,
  { instructionControl, ...contract }: QwenCloneContract,
) {
  const controls = objectOf(input.controls);
  // An instruction that the user wrote wins; only a missing or blank one gets the contract's
  // default.
  if (isNonBlank(controls[instructionControl.key])) return input;
  const description = { [instructionControl.key]: contract.voiceDesignDefaultInstruction };
  // The description is spread last so that it replaces a blank entry under the same key. The input
  // itself isn't changed.
  return { ...input, controls: { ...controls, ...description } };
}

/** A picture that is edited is its own reference, unless others are named. */
export function withSourcePicture(
  input: JsonObject,
  adapter: AdapterManifest,
  source: CanvasNode | undefined,
) {
  const takesPictures = adapter.conditioning.some(
    ({ kind, roles }) => kind === 'image' && roles.includes('reference'),
  );
  // References the caller named are left as they are, and an adapter that takes no reference
  // pictures gets the input untouched.
  if (listOf(input.conditioning).length > 0 || !takesPictures) return input;
  const assetId = dataOf(source).assetId || source?.assetId || '';
  if (source?.type !== 'image' || !assetId) throw new Error('model_adapter_source_image_asset_missing');
  const { sourceAssetId } = input;
  // A caller may name the asset it means. If the node holds another one by now, the request fails
  // instead of editing a different picture.
  if (sourceAssetId !== undefined && sourceAssetId !== assetId) {
    throw new Error('model_adapter_source_asset_mismatch');
  }
  return { ...input, conditioning: [{ assetId, kind: 'image', role: 'reference' }] };
}

/** Some voices are cloned from a recording together with what is said in it. */
export function requireTranscripts(
  { voiceText, voiceTexts }: JsonObject,
  references: readonly ResolvedConditioning[],
  isRequired: boolean,
): void {
  // Without voiceTexts there is something to check only if transcripts are required and there are
  // references. A lone voiceText is otherwise ignored.
  if (voiceTexts === undefined && !(isRequired && references.length > 0)) return;
  // A single voiceText can belong to one recording only. With two references it becomes an empty
  // list, which then fails the comparison of lengths.
  const transcripts = voiceTexts ?? (references.length === 1 ? [voiceText] : []);
  // There must be one transcript for each recording, and both ways of giving them can't be mixed.
  // Recordings are told apart by digest: the same one given twice makes a set of 1 against 2
  // references and is refused.
  const isWhole =
    Array.isArray(transcripts) &&
    !(voiceTexts !== undefined && voiceText !== undefined) &&
    references.length > 0 &&
    transcripts.length === references.length &&
    new Set(references.map(({ sha256 }) => sha256)).size === references.length &&
    transcripts.every((text) => isNonBlank(text) && text.length <= MAX_TRANSCRIPT && !text.includes('\0'));
  if (isWhole) return;
  throw failure('AUDIO_REFERENCE_TEXT_REQUIRED');
}

export function resolveSeed(
  input: JsonObject,
  range: MediaSeedRange | undefined,
): SeedResolution | undefined {
  // A model without a seed range gets no seed entry at all, even if the input has one.
  if (!range) return undefined;
  // Only null or undefined falls back to the default, so a requested seed of 0 is kept.
  const requested = input.seed ?? range.default;
  // Six bytes are 48 bits, so the quotient runs from 0 up to just below 1, as with Math.random. A
  // double holds 48 bits exactly, so it can't round up to 1.
  const random = () => randomBytes(6).readUIntBE(0, 6) / 2 ** 48;
  return { seed: { requested, effective: resolveGenerationSeed(requested, range, random) } };
}

/** The code of a failure, also where it only opens the message. */
export function codeOf(error: unknown): string {
  // Something thrown that is neither an object nor an error, such as a bare string, is treated as
  // having no code and no message.
  const { code, message } = isObject(error) || error instanceof Error ? (error as JsonObject) : {};
  if (isNonBlank(code)) return code;
  // Takes the leading run of 4 to 160 letters, digits and underscores:
  // AUDIO_CONTROL_UNSUPPORTED:speed gives AUDIO_CONTROL_UNSUPPORTED. A message that opens
  // otherwise gives the general code.
  return /^[a-zA-Z][a-zA-Z0-9_]{3,159}/.exec(textOf(message))?.[0] ?? 'MODEL_ADAPTER_PREPARATION_FAILED';
}
