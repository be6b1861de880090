// Other models of the user's that part voices from music: known by the tool's own list, and by the end of their files.
import { createHash } from 'node:crypto';
import { lstat, mkdtemp, open, readdir, rm } from 'node:fs/promises';
import { basename, isAbsolute, join, resolve } from 'node:path';
import { failure } from '../../../../config/contracts/failure.ts';
import { type JsonObject, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import { comparablePath } from '../../../files/contained-path.ts';
import { errorCode } from '../../../files/error-code.ts';
import { copyHashed } from '../../../files/metered-copy.ts';
import { isFile } from '../../../files/path-facts.ts';
import type { ModelFileIndex } from '../speech/custom-models.ts';
import { readObject, type SeparatorManifest, verifiedData } from './separator-files.ts';

export interface StemModel {
  readonly value: string;
  readonly label: string;
  readonly file: string;
  /** Holds the tool's data by which it is known. */
  readonly dataFolder: string;
}

/** A copy that nobody else can change while the tool reads it. */
export interface PrivateModel {
  readonly model: string;
  readonly directory: string;
  readonly sha256: string;
}

/**
 * How many bytes at the end of a file are hashed to look it up in the model data. A smaller file
 * can't be identified and is refused.
 */
const KNOWN_BY_BYTES = 10_240_000;
const DOWNLOADS = 'download_checks.json';
const MODEL_DATA = 'mdx_model_data.json';
const LABEL_START = 'MDX-Net Model: ';

/**
 * Offers the files that pass two tests: their name stands in the tool's download list, and the
 * hash of their end leads to a voice or music entry in its model data. Candidates come from the
 * folder itself and from the index.
 */
export async function alternativeModels(
  folder: string | undefined,
  manifest: SeparatorManifest,
  index: ModelFileIndex,
): Promise<StemModel[]> {
  // A folder without the download list offers nothing, which is not an error.
  if (!folder || !isFile(join(folder, DOWNLOADS))) return [];
  // Both lists are checked against the manifest before they are parsed. One changed byte makes the
  // whole call fail, not just one model.
  const downloads = await readObject(await verifiedData(folder, manifest, DOWNLOADS));
  const data = await readObject(await verifiedData(folder, manifest, MODEL_DATA));
  // Turned round, from file name to label: an entry "MDX-Net Model: Some Voice" with the value
  // "some.onnx" becomes "some.onnx" with the label "Some Voice".
  const labels = new Map(
    Object.entries(objectOf(downloads.mdx_download_list)).map(([label, name]) => [
      textOf(name),
      label.replace(LABEL_START, ''),
    ]),
  );
  const here = (await readdir(folder, { withFileTypes: true })).filter((entry) => entry.isFile());
  const indexed = index.map(({ filePath }) => textOf(filePath)).filter(isAbsolute);
  const seen = new Set<string>();
  const models: StemModel[] = [];
  for (const file of [...here.map(({ name }) => join(folder, name)), ...indexed]) {
    const name = basename(file);
    const label = labels.get(name);
    const key = comparablePath(file);
    // The pinned model is listed by the caller. A file found both in the folder and in the index
    // counts once, but copies in different folders each get an entry.
    if (name === manifest.model.fileName || label === undefined || seen.has(key)) continue;
    seen.add(key);
    if (await isUsable(file, data)) {
      // Depends on the path alone, so a later listing gives the same value and a choice can be
      // found again. The data folder is the listed one even when the file lies elsewhere.
      const value = `mdx-${sha256(resolve(file)).slice(0, 24)}`;
      models.push({ value, label, file: resolve(file), dataFolder: folder });
    }
  }
  return models.sort((one, other) => one.label.localeCompare(other.label));
}

async function isUsable(file: string, data: JsonObject): Promise<boolean> {
  try {
    const found = await lstat(file);
    return found.isFile() && (await partsVoices(data, file, found.size));
  } catch (error) {
    // A file that vanished since it was indexed is passed over silently; other errors are logged,
    // and cost only this model.
    if (errorCode(error) !== 'ENOENT') {
      console.warn('Stem model skipped:', basename(file), (error as Error).message);
    }
    return false;
  }
}

async function partsVoices(data: JsonObject, path: string, size: number): Promise<boolean> {
  if (size < KNOWN_BY_BYTES) return false;
  const end = Buffer.alloc(KNOWN_BY_BYTES);
  const file = await open(path);
  try {
    // Reads the last bytes only: of a file of 60,000,000 bytes, those from 49,760,000 on. The size
    // check above keeps this position from being negative.
    const { bytesRead } = await file.read(end, 0, KNOWN_BY_BYTES, size - KNOWN_BY_BYTES);
    // A short read, as when the file shrank meanwhile, would leave zeros in the buffer and give a
    // wrong hash.
    if (bytesRead !== KNOWN_BY_BYTES) return false;
  } finally {
    await file.close();
  }
  const { primary_stem: stem } = objectOf(data[createHash('md5').update(end).digest('hex')]);
  return stem === 'Vocals' || stem === 'Instrumental';
}

export async function takeModel(
  { file, dataFolder }: StemModel,
  manifest: SeparatorManifest,
  outputDir: string,
): Promise<PrivateModel> {
  // The output folder must exist by now, as mkdtemp does not create parents.
  const directory = await mkdtemp(join(outputDir, '.stem-model-'));
  try {
    const found = await lstat(file);
    if (!found.isFile() || found.size < KNOWN_BY_BYTES) throw new Error('AUDIO_STEM_MODEL_IDENTITY_MISMATCH');
    const model = join(directory, basename(file));
    const copy = await copyHashed(file, model);
    // The tool gets one folder for model and data, so each data file is verified and then copied
    // beside the model.
    for (const entry of manifest.metadata) {
      const name = basename(textOf(objectOf(entry).file));
      await copyHashed(await verifiedData(dataFolder, manifest, name), join(directory, name));
    }
    // Judges the copy, not the file that was listed, because that one may have been replaced in
    // between.
    if (!(await partsVoices(await readObject(join(directory, MODEL_DATA)), model, copy.size))) {
      throw failure('AUDIO_STEM_MODEL_UNSUPPORTED');
    }
    return { model, directory, sha256: copy.sha256 };
  } catch (error) {
    // On failure nothing is left behind. On success the folder belongs to the caller, who has to
    // remove it.
    await rm(directory, { recursive: true, force: true });
    throw error;
  }
}
