// Models that install with everything they need, each part fixed by its digest: found by name, and put in place once for all
// who ask.
import { join } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import {
  findReviewedModel,
  isSpeechRecipe,
  type ReviewedModelRecipe,
  readReviewedRecipes,
} from '../../inference/reviewed-recipes.ts';
import { modelHostOrigin } from '../sources/model-host.ts';
import type { ReviewedInstalls } from '../sources/model-source-service.ts';
import { installReviewedLayerModel, pinnedRequirements } from './layer-install.ts';
import { installReviewedModel, reviewedModelRoot, type SpeechInstallTools } from './speech-install.ts';

/**
 * The tools of a speech installation without the download, which each call of install brings
 * along, so one set of options serves many requests.
 */
export interface ReviewedInstallOptions extends Omit<SpeechInstallTools, 'download'> {
  readonly folders: SpeechInstallTools['folders'] & { readonly resourceRoot: string };
  configuredRoots(): readonly string[];
  /** Of the ComfyUI that the application starts. */
  managedRoot(): string | undefined;
}

export function createReviewedInstalls({
  configuredRoots,
  managedRoot,
  ...tools
}: ReviewedInstallOptions): ReviewedInstalls {
  // Only the folders are taken out here. The rest stays in tools and is handed whole to the speech
  // installation.
  const { configRoot, resourceRoot } = tools.folders;
  // Filled by the first search and kept as long as this object lives, so recipes that change on
  // disk later aren't seen.
  let offered: readonly ReviewedModelRecipe[] | undefined;
  // Installations under way, by what they install and where. An entry goes when its promise
  // settles, so a failed one can be tried again.
  const running = new Map<string, Promise<object>>();

  function recipeFor(query: string) {
    // Without their digests, downloaded Python packages would run unchecked.
    offered ??= readReviewedRecipes(configRoot).filter(
      (recipe) => isSpeechRecipe(recipe) || pinnedRequirements(configRoot, recipe),
    );
    return findReviewedModel(offered, query);
  }

  // Callers with the same key share one promise, and with it one result or one failure. The
  // install of a later caller, with its download, isn't started. The entry is set before the
  // removal can run, because finally acts only after this method has returned, even if the
  // installation fails at once.
  function once(key: string, install: () => Promise<object>): Promise<object> {
    const known = running.get(key) ?? install().finally(() => running.delete(key));
    running.set(key, known);
    return known;
  }

  return Object.freeze({
    find(query: string) {
      const recipe = recipeFor(query);
      return recipe && describe(recipe);
    },
    async install(id, targetRoot, download) {
      const recipe = recipeFor(id);
      if (!recipe) throw failure('MODEL_SOURCE_REVIEWED_INSTALL_UNKNOWN');
      // Layer models go to the managed ComfyUI and leave targetRoot unasked. Speech models need a
      // folder of models first.
      if (!isSpeechRecipe(recipe)) {
        const place = { managedRoot: managedRoot(), modelRoots: configuredRoots(), configRoot, resourceRoot };
        // Both roots are read at each call, so the same recipe under another managed root has
        // another key and runs by itself.
        return once(`image-layers:${place.managedRoot}:${id}`, () =>
          installReviewedLayerModel(recipe, { ...place, download }),
        );
      }
      // The folder is settled before the key is made, so two requests meet only if they lead to
      // the same root and recipe.
      const root = await reviewedModelRoot(recipe, configuredRoots(), targetRoot());
      return once(join(root, id), () => installReviewedModel(recipe, root, { ...tools, download }));
    },
  } satisfies ReviewedInstalls);
}

/**
 * Describes a recipe without installing it. The nextAction carries the recipe's id, which install
 * takes to find the recipe again.
 */
function describe(recipe: ReviewedModelRecipe) {
  const { id, label, repoId, revision, upstream, filename, bytes, sha256, license, runtime } = recipe;
  return {
    installRecipeId: id,
    label,
    repoId,
    revision,
    upstream,
    filename,
    bytes,
    sha256,
    license,
    gated: false,
    reviewedBy: 'Fabrio',
    weightPublisher: repoId.split('/')[0],
    licenseUrl: recipe.licenseUrl ?? `${modelHostOrigin()}/${repoId}/blob/${revision}/LICENSE.md`,
    ...(!isSpeechRecipe(recipe) && {
      packageBytes: recipe.packageParts
        .flatMap(({ files }) => files)
        .reduce((sum, file) => sum + file.bytes, 0),
      operationBackendId: id,
    }),
    runtime: { id: runtime.id, platform: runtime.platform, arch: runtime.arch },
    nextAction: { method: 'model.source_download', params: { installRecipeId: id } },
  };
}
