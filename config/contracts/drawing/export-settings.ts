// What of a node becomes a film, and in which format.
import { isObject, type JsonObject, objectOf } from '../json-values.ts';
import { type DrawingScene, isDrawingAnimationNode } from './drawing-scene.ts';
import { normalizeDrawingScene } from './normalize-scene.ts';
import { drawingFailure } from './scene-checks.ts';

/** The first is what comes unasked. */
export const DRAWING_EXPORT_FORMATS = Object.freeze(['mp4', 'mov-alpha'] as const);
export type DrawingExportFormat = (typeof DRAWING_EXPORT_FORMATS)[number];

export interface DrawingExportSettings extends JsonObject {
  scene: DrawingScene;
  format?: DrawingExportFormat;
}

export function drawingAnimationExportFormat(value?: unknown): DrawingExportFormat {
  const format = value === undefined ? 'mp4' : DRAWING_EXPORT_FORMATS.find((known) => known === value);
  if (!format) throw drawingFailure('DRAWING_EXPORT_FORMAT_INVALID', '导出格式应为 MP4 或透明 MOV。');
  return format;
}

/** Without settings the node's own drawing is meant; settings never borrow from it. */
export function resolveDrawingAnimationExportSettings(
  node: { type?: string; data?: unknown } | null | undefined,
  settings?: unknown,
): DrawingExportSettings {
  if (!isDrawingAnimationNode(node)) {
    throw drawingFailure(
      'DRAWING_SOURCE_NODE_INVALID',
      '请选择内置手绘动画源节点；不能从普通视频或其他节点借用手绘方案。',
    );
  }
  if (settings !== undefined && !isObject(settings)) {
    throw drawingFailure(
      'DRAWING_EXPORT_SETTINGS_INVALID',
      'settings 须为包含完整 scene 的对象；复用当前已保存方案时应省略 settings。',
    );
  }
  const asked: JsonObject = settings ?? { scene: objectOf(node?.data).drawingScene };
  drawingAnimationExportFormat(asked.format);
  return { ...asked, scene: normalizeDrawingScene(asked.scene) };
}
