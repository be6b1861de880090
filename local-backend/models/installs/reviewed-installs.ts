// Models that install with everything they need, each part fixed by its digest: found by name, and put in place once for all
// who ask.
import { join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { modelHostOrigin } from '../sources/model-host.ts';
import type { ReviewedInstalls } from '../sources/model-source-service.ts';
import {
  findReviewedModel,
  isSpeechRecipe,
  type ReviewedModelRecipe,
  readReviewedRecipes,
} from './reviewed-recipes.ts';
import { installReviewedModel, reviewedModelRoot, type SpeechInstallTools } from './speech-install.ts';

export interface ReviewedInstallOptions extends Omit<SpeechInstallTools, 'download'> {
  configuredRoots(): readonly string[];
}

export function createReviewedInstalls({
  configuredRoots,
  ...tools
}: ReviewedInstallOptions): ReviewedInstalls {
  let recipes: readonly ReviewedModelRecipe[] | undefined;
  const running = new Map<string, Promise<object>>();

  function recipeFor(query: string) {
    recipes ??= readReviewedRecipes(tools.folders.configRoot).filter(isSpeechRecipe);
    return findReviewedModel(recipes, query);
  }

  return Object.freeze({
    find(query: string) {
      const recipe = recipeFor(query);
      return recipe && describe(recipe);
    },
    async install(id, targetRoot, download) {
      const recipe = recipeFor(id);
      if (!recipe || !isSpeechRecipe(recipe)) throw failure('MODEL_SOURCE_REVIEWED_INSTALL_UNKNOWN');
      const root = await reviewedModelRoot(recipe, configuredRoots(), targetRoot());
      const key = join(root, recipe.id);
      const known = running.get(key);
      if (known) return known;
      const install = installReviewedModel(recipe, root, { ...tools, download }).finally(() =>
        running.delete(key),
      );
      running.set(key, install);
      return install;
    },
  } satisfies ReviewedInstalls);
}

function describe(recipe: ReviewedModelRecipe) {
  const { id, label, repoId, revision, upstream, filename, bytes, sha256, license, runtime } = recipe;
  return {
    installRecipeId: id,
    ...{ label, repoId, revision, upstream, filename, bytes, sha256, license, gated: false },
    reviewedBy: 'Fabrio',
    weightPublisher: repoId.split('/')[0],
    licenseUrl: recipe.licenseUrl ?? `${modelHostOrigin()}/${repoId}/blob/${revision}/LICENSE.md`,
    runtime: { id: runtime.id, platform: runtime.platform, arch: runtime.arch },
    nextAction: { method: 'model.source_download', params: { installRecipeId: id } },
  };
}
