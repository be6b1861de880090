// How the subject of a picture is found: by a model, by correcting a mask, or from a few hints.
import { hasOnly, isDigest, isObject, type JsonObject } from '../../json-values.ts';
import { type ExactAsset, exactAsset, isAssetName, refused, requireWithin } from './checks.ts';
import { correctionStrokes, type MaskStroke, pointOf } from './strokes.ts';
import { IMAGE_PROCESSING } from './table.ts';

/** An existing mask of exactly this picture, and the strokes that correct it. */
export interface ForegroundMaskBinding {
  version: 1;
  sourceAssetId: string;
  sourceSha256: string;
  baseMaskAssetId: string;
  baseMaskSha256: string;
  maskKind: 'existing-result-alpha' | 'continuous-mask';
  strokes: MaskStroke[];
}

/** A few hints at the object, and what the last selection from them has left. */
export interface ForegroundSelection {
  version: 1;
  points: { x: number; y: number; label: 'keep' | 'erase' }[];
  box?: PercentBox;
  state?: ExactAsset;
}

export interface ForegroundEdgeRefinement {
  version: 1;
  instance: ExactAsset;
  executionInput: ExactAsset;
  edgePixels: number;
}

export interface PercentBox {
  x: number;
  y: number;
  width: number;
  height: number;
}

export const BACKEND_PATTERN = '^[a-zA-Z0-9][a-zA-Z0-9._:-]{0,159}$';
export const MOST_HINTS = 64;
export const WIDEST_EDGE = 64;

const BACKEND = new RegExp(BACKEND_PATTERN);
const MASK_KINDS: readonly unknown[] = ['existing-result-alpha', 'continuous-mask'];
const BINDING_FIELDS = [
  'version',
  'sourceAssetId',
  'sourceSha256',
  'baseMaskAssetId',
  'baseMaskSha256',
  'maskKind',
  'strokes',
];
const BOX_TOLERANCE = 1e-9;

/** In the order in which a recipe holds them. */
export function foregroundFields(settings: JsonObject): JsonObject {
  const fields: JsonObject = {};
  const { imageOperationBackendId: backend, foregroundModelId: model, foregroundRefine: refines } = settings;
  if (backend !== undefined) {
    if (typeof backend !== 'string' || !BACKEND.test(backend)) throw refused('处理方式无效。');
    if (backend !== 'auto' && model) throw refused('请仅选择一种处理方式。');
    fields.imageOperationBackendId = backend;
  }
  if (model !== undefined) {
    if (!IMAGE_PROCESSING.foreground.models.some(({ id }) => id === model)) {
      throw refused('请选择已声明的抠图模型。');
    }
    fields.foregroundModelId = model;
  }
  const binding =
    settings.foregroundCorrections === undefined ? undefined : maskBinding(settings.foregroundCorrections);
  if (binding) fields.foregroundCorrections = binding;
  if (refines !== undefined) {
    if (typeof refines !== 'boolean') throw refused('重新识别选项无效。');
    if (refines && !settings.foregroundSelection && !marksBoth(binding)) {
      throw refused('请绑定已有主体选区，并标记保留主体和剔除背景的提示。');
    }
    fields.foregroundRefine = refines;
  }
  const selection = hintedSelection(settings, binding);
  if (selection) fields.foregroundSelection = selection;
  if (settings.foregroundEdgeRefinement !== undefined) {
    if (refines !== true || !selection?.state || binding) {
      throw refused('边缘细化必须沿用当前已保存的原生选区，不能混合画笔改透明度。');
    }
    fields.foregroundEdgeRefinement = edgeRefinement(settings.foregroundEdgeRefinement);
  }
  return fields;
}

export function percentBox(value: unknown): PercentBox {
  if (!hasOnly(value, ['x', 'y', 'width', 'height'])) throw refused('对象选框格式无效。');
  const [x, y, width, height] = [value.x, value.y, value.width, value.height].map((side) =>
    requireWithin(side, 0, 100, '对象选框'),
  ) as [number, number, number, number];
  const furthest = 100 + BOX_TOLERANCE;
  if (width <= 0 || height <= 0 || x + width > furthest || y + height > furthest) {
    throw refused('对象选框须在原图范围内。');
  }
  return { x, y, width, height };
}

const marksBoth = (binding?: ForegroundMaskBinding): boolean =>
  ['keep', 'erase'].every((mode) => binding?.strokes.some((stroke) => stroke.mode === mode));

function maskBinding(value: unknown): ForegroundMaskBinding {
  const name = 'foregroundCorrections';
  if (!isObject(value)) throw refused(`${name} 须为对象。`);
  const foreign = Object.keys(value).filter((key) => !BINDING_FIELDS.includes(key));
  if (foreign.length > 0) {
    throw refused(
      `${name} 含未声明字段：${foreign.join('、')}。请按当前声明的设置合同重新保存方案；未执行图片处理。`,
    );
  }
  if (value.version !== 1) throw refused(`${name}.version 须为 1。`);
  if (!MASK_KINDS.includes(value.maskKind)) throw refused(`${name}.maskKind 无效。`);
  const asset = (field: 'sourceAssetId' | 'baseMaskAssetId') => {
    const id = value[field];
    if (isAssetName(id)) return id;
    throw refused(`${name}.${field} 格式无效，须为当前项目已登记的资产 ID。`);
  };
  const digest = (field: 'sourceSha256' | 'baseMaskSha256') => {
    const sha256 = value[field];
    if (isDigest(sha256)) return sha256;
    throw refused(`${name}.${field} 须为 64 位小写十六进制指纹；实际素材身份仍须核验。`);
  };
  const [sourceAssetId, baseMaskAssetId] = [asset('sourceAssetId'), asset('baseMaskAssetId')];
  const [sourceSha256, baseMaskSha256] = [digest('sourceSha256'), digest('baseMaskSha256')];
  const maskKind = value.maskKind as ForegroundMaskBinding['maskKind'];
  const strokes = correctionStrokes(value.strokes);
  return { version: 1, sourceAssetId, sourceSha256, baseMaskAssetId, baseMaskSha256, maskKind, strokes };
}

function hintedSelection(
  settings: JsonObject,
  binding: ForegroundMaskBinding | undefined,
): ForegroundSelection | undefined {
  if (settings.foregroundSelection === undefined) return undefined;
  if (settings.foregroundRefine !== true) throw refused('对象选区提示需要显式启用重新识别。');
  if (binding && binding.strokes.length > 0) {
    throw refused('稀疏对象提示不能与旧版硬笔刷混用；原方案不会被改写。');
  }
  return foregroundSelection(settings.foregroundSelection);
}

function foregroundSelection(value: unknown): ForegroundSelection {
  if (!hasOnly(value, ['version', 'points', 'box', 'state']) || value.version !== 1) {
    throw refused('对象选区提示格式无效。');
  }
  const given = value.points === undefined ? [] : value.points;
  if (!Array.isArray(given) || given.length > MOST_HINTS) throw refused('对象选区最多使用 64 个稀疏提示点。');
  const points = given.map(hint);
  const box = value.box === undefined ? undefined : percentBox(value.box);
  const state = value.state === undefined ? undefined : exactAsset(value.state);
  if (value.state !== undefined && (!state || state.assetId === 'asset:')) {
    throw refused('对象迭代状态须为当前项目的原生预测资产，不是图片或文件路径。');
  }
  if (points.length === 0 && !box) throw refused('请提供稀疏提示点或对象选框。');
  if (!state && !box && !points.some(({ label }) => label === 'keep')) {
    throw refused('首次对象识别需要保留提示点或对象选框。');
  }
  return { version: 1, points, ...(box && { box }), ...(state && { state }) };
}

function hint(point: unknown): ForegroundSelection['points'][number] {
  if (!hasOnly(point, ['x', 'y', 'label']) || (point.label !== 'keep' && point.label !== 'erase')) {
    throw refused('对象提示点须包含 x、y 和 keep/erase 标签。');
  }
  return { ...pointOf(point, '对象提示横坐标', '对象提示纵坐标'), label: point.label };
}

function edgeRefinement(value: unknown): ForegroundEdgeRefinement {
  const edgePixels = isObject(value) ? value.edgePixels : undefined;
  const isSound =
    hasOnly(value, ['version', 'instance', 'executionInput', 'edgePixels']) &&
    value.version === 1 &&
    Number.isInteger(edgePixels) &&
    Number(edgePixels) >= 1 &&
    Number(edgePixels) <= WIDEST_EDGE;
  if (!isSound) throw refused('边缘细化配置无效。');
  const [instance, executionInput] = [exactAsset(value.instance), exactAsset(value.executionInput)];
  if (!instance || !executionInput) throw refused('边缘细化需要当前项目已登记的实例及执行证书。');
  return { version: 1, instance, executionInput, edgePixels: Number(edgePixels) };
}
