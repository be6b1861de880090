// What of a node becomes a film, and in which format.
import { failure } from '../failure.ts';
import { isObject, type JsonObject, objectOf } from '../json-values.ts';
import { type DrawingScene, isDrawingAnimationNode } from './drawing-scene.ts';
import { normalizeDrawingScene } from './normalize-scene.ts';

/** The first is what comes unasked. */
export const DRAWING_EXPORT_FORMATS = Object.freeze(['mp4', 'mov-alpha'] as const);
export type DrawingExportFormat = (typeof DRAWING_EXPORT_FORMATS)[number];

export interface DrawingExportSettings extends JsonObject {
  scene: DrawingScene;
  format?: DrawingExportFormat;
}

export function drawingAnimationExportFormat(value?: unknown): DrawingExportFormat {
  const format = value === undefined ? 'mp4' : DRAWING_EXPORT_FORMATS.find((known) => known === value);
  if (!format) throw failure('DRAWING_EXPORT_FORMAT_INVALID');
  return format;
}

/** Without settings the node's own drawing is meant; settings never borrow from it. */
export function resolveDrawingAnimationExportSettings(
  node: { type?: string; data?: unknown } | null | undefined,
  settings?: unknown,
): DrawingExportSettings {
  if (!isDrawingAnimationNode(node)) {
    throw failure('DRAWING_SOURCE_NODE_INVALID');
  }
  if (settings !== undefined && !isObject(settings)) {
    throw failure('DRAWING_EXPORT_SETTINGS_INVALID');
  }
  const asked: JsonObject = settings ?? { scene: objectOf(node?.data).drawingScene };
  drawingAnimationExportFormat(asked.format);
  return { ...asked, scene: normalizeDrawingScene(asked.scene) };
}
