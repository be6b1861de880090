// How a storyboard or an enlarged picture is sized when a cloud model makes it: by ratio, never by pixels.
import { failure } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import type { MediaRoute } from '../../../config/contracts/models/media-routes.ts';
import { routeConsumesImageReferences } from '../../media-actions/inputs/image-reference-routes.ts';
import {
  type MediaActionCapability,
  mediaActionWorkflowCapability,
  type ProductContext,
} from '../../media-actions/workflows/media-action-capability.ts';
import { providerMediaCapabilities } from './model-capabilities.ts';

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
const SIZE_FIELDS = ['width', 'height', 'resolution'];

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

export function resolveStoryboardRatio(
  settings: MediaActionCapability | StoryboardRouteSettings | undefined,
  stored: JsonObject,
  intent: JsonObject = {},
): string | undefined {
  if (!settings) throw unsupported('当前图片模型尚未确认分镜参考输入，请选择支持图片编辑的模型。');
  if (settings.authority !== 'provider-adapter') return undefined;
  const asked = Object.keys(intent).filter((name) => intent[name] !== undefined);
  if (asked.some((name) => SIZE_FIELDS.includes(name))) {
    throw unsupported('当前图像模型管理输出像素尺寸，请先修改明确指定的输出尺寸参数。');
  }
  const unknown = asked.filter((name) => name !== 'prompt' && !RATIO_FIELDS.some((field) => field === name));
  if (unknown.length > 0) {
    const names = unknown.join('、');
    throw unsupported(`当前图片适配器未声明这些显式参数：${names}。原要求已保留，请修改后再提交。`);
  }
  if (stored.storyboardOutputWidth !== undefined || stored.storyboardOutputHeight !== undefined) {
    throw unsupported('当前图像模型管理输出像素尺寸，请先清除旧的分镜输出尺寸。');
  }
  const explicit = RATIO_FIELDS.map((name) => intent[name]).filter((ratio) => ratio !== undefined);
  const ratio = String(stored.storyboardRatio ?? explicit[0] ?? settings.defaultRatio);
  if (![ratio, ...explicit].every((each) => settings.ratios.includes(String(each)))) {
    throw unsupported('当前图片模型不支持已保存的分镜画幅，请重新选择。');
  }
  if (explicit.some((each) => each !== ratio)) {
    throw unsupported('明确指定的画幅与分镜计划冲突，原要求已保留，请统一后再提交。');
  }
  return ratio;
}

const unsupported = (text: string) => failure('IMAGE_STORYBOARD_SETTINGS_UNSUPPORTED', { text });
