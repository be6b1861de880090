// Whether an action runs on this machine's own media tools or through a model, and with which settings.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { projectNativeImageActionSettings } from '../../../config/contracts/media/image-action-settings.ts';
import {
  imageProcessingAction,
  normalizeImageProcessingSettings,
} from '../../../config/contracts/media/image-processing/recipe.ts';
import { mediaActionSpec } from '../../../config/contracts/media/media-actions.ts';
import { projectSavedNativeImageActionSettings } from '../../../config/contracts/media/stored-image-settings.ts';
import type { NodeData } from '../../../config/contracts/node-data/node-data.ts';

export interface MediaActionExecution {
  readonly native: boolean;
  readonly settings: JsonObject;
}

/** All tools of a node share its settings: what was written for another one is no request here. */
export function withoutForeignWords(actionId: string, settings: JsonObject): JsonObject {
  const wordless = mediaActionSpec(actionId)?.wordless;
  if (!(typeof wordless === 'function' ? wordless(settings) : wordless)) return settings;
  const { prompt: _, ...others } = settings;
  return others;
}

/** Takes settings that are normalised already. */
export function usesNativeMediaRuntime(actionId: string, settings: JsonObject = {}): boolean {
  const spec = mediaActionSpec(actionId);
  if (!spec) return imageProcessingAction(actionId) !== undefined;
  const { here, engine } = spec;
  if (engine !== undefined) return settings.processingEngine === engine;
  return typeof here === 'function' ? here(settings) : here === true;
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
  { mediaActionId, editorSettings }: NodeData,
  routeCanEdit?: boolean,
  hasRoute = false,
): boolean {
  const spec = operation === 'edit' ? mediaActionSpec(mediaActionId) : undefined;
  if (!spec || spec.kind !== kind || spec.operation !== operation) return false;
  return resolveStoredMediaActionExecution(spec.id, editorSettings, routeCanEdit, hasRoute).native;
}

function executionSettings(
  actionId: string,
  settings: JsonObject,
  routeCanEdit: boolean | undefined,
  hasRoute: boolean,
): JsonObject {
  const { settings: complete, engine } = mediaActionSpec(actionId) ?? {};
  const projected = projectNativeImageActionSettings(actionId, settings) as JsonObject;
  if (imageProcessingAction(actionId)) {
    const checkedAs = actionId === 'image.outpaint' ? 'image.outpaint-reference' : actionId;
    normalizeImageProcessingSettings(checkedAs, projected);
  }
  if (complete) return complete(projected);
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
