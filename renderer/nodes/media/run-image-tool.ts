// Runs one tool on the picture of a node: finds out who does it and with what, has it made, and keeps the recipe.

import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { normalizeImageGridReplacementSettings } from '../../../config/contracts/media/image-grid-split.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { dataOf, withData } from '../../../config/contracts/node-data/node-data.ts';
import type { ProjectAsset } from '../../../config/contracts/project-asset.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import type { generationHere } from '../../canvas-view/cards/canvas-cards.ts';
import {
  type ActionProduct,
  resolveRegisteredActionProduct,
} from '../../media-actions/edits/action-product.ts';
import { imageActionSourceAssetId } from '../../media-actions/edits/action-source.ts';
import { imageActionPixelPatch } from '../../media-actions/edits/redraw-pixels.ts';
import { mediaActionNodePatch } from '../../media-actions/registry/media-action-patches.ts';
import {
  usesNativeMediaRuntime,
  withoutForeignWords,
} from '../../media-actions/registry/native-execution.ts';
import { resolveStoryboardSource } from '../../media-actions/storyboard/storyboard-source.ts';
import {
  checkMediaActionControls,
  chosenActionSettings,
} from '../../media-actions/workflows/media-action-capability.ts';
import type { StoredPlace } from '../../model/saving/edit-stored-canvas.ts';
import { saveToolRecipe } from './save-tool-recipe.ts';

export interface ImageToolRun {
  node: CanvasNode;
  actionId: string;
  /** The tool that is open. */
  tool?: string;
  /**
   * When left out, the editor settings stored in the node are used, or an empty object if it has
   * none.
   */
  settings?: JsonObject;
  /** Of the node, when it has a model. */
  route: MediaRoute | undefined;
  /**
   * Says which backend and project the lookups use and where the recipe is saved.
   */
  place: StoredPlace;
  generate: ReturnType<typeof generationHere>;
}

const STORYBOARD = 'image.storyboard-grid';

/** Answers what the user should know, when it isn't what he asked for. */
export async function runImageToolAction(run: ImageToolRun): Promise<string> {
  const { node, actionId, tool, generate, place } = run;
  // `generationHere` may yield nothing; stopping here keeps the later steps from working towards a
  // job that can't be ordered.
  if (!generate) throw new Error('MEDIA_GENERATION_AUTHORITY_UNAVAILABLE');
  // Comes before any preparation: if the earlier picture is brought back, the run ends with a
  // message and orders nothing new.
  if (holdsEarlierJob(node) && (await bringsBack(generate, node.id))) {
    return '原任务成品已恢复；请在恢复的图片节点上继续处理。此次没有执行新的生成。';
  }
  const given = run.settings ?? dataOf(node).editorSettings ?? {};
  const { settings, product } = await preparedSettings(run, given);
  // The storyboard checks its source against the project's current assets before anything is
  // ordered. For other actions `source` stays undefined and the id is derived further down.
  const source = actionId === STORYBOARD ? await storyboardSource(run, settings) : undefined;
  const { route, selection } = product;
  // Two versions of the settings go on from here: `executed` for the job, and the full `settings`
  // for the recipe.
  const executed = withoutForeignWords(actionId, settings);
  // Later spreads win, so the order matters. For `image.layers` the node's old route and product
  // are cleared first, and a resolved product then sets its own. An undefined `tool` leaves the
  // stored `editorTool` as it is.
  const data = {
    ...node.data,
    ...mediaActionNodePatch(actionId, executed),
    ...imageActionPixelPatch(node, actionId, selection !== undefined),
    editorSettings: executed,
    modelParameterIntent: undefined,
    ...(actionId === 'image.layers' && { mediaRoute: undefined, mediaProductSelection: undefined }),
    ...(route && { mediaRoute: route }),
    ...(selection && { mediaProductSelection: selection }),
    ...(tool !== undefined && { editorTool: tool }),
  };
  // Worked out from the new data, not the old, since the patches above may have changed what the
  // source is derived from.
  const sourceAssetId = source ?? imageActionSourceAssetId({ ...node, data });
  // Awaited, so that a failed generation throws past the lines below and no recipe is saved for
  // it.
  await generate(node.id, { ...node, data: { ...data, sourceAssetId } });
  // A format conversion leaves no recipe behind.
  if (actionId === 'image.convert-format') return '';
  // Keeps the product under its action id, and only if both route and selection are known; a later
  // run of the same tool can find it there.
  const recipe = {
    editorSettings: settings,
    editorTool: undefined,
    editorRecipeActionId: actionId,
    ...(route &&
      selection && {
        imageActionProducts: { [actionId]: { route, selection } },
      }),
  };
  await saveToolRecipe(place, node, recipe, dataOf(node));
  return '';
}

/** Changes the picture as the words say, with the very model that stands beside them: a tool may have used another one last. */
export function redrawPicture(run: Omit<ImageToolRun, 'actionId' | 'settings'>, prompt: string) {
  // The remembered products are cleared in the copy handed to the run, so the lookup in
  // `preparedSettings` sees the node's route without them.
  const node = withData(run.node, { imageActionProducts: undefined });
  // The new prompt comes last and replaces a stored one, while the other editor settings are kept.
  const settings = { ...dataOf(node).editorSettings, prompt };
  return runImageToolAction({ ...run, node, actionId: 'image.redraw', settings });
}

/** An earlier job may have finished after it was given up on: its picture is fetched, and nothing is paid twice. */
function holdsEarlierJob(node: CanvasNode): boolean {
  const { retryGeneration, providerId, operationId, nodeFailure } = dataOf(node).generationFailure ?? {};
  // The job's id may sit in the failure itself or in the receipt nested in it; an empty one in the
  // first place falls through to the second.
  const job = textOf(operationId) || textOf(objectOf(nodeFailure).operationId);
  // All three must hold. `retryGeneration` has to be false itself: when it is missing, the node
  // counts as free for a new job.
  return retryGeneration === false && providerId === 'codex-cli-image' && job !== '';
}

/** Not when there was nothing to bring back: then the tool does what it was opened for. */
async function bringsBack(generate: NonNullable<ImageToolRun['generate']>, nodeId: string): Promise<boolean> {
  try {
    // `recoveryOnly` is what keeps this call from ordering a new picture; the empty arguments
    // leave the node as it is stored.
    await generate(nodeId, undefined, undefined, { recoveryOnly: true });
    return true;
  } catch (error) {
    // Only this code lets the tool go on. Any other failure leaves the fate of the earlier job
    // open, so it is thrown on and the run stops before a second order.
    if (failureOf(error).code !== 'MEDIA_RECOVERY_NOT_AVAILABLE') throw error;
    return false;
  }
}

/**
 * Chooses between three ways: replacing grid pieces with assets and native actions need no
 * product, while the rest look one up and fit the settings to its capabilities.
 */
async function preparedSettings(
  { node, actionId, route, place }: ImageToolRun,
  settings: JsonObject,
): Promise<{ settings: JsonObject; product: ActionProduct }> {
  // Has to come before the native test, as these settings need their own normalizing.
  if (actionId === 'image.annotate' && settings.annotationMode === 'replace-asset') {
    return { settings: { ...normalizeImageGridReplacementSettings(settings, true) }, product: {} };
  }
  if (usesNativeMediaRuntime(actionId, settings)) return { settings, product: {} };
  // Finding no product isn't an error here: the empty object leaves route and selection undefined,
  // and the run then keeps the route already in the node.
  const product =
    (await resolveRegisteredActionProduct(getLocalBackend(place), 'image', actionId, route, dataOf(node))) ??
    {};
  const { capabilities } = product;
  const normalized = chosenActionSettings(capabilities, actionId, settings);
  // The check runs on the normalized settings, the ones that will be used, and is skipped when no
  // capabilities are known.
  if (actionId === STORYBOARD && capabilities) {
    checkMediaActionControls({ mediaActionCapabilities: { [actionId]: capabilities } }, actionId, normalized);
  }
  return { settings: normalized, product };
}

/**
 * Returns the id of the asset to cut the storyboard from, after making sure that the project still
 * has it in the expected kind.
 */
async function storyboardSource({ node, place }: ImageToolRun, settings: JsonObject): Promise<string> {
  const { projectId } = place;
  const { kind, assetId } = resolveStoryboardSource(settings, imageActionSourceAssetId(node));
  if (!projectId) throw failure('storyboard_project_required');
  const models = await getLocalBackend(place).projectReadModels({ projectId });
  const asset = models?.assets[assetId] as ProjectAsset | undefined;
  // An asset that is gone, deleted, hidden or of another kind counts as a changed source, and the
  // run ends before anything is generated.
  if (!asset || asset.tombstoned || asset.hidden || asset.kind !== kind) {
    throw failure('storyboard_source_changed');
  }
  return assetId;
}
