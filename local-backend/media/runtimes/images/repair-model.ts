// The model that fills parts of a picture in: it is the one that also repairs films with burnt-in subtitles.
import { statSync } from 'node:fs';
import { basename, dirname, isAbsolute, join } from 'node:path';
import { failure } from '../../../../config/contracts/failure.ts';
import {
  isCount,
  isNonEmptyText,
  type JsonObject,
  objectOf,
} from '../../../../config/contracts/json-values.ts';
import { isFile } from '../../../files/path-facts.ts';
import { mediaToolsSection } from '../../../processes/media-binaries.ts';
import { findWorker, firstFile, type WorkerFolders, within } from '../worker-folders.ts';

export interface RepairFolders extends WorkerFolders {
  /** Holds `media-tools.json`. */
  readonly configRoot?: string;
}

/** It also repairs films whose subtitles are taken out. */
export const REPAIR_CATEGORY = 'subtitle-removal';
const PROJECTION_FILES = ['cutout.py', 'math.py', 'stickers.py'];

/** The same model for PyTorch, and for those who have none. */
export function variantsOf(declared: unknown): readonly JsonObject[] {
  const { otherwise, ...first } = objectOf(declared);
  return otherwise === undefined ? [first] : [first, objectOf(otherwise)];
}

/** `declaration` is a path into `media-tools.json`, with dots. */
export function findRepairModel(
  declaration: string | undefined,
  managedRoot: string,
  folders: RepairFolders,
): JsonObject {
  const [section = '', ...members] = (declaration ?? '').split('.');
  const declared = members.reduce<unknown>(
    (record, member) => (Object.hasOwn(objectOf(record), member) ? objectOf(record)[member] : undefined),
    mediaToolsSection(section, folders.configRoot),
  );
  const { modelRoot, resourceRoot, toolRoot } = folders;
  const weights = variantsOf(declared)
    .map(({ fileName, size }) => {
      const isNamed =
        isNonEmptyText(fileName) && basename(fileName) === fileName && !/[\\/]|^\.\.?$/.test(fileName);
      if (!isNamed || !isCount(size)) throw failure('image_repair_model_undeclared');
      const file = firstFile([
        within(modelRoot, REPAIR_CATEGORY, fileName),
        within(managedRoot, 'ComfyUI', 'models', REPAIR_CATEGORY, fileName),
        within(resourceRoot, 'models', REPAIR_CATEGORY, fileName),
        within(toolRoot, 'models', REPAIR_CATEGORY, fileName),
      ]);
      return file && statSync(file).size === size ? file : undefined;
    })
    .find((file) => file !== undefined);
  const module = findWorker('video-subtitle-removal/models.py', folders);
  if (!weights || !module) throw failure('image_repair_model_required');
  return { repairModel: weights, repairModule: module, repairDeclaration: declaration };
}

/** What turns the surroundings of a pole into a flat picture, and back: the user's own, else the one that comes along. */
export function findProjection(directory: unknown, managedRoot: string, folders: WorkerFolders): string {
  const isBelow =
    isNonEmptyText(directory) && !isAbsolute(directory) && !directory.split(/[\\/]/).includes('..');
  if (!isBelow) throw failure('panorama_component_outside');
  const shipped = findWorker(`image-processing/panorama-repair/${PROJECTION_FILES[0]}`, folders);
  const places = [managedRoot && join(managedRoot, directory), shipped && dirname(shipped)];
  const folder = places.find((place) => place && PROJECTION_FILES.every((file) => isFile(join(place, file))));
  if (!folder) throw failure('panorama_projection_required');
  return folder;
}
