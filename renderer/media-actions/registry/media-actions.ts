// The edits that a node can apply to its own media, each named once. Cards, panels, agents and the executor ask here.
import { failure } from '../../../config/contracts/failure.ts';

export type MediaActionKind = 'image' | 'video' | 'audio';

export interface MediaActionSpec {
  /** The kind of media, a dot, and what is done. */
  readonly id: string;
  readonly kind: MediaActionKind;
  readonly operation: 'edit';
  readonly label: string;
}

/**
 * The part before the dot becomes the kind through an unchecked cast, so a key has to begin with
 * image, video or audio and a dot. The order of the keys is the order of MEDIA_ACTIONS.
 */
const LABELS: Readonly<Record<string, string>> = {
  'image.watermark': '水印',
  'image.crop': '裁剪',
  'image.color-adjust': '调色',
  'image.rotate': '旋转',
  'image.flip': '翻转',
  'image.grid-split': '宫格切分',
  'image.convert-format': '格式转换',
  'image.annotate': '局部编辑',
  'image.outpaint': '扩图',
  'image.enhance': '高清放大',
  'image.panorama': '全景',
  'image.panorama-repair': '全景修补',
  'image.multi-angle': '多角度',
  'image.relight': '打光',
  'image.redraw': '重绘',
  'image.storyboard-grid': '分镜宫格',
  'image.remove-bg': '抠图',
  'image.layers': '图层拆分',
  'image.erase': '擦除',
  'audio.voice-adjust': '声音调整',
  'audio.voice-isolate': '人声分离',
  'audio.denoise': '降噪',
  'audio.normalize': '响度统一',
  'audio.transcribe': '转文字',
  'video.frame': '截取画面',
  'video.color-adjust': '调色',
  'video.watermark': '水印',
  'video.resize': '调整尺寸',
  'video.subtitle-generate': '生成字幕',
  'video.erase-subtitle': '字幕消除与局部修补',
  'video.track-composite': '跟踪合成',
  'video.tracking-export': '导出跟踪数据',
  'video.draw-animation': '手绘动画',
  'video.enhance': '画质增强',
  'video.nimbra-upscale': '超分放大',
  'video.audio-separate': '音轨分离',
};

/**
 * Derives a spec from each label: 'video.track-composite' has its dot at index 5, so the kind is
 * 'video'. The list and its entries are frozen because callers all get the same objects.
 */
export const MEDIA_ACTIONS: readonly MediaActionSpec[] = Object.freeze(
  Object.entries(LABELS).map(([id, label]) =>
    Object.freeze({ id, kind: id.slice(0, id.indexOf('.')) as MediaActionKind, operation: 'edit', label }),
  ),
);

/**
 * Keyed by unknown so that a value out of stored node data can be looked up without a type check
 * first.
 */
const BY_ID: ReadonlyMap<unknown, MediaActionSpec> = new Map(MEDIA_ACTIONS.map((spec) => [spec.id, spec]));

/**
 * Answers undefined for an unknown id and for a value that is no string, for callers that can go
 * on without an action.
 */
export const mediaActionSpec = (actionId: unknown): MediaActionSpec | undefined => BY_ID.get(actionId);

/**
 * For callers that can't go on without the action: it throws MEDIA_ACTION_UNKNOWN with the id
 * instead of answering undefined.
 */
export function requireMediaAction(actionId: string): MediaActionSpec {
  const spec = mediaActionSpec(actionId);
  if (!spec) throw failure('MEDIA_ACTION_UNKNOWN', { actionId });
  return spec;
}
