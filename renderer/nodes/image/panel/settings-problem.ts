// Whether the settings of a tool can be run as they stand, and what is missing.
import { type Failure, failure, failureOf } from '../../../../config/contracts/failure.ts';
import { type JsonObject, textOf } from '../../../../config/contracts/json-values.ts';
import { normalizeImageProcessingSettings } from '../../../../config/contracts/media/image-processing/recipe.ts';
import { mediaActionInstruction } from '../../../media-actions/registry/media-action-instruction.ts';
import {
  resolveStoredMediaActionExecution,
  usesNativeMediaRuntime,
  withoutForeignWords,
} from '../../../media-actions/registry/native-execution.ts';

const REGIONAL = 'image.annotate';

/**
 * The checks are called for what they throw, and their results are dropped: the first to throw
 * ends the run and becomes the Failure. Undefined means that none objected.
 */
export function toolSettingsProblem(tool: string, given: JsonObject): Failure | undefined {
  const actionId = `image.${tool}`;
  // Comes before all checks, so that a prompt left by another tool can't fail this one.
  const settings = withoutForeignWords(actionId, given);
  try {
    resolveStoredMediaActionExecution(actionId, settings);
    if (actionId === REGIONAL && !usesNativeMediaRuntime(actionId, settings)) {
      normalizeImageProcessingSettings('image.annotation-composite', settings);
      // Stands between the two recipes, so faulty composite settings are reported before missing
      // words. A prompt of nothing but spaces counts as missing.
      if (!textOf(settings.prompt).trim()) return failure('region_words_missing');
      normalizeImageProcessingSettings('image.annotation-reference', settings);
    }
    // Views and shots have rules of their own.
    mediaActionInstruction(actionId, settings);
    return undefined;
  } catch (error) {
    return failureOf(error);
  }
}
