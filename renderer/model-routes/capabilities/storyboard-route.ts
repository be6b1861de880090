// How a storyboard or an enlarged picture is sized when a cloud model makes it: by ratio, never by pixels.
import { type FailureValues, failure, finding } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { routeConsumesImageReferences } from '../../media-actions/inputs/image-reference-routes.ts';
import {
  type MediaActionCapability,
  mediaActionWorkflowCapability,
  type ProductContext,
} from '../../media-actions/workflows/media-action-capability.ts';
import { providerMediaCapabilities } from './model-capabilities.ts';

/**
 * `authority` tells this apart from a workflow capability; `resolveStoryboardRatio` goes by it.
 */
export interface StoryboardRouteSettings {
  readonly authority: 'provider-adapter';
  readonly providerId: string;
  readonly modelId: string;
  readonly outputDimensionsEditable: false;
  readonly ratios: readonly string[];
  readonly defaultRatio: string;
  readonly cameraControl: 'prompt-guided';
  readonly notice?: string;
}

const USUAL_RATIO = '16:9';
const RATIO_FIELDS = ['ratio', 'aspectRatio'] as const;
/**
 * Asking for any of these is refused, since the model itself manages the size in pixels.
 */
const SIZE_FIELDS = ['width', 'height', 'resolution'];

/**
 * ComfyUI routes are answered by their workflow. A cloud route gets settings only for the two
 * sized actions, and only if it takes reference images and has known ratios. Undefined otherwise,
 * which `resolveStoryboardRatio` turns into a failure.
 */
export function storyboardRouteSettings(
  route: MediaRoute | undefined,
  actionId: string,
  context?: ProductContext,
): MediaActionCapability | StoryboardRouteSettings | undefined {
  if (route?.providerId === 'comfyui') return mediaActionWorkflowCapability(route, actionId, context);
  const isSized = actionId === 'image.storyboard-grid' || actionId === 'image.enhance';
  if (!route || !isSized || !routeConsumesImageReferences(route)) return undefined;
  const { providerId, modelId } = route;
  const ratios = providerMediaCapabilities('image', { id: modelId, providerId })?.ratios;
  // Also stops an empty list, so `defaultRatio` below always has a first ratio to fall back on:
  // ['1:1', '3:2'] gives '1:1', as 16:9 isn't among them.
  if (!ratios?.[0]) return undefined;
  return {
    authority: 'provider-adapter',
    providerId,
    modelId,
    outputDimensionsEditable: false,
    ratios,
    defaultRatio: ratios.includes(USUAL_RATIO) ? USUAL_RATIO : ratios[0],
    cameraControl: 'prompt-guided',
    ...(actionId === 'image.storyboard-grid' && {
      notice:
        '以原图为参考逐格生成；机位通过提示词表达，完成后需检查主体一致性和各格角度。输出像素尺寸由图像模型管理。',
    }),
  };
}

/**
 * Checks what was asked and what is stored before it settles on one ratio. Nothing is adjusted
 * silently: what the model can't do fails with a reason.
 */
export function resolveStoryboardRatio(
  settings: MediaActionCapability | StoryboardRouteSettings | undefined,
  stored: JsonObject,
  intent: JsonObject = {},
): string | undefined {
  if (!settings) throw unsupported('storyboard_model_without_edits');
  // A workflow isn't sized by ratio, so there is none to give, and the checks below don't apply to
  // it.
  if (settings.authority !== 'provider-adapter') return undefined;
  // A field that is present but undefined counts as not asked for.
  const asked = Object.keys(intent).filter((name) => intent[name] !== undefined);
  if (asked.some((name) => SIZE_FIELDS.includes(name))) {
    throw unsupported('storyboard_size_of_model');
  }
  const unknown = asked.filter((name) => name !== 'prompt' && !RATIO_FIELDS.some((field) => field === name));
  if (unknown.length > 0) {
    throw unsupported('storyboard_settings_unknown', { names: unknown.join('、') });
  }
  // Pixel sizes kept in the node from elsewhere can't be honoured by a model that is sized by
  // ratio.
  if (stored.storyboardOutputWidth !== undefined || stored.storyboardOutputHeight !== undefined) {
    throw unsupported('storyboard_size_outdated');
  }
  const explicit = RATIO_FIELDS.map((name) => intent[name]).filter((ratio) => ratio !== undefined);
  // The stored ratio goes before the asked one, and that before the default. An asked one that
  // differs doesn't lose quietly, as the checks below show.
  const ratio = String(stored.storyboardRatio ?? explicit[0] ?? settings.defaultRatio);
  // Looks at every ratio given, not just the one that won, so an unsupported one is named as such
  // before any conflict is.
  if (![ratio, ...explicit].every((each) => settings.ratios.includes(String(each)))) {
    throw unsupported('storyboard_ratio_unsupported');
  }
  // Stored '1:1' with an asked '16:9' fails here even if the model supports both; so does an
  // intent whose `ratio` and `aspectRatio` differ.
  if (explicit.some((each) => each !== ratio)) {
    throw unsupported('storyboard_ratio_conflict');
  }
  return ratio;
}

/**
 * One failure code for all cases; the reason inside tells which it was.
 */
const unsupported = (fault: string, values?: FailureValues) =>
  failure('IMAGE_STORYBOARD_SETTINGS_UNSUPPORTED', { reason: finding(fault, values) });
