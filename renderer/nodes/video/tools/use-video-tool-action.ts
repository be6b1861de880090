/*
 * Runs a tool's action on a film node and keeps the running flag and the last failure for the
 * card. A run builds a copy of the node with the data of the action, gives it to the host's
 * onGenerateMedia, and after that saves the settings as the node's recipe. Runs of one hook
 * instance don't overlap, and an error from any step ends in the failure state instead of reaching
 * the caller.
 */
import { useRef, useState } from 'react';
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { type Failure, failureOf } from '../../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import { projectNativeVideoActionSettings } from '../../../../config/contracts/media/video-action-settings.ts';
import { dataOf, type NodeData, type Stored } from '../../../../config/contracts/node-data/node-data.ts';
import { type CanvasCards, useCanvasCards } from '../../../canvas-view/cards/canvas-cards.ts';
import { repairModel } from '../../../media-actions/edits/action-product.ts';
import { mediaActionNodePatch } from '../../../media-actions/registry/media-action-patches.ts';
import { withoutForeignWords } from '../../../media-actions/registry/native-execution.ts';
import { placeOf } from '../../../model/saving/edit-stored-canvas.ts';
import { toolFailure } from '../../media/generation-failure.ts';
import { videoSlotsOf } from '../../media/media-slots.ts';
import { saveToolRecipe } from '../../media/save-tool-recipe.ts';

export interface VideoToolAction {
  isRunning: boolean;
  failure: Failure | null;
  /**
   * Puts an error from elsewhere into the same failure state; null clears it.
   */
  tell: (error: unknown) => void;
  /**
   * Resolves after a failed run too, so the outcome has to be read from failure. It does nothing
   * while the canvas is locked or another run is under way.
   */
  run: (actionId: string, settings: JsonObject) => Promise<void>;
}

/** Applies a tool to a film. The result comes beside it; the node itself only remembers the settings. */
export function useVideoToolAction(node: CanvasNode): VideoToolAction {
  const { editing, host, locked } = useCanvasCards();
  const [isRunning, setRunning] = useState(false);
  const [failure, setFailure] = useState<Failure | null>(null);
  // A ref changes at once, whereas isRunning changes with the next render; two calls before that
  // render would both get past a check of the state.
  const underWay = useRef(false);
  return {
    isRunning,
    failure,
    tell: (error) => setFailure(error === null ? null : failureOf(error)),
    async run(actionId, settings) {
      if (locked || underWay.current) return;
      underWay.current = true;
      setRunning(true);
      setFailure(null);
      try {
        await runVideoToolAction({ editing, host }, node, actionId, settings);
      } catch (error) {
        setFailure(toolFailure(error));
      }
      // The catch doesn't rethrow, so a failed run also gets here and the next one can begin.
      underWay.current = false;
      setRunning(false);
    },
  };
}

export async function runVideoToolAction(
  { editing, host }: Pick<CanvasCards, 'editing' | 'host'>,
  node: CanvasNode,
  actionId: string,
  settings: JsonObject,
): Promise<void> {
  const { onGenerateMedia } = host;
  if (!onGenerateMedia) throw new Error('MEDIA_GENERATION_AUTHORITY_UNAVAILABLE');
  // The place and the stored data are taken before the wait, since the document may change while
  // the media is made. saveToolRecipe gets atStart as the state from which the run began.
  const place = placeOf(editing);
  const atStart = dataOf(nodesById(editing.getDocument()).get(node.id));
  // If this rejects, the lines below are skipped and no recipe is saved.
  await onGenerateMedia(node.id, { ...node, data: videoActionData(node, actionId, settings) });
  const recipe = { editorSettings: settings, editorTool: undefined, editorRecipeActionId: actionId };
  await saveToolRecipe(place, node, recipe, atStart);
}

/** The node as the request sees it. */
export function videoActionData(node: CanvasNode, actionId: string, given: JsonObject): Stored<NodeData> {
  const settings = withoutForeignWords(actionId, given);
  // Later entries win: the action's patch overrides the node's data, and the fields of a repair
  // model override both. The last two come after the spreads, so no patch can replace the
  // projected settings or leave a tool open.
  return {
    ...node.data,
    ...mediaActionNodePatch(actionId, settings),
    ...modelRepairData(node, actionId, settings),
    editorSettings: projectNativeVideoActionSettings(actionId, settings),
    editorTool: undefined,
  };
}

function modelRepairData(node: CanvasNode, actionId: string, settings: JsonObject): Stored<NodeData> {
  const data = dataOf(node);
  const model = repairModel(data, actionId, settings);
  const { slots, index } = videoSlotsOf(data);
  // Without a repair model nothing is added. With one, the source is the asset of the current
  // slot, then the data's, then the node's own: slots holding a and b with index 1 give b.
  return model ? { ...model, sourceAssetId: slots[index]?.assetId ?? data.assetId ?? node.assetId } : {};
}
