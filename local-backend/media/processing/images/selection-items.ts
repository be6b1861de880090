// Writes the names that the files of a batch get in the project into the files themselves, just before they are saved: layers
// know their recipe, and a cut-out shares a certificate with the selection behind it.
import { readFile, writeFile } from 'node:fs/promises';
import type { AssetImportItem } from '../../../../config/contracts/asset-operations.ts';
import { isNonEmptyText, type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import type { ExactAsset } from '../../../../config/contracts/media/image-processing/checks.ts';
import { hashInBlocks } from '../../../files/metered-copy.ts';
import type { MediaTransformPlan, SelectionBinding } from '../../transform/media-action.ts';
import type { ForegroundContinuation } from './foreground-correction.ts';

type Items = readonly AssetImportItem[];

/** The items stand in the order of the plans. */
export async function bindImageSelectionItems(
  plans: readonly MediaTransformPlan[],
  items: Items,
  batchId: string,
): Promise<void> {
  await bindLayers(plans, items, batchId);
  const index = plans.findIndex(({ nativeSelection }) => nativeSelection !== undefined);
  const selection = plans[index]?.nativeSelection;
  if (selection) await bindSelection(selection, items[index]!, { plans, items, batchId });
}

const itemOf = (suffix: string, plans: readonly MediaTransformPlan[], items: Items) =>
  items[plans.findIndex((plan) => plan.suffix === suffix)];

async function bindLayers(
  plans: readonly MediaTransformPlan[],
  items: Items,
  batchId: string,
): Promise<void> {
  const manifest = plans.find(({ layerManifest }) => layerManifest !== undefined)?.layerManifest;
  if (manifest === undefined) return;
  const recipe = itemOf('editable-image-recipe', plans, items);
  if (!recipe?.attachOnly) throw new Error('IMAGE_LAYER_RECIPE_ATTACHMENT_REQUIRED');
  const recipeAssetId = recipe.assetId;
  const layers = items
    .filter((_, index) => plans[index]?.layerManifest !== undefined)
    .map((item) => {
      const { assetId, nodeId } = item;
      const imageLayer = objectOf(item.metadata?.imageLayer);
      // Its card is called after the thing that it shows.
      if (isNonEmptyText(imageLayer.name)) item.label = `${imageLayer.name}.png`;
      item.metadata = { ...item.metadata, imageLayer: { ...imageLayer, assetId, batchId, recipeAssetId } };
      return { assetId, nodeId, ...imageLayer };
    });
  const record: JsonObject = {
    ...(await recordIn(manifest)),
    compositing: 'alpha-over',
    hiddenBackgroundReconstructed: layers.some(
      (layer) => 'hiddenBackgroundReconstructed' in layer && layer.hiddenBackgroundReconstructed === true,
    ),
    layers,
    recipeAssetId,
    batchId,
  };
  await writeFile(manifest, JSON.stringify(record, undefined, 2));
}

async function bindSelection(
  { actionId, settings, source, dimensions, manifest }: SelectionBinding,
  result: AssetImportItem,
  { plans, items, batchId }: { plans: readonly MediaTransformPlan[]; items: Items; batchId: string },
): Promise<void> {
  const state = itemOf('object-selection-state', plans, items);
  if (!state?.attachOnly || state.metadata?.mimeType !== 'application/json') {
    throw new Error('OBJECT_MATTE_CONTINUATION_STATE_REQUIRED');
  }
  const [instance, executionInput] = [
    itemOf('instance-mask', plans, items),
    itemOf('mask-execution-input', plans, items),
  ];
  const certificate: ForegroundContinuation = {
    version: 1,
    batchId,
    source: { ...source, kind: 'image' },
    result: { ...(await exactly(result)), contentVersion: 1, kind: 'image' },
    state: { ...(await exactly(state)), contentVersion: 1, kind: 'file' },
    dimensions,
    ...(instance &&
      executionInput && { instance: await exactly(instance), executionInput: await exactly(executionInput) }),
  };
  const resultRecipe = recipeFor(settings, certificate);
  const foregroundContinuation = certificate;
  const certified = ({ metadata }: AssetImportItem) => ({
    ...metadata,
    contentVersion: 1,
    provenance: { ...objectOf(metadata?.provenance), foregroundContinuation },
  });
  // The certificate names them: they must not come in under the name of an equal file.
  result.forceCopy = true;
  state.forceCopy = true;
  result.metadata = {
    ...certified(result),
    editorRecipeActionId: actionId,
    mediaActionId: actionId,
    editorSettings: resultRecipe,
  };
  state.metadata = certified(state);
  const record = { ...(await recordIn(manifest)), resultRecipe, foregroundContinuation };
  await writeFile(manifest, JSON.stringify(record));
}

/** With which the cut-out is refined later. */
function recipeFor(
  settings: JsonObject,
  { state, instance, executionInput }: ForegroundContinuation,
): JsonObject {
  const { foregroundCorrections: _, foregroundEdgeRefinement: edge, ...recipe } = settings;
  const { assetId, sha256 } = state;
  const selection = { ...objectOf(recipe.foregroundSelection), state: { assetId, sha256 } };
  if (edge === undefined) return { ...recipe, foregroundSelection: selection };
  if (!instance || !executionInput) throw new Error('OBJECT_MATTE_EDGE_CERTIFICATE_REQUIRED');
  const foregroundEdgeRefinement = { ...objectOf(edge), instance, executionInput };
  return { ...recipe, foregroundSelection: selection, foregroundEdgeRefinement };
}

async function exactly({ assetId, sourcePath }: AssetImportItem): Promise<ExactAsset> {
  return { assetId: assetId!, sha256: (await hashInBlocks(sourcePath)).sha256 };
}

const recordIn = async (file: string): Promise<JsonObject> =>
  objectOf(JSON.parse(await readFile(file, 'utf8')));
