// Turns the settings of an image tool into the one record by which it is checked, run, stored and compared. It is compared
// as text: equal settings give the same fields in the same order. Nothing is repaired; the first fault is told.
import { isObject, type JsonObject } from '../../json-values.ts';
import { utf8LengthExceeds } from '../../values/utf8-length.ts';
import { imageAnnotationGuidanceColor, selectionFields } from './annotation-selection.ts';
import { refused } from './checks.ts';
import { foregroundFields, percentBox } from './foreground.ts';
import { outpaintFields } from './outpaint.ts';
import { panoramaFields } from './panorama.ts';
import { eraseFields } from './strokes.ts';
import { IMAGE_PROCESSING } from './table.ts';

export type ImageProcessingRecipe = JsonObject & { version: number; operation: string };

/** What each action adds to the version and the operation. */
const FIELDS: Readonly<Record<string, (settings: JsonObject) => JsonObject>> = {
  'image.remove-bg': (settings) => ({ ...foregroundFields(settings), ...edgeField(settings) }),
  'image.layers': layerFields,
  'image.erase': eraseOrPreset,
  'image.outpaint': (settings) => ({ ...outpaintFields(settings) }),
  'image.outpaint-reference': (settings) => ({ ...outpaintFields(settings) }),
  'image.outpaint-composite': (settings) => ({ ...outpaintFields(settings) }),
  'image.annotation-reference': (settings) => {
    if (typeof settings.prompt !== 'string' || !settings.prompt.trim()) {
      throw refused('请填写标记区域的编辑要求。');
    }
    return markedFields(settings);
  },
  'image.annotation-composite': markedFields,
  'image.annotation-selection-preview': markedFields,
  'image.panorama-repair': panoramaFields,
};

/** These hand the words on to a model. */
const WITH_PROMPT: readonly string[] = [
  'image.annotation-reference',
  'image.annotation-composite',
  'image.annotation-selection-preview',
  'image.outpaint-reference',
  'image.outpaint-composite',
];

export function imageProcessingAction(id: string): { readonly operation: string } | undefined {
  return Object.hasOwn(IMAGE_PROCESSING.actions, id) ? IMAGE_PROCESSING.actions[id] : undefined;
}

/** Fields that the operation doesn't use are left out: a recipe is valid settings for the next stage of its edit. */
export function normalizeImageProcessingSettings(id: string, settings: unknown = {}): ImageProcessingRecipe {
  const action = imageProcessingAction(id);
  if (!action) throw refused('未声明此图片动作。');
  if (!isObject(settings)) throw refused('设置无效。');
  if (utf8LengthExceeds(JSON.stringify(settings), IMAGE_PROCESSING.maximumRecipeBytes)) {
    throw refused('蒙版过大，请减少笔划。');
  }
  const splitsElements = id === 'image.layers' && requireLayerMode(settings) === 'elements';
  if (!splitsElements && !WITH_PROMPT.includes(id)) requireNoPrompt(settings);
  const fields = Object.hasOwn(FIELDS, id) ? FIELDS[id]?.(settings) : undefined;
  const { version } = IMAGE_PROCESSING;
  return { version, operation: action.operation, ...(fields ?? plainFields(action.operation, settings)) };
}

const plainFields = (operation: string, settings: JsonObject): JsonObject =>
  operation === 'remove-background' ? edgeField(settings) : {};

function requireLayerMode(settings: JsonObject): string {
  const { layerMode = 'foreground-background', prompt } = settings;
  if (layerMode !== 'elements' && layerMode !== 'foreground-background') throw refused('图层拆分方式无效。');
  if (layerMode === 'foreground-background') return layerMode;
  if (prompt !== undefined && typeof prompt !== 'string') throw refused('指定元素要求须为文字。');
  const { foregroundCorrections, foregroundSelection, foregroundRefine, foregroundModelId } = settings;
  if (foregroundCorrections || foregroundSelection || foregroundRefine || foregroundModelId) {
    throw refused('逐元素拆分不能混用旧主体蒙版；请切换为主体与背景模式后继续调整原选区。');
  }
  return layerMode;
}

function requireNoPrompt({ prompt }: JsonObject): void {
  if (prompt !== undefined && (typeof prompt !== 'string' || prompt.trim())) {
    throw refused('此本地工具按蒙版和边界处理；文字替换请使用模型重绘。');
  }
}

function layerFields(settings: JsonObject): JsonObject {
  if (settings.layerMode !== 'elements') return foregroundFields(settings);
  const prompt = String(settings.prompt ?? '').trim();
  const { elementRegion, includeElementBackground } = settings;
  const region = elementRegion === undefined ? {} : { elementRegion: percentBox(elementRegion) };
  if (includeElementBackground !== undefined && typeof includeElementBackground !== 'boolean') {
    throw refused('是否保留剩余背景须为布尔值。');
  }
  const background = prompt && includeElementBackground !== undefined ? { includeElementBackground } : {};
  return {
    operation: 'element-layers',
    layerMode: 'elements',
    prompt,
    ...region,
    ...background,
    ...foregroundFields(settings),
  };
}

function eraseOrPreset(settings: JsonObject): JsonObject {
  const { erasePreset = 'none' } = settings;
  if (erasePreset === 'remove-background') return { operation: 'remove-background' };
  if (erasePreset !== 'none') throw refused('擦除预设无效。');
  return { ...eraseFields(settings) };
}

function markedFields(settings: JsonObject): JsonObject {
  return { ...selectionFields(settings), guidanceColor: imageAnnotationGuidanceColor };
}

function edgeField({ removeBgEdge = 'clean' }: JsonObject): JsonObject {
  if (removeBgEdge !== 'clean' && removeBgEdge !== 'hair' && removeBgEdge !== 'keep-shadow') {
    throw refused('边缘处理无效。');
  }
  return { removeBgEdge };
}
