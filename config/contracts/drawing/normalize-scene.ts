// The one way into a drawing: whoever stores or shows one has it from here. What isn't named is dropped.
import { isObject, isTextUpTo, type JsonObject, objectOf } from '../json-values.ts';
import {
  DRAWING_SCENE_LIMITS,
  type DrawingCue,
  type DrawingKeyframe,
  type DrawingLayer,
  type DrawingScene,
} from './drawing-scene.ts';
import { isDrawingEasing } from './drawingEasing.ts';
import { DRAWING_CUE_KINDS } from './drawingSound.ts';
import { normalizePoints } from './normalize-points.ts';
import { drawingFailure, drawingFault, inRange } from './scene-checks.ts';

const LIMITS = DRAWING_SCENE_LIMITS;
const LAYER_ID = new RegExp(LIMITS.idPattern);
const COLOR = new RegExp(LIMITS.colorPattern);
const LAYER_TYPES: readonly unknown[] = ['rect', 'ellipse', 'text', 'image', 'path'];
const CUE_KINDS: readonly unknown[] = DRAWING_CUE_KINDS;
const DEFAULT_COLOR = '#146bd1';
const MAX_FRAMES = 3600;
const MAX_CUES = 128;
const MAX_TEXT = 500;
const MAX_ASSET_ID = 160;

export const isLayerId = (value: unknown): value is string =>
  typeof value === 'string' && LAYER_ID.test(value);

/** The drawing in its stored form, or a failure that names the first fault. */
export function normalizeDrawingScene(raw: unknown): DrawingScene {
  if (raw === undefined || raw === null) {
    throw drawingFailure(
      'DRAWING_SCENE_REQUIRED',
      '缺少手绘方案。请读取当前手绘节点，省略 settings 复用已保存方案，或在 settings.scene 中提供完整方案。',
    );
  }
  if (!isObject(raw)) throw drawingFault('方案须为完整对象，不能仅提供版本号。');
  if (raw.version !== 1) {
    throw drawingFailure(
      'DRAWING_SCENE_VERSION_UNSUPPORTED',
      '不支持该方案版本；当前仅支持 version:1。请读取并修正当前方案，不要在 settings 根级猜填版本。',
    );
  }

  const width = inRange(raw.width, '宽度', LIMITS.sceneWidth);
  const height = inRange(raw.height, '高度', LIMITS.sceneHeight);
  if (width % 2 !== 0 || height % 2 !== 0) throw drawingFault('画幅尺寸须为偶数。');
  const fps = inRange(raw.fps, '帧率', LIMITS.fps);
  const duration = inRange(raw.duration, '时长', LIMITS.duration);
  if (!Number.isInteger(fps) || Math.ceil(fps * duration) > MAX_FRAMES) throw drawingFault('帧数无效。');

  const layers = normalizeLayers(raw.layers, duration);
  if (raw.paper !== undefined && raw.paper !== 'warm-grain') throw drawingFault('不支持该纸面材质。');
  const cues = raw.cues === undefined ? [] : normalizeCues(raw.cues, duration);
  return {
    version: 1,
    width,
    height,
    fps,
    duration,
    background: colorOf(raw.background),
    layers,
    ...(raw.paper !== undefined && { paper: raw.paper }),
    ...(cues.length > 0 && { cues }),
  };
}

function normalizeLayers(raw: unknown, duration: number): DrawingLayer[] {
  if (!Array.isArray(raw)) throw drawingFault('图层须为数组。');
  const taken = new Set<string>();
  return Array.from(raw, (layer: unknown, index) => {
    if (!isObject(layer) || !isLayerId(layer.id) || taken.has(layer.id)) {
      throw drawingFault('图层标识重复或无效。');
    }
    taken.add(layer.id);
    return normalizeLayer(layer, layer.id, index, duration);
  });
}

function normalizeLayer(raw: JsonObject, id: string, index: number, duration: number): DrawingLayer {
  const type = raw.type as DrawingLayer['type'];
  if (!LAYER_TYPES.includes(type)) throw drawingFault('不支持该图层类型。');
  const { name } = raw;
  if (!isTextUpTo(name, LIMITS.maxName)) throw drawingFault('图层名称过长。');
  const keyframes = normalizeKeyframes(raw.keyframes, duration);
  const box = {
    width: inRange(raw.width, '图层宽度', LIMITS.layerWidth),
    height: inRange(raw.height, '图层高度', LIMITS.layerHeight),
    color: colorOf(raw.color ?? DEFAULT_COLOR),
    keyframes,
  };
  switch (type) {
    case 'text':
      return { id, name, type, ...box, ...normalizeText(raw) };
    case 'image':
      return { id, name, type, ...box, assetId: pictureOf(raw.assetId) };
    case 'path':
      return { id, name, type, ...box, ...normalizeStroke(raw, `layers[${index}] (id="${id}")`, box) };
    default:
      return { id, name, type, ...box };
  }
}

function normalizeKeyframes(raw: unknown, duration: number): DrawingKeyframe[] {
  if (!Array.isArray(raw) || raw.length === 0 || raw.length > LIMITS.maxKeyframes) {
    throw drawingFault('每个图层需要 1 至 120 个关键帧。');
  }
  const keyframes = Array.from(raw, (entry: unknown) => {
    const { time, x, y, rotation, scale, opacity, easing } = objectOf(entry);
    return {
      time: inRange(time, '关键帧时间', [0, duration]),
      x: inRange(x, '横坐标', [-3840, 3840]),
      y: inRange(y, '纵坐标', [-2160, 2160]),
      rotation: inRange(rotation ?? 0, '旋转', [-3600, 3600]),
      scale: inRange(scale ?? 1, '缩放', [0.05, 4]),
      opacity: inRange(opacity ?? 1, '透明度', [0, 1]),
      easing: easing ?? 'linear',
    };
  }).sort((one, other) => one.time - other.time);
  const isSound =
    keyframes[0]!.time === 0 &&
    keyframes.every(
      ({ time, easing }, index) => isDrawingEasing(easing) && time !== keyframes[index - 1]?.time,
    );
  if (!isSound) throw drawingFault('关键帧须从零开始、时间唯一，并使用受支持的缓动。');
  return keyframes as DrawingKeyframe[];
}

function normalizeText({ text, fontSize }: JsonObject): { text: string; fontSize: number } {
  if (!isTextUpTo(text, MAX_TEXT) || text.includes('\n')) {
    throw drawingFault('文字须为 500 字以内的单行文本。');
  }
  return { text, fontSize: inRange(fontSize ?? 40, '字号', [8, 240]) };
}

function pictureOf(assetId: unknown): string {
  if (!isTextUpTo(assetId, MAX_ASSET_ID) || assetId === '') throw drawingFault('请选择项目图片。');
  return assetId;
}

function normalizeStroke(raw: JsonObject, place: string, box: { width: number; height: number }) {
  const points = normalizePoints(raw.points, place, box);
  const strokeWidth = inRange(raw.strokeWidth ?? 4, '线宽', LIMITS.strokeWidth);
  if (raw.fill !== true) return { points, strokeWidth };
  if (points.length < 3) throw drawingFault('填充路径至少需要三个点。');
  return { points, strokeWidth, fill: true as const };
}

function normalizeCues(raw: unknown, duration: number): DrawingCue[] {
  if (!Array.isArray(raw) || raw.length > MAX_CUES) {
    throw drawingFault('音效提示必须是最多 128 项的数组。');
  }
  return Array.from(raw, (entry: unknown) => {
    const { kind, time, gain } = objectOf(entry);
    if (!CUE_KINDS.includes(kind)) throw drawingFault('不支持该音效类型。');
    return {
      kind: kind as DrawingCue['kind'],
      time: inRange(time, '音效时间', [0, duration]),
      gain: inRange(gain, '音效音量', [0, 1]),
    };
  });
}

function colorOf(value: unknown): string {
  if (typeof value !== 'string' || !COLOR.test(value)) throw drawingFault('颜色须为六位十六进制。');
  return value;
}
