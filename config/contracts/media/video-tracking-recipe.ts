// What to follow through a video, and what to put on it. Stored and compared as text: the order of the fields stays.
import {
  hasOnly,
  isFiniteNumber,
  isNonBlank,
  isObject,
  isTextUpTo,
  type JsonObject,
  withoutAbsent,
} from '../json-values.ts';

/** Fractions of the frame, downwards; in the order top left, top right, bottom right, bottom left. */
export type TrackingQuad = [TrackingPoint, TrackingPoint, TrackingPoint, TrackingPoint];
type TrackingPoint = [x: number, y: number];

export interface TrackingKeyframe {
  time: number;
  quad: TrackingQuad;
  /** Hidden until a later one finds it again. */
  visible: boolean;
}

export interface TrackingLayer extends JsonObject {
  type: 'text' | 'image' | 'blur' | 'mosaic' | 'grade' | 'erase' | 'mask';
  enabled: boolean;
  /** x, y, width and height inside the object, as fractions of it. */
  area: [number, number, number, number];
  opacity: number;
  amount: number;
  text?: string;
  color?: string;
  assetId?: string;
  method?: 'flat' | 'inpaint';
}

export interface TrackingTarget {
  id: string;
  label: string;
  mode: 'fixed' | 'point' | 'plane' | 'mesh';
  keyframes: TrackingKeyframe[];
  layers: TrackingLayer[];
  /** The objects behind this one. */
  occludes: string[];
  maskStrokes: { mode: 'erase' | 'keep'; size: number; points: { x: number; y: number }[] }[];
}

export interface TrackingMotion {
  mode: 'none' | 'stabilize' | 'follow';
  targetId?: string;
  zoom: number;
  aspect: 'source' | '9:16' | '16:9' | '1:1';
}

export interface VideoTrackingRecipe {
  version: 1;
  sourceSha256?: string;
  lostPolicy: 'fail' | 'hide';
  targets: TrackingTarget[];
  motion: TrackingMotion;
}

export type VideoTrackingSettings =
  | { trackingRecipe: VideoTrackingRecipe }
  /** A recipe that is a file of the project. */
  | { trackingRecipeAssetId: string };

const LONGEST_TEXT = 65_536;
const MODES: readonly unknown[] = ['fixed', 'point', 'plane', 'mesh'];
const LAYER_TYPES: readonly unknown[] = ['text', 'image', 'blur', 'mosaic', 'grade', 'erase', 'mask'];
const MOTIONS: readonly unknown[] = ['none', 'stabilize', 'follow'];
const ASPECTS: readonly unknown[] = ['source', '9:16', '16:9', '1:1'];
/** How far a corner has to turn, or the shape is a line. */
const SMALLEST_TURN = 0.00001;

export function normalizeVideoTrackingSettings(settings: unknown = {}): VideoTrackingSettings {
  const { trackingRecipe, trackingRecipeAssetId: assetId } = isObject(settings) ? settings : {};
  if (assetId === undefined) return { trackingRecipe: normalizeVideoTrackingRecipe(trackingRecipe) };
  ensure(trackingRecipe === undefined, '跟踪方案只能选择内联设置或已注册方案资产，不能同时指定。');
  const isAsset = typeof assetId === 'string' && /^asset:[a-zA-Z0-9:_-]{1,154}$/.test(assetId);
  ensure(isAsset, '请选择当前项目中的跟踪方案 JSON 资产。');
  return { trackingRecipeAssetId: assetId as string };
}

export function normalizeVideoTrackingRecipe(raw: unknown): VideoTrackingRecipe {
  const keys = ['version', 'sourceSha256', 'targets', 'motion', 'lostPolicy'];
  const { version, sourceSha256, lostPolicy, targets, motion } = only(raw, keys, '跟踪方案');
  const given = version === 1 && isListUpTo(targets, 10) ? targets : [];
  ensure(given.length > 0, '请设置 1 至 10 个独立跟踪对象。');
  ensure(JSON.stringify(raw).length <= LONGEST_TEXT, '跟踪设置过大，请减少校正关键帧。');
  const isDigest = typeof sourceSha256 === 'string' && /^[a-f0-9]{64}$/i.test(sourceSha256);
  ensure(sourceSha256 === undefined || isDigest, '原视频身份无效。');
  ensure([undefined, 'fail', 'hide'].includes(lostPolicy as string), '跟踪丢失处理方式无效。');
  const ids = new Set<unknown>();
  const normalized = given.map((target) => targetOf(target, ids));
  ensure(
    normalized.every(({ occludes }) => occludes.every((id) => ids.has(id))),
    '前景遮挡引用了不存在的对象。',
  );
  const framing = motionOf(motion ?? { mode: 'none' }, ids);
  const shows = normalized.some(({ layers }) =>
    layers.some(({ enabled, opacity }) => enabled && opacity > 0),
  );
  ensure(shows || framing.mode !== 'none', '请添加局部效果或启用防抖/主体跟随，不会复制原视频冒充处理。');
  requireWithin(framing.zoom, 1, 4, '重构图缩放');
  return {
    version: 1,
    ...(isDigest && { sourceSha256: sourceSha256.toLowerCase() }),
    lostPolicy: lostPolicy === 'hide' ? 'hide' : 'fail',
    targets: normalized,
    motion: framing,
  };
}

/** `known` are the ids so far; this one is added. */
function targetOf(raw: unknown, known: Set<unknown>): TrackingTarget {
  const keys = ['id', 'label', 'mode', 'keyframes', 'layers', 'occludes', 'maskStrokes'];
  const target = only(raw, keys, '跟踪对象');
  const { id, label, mode, keyframes, layers } = target;
  const isNew = typeof id === 'string' && /^[a-zA-Z0-9_-]{1,80}$/.test(id) && !known.has(id);
  ensure(isNew, '跟踪对象身份重复或无效。');
  known.add(id);
  ensure(MODES.includes(mode), '请选择固定在画面、点、平面或局部变形方式。');
  ensure(isNonBlank(label) && label.length <= 80, '请填写对象名称。');
  const hasKeyframes = isListUpTo(keyframes, 128) && keyframes.length > 0;
  ensure(hasKeyframes, '每个对象需设置 1 至 128 个校正关键帧。');
  const frames = keyframesOf(keyframes as unknown[]);
  ensure(frames[0]?.time === 0, '每个跟踪对象都需要起始帧四角；后续可设置隐藏和重新捕获。');
  ensure(isListUpTo(layers, 8), '每个对象最多支持 8 个局部效果层。');
  return {
    id: id as string,
    label: (label as string).trim(),
    mode: mode as TrackingTarget['mode'],
    keyframes: frames,
    layers: (layers as unknown[]).map(layerOf),
    occludes: occludedBy(target.occludes ?? [], id),
    maskStrokes: strokesOf(target.maskStrokes ?? []),
  };
}

function keyframesOf(raw: unknown[]): TrackingKeyframe[] {
  let previous = -1;
  return raw.map((each) => {
    const { time, quad, visible = true } = only(each, ['time', 'quad', 'visible'], '校正关键帧');
    const at = requireWithin(time, 0, 600, '关键帧时间');
    ensure(at > previous, '校正关键帧时间必须递增且不能重复。');
    previous = at;
    ensure(typeof visible === 'boolean', '对象可见状态无效。');
    return { time: at, quad: quadOf(quad), visible: visible as boolean };
  });
}

/** Refuses corners that cross or lie upon one another. */
export function quadOf(raw: unknown): TrackingQuad {
  ensure(isListUpTo(raw, 4) && raw.length === 4, '请按左上、右上、右下、左下指定四角。');
  const corners = (raw as unknown[]).map((corner) => {
    ensure(isListUpTo(corner, 2) && corner.length === 2, '跟踪四角无效。');
    return (corner as unknown[]).map((place) => requireWithin(place, 0, 1, '跟踪坐标'));
  }) as TrackingQuad;
  const turnsRight = corners.every(([px, py], index) => {
    const [qx, qy] = corners[(index + 1) % 4] as TrackingPoint;
    const [rx, ry] = corners[(index + 2) % 4] as TrackingPoint;
    return (qx - px) * (ry - qy) - (qy - py) * (rx - qx) > SMALLEST_TURN;
  });
  ensure(turnsRight, '四角必须顺时针排列，且不能交叉或重叠。');
  return corners;
}

function layerOf(raw: unknown): TrackingLayer {
  const keys = ['type', 'enabled', 'area', 'opacity', 'text', 'color', 'assetId', 'amount', 'method'];
  const layer = only(raw, keys, '局部效果');
  const { type, enabled = true, text, assetId, color, method, opacity = 1, amount = 1 } = layer;
  ensure(LAYER_TYPES.includes(type), '局部效果类型无效。');
  ensure(typeof enabled === 'boolean', '效果开关无效。');
  ensure(type !== 'text' || (isNonBlank(text) && text.length <= 160), '请填写不超过 160 字的贴面文字。');
  const isAsset = isTextUpTo(assetId, 300) && assetId.startsWith('asset:');
  ensure(type !== 'image' || isAsset, '图片或 Logo 必须选择当前项目中的图片资产。');
  const isColor = typeof color === 'string' && /^#[a-f0-9]{6}$/i.test(color);
  ensure(color === undefined || isColor, '请填写有效的十六进制颜色。');
  const area = layer.area ?? [0, 0, 1, 1];
  ensure(isArea(area), '局部效果范围必须位于对象内。');
  ensure(
    [undefined, 'flat', 'inpaint'].includes(method as string),
    '复杂模型修复尚未接入；请选择简单底色或边缘插值修补。',
  );
  requireWithin(opacity, 0, 1, '不透明度');
  const [weakest, strongest] = type === 'grade' ? [-3, 3] : [0.1, 100];
  requireWithin(amount, weakest as number, strongest as number, '效果强度');
  // Given fields keep their places; the others follow.
  return Object.assign(withoutAbsent(layer), { enabled, area, opacity, amount }) as TrackingLayer;
}

function isArea(area: unknown): boolean {
  if (!isListUpTo(area, 4) || area.length !== 4 || !area.every(isFiniteNumber)) return false;
  const [x, y, width, height] = area as [number, number, number, number];
  return x >= 0 && y >= 0 && width > 0 && height > 0 && x + width <= 1 && y + height <= 1;
}

function occludedBy(raw: unknown, id: unknown): string[] {
  const isSound =
    isListUpTo(raw, 9) &&
    raw.every((other) => typeof other === 'string' && other !== id) &&
    new Set(raw).size === raw.length;
  ensure(isSound, '前景遮挡关系无效。');
  return raw as string[];
}

function strokesOf(raw: unknown): TrackingTarget['maskStrokes'] {
  ensure(isListUpTo(raw, 256), '蒙版涂抹过多，请清理后重试。');
  for (const each of raw as unknown[]) {
    const { mode, size, points } = only(each, ['mode', 'size', 'points'], '蒙版笔画');
    const isStroke = (mode === 'erase' || mode === 'keep') && isListUpTo(points, 2048) && points.length > 0;
    ensure(isStroke, '蒙版笔画无效。');
    requireWithin(size, 8, 96, '画笔大小');
    for (const point of points as unknown[]) {
      const { x, y } = only(point, ['x', 'y'], '蒙版坐标');
      requireWithin(x, 0, 100, '蒙版横坐标');
      requireWithin(y, 0, 100, '蒙版纵坐标');
    }
  }
  return raw as TrackingTarget['maskStrokes'];
}

function motionOf(raw: unknown, ids: ReadonlySet<unknown>): TrackingMotion {
  const motion = only(raw, ['mode', 'targetId', 'zoom', 'aspect'], '重构图');
  const { mode, targetId, zoom = 1.1, aspect = 'source' } = motion;
  const isAimed = MOTIONS.includes(mode) && (mode === 'none' || ids.has(targetId));
  ensure(isAimed, '请选择用于防抖或跟随的对象。');
  ensure(ASPECTS.includes(aspect), '重构图画幅无效。');
  return Object.assign(withoutAbsent(motion), { zoom, aspect }) as unknown as TrackingMotion;
}

/** The sentence is what people read. */
function ensure(holds: boolean, sentence: string): void {
  if (!holds) throw new Error(sentence);
}

function requireWithin(value: unknown, minimum: number, maximum: number, label: string): number {
  ensure(isFiniteNumber(value) && value >= minimum && value <= maximum, `${label}超出允许范围。`);
  return value as number;
}

function only(value: unknown, keys: readonly string[], label: string): JsonObject {
  ensure(hasOnly(value, keys), `${label}包含无效设置。`);
  return value as JsonObject;
}

const isListUpTo = (value: unknown, most: number): value is unknown[] =>
  Array.isArray(value) && value.length <= most;
