// The marks of the foreground tools as strokes of the brush, and back. A hint is a stroke of one point.
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import {
  type ForegroundEditorSettings,
  transitionImageForegroundEditing,
} from '../../../../config/contracts/media/image-processing/foreground-editing.ts';
import type { MaskStroke } from '../../../../config/contracts/media/image-processing/strokes.ts';
import type { ProjectAsset } from '../../../../config/contracts/project-asset.ts';
import { strokesOf } from '../handles/surface-gestures.ts';

const HINT_SIZE = 24;

/** Things are found by their names; the marks stay for whoever goes back to the subject. */
export function withoutMarks(settings: ForegroundEditorSettings): ForegroundEditorSettings {
  const {
    foregroundRefine: _refine,
    foregroundSelection: _selection,
    foregroundCorrections: _corrections,
    foregroundEdgeRefinement: _edge,
    ...others
  } = settings;
  return others;
}

export const takesForegroundMarks = (tool: string, settings: ForegroundEditorSettings): boolean =>
  (tool === 'remove-bg' || (tool === 'layers' && settings.layerMode !== 'elements')) &&
  settings.foregroundEdgeRefinement === undefined &&
  (settings.foregroundCorrections !== undefined || settings.foregroundSelection !== undefined);

/** What the brush on the picture works with. */
export function markedAsStrokes(settings: ForegroundEditorSettings): JsonObject {
  const { foregroundSelection: selection, foregroundCorrections: binding } = settings;
  const hints = (selection?.points ?? []).map(
    ({ x, y, label }): MaskStroke => ({ mode: label, size: HINT_SIZE, points: [{ x, y }] }),
  );
  const isHinting = settings.foregroundRefine === true && selection !== undefined;
  return {
    foregroundBrush: true,
    eraseMode: settings.foregroundCorrectionMode,
    brushSize: isHinting ? HINT_SIZE : settings.brushSize,
    maskStrokes: isHinting ? hints : (binding?.strokes ?? []),
  };
}

export const withMarks = (
  settings: ForegroundEditorSettings,
  marked: JsonObject,
  picture: ProjectAsset | undefined,
): ForegroundEditorSettings =>
  transitionImageForegroundEditing(
    settings,
    { kind: 'brush', strokes: [...strokesOf(marked)] },
    { source: picture },
  );
