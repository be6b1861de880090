// Cuts a picture into the cells of a grid, each a picture of its own.
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { cropRectangleSettings } from '../../../config/contracts/media/image-crop.ts';
import {
  type ImageGridCell,
  imageGridSplitRegions,
} from '../../../config/contracts/media/image-grid-split.ts';
import type { ActionRun, MediaTransformPlan } from '../transform/media-action.ts';
import { imageCropFilter } from './image-shape.ts';
import { pngResult, QUIET } from './picture.ts';

/** So many are written while the picture is decoded once. More would need much memory, and Windows limits a command. */
const CELLS_AT_ONCE = 25;

export async function planImageGridSplit(run: ActionRun): Promise<MediaTransformPlan[]> {
  const { settings, source, place, transcode } = run;
  const { width = 0, height = 0 } = source;
  const cells = imageGridSplitRegions(width, height, settings).map((cell) => {
    const suffix = `${cell.section ? `s${cell.section}` : ''}r${cell.row}c${cell.column}`;
    const crop = { ...cropRectangleSettings(cell, width, height), cropAspect: 'free' };
    return { cell, suffix, output: place(`${suffix}.png`), filter: imageCropFilter(crop, { width, height }) };
  });
  for (let start = 0; start < cells.length; start += CELLS_AT_ONCE) {
    const written = cells
      .slice(start, start + CELLS_AT_ONCE)
      .flatMap(({ filter, output }) => ['-vf', filter, '-frames:v', '1', '-threads', '1', output]);
    await transcode([...QUIET, '-y', '-i', source.file, ...written]);
  }
  return cells.map(({ cell, suffix, output }) => ({
    ...pngResult(output, suffix, { prepared: true }),
    metadata: { width: cell.width, height: cell.height },
    provenance: { sourceAssetId: source.asset.assetId, gridSplit: { ...gridOf(cell, settings), ...cell } },
    exactly: { width: cell.width, height: cell.height, otherwise: 'IMAGE_GRID_SPLIT_OUTPUT_MISMATCH' },
  }));
}

/** Of its own section, where there are several. */
function gridOf({ section }: ImageGridCell, settings: JsonObject): JsonObject {
  const sections = settings.sliceRegions as { columns: number; rows: number }[] | undefined;
  const { columns, rows } = (section !== undefined && sections?.[section - 1]) || settings;
  return { columns, rows };
}
