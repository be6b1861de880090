// What a separator of voices and music consists of: a manifest pins its model, its data and, where it runs in another
// program's Python, its own files. What differs is never run.
import { readFile, stat } from 'node:fs/promises';
import { basename, isAbsolute, join, resolve } from 'node:path';
import {
  isDigest,
  isNonEmptyText,
  isWholeNumber,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { isInside } from '../../../files/contained-path.ts';
import { hashInBlocks } from '../../../files/metered-copy.ts';
import { isFile } from '../../../files/path-facts.ts';

export interface PinnedModel {
  readonly fileName: string;
  readonly size: number;
  /** In lower case. */
  readonly sha256: string;
}

export interface SeparatorManifest {
  readonly model: PinnedModel;
  /** The data by which the tool knows its models; expected beside them. */
  readonly metadata: readonly unknown[];
}

const MODEL_NAME = /^[a-z0-9_-][a-z0-9_.-]*$/i;
const MANIFEST = 'runtime-manifest.json';

const manifestInvalid = () => new Error('AUDIO_STEM_RUNTIME_MANIFEST_INVALID');

const digestOf = (value: unknown): string => textOf(value).toLowerCase();

/** Of the first folder that has one; nothing when no separator came with the application. */
export async function readSeparatorManifest(
  folders: readonly string[],
): Promise<SeparatorManifest | undefined> {
  const folder = folders.find((each) => isFile(join(each, MANIFEST)));
  if (folder === undefined) return undefined;
  const { model, metadata } = await readObject(join(folder, MANIFEST));
  const { file, size, sha256 } = objectOf(model);
  const fileName = textOf(file).replace(/^models\//, '');
  const isSound = MODEL_NAME.test(fileName) && file === `models/${fileName}` && isWholeNumber(size);
  if (!isSound || !isDigest(digestOf(sha256))) throw manifestInvalid();
  return { model: { fileName, size, sha256: digestOf(sha256) }, metadata: listOf(metadata) };
}

export const readObject = async (file: string): Promise<JsonObject> =>
  objectOf(JSON.parse(await readFile(file, 'utf8')));

/** The path of a file inside the folder that is exactly what the entry says. */
export async function verifiedFile(root: string, entry: unknown): Promise<string> {
  const { path, size, sha256 } = objectOf(entry);
  const isSound = isNonEmptyText(path) && Number.isSafeInteger(size) && isDigest(digestOf(sha256));
  if (!isSound || isAbsolute(path)) throw manifestInvalid();
  const file = resolve(root, path);
  if (file === resolve(root) || !isInside(resolve(root), file)) throw manifestInvalid();
  if (!isFile(file)) throw new Error(`AUDIO_STEM_RUNTIME_DEPENDENCY_MISSING:${path}`);
  const found = await hashInBlocks(file);
  if (found.size !== size || found.sha256 !== digestOf(sha256)) {
    throw new Error(`AUDIO_STEM_RUNTIME_DEPENDENCY_MISMATCH:${path}`);
  }
  return file;
}

/** A file of the tool's model data, beside the models. */
export function verifiedData(modelFolder: string, { metadata }: SeparatorManifest, name: string) {
  const entry = metadata.map(objectOf).find(({ file }) => basename(textOf(file)) === name);
  if (!entry) throw manifestInvalid();
  return verifiedFile(modelFolder, { ...entry, path: name });
}

export async function isPinnedModel(file: string, { size, sha256 }: PinnedModel): Promise<boolean> {
  return (await stat(file)).size === size && (await hashInBlocks(file)).sha256 === sha256;
}

/** Answers the program that runs the tool in the managed ComfyUI's Python. */
export async function verifySharedRuntimeAssets(
  root: string,
  modelFolder: string,
  pinned: PinnedModel,
): Promise<string> {
  const manifest = await readObject(join(root, MANIFEST));
  const { schema, pythonAbi, entrypoint, files, metadata } = manifest;
  const isSound =
    schema === 'fabrio.audio-stem-shared-runtime.v1' &&
    pythonAbi === 'cp312-win-amd64' &&
    entrypoint === 'launcher.py' &&
    listOf(files).length > 0 &&
    listOf(metadata).length === 3;
  if (!isSound) throw manifestInvalid();
  const { file, size, sha256 } = objectOf(manifest.model);
  const isSame =
    file === `models/${pinned.fileName}` && size === pinned.size && digestOf(sha256) === pinned.sha256;
  if (!isSame) throw new Error('AUDIO_STEM_MODEL_IDENTITY_MISMATCH');
  for (const entry of listOf(files)) await verifiedFile(root, entry);
  for (const entry of listOf(metadata)) {
    const name = basename(textOf(objectOf(entry).file));
    await verifiedFile(modelFolder, { ...objectOf(entry), path: name });
  }
  return join(root, entrypoint);
}
