// Sound that a failed generation had already made: it may come in only from where the failure says it lies, and with
// the settings that it was made from.
import { resolve } from 'node:path';
import {
  audioGenerationRecipeData,
  audioGenerationRecipeMatches,
  isAudioGenerationRecipe,
} from '../../../config/canvas-model/kinds/audio-recipe.ts';
import type { AssetImportItem } from '../../../config/contracts/asset-operations.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { equalJson, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { keptOutputPathOfNode } from '../../../config/contracts/media/kept-output.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';

/**
 * Goes by what the metadata declares. Whether the file really is the one that the failure kept is
 * for requireRecoverableAudio to find out.
 */
export const isPreservedOutput = (metadata: JsonObject): boolean =>
  objectOf(metadata.provenance).source === 'preserved-generation-output';

/**
 * Returns nothing when the item may come in and throws at the first rule it breaks: the path is
 * checked first, then the recipe.
 */
export function requireRecoverableAudio(item: AssetImportItem, source: CanvasNode | undefined): void {
  const metadata = objectOf(item.metadata);
  const provenance = objectOf(metadata.provenance);
  const data = dataOf(source);
  const { generationFailure: failure = {} } = data;
  const kept = keptOutputPathOfNode(data);
  // Both paths are resolved, so "out/x/../a.wav" equals "out/a.wav". An empty path is refused
  // beforehand, because it would resolve to the working directory.
  const isKeptFile = (path: unknown) =>
    typeof path === 'string' && path !== '' && resolve(path) === resolve(item.sourcePath);
  if (
    !source ||
    provenance.sourceNodeId !== source.id ||
    !isKeptFile(kept) ||
    !isKeptFile(provenance.sourcePath)
  ) {
    throw new Error('audio_recovery_preserved_path_mismatch');
  }
  const recipe = failure.generationRecipe;
  if (!isAudioGenerationRecipe(recipe)) {
    const isUnknown = metadata.generationParametersUnknown === true;
    // Without a recorded recipe the sound may still come in, but only as a node of its own, with
    // its settings declared unknown and no recipe claimed for it.
    if (metadata.generationRecipe || item.replaceEmptyNode || !isUnknown) {
      throw new Error('audio_recovery_original_recipe_unknown');
    }
    return;
  }
  // Both sides go through the same reduction, so only what audioGenerationRecipeData yields is
  // compared.
  const isSame = equalJson(
    audioGenerationRecipeData(metadata.generationRecipe),
    audioGenerationRecipeData(recipe),
  );
  if (recipe.sourceNodeId !== source.id || !isSame) throw new Error('audio_recovery_recipe_mismatch');
  // Filling the failed node also needs its present settings to match the recipe. A new node beside
  // it doesn't.
  if (item.replaceEmptyNode && !audioGenerationRecipeMatches(recipe, source)) {
    throw new Error('audio_recovery_current_recipe_changed');
  }
}
