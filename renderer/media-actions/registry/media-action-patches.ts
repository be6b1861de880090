// What is written into a node when an action is chosen for it, or one of its tools opened.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import {
  type MediaActionSpec,
  mediaActionSpec,
  requireMediaAction,
} from '../../../config/contracts/media/media-actions.ts';
import type { NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';
import { mediaActionInstruction } from './media-action-instruction.ts';

export function mediaActionNodePatch(actionId: string, settings?: JsonObject): Stored<NodeData> {
  const action = requireMediaAction(actionId);
  const { operation, kind, size, reshapes } = action;
  const editorSettings = kind === 'audio' ? soundSettings(action, settings) : undefined;
  const instruction = mediaActionInstruction(actionId, settings ?? {});
  return {
    operation,
    mediaActionId: actionId,
    ...(editorSettings && { editorSettings }),
    ...(kind === 'image' && { editorRecipeActionId: actionId }),
    editInstruction: instruction,
    prompt: instruction,
    ...(size === 'own' && { width: undefined, height: undefined }),
    ...(size === 'own' && reshapes && { modelParameterIntent: undefined }),
  };
}

/** Only the separation of a voice has choices that nothing checks here. */
function soundSettings(
  { id, settings: complete }: MediaActionSpec,
  settings: JsonObject = {},
): JsonObject | undefined {
  if (complete) return complete(settings);
  const hasChoices = id === 'audio.voice-isolate' && Object.keys(settings).length > 0;
  return hasChoices ? settings : undefined;
}

/** Another tool begins without the words that were meant for the last one. */
export function imageToolPatch(data: NodeData, tool: string): NodeData {
  const patch = mediaEditorToolPatch('image', data, tool);
  const { editorRecipeActionId: last, editorSettings } = data;
  const isAnother = last !== undefined && patch.editorRecipeActionId !== last;
  if (!isAnother || editorSettings?.prompt === undefined) return patch;
  const { prompt: _, ...settings } = editorSettings;
  return { ...patch, editorSettings: settings };
}

/** Choosing the tool that is open closes it, and so does choosing none. */
export function mediaEditorToolPatch(kind: string, { editorTool }: NodeData, tool?: string): NodeData {
  const spec = mediaActionSpec(`${kind}.${tool ?? editorTool}`);
  return {
    editorTool: tool === editorTool ? undefined : tool,
    ...(spec?.kind === kind && { editorRecipeActionId: spec.id }),
  };
}
