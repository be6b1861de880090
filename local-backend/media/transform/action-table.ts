// Every action on pictures, sounds and videos, by the name under which it is asked for.
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { audioTranscriptionSettings } from '../../../config/contracts/media/audio-transcription.ts';
import { normalizeNativeImageActionSettings } from '../../../config/contracts/media/image-action-settings.ts';
import { normalizeImageGridReplacementSettings } from '../../../config/contracts/media/image-grid-split.ts';
import { IMAGE_PROCESSING } from '../../../config/contracts/media/image-processing/table.ts';
import { normalizeNativeVideoActionSettings } from '../../../config/contracts/media/video-action-settings.ts';
import { normalizeVideoTrackingSettings } from '../../../config/contracts/media/video-tracking-recipe.ts';
import { audioVoiceAdjustment } from '../../../config/contracts/media/voice-adjustment.ts';
import { planCellReplacement } from '../local-edits/image-asset-replacement.ts';
import { DRAWING_EXPORT } from '../processing/drawing/drawing-animation.ts';
import { imageToolSettings, planImageTool } from '../processing/images/image-action.ts';
import { repairPanorama } from '../processing/images/panorama-repair.ts';
import { trackingPlans } from '../processing/tracking/track-composite.ts';
import { trackingExportPlans } from '../processing/tracking/tracking-export.ts';
import { transcribeAudio } from '../processing/transcription/transcribe-audio.ts';
import { planAudioDenoise } from '../recipes/audio-denoise.ts';
import { planAudioNormalize } from '../recipes/audio-loudness.ts';
import { planAudioSeparation } from '../recipes/audio-separate.ts';
import { planVoiceAdjustment, previewVoiceAdjustment } from '../recipes/audio-voice.ts';
import { planImageColors, planVideoColors } from '../recipes/color-adjust.ts';
import { planImageFormat } from '../recipes/image-format.ts';
import { planImageGridSplit } from '../recipes/image-grid-split.ts';
import { planImageCrop, planImageFlip, planImageRotate } from '../recipes/image-shape.ts';
import { withUprightPhoto } from '../recipes/picture.ts';
import { planVideoEnhance } from '../recipes/video-enhance.ts';
import { planVideoErase } from '../recipes/video-erase.ts';
import { planVideoFrame, requireFramePosition } from '../recipes/video-frame.ts';
import { planVideoResize } from '../recipes/video-resize.ts';
import { subtitlePlans } from '../recipes/video-subtitles.ts';
import { planVideoUpscale } from '../recipes/video-upscale.ts';
import { planVoiceIsolation } from '../recipes/voice-isolation.ts';
import { planImageWatermark, planVideoWatermark } from '../recipes/watermark.ts';
import type { InferenceTask, MediaAction, PlannedAction } from './media-action.ts';
import { PICTURES_TOGETHER, SUBTITLES_TOGETHER } from './saved-together.ts';

/**
 * A key with its value, as the Map constructor takes them.
 */
type Row = readonly [id: string, action: MediaAction];
type Plan = PlannedAction['plan'];

/** What is said of a recogniser before it has begun. */
const LISTENING = '准备语音识别';

/**
 * Shared by the picture rows that may use a model. Without a `phase`, no telemetry is sent for it.
 */
const PICTURE_WORK: InferenceTask = { kind: 'image', label: '图片局部处理' };

/** The ways of erasing that need models. */
const REPAIRS: ReadonlyMap<unknown, InferenceTask> = new Map([
  ['inpaint', { kind: 'video', label: '视频模型局部修补' }],
  ['subtitle', { kind: 'video', label: '自动字幕修复' }],
]);

/**
 * Left out of `IMAGE_TOOLS` because its row has a `perform` and no `plan`. With both rows under
 * one id, the Map would silently keep the later.
 */
const PANORAMA_REPAIR = 'image.panorama-repair';

/** What a program of this machine does to pictures, with or without a model. */
const IMAGE_TOOLS = Object.keys(IMAGE_PROCESSING.actions).filter((id) => id !== PANORAMA_REPAIR);

/**
 * Built once while the module loads. The row helpers below are function declarations and so can be
 * called here already, but constants that are read during building, such as `IMAGE_TOOLS`, must
 * stay above. A repeated id would replace the earlier row without an error.
 */
export const MEDIA_ACTIONS: ReadonlyMap<string, MediaAction> = new Map<string, MediaAction>([
  imageAction('image.crop', planImageCrop),
  imageAction('image.rotate', planImageRotate),
  imageAction('image.flip', planImageFlip),
  imageAction('image.convert-format', planImageFormat),
  imageAction('image.watermark', planImageWatermark),
  imageAction('image.color-adjust', planImageColors),
  imageAction('image.grid-split', planImageGridSplit, PICTURES_TOGETHER),
  [
    'image.annotate',
    {
      source: 'image',
      saves: PICTURES_TOGETHER,
      inference: () => PICTURE_WORK,
      settings: (given) => ({ ...normalizeImageGridReplacementSettings(given) }),
      plan: planCellReplacement,
    },
  ],
  ...IMAGE_TOOLS.map(imageTool),
  [
    PANORAMA_REPAIR,
    {
      source: 'image',
      perform: repairPanorama,
      inference: () => PICTURE_WORK,
      settings: (given) => imageToolSettings(PANORAMA_REPAIR, given),
    },
  ],
  videoAction('video.resize', planVideoResize),
  videoAction('video.enhance', planVideoEnhance),
  videoAction('video.nimbra-upscale', planVideoUpscale, {
    // No `phase`, so those who watch the task get no telemetry from its progress.
    inference: () => ({ kind: 'video', label: '视频超分' }),
  }),
  videoAction('video.watermark', planVideoWatermark),
  videoAction('video.color-adjust', planVideoColors),
  videoAction('video.audio-separate', planAudioSeparation, { takesSubtitlesApart: () => true }),
  videoAction('video.subtitle-generate', subtitlePlans, {
    saves: SUBTITLES_TOGETHER,
    takesSubtitlesApart: () => true,
    // A task is shown only when no subtitle asset is named. With one, this answers undefined and
    // `runInference` just does the work.
    inference: ({ subtitleAssetId }) =>
      subtitleAssetId === undefined ? { kind: 'video', label: '字幕语音识别', phase: LISTENING } : undefined,
  }),
  videoAction('video.erase-subtitle', planVideoErase, {
    check: requireLocalRepair,
    // A mode that isn't in `REPAIRS`, such as "track" or none at all, gives undefined and
    // therefore no task.
    inference: ({ eraseMode }) => REPAIRS.get(eraseMode),
    // A missing mode counts as "track": `{}` gives true, "inpaint" gives false, and then linked
    // subtitles stand in the picture that is worked on.
    takesSubtitlesApart: ({ eraseMode = 'track' }) => eraseMode === 'track',
  }),
  videoAction('video.frame', planVideoFrame, {
    check: requireFramePosition,
    takesSubtitlesApart: () => true,
  }),
  ['video.draw-animation', DRAWING_EXPORT],
  [
    'video.track-composite',
    {
      source: 'video',
      saves: 'each',
      settings: (given) => ({ ...normalizeVideoTrackingSettings(given) }),
      plan: trackingPlans,
    },
  ],
  videoAction('video.tracking-export', trackingExportPlans, { takesSubtitlesApart: () => true }),
  [
    'audio.transcribe',
    {
      source: 'audio',
      perform: transcribeAudio,
      answersReference: true,
      settings: (given) => ({ ...audioTranscriptionSettings(given) }),
      // The `phase` is what makes `runInference` pass on telemetry, beginning with this sentence.
      inference: () => ({ kind: 'audio', label: '语音识别', phase: LISTENING }),
    },
  ],
  audioAction('audio.normalize', planAudioNormalize),
  audioAction('audio.denoise', planAudioDenoise),
  audioAction('audio.voice-isolate', planVoiceIsolation, { kind: 'audio', label: '音频分离' }),
  [
    'audio.voice-adjust',
    {
      source: 'audio',
      saves: 'each',
      settings: audioVoiceAdjustment,
      plan: planVoiceAdjustment,
      preview: previewVoiceAdjustment,
    },
  ],
]);

/**
 * Makes the row of a picture recipe. The settings are normalized by id, and each result keeps a
 * record of the transform. Results are saved one by one unless `saves` says otherwise.
 */
function imageAction(id: string, plan: Plan, saves: PlannedAction['saves'] = 'each'): Row {
  const settings = (given: unknown) => normalizeNativeImageActionSettings(id, given);
  // The recipe gets the run that `withUprightPhoto` answers, not the one that came in, so it has
  // to take file and sizes from its own argument.
  const upright: Plan = async (run) => plan(await withUprightPhoto(run));
  return [id, { source: 'image', settings, plan: upright, saves, recordsTransform: true }];
}

/**
 * Used directly as the callback of `map`, which also passes an index and the array. A second
 * optional parameter here would receive the index.
 */
function imageTool(id: string): Row {
  return [
    id,
    {
      source: 'image',
      saves: PICTURES_TOGETHER,
      inference: () => PICTURE_WORK,
      settings: (given) => imageToolSettings(id, given),
      // One planner serves all these tools, so the id has to go along with the run.
      plan: (run) => planImageTool(id, run),
    },
  ];
}

/**
 * What a video row may set beyond its settings and plan. `check` is no part of the finished
 * action.
 */
type VideoMore = Partial<Pick<PlannedAction, 'saves' | 'inference' | 'takesSubtitlesApart'>> & {
  check?(settings: JsonObject): void;
};

/**
 * Makes the row of a video recipe. `check` is taken out of the options and runs inside `settings`;
 * the rest goes into the row as it is.
 */
function videoAction(id: string, plan: Plan, { check, saves = 'each', ...more }: VideoMore = {}): Row {
  const settings = (given: unknown) => {
    const normalized = normalizeNativeVideoActionSettings(id, given);
    // Sees the normalized settings, not what the caller sent. As `settings` runs before anything
    // else, a throw here refuses the action before any work has begun.
    check?.(normalized);
    return normalized;
  };
  return [id, { source: 'video', settings, plan, saves, ...more }];
}

/**
 * Makes the row of a sound recipe. Unlike pictures and videos, the settings go through `objectOf`
 * alone, with no normalizing by id, so the recipe can't count on filled-in values. Without a
 * `task`, `inference` answers undefined and no local model is shown at work.
 */
function audioAction(id: string, plan: Plan, task?: InferenceTask): Row {
  const inference = () => task;
  return [id, { source: 'audio', settings: objectOf, plan, saves: 'each', inference }];
}

/** Generating models have a way of their own. */
function requireLocalRepair({ repairEngine }: JsonObject): void {
  // Only the exact value "model" is refused; a missing engine passes.
  if (repairEngine === 'model') throw new Error('VIDEO_REPAIR_REQUIRES_DECLARED_MODEL_EXECUTION');
}
