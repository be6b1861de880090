import { useRef, useState } from 'react';
import { nodesById } from '../../../../config/canvas-model/document/document-index.ts';
import type { CanvasNode } from '../../../../config/contracts/canvas-document.ts';
import { type Failure, failureOf } from '../../../../config/contracts/failure.ts';
import { type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import { projectNativeVideoActionSettings } from '../../../../config/contracts/media/video-action-settings.ts';
import { useCanvasCards, useNodeEdits } from '../../../canvas-view/cards/canvas-cards.ts';
import { mediaActionNodePatch } from '../../../media-actions/registry/media-action-patches.ts';
import { withoutForeignWords } from '../../../media-actions/registry/native-execution.ts';
import { runWithRecipe } from '../../image/run/save-recipe.ts';
import { toolFailure } from '../../media/generation-failure.ts';
import { videoSlotsOf } from '../../media/media-slots.ts';

export interface VideoToolAction {
  isRunning: boolean;
  failure: Failure | null;
  tell: (error: unknown) => void;
  run: (actionId: string, settings: JsonObject) => Promise<void>;
}

/** Applies a tool to a film. The result comes beside it; the node itself only remembers the settings. */
export function useVideoToolAction(node: CanvasNode): VideoToolAction {
  const { editing, host, locked } = useCanvasCards();
  const { update } = useNodeEdits(node.id);
  const [isRunning, setRunning] = useState(false);
  const [failure, setFailure] = useState<Failure | null>(null);
  const underWay = useRef(false);
  const stored = () => objectOf(nodesById(editing.getDocument()).get(node.id)?.data);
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
        const data = videoActionData(node, actionId, settings);
        const { onGenerateMedia } = host;
        if (!onGenerateMedia) throw new Error('MEDIA_GENERATION_AUTHORITY_UNAVAILABLE');
        const recipe = { editorSettings: settings, editorTool: undefined, editorRecipeActionId: actionId };
        await runWithRecipe(() => onGenerateMedia(node.id, { ...node, data }), recipe, { stored, update });
      } catch (error) {
        setFailure(toolFailure(error));
      }
      underWay.current = false;
      setRunning(false);
    },
  };
}

/** The node as the request sees it. */
export function videoActionData(node: CanvasNode, actionId: string, given: JsonObject): JsonObject {
  const { data } = node;
  const settings = withoutForeignWords(actionId, given);
  const isModelRepair = actionId === 'video.erase-subtitle' && settings.repairEngine === 'model';
  return {
    ...data,
    ...mediaActionNodePatch(actionId, settings),
    ...(isModelRepair && modelRepairData(node, actionId)),
    editorSettings: projectNativeVideoActionSettings(actionId, settings),
    editorTool: undefined,
  };
}

function modelRepairData({ data, assetId }: CanvasNode, actionId: string): JsonObject {
  const { route, selection } = objectOf(objectOf(data.videoActionProducts)[actionId]);
  const { slots, index } = videoSlotsOf(data);
  return {
    mediaRoute: route,
    mediaProductSelection: selection,
    modelParameterIntent: undefined,
    sourceAssetId: slots[index]?.assetId ?? data.assetId ?? assetId,
  };
}
