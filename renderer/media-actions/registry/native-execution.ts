// Whether an action runs on this machine's own media tools or through a model, and with which settings.
import { normalizeDrawingScene } from '../../../config/contracts/drawingAnimation.ts';
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { audioTranscriptionSettings } from '../../../config/contracts/media/audio-transcription.ts';
import { projectNativeImageActionSettings } from '../../../config/contracts/media/image-action-settings.ts';
import { normalizeImageGridReplacementSettings } from '../../../config/contracts/media/image-grid-split.ts';
import {
  imageProcessingAction,
  normalizeImageProcessingSettings,
} from '../../../config/contracts/media/image-processing/recipe.ts';
import { projectSavedNativeImageActionSettings } from '../../../config/contracts/media/stored-image-settings.ts';
import { normalizeNativeVideoActionSettings } from '../../../config/contracts/media/video-action-settings.ts';
import { normalizeVideoTrackingSettings } from '../../../config/contracts/media/video-tracking-recipe.ts';
import { audioVoiceAdjustment } from '../../../config/contracts/media/voice-adjustment.ts';
import { normalizeImageWatermarkSettings } from '../../../config/contracts/media/watermark.ts';
import { mediaActionSpec } from './media-actions.ts';

export interface MediaActionExecution {
  readonly native: boolean;
  readonly settings: JsonObject;
}

const NATIVE: ReadonlySet<string> = new Set([
  'image.watermark',
  'image.crop',
  'image.color-adjust',
  'image.rotate',
  'image.flip',
  'image.grid-split',
  'image.convert-format',
  'audio.voice-adjust',
  'audio.voice-isolate',
  'audio.denoise',
  'audio.normalize',
  'audio.transcribe',
  'video.frame',
  'video.color-adjust',
  'video.watermark',
  'video.resize',
  'video.subtitle-generate',
  'video.erase-subtitle',
  'video.track-composite',
  'video.tracking-export',
  'video.draw-animation',
]);

/** Where an action can also be done by a model, the engine of this machine. */
const OWN_ENGINES: Readonly<Record<string, string>> = {
  'video.enhance': 'local-cpu',
  'video.nimbra-upscale': 'local-vulkan',
};

const ownEngineOf = (actionId: string): string | undefined =>
  Object.hasOwn(OWN_ENGINES, actionId) ? OWN_ENGINES[actionId] : undefined;

/** They have no field for words. */
const WORDLESS: readonly string[] = [
  'image.erase',
  'image.remove-bg',
  'image.panorama-repair',
  'image.enhance',
  'video.enhance',
  'video.nimbra-upscale',
];

/** All tools of a node share its settings: what was written for another one is no request here. */
export function withoutForeignWords(actionId: string, settings: JsonObject): JsonObject {
  const splitsSubject = actionId === 'image.layers' && settings.layerMode !== 'elements';
  if (!splitsSubject && !WORDLESS.includes(actionId)) return settings;
  const { prompt: _, ...others } = settings;
  return others;
}

const replacesCell = (actionId: string, { annotationMode }: JsonObject): boolean =>
  actionId === 'image.annotate' && annotationMode === 'replace-asset';

/** Takes settings that are normalised already. */
export function usesNativeMediaRuntime(actionId: string, settings: JsonObject = {}): boolean {
  if (replacesCell(actionId, settings)) return true;
  if (actionId === 'image.outpaint') return false;
  if (actionId === 'video.erase-subtitle' && settings.repairEngine === 'model') return false;
  if (imageProcessingAction(actionId) || NATIVE.has(actionId)) return true;
  if (actionId === 'video.audio-separate') return (settings.audioStem ?? 'all') === 'all';
  const engine = ownEngineOf(actionId);
  return engine !== undefined && settings.processingEngine === engine;
}

/** `routeCanEdit` is known of a ComfyUI route only; a route of another provider leaves it open. */
export function resolveMediaActionExecution(
  actionId: string,
  settings: JsonObject = {},
  routeCanEdit?: boolean,
  hasRoute = false,
): MediaActionExecution {
  const resolved = executionSettings(actionId, settings, routeCanEdit, hasRoute);
  return { native: usesNativeMediaRuntime(actionId, resolved), settings: resolved };
}

/** For settings out of a stored canvas. */
export function resolveStoredMediaActionExecution(
  actionId: string,
  settings: JsonObject = {},
  routeCanEdit?: boolean,
  hasRoute = false,
): MediaActionExecution {
  // Replacing a cell has fields that the tool's own table doesn't declare.
  const saved = projectSavedNativeImageActionSettings(actionId, settings) as JsonObject;
  return resolveMediaActionExecution(actionId, saved, routeCanEdit, hasRoute);
}

/** Whether a request for this node goes to the media tools of this machine, before any model is looked for. */
export function isNativeMediaActionRequest(
  kind: string,
  operation: string,
  nodeData: JsonObject,
  routeCanEdit?: boolean,
  hasRoute = false,
): boolean {
  const spec = operation === 'edit' ? mediaActionSpec(nodeData.mediaActionId) : undefined;
  if (!spec || spec.kind !== kind || spec.operation !== operation) return false;
  const settings = objectOf(nodeData.editorSettings);
  return resolveStoredMediaActionExecution(spec.id, settings, routeCanEdit, hasRoute).native;
}

function executionSettings(
  actionId: string,
  settings: JsonObject,
  routeCanEdit: boolean | undefined,
  hasRoute: boolean,
): JsonObject {
  if (replacesCell(actionId, settings)) return { ...normalizeImageGridReplacementSettings(settings, true) };
  if (actionId === 'audio.voice-adjust') return audioVoiceAdjustment(settings);
  if (actionId === 'audio.transcribe') return { ...audioTranscriptionSettings(settings) };
  const projected = (
    actionId === 'video.tracking-export'
      ? normalizeNativeVideoActionSettings(actionId, settings)
      : projectNativeImageActionSettings(actionId, settings)
  ) as JsonObject;
  if (imageProcessingAction(actionId)) {
    const checkedAs = actionId === 'image.outpaint' ? 'image.outpaint-reference' : actionId;
    normalizeImageProcessingSettings(checkedAs, projected);
  }
  switch (actionId) {
    case 'video.draw-animation':
      return { ...projected, scene: normalizeDrawingScene(projected.scene) };
    case 'video.track-composite':
      return { ...projected, ...normalizeVideoTrackingSettings(projected) };
    case 'image.watermark':
      return normalizeImageWatermarkSettings(projected);
  }
  const engine = ownEngineOf(actionId);
  const isForced = engine !== undefined && needsOwnEngine(engine, projected, routeCanEdit, hasRoute);
  return isForced ? { ...projected, processingEngine: engine } : projected;
}

/** A model that can't edit films does no good, whoever asked for it. */
function needsOwnEngine(
  engine: string,
  { processingEngine: asked }: JsonObject,
  routeCanEdit: boolean | undefined,
  hasRoute: boolean,
): boolean {
  if (asked === engine) return true;
  if (asked === undefined) return !hasRoute || routeCanEdit === false;
  return asked === 'node-model' && hasRoute && routeCanEdit === false;
}
