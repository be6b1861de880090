// What a project keeps of each picture that the Codex tool was asked for: a folder with everything that the tool has made, and
// a record. The folder also says that the tool was asked: it is never asked twice.
import { lstatSync, mkdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { replaceFileSync } from '../../files/atomic-file.ts';
import { ensureContained, isInside, isSamePath } from '../../files/contained-path.ts';
import { isFolder, realPathOf, smallJsonOf } from '../../files/path-facts.ts';
import type { ProjectFileStorage } from '../../files/project-file-storage.ts';
import { MAX_IMAGE_BYTES } from './image-turn.ts';

export const PROVIDER_ID = 'codex-cli-image';
export const SOURCE = 'codex-cli-native-image';

/** Read back from a file: every member is checked where it is used. */
export type OperationRecord = JsonObject;

export interface OperationPlaces {
  readonly project: string;
  readonly exports: string;
  readonly folder: string;
  readonly record: string;
  /** Of the picture, without its ending. */
  readonly outputName: string;
}

const MAX_RECORD_BYTES = 512 * 1024;
const EXPORTED = /^\.(png|jpg|webp|gif)$/;

export function operationPlaces(
  storage: Pick<ProjectFileStorage, 'roots'>,
  projectId: string,
  operationId: string,
): OperationPlaces {
  const { project } = storage.roots(projectId);
  const outputName = `codex-image-${operationId}`;
  const exports = ensureContained(project, join(project, 'exports'));
  const folder = ensureContained(project, join(exports, outputName));
  return {
    project,
    exports,
    folder,
    record: ensureContained(project, join(folder, 'operation.json')),
    outputName,
  };
}

/** The ids under which its picture comes into the project. */
export function imageIdsOf(operationId: string, suffix = ''): { assetId: string; nodeId: string } {
  const digits = operationId.replaceAll('-', '').toLowerCase();
  return { assetId: `asset:codex_${digits}${suffix}`, nodeId: `codex_image_${digits}${suffix}` };
}

export function readOperationRecord({ folder, record }: OperationPlaces): OperationRecord | undefined {
  const found = isFolder(folder) ? smallJsonOf(record, MAX_RECORD_BYTES) : undefined;
  return isObject(found) ? found : undefined;
}

export function writeOperationRecord({ record }: OperationPlaces, content: OperationRecord): void {
  replaceFileSync(record, `${JSON.stringify(content)}\n`);
}

/** Fails for whoever comes second. */
export function claimOperation(places: OperationPlaces, content: OperationRecord): void {
  mkdirSync(places.folder);
  writeOperationRecord(places, content);
}

/** A file of the project that may be a picture of the tool; links are none. */
export function isImageFile(project: string, path: unknown): path is string {
  if (!isNonEmptyText(path)) return false;
  try {
    const found = lstatSync(ensureContained(project, path));
    return found.isFile() && found.size >= 1 && found.size <= MAX_IMAGE_BYTES;
  } catch {
    return false;
  }
}

/** What the tool has made for the operation, or what was exported of it, and nothing else that a record may name. */
export function keptOutput(places: OperationPlaces, record: OperationRecord): string | undefined {
  const { project, exports, folder, outputName } = places;
  const named = [
    record.recoverableOutputPath,
    ...listOf(record.outputs).map((output) => objectOf(output).path),
  ];
  return named.filter(isNonEmptyText).find((path) => {
    const name = basename(path);
    const isNative = isSamePath(dirname(path), folder) && /^native-\d+\.bin$/.test(name);
    const isExport =
      isSamePath(dirname(path), exports) &&
      name.startsWith(outputName) &&
      EXPORTED.test(name.slice(outputName.length));
    return (isNative || isExport) && isImageFile(project, path);
  });
}

/** The tool may name a file anywhere: only one within the operation's own folder, or the tool's, is taken. */
export function isSavedIn(folder: string, path: string): boolean {
  const real = realPathOf(path);
  return real !== undefined && isInside(realPathOf(folder) ?? folder, real) && isImageFile(folder, path);
}

/** Nobody may take it for a reason to ask the tool again. */
export const refusalOf = (operationId: string, fields: JsonObject): JsonObject => ({
  ...fields,
  ok: false,
  operationId,
  status: 'outcome-unknown',
  retryGeneration: false,
});
