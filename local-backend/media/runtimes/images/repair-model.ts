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
import type { ProveModelFile } from '../model-digests.ts';
import { findWorker, type WorkerFolders, within } from '../worker-folders.ts';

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

/** Those of the right size, the preferred one first. `declaration` is a path into `media-tools.json`, with dots. */
export function findRepairModels(
  declaration: string | undefined,
  managedRoot: string,
  folders: RepairFolders,
): readonly { file: string; sha256: string }[] {
  const [section = '', ...members] = (declaration ?? '').split('.');
  const declared = members.reduce<unknown>(
    (record, member) => (Object.hasOwn(objectOf(record), member) ? objectOf(record)[member] : undefined),
    mediaToolsSection(section, folders.configRoot),
  );
  const { modelRoot, resourceRoot, toolRoot } = folders;
  const found = variantsOf(declared).flatMap(({ fileName, size, sha256 }) => {
    const isNamed =
      isNonEmptyText(fileName) && basename(fileName) === fileName && !/[\\/]|^\.\.?$/.test(fileName);
    if (!isNamed || !isCount(size)) throw failure('image_repair_model_undeclared');
    return [
      within(modelRoot, REPAIR_CATEGORY, fileName),
      within(managedRoot, 'ComfyUI', 'models', REPAIR_CATEGORY, fileName),
      within(resourceRoot, 'models', REPAIR_CATEGORY, fileName),
      within(toolRoot, 'models', REPAIR_CATEGORY, fileName),
    ]
      .filter((file) => file !== undefined)
      .filter((file) => isFile(file) && statSync(file).size === size)
      .map((file) => ({ file, sha256: String(sha256) }));
  });
  if (found.length === 0) throw failure('image_repair_model_required');
  return found;
}

/** The reviewed one, whatever else lies there under its name: such a model is a program that can write files. */
export async function provenRepairModel(
  declaration: string | undefined,
  managedRoot: string,
  folders: RepairFolders,
  proveModel: ProveModelFile,
): Promise<JsonObject> {
  const module = findWorker('video-subtitle-removal/models.py', folders);
  for (const { file, sha256 } of findRepairModels(declaration, managedRoot, folders)) {
    if (module && (await proveModel(file, sha256)) === 'proven') {
      return { repairModel: file, repairModule: module, repairDeclaration: declaration };
    }
  }
  throw failure('image_repair_model_required');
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
