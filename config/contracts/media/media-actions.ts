// What can be done to a picture, a film or a sound: one row for each edit. Menus, offers, checks and executors derive their
// lists from here. To add a tool for pictures:
// 1. Give it a row here, and its settings in `nativeImageActionSettings.json` when this machine does it.
// 2. Give it its looks in `renderer/nodes/image/panel/image-tools.tsx`.
// 3. What this machine does has a recipe: `local-backend/media/transform/media-action.ts` says how.
import { normalizeDrawingScene } from '../drawing/normalize-scene.ts';
import { failure } from '../failure.ts';
import type { JsonObject } from '../json-values.ts';
import { audioTranscriptionSettings } from './audio-transcription.ts';
import { normalizeImageGridReplacementSettings } from './image-grid-split.ts';
import { normalizeNativeVideoActionSettings } from './video-action-settings.ts';
import { normalizeVideoTrackingSettings } from './video-tracking-recipe.ts';
import { audioVoiceAdjustment } from './voice-adjustment.ts';
import { normalizeImageWatermarkSettings } from './watermark.ts';

export type MediaActionKind = 'image' | 'video' | 'audio';

interface MediaActionRow {
  readonly label: string;
  readonly english: string;
  /** This machine does it: always, or with these settings. */
  readonly here?: true | ((settings: JsonObject) => boolean);
  /** What does it here lies in programs or models that not everybody has. */
  readonly installed?: true;
  /** What does it here when no model does: the settings name one of the two. */
  readonly engine?: string;
  /** A registered model does it: any that edits, or one that declares it, for it gets more than a picture and words. */
  readonly product?: 'any' | 'declared';
  /** So can any other model that takes a picture, or a service whose answer is put into the picture here. */
  readonly otherModels?: true | 'services';
  /** A model gets no words of the user, or none with these settings. */
  readonly wordless?: true | ((settings: JsonObject) => boolean);
  /** What a model is told, before the words of the user. */
  readonly task?: string;
  /** Once its user has written words, they are all that a model is told. */
  readonly asWritten?: true;
  /** Only the chosen region of a picture changes, or what is around it. */
  readonly regional?: true;
  /** How many pixels a model makes: a number of its own, or as many as the picture has. */
  readonly size?: 'own' | 'source';
  /** The new picture has another shape. */
  readonly reshapes?: true;
  /** Checks and completes settings that no table of `native…ActionSettings.json` declares. */
  readonly settings?: (given: JsonObject) => JsonObject;
}

export interface MediaActionSpec extends MediaActionRow {
  /** The kind of media, a dot, and what is done. */
  readonly id: string;
  readonly kind: MediaActionKind;
  readonly operation: 'edit';
}

const replacesCell = ({ annotationMode }: JsonObject): boolean => annotationMode === 'replace-asset';

const ROWS = {
  'image.watermark': {
    label: '文字与水印',
    english: 'Text or watermark',
    here: true,
    settings: normalizeImageWatermarkSettings,
  },
  'image.crop': { label: '裁剪', english: 'Crop', here: true },
  'image.color-adjust': { label: '调色', english: 'Colours', here: true },
  'image.rotate': { label: '旋转', english: 'Rotation', here: true },
  'image.flip': { label: '翻转', english: 'Flip', here: true },
  'image.grid-split': { label: '宫格切分', english: 'Split into a grid', here: true },
  'image.convert-format': { label: '格式转换', english: 'Change format', here: true },
  'image.annotate': {
    label: '局部编辑',
    english: 'Edit a part',
    here: replacesCell,
    installed: true,
    product: 'declared',
    otherModels: 'services',
    asWritten: true,
    regional: true,
    settings: (given) =>
      replacesCell(given) ? { ...normalizeImageGridReplacementSettings(given, true) } : given,
  },
  'image.outpaint': {
    label: '扩图',
    english: 'Extend',
    product: 'declared',
    otherModels: 'services',
    task: '向四周自然延展画面，补全新增区域的内容；原画面保持不变，光线、透视与风格连续',
    regional: true,
    size: 'source',
    reshapes: true,
  },
  'image.enhance': {
    label: '高清放大',
    english: 'Enlarge',
    product: 'declared',
    otherModels: true,
    wordless: true,
    task: '提升清晰度并还原细节，保持画面内容、构图与风格不变',
    size: 'own',
  },
  'image.panorama': {
    label: '全景',
    english: 'Panorama',
    product: 'declared',
    task: '以参考图为中心扩展为完整的 360° 全景，左右边缘无缝衔接，保持场景、光线与风格一致',
    size: 'own',
    reshapes: true,
  },
  'image.panorama-repair': {
    label: '全景修补',
    english: 'Repair panorama',
    here: true,
    installed: true,
    wordless: true,
  },
  'image.multi-angle': {
    label: '多角度',
    english: 'Another angle',
    product: 'any',
    otherModels: true,
    size: 'source',
  },
  'image.relight': {
    label: '打光',
    english: 'Relight',
    product: 'any',
    otherModels: true,
    task: '重新布置画面的光线，保持主体、构图与材质不变',
    size: 'source',
  },
  'image.redraw': {
    label: '重绘',
    english: 'Redraw',
    task: '重绘这张图片。有参考文字时只按它修改，其余保持不变',
    product: 'any',
    otherModels: true,
    asWritten: true,
    size: 'source',
  },
  'image.storyboard-grid': {
    label: '分镜宫格',
    english: 'Storyboard grid',
    product: 'any',
    otherModels: true,
    size: 'own',
    reshapes: true,
  },
  'image.remove-bg': {
    label: '抠图',
    english: 'Remove background',
    here: true,
    installed: true,
    wordless: true,
  },
  'image.layers': {
    label: '图层拆分',
    english: 'Split into layers',
    here: true,
    installed: true,
    wordless: ({ layerMode }) => layerMode !== 'elements',
  },
  'image.erase': { label: '擦除', english: 'Erase', here: true, installed: true, wordless: true },
  'audio.voice-adjust': {
    label: '声音调整',
    english: 'Adjust voice',
    here: true,
    settings: audioVoiceAdjustment,
  },
  'audio.voice-isolate': { label: '人声分离', english: 'Isolate voice', here: true },
  'audio.denoise': { label: '降噪', english: 'Remove noise', here: true },
  'audio.normalize': { label: '响度统一', english: 'Even out loudness', here: true },
  'audio.transcribe': {
    label: '转文字',
    english: 'Transcribe',
    here: true,
    settings: (given) => ({ ...audioTranscriptionSettings(given) }),
  },
  'video.frame': { label: '截取画面', english: 'Take a picture', here: true },
  'video.color-adjust': { label: '调色', english: 'Colours', here: true },
  'video.watermark': { label: '水印', english: 'Watermark', here: true },
  'video.resize': { label: '调整尺寸', english: 'Change the size', here: true },
  'video.subtitle-generate': { label: '生成字幕', english: 'Make subtitles', here: true },
  'video.erase-subtitle': {
    label: '字幕消除与局部修补',
    english: 'Mend the video',
    here: ({ repairEngine }) => repairEngine !== 'model',
    product: 'declared',
    asWritten: true,
  },
  'video.track-composite': {
    label: '跟踪合成',
    english: 'Track and compose',
    here: true,
    settings: (given) => ({ ...given, ...normalizeVideoTrackingSettings(given) }),
  },
  'video.tracking-export': {
    label: '导出跟踪数据',
    english: 'Export tracking data',
    here: true,
    settings: (given) => normalizeNativeVideoActionSettings('video.tracking-export', given),
  },
  'video.draw-animation': {
    label: '手绘动画',
    english: 'Hand-drawn animation',
    here: true,
    settings: (given) => ({ ...given, scene: normalizeDrawingScene(given.scene) }),
  },
  'video.enhance': {
    label: '画质增强',
    english: 'Enhance',
    engine: 'local-cpu',
    wordless: true,
    task: '提升视频清晰度并还原细节，保持内容与运动不变',
  },
  'video.nimbra-upscale': {
    label: '超分放大',
    english: 'Enlarge',
    engine: 'local-vulkan',
    wordless: true,
  },
  'video.audio-separate': {
    label: '音轨分离',
    english: 'Separate soundtrack',
    here: ({ audioStem }) => (audioStem ?? 'all') === 'all',
  },
} satisfies Readonly<Record<`${MediaActionKind}.${string}`, MediaActionRow>>;

export type MediaActionId = keyof typeof ROWS;
/** The name of an edit among those of its kind of media. */
export type ToolOf<Kind extends MediaActionKind> = MediaActionId extends infer Id
  ? Id extends `${Kind}.${infer Tool}`
    ? Tool
    : never
  : never;

export const MEDIA_ACTIONS: readonly MediaActionSpec[] = Object.freeze(
  Object.entries<MediaActionRow>(ROWS).map(([id, row]) =>
    Object.freeze({
      ...row,
      id,
      kind: id.slice(0, id.indexOf('.')) as MediaActionKind,
      operation: 'edit',
    }),
  ),
);

/** The edits that change only a region of a picture, or what is around it. */
export const IMAGE_REGION_EDITS: readonly unknown[] = MEDIA_ACTIONS.filter(({ regional }) => regional).map(
  ({ id }) => id,
);

const BY_ID: ReadonlyMap<unknown, MediaActionSpec> = new Map(MEDIA_ACTIONS.map((spec) => [spec.id, spec]));

export const mediaActionSpec = (actionId: unknown): MediaActionSpec | undefined => BY_ID.get(actionId);

export function requireMediaAction(actionId: string): MediaActionSpec {
  const spec = mediaActionSpec(actionId);
  if (!spec) throw failure('MEDIA_ACTION_UNKNOWN', { actionId });
  return spec;
}
