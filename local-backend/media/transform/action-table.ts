// Every action on pictures, sounds and videos, by the name under which it is asked for.
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { normalizeNativeImageActionSettings } from '../../../config/contracts/media/image-action-settings.ts';
import { normalizeNativeVideoActionSettings } from '../../../config/contracts/media/video-action-settings.ts';
import { normalizeVideoTrackingSettings } from '../../../config/contracts/media/video-tracking-recipe.ts';
import { audioVoiceAdjustment } from '../../../config/contracts/media/voice-adjustment.ts';
import { planAudioDenoise } from '../recipes/audio-denoise.ts';
import { planAudioNormalize } from '../recipes/audio-loudness.ts';
import { planAudioSeparation } from '../recipes/audio-separate.ts';
import { planVoiceAdjustment, previewVoiceAdjustment } from '../recipes/audio-voice.ts';
import { planImageColors, planVideoColors } from '../recipes/color-adjust.ts';
import { planImageFormat } from '../recipes/image-format.ts';
import { planImageGridSplit } from '../recipes/image-grid-split.ts';
import { planImageCrop, planImageFlip, planImageRotate } from '../recipes/image-shape.ts';
import { planVideoEnhance } from '../recipes/video-enhance.ts';
import { planVideoErase } from '../recipes/video-erase.ts';
import { planVideoFrame, requireFramePosition } from '../recipes/video-frame.ts';
import { planVideoResize } from '../recipes/video-resize.ts';
import { planImageWatermark, planVideoWatermark } from '../recipes/watermark.ts';
import type { ActionRun, MediaAction } from './media-action.ts';

type Row = readonly [id: string, action: MediaAction];
type Plan = MediaAction['plan'];

export const MEDIA_ACTIONS: ReadonlyMap<string, MediaAction> = new Map<string, MediaAction>([
  imageAction('image.crop', planImageCrop),
  imageAction('image.rotate', planImageRotate),
  imageAction('image.flip', planImageFlip),
  imageAction('image.convert-format', planImageFormat),
  imageAction('image.watermark', planImageWatermark),
  imageAction('image.color-adjust', planImageColors),
  imageAction('image.grid-split', planImageGridSplit, 'batch'),
  videoAction('video.resize', planVideoResize),
  videoAction('video.enhance', planVideoEnhance),
  videoAction('video.nimbra-upscale', withoutUpscaler),
  videoAction('video.watermark', planVideoWatermark),
  videoAction('video.color-adjust', planVideoColors),
  videoAction('video.audio-separate', planAudioSeparation),
  videoAction('video.erase-subtitle', planVideoErase, requireLocalRepair),
  videoAction('video.frame', planVideoFrame, requireFramePosition),
  [
    'video.track-composite',
    {
      ...{ source: 'video', saves: 'each' },
      settings: (given) => ({ ...normalizeVideoTrackingSettings(given) }),
      plan() {
        throw new Error('视频跟踪处理环境不可用。');
      },
    },
  ],
  audioAction('audio.normalize', planAudioNormalize),
  audioAction('audio.denoise', planAudioDenoise),
  audioAction('audio.voice-isolate', () => {
    throw new Error('AUDIO_STEM_RUNTIME_UNAVAILABLE');
  }),
  [
    'audio.voice-adjust',
    {
      ...{ source: 'audio', saves: 'each' },
      ...{ settings: audioVoiceAdjustment, plan: planVoiceAdjustment, preview: previewVoiceAdjustment },
    },
  ],
]);

function imageAction(id: string, plan: Plan, saves: MediaAction['saves'] = 'each'): Row {
  const settings = (given: unknown) => normalizeNativeImageActionSettings(id, given);
  return [id, { source: 'image', settings, plan, saves, recordsTransform: true }];
}

function videoAction(id: string, plan: Plan, check: (settings: JsonObject) => void = () => {}): Row {
  const settings = (given: unknown) => {
    const normalized = normalizeNativeVideoActionSettings(id, given);
    check(normalized);
    return normalized;
  };
  return [id, { source: 'video', settings, plan, saves: 'each' }];
}

function audioAction(id: string, plan: Plan): Row {
  return [id, { source: 'audio', settings: objectOf, plan, saves: 'each' }];
}

/** Its program is no part of a usual installation. */
function withoutUpscaler({ settings }: ActionRun): never {
  const isLocal = settings.processingEngine === 'local-vulkan';
  throw new Error(`VIDEO_SUPER_RESOLUTION_${isLocal ? 'RUNTIME_UNAVAILABLE' : 'NODE_MODEL_REQUIRED'}`);
}

/** Generating models have a way of their own. */
function requireLocalRepair({ repairEngine }: JsonObject): void {
  if (repairEngine === 'model') throw new Error('VIDEO_REPAIR_REQUIRES_DECLARED_MODEL_EXECUTION');
}
