// What is written into a node when an action is chosen for it, or one of its tools opened.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { audioTranscriptionSettings } from '../../../config/contracts/media/audio-transcription.ts';
import { audioVoiceAdjustment } from '../../../config/contracts/media/voice-adjustment.ts';
import { mediaActionInstruction } from './media-action-instruction.ts';
import { mediaActionSpec, requireMediaAction } from './media-actions.ts';

/** These decide the size of their picture themselves. */
const SIZED: readonly string[] = ['image.enhance', 'image.panorama', 'image.storyboard-grid'];
const SHAPED: readonly string[] = ['image.panorama', 'image.storyboard-grid'];

export function mediaActionNodePatch(actionId: string, settings?: JsonObject): JsonObject {
  const { operation, kind } = requireMediaAction(actionId);
  const editorSettings = audioSettings(actionId, settings);
  const instruction = mediaActionInstruction(actionId, settings ?? {});
  return {
    operation,
    mediaActionId: actionId,
    ...(editorSettings && { editorSettings }),
    ...(kind === 'image' && { editorRecipeActionId: actionId }),
    editInstruction: instruction,
    prompt: instruction,
    ...(SIZED.includes(actionId) && { width: undefined, height: undefined }),
    ...(SHAPED.includes(actionId) && { modelParameterIntent: undefined }),
  };
}

function audioSettings(actionId: string, settings: JsonObject | undefined): object | undefined {
  if (actionId === 'audio.transcribe') return audioTranscriptionSettings(settings);
  if (actionId === 'audio.voice-adjust') return audioVoiceAdjustment(settings);
  const hasChoices = actionId === 'audio.voice-isolate' && Object.keys(settings ?? {}).length > 0;
  return hasChoices ? settings : undefined;
}

/** Choosing the tool that is open closes it, and so does choosing none. */
export function mediaEditorToolPatch(
  kind: string,
  { editorTool }: Readonly<Record<string, unknown>>,
  tool?: string,
): JsonObject {
  const spec = mediaActionSpec(`${kind}.${tool ?? editorTool}`);
  return {
    editorTool: tool === editorTool ? undefined : tool,
    ...(spec?.kind === kind && { editorRecipeActionId: spec.id }),
  };
}
