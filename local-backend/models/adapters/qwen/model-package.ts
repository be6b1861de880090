// Tells from metadata and file headers whether a folder is a whole Qwen3-TTS model. No weights are loaded for it.
import { closeSync, openSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import {
  isObject,
  type JsonObject,
  objectOf,
  parsedJson,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { sha256 } from '../../../files/catalog-files.ts';
import { isInside } from '../../../files/contained-path.ts';
import {
  DTYPE_BYTES,
  elementCount,
  endOfRanges,
  isSize,
  MAX_HEADER_BYTES,
  readExactly,
  readHeaderLength,
} from '../../weights/safetensors-layout.ts';
import type { QwenCloneContract, QwenTask } from './clone-contract.ts';

/**
 * Inspects a package folder in a fixed order and throws an error with a code at the first thing
 * that doesn't fit. The root is resolved once, config.json settles the task, and then come the
 * required files, the tokenizer and both sets of weights. Each file that is read passes through
 * packageFile, which keeps it inside the real root. Weights also have their header compared with
 * the size of the file. Nothing is run, so both verified flags of the result are false.
 */
const MAX_METADATA_BYTES = 16 * 1024 * 1024;
const MAX_SHARDS = 64;
/**
 * Allows no separator, so a shard lies directly in the folder of its index.
 */
const SHARD = /^[A-Za-z0-9._-]+\.safetensors$/;
const SPEAKER = /^[A-Za-z0-9_-]{1,80}$/;
const TOKENIZER = 'speech_tokenizer';

interface PackageFile {
  relative: string;
  path: string;
  size: number;
}

export interface QwenTtsModelInspection {
  root: string;
  family: string;
  identity: JsonObject;
  speakers: string[];
  configSha256: string;
  files: { relative: string; size: number }[];
  /** The weights that speak, without those of the tokenizer. */
  modelFiles: string[];
  runtimeVerified: false;
  inferenceVerified: false;
}

export function inspectQwenTtsModel(
  contract: QwenCloneContract,
  modelRoot: unknown,
  expectedType?: QwenTask,
): QwenTtsModelInspection {
  const root = folderOf(modelRoot);
  const config = metadataIn(root, 'config.json');
  const type = textOf(config.tts_model_type);
  // The type comes from a file, so only own keys count; a text such as "constructor" would
  // otherwise find an inherited member.
  const task = Object.hasOwn(contract.tasks, type) ? contract.tasks[type as QwenTask] : undefined;
  if (expectedType && type !== expectedType) {
    throw new Error(expectedType === 'base' ? 'QWEN_TTS_BASE_REQUIRED' : 'QWEN_TTS_TASK_MODEL_REQUIRED');
  }
  // Type and size are left out here because they vary between tasks. The lookup above and
  // modelSizes below check them.
  const hasIdentity = Object.entries(contract.modelIdentity).every(
    ([key, value]) => key === 'tts_model_type' || key === 'tts_model_size' || config[key] === value,
  );
  if (!task || !hasIdentity || !task.modelSizes.includes(textOf(config.tts_model_size))) {
    throw new Error(expectedType === 'base' ? 'QWEN_TTS_BASE_REQUIRED' : 'QWEN_TTS_MODEL_TYPE_UNSUPPORTED');
  }
  // Only this task has named speakers; for the others the list is empty and their config isn't
  // searched for any.
  const speakers = type === 'custom_voice' ? speakersOf(config) : [];
  const required = contract.requiredModelFiles.map((name) => requiredFile(root, name));
  const tokenizer = metadataIn(root, `${TOKENIZER}/config.json`);
  if (tokenizer.model_type !== 'qwen3_tts_tokenizer_12hz') {
    throw new Error('QWEN_TTS_TOKENIZER_12HZ_REQUIRED');
  }
  // Each of these files must parse as a JSON object, whatever its name. The tokenizer's weights
  // are checked apart from them, by weightsIn.
  const tokenizerFiles = contract.requiredTokenizerFiles.map((name) => {
    metadataIn(root, `${TOKENIZER}/${name}`);
    return packageFile(root, `${TOKENIZER}/${name}`);
  });
  // Kept in a variable of its own because modelFiles must not include the tokenizer's weights.
  const talker = weightsIn(root, '');
  const files = [...required, ...talker, ...tokenizerFiles, ...weightsIn(root, `${TOKENIZER}/`)];
  return {
    root,
    family: task.family,
    identity: { ...contract.modelIdentity, tts_model_type: type, tts_model_size: config.tts_model_size },
    speakers,
    configSha256: sha256(readFileSync(packageFile(root, 'config.json').path)),
    files: files.map(({ relative, size }) => ({ relative, size })),
    modelFiles: talker.map(({ path }) => path),
    runtimeVerified: false,
    inferenceVerified: false,
  };
}

function folderOf(modelRoot: unknown): string {
  if (typeof modelRoot !== 'string' || !isAbsolute(modelRoot)) {
    throw new Error('QWEN_TTS_MODEL_ROOT_ABSOLUTE_REQUIRED');
  }
  try {
    // Later checks compare real paths with this root, so it has to be resolved itself. A path to a
    // file falls through to the same error as a missing folder.
    const root = realpathSync.native(modelRoot);
    if (statSync(root).isDirectory()) return root;
  } catch {
    // No folder: said below.
  }
  throw new Error('QWEN_TTS_MODEL_ROOT_INVALID');
}

function packageFile(root: string, name: string): PackageFile {
  // Splits at both separators on every platform, so "a/../b", "a\..\b" and "a//b" are all refused.
  const segments = name.split(/[/\\]/);
  if (isAbsolute(name) || segments.some((segment) => ['', '.', '..'].includes(segment))) {
    throw new Error('QWEN_TTS_MODEL_FILE_INVALID');
  }
  let path: string;
  try {
    // Resolving before the isInside test below means that a link inside the package can't lead to
    // a file outside it.
    path = realpathSync.native(join(root, name));
  } catch (error) {
    throw new Error('QWEN_TTS_MODEL_FILE_MISSING', { cause: error });
  }
  const found = statSync(path);
  if (!found.isFile() || found.size < 1 || !isInside(root, path))
    throw new Error('QWEN_TTS_MODEL_FILE_INVALID');
  return { relative: name, path, size: found.size };
}

function requiredFile(root: string, name: string): PackageFile {
  // JSON files must hold an object; of other files only presence, a size above zero and the place
  // are checked.
  if (name.endsWith('.json')) metadataIn(root, name);
  return packageFile(root, name);
}

function metadataIn(root: string, name: string): JsonObject {
  const { path, size } = packageFile(root, name);
  // Tested before reading, so an oversized file is never loaded. Exactly 16 MiB still passes.
  if (size > MAX_METADATA_BYTES) throw new Error('QWEN_TTS_MODEL_METADATA_TOO_LARGE');
  const value = parsedJson(readFileSync(path, 'utf8'));
  if (!isObject(value)) throw new Error('QWEN_TTS_MODEL_METADATA_INVALID');
  return value;
}

function speakersOf(config: JsonObject): string[] {
  const speakers = objectOf(config.talker_config).spk_id;
  const entries = Object.entries(objectOf(speakers));
  // Between 1 and 256 speakers, each with a plain name and a number as its id. One bad entry
  // refuses the whole list.
  const isValid =
    entries.length >= 1 &&
    entries.length <= 256 &&
    entries.every(([name, id]) => SPEAKER.test(name) && isSize(id));
  if (!isValid) throw new Error('QWEN_TTS_SPEAKERS_INVALID');
  return entries.map(([name]) => name);
}

/** A folder's weights: one file, or the shards that its index names. */
function weightsIn(root: string, folder: string): PackageFile[] {
  const index = `${folder}model.safetensors.index.json`;
  // When an index exists it decides alone, and a single model.safetensors beside it is not looked
  // at.
  const names = statSync(join(root, index), { throwIfNoEntry: false })
    ? shardNames(metadataIn(root, index))
    : ['model.safetensors'];
  return names.map((name) => {
    const file = packageFile(root, `${folder}${name}`);
    checkWeights(file);
    return file;
  });
}

function shardNames({ weight_map: map }: JsonObject): string[] {
  // The map leads from tensors to shards, so names repeat: three tensors in two shards give two
  // names.
  const names = [...new Set(Object.values(objectOf(map)))];
  const isValid =
    isObject(map) &&
    names.length >= 1 &&
    names.length <= MAX_SHARDS &&
    names.every((name) => SHARD.test(textOf(name)));
  if (!isValid) throw new Error('QWEN_TTS_WEIGHT_INDEX_INVALID');
  // Sorted, so the result doesn't depend on the order of tensors in the index.
  return (names as string[]).sort();
}

function checkWeights({ path, size }: PackageFile): void {
  const descriptor = openSync(path, 'r');
  try {
    const length = readHeaderLength(descriptor);
    // The file is 8 bytes of length, the header, then the data. A length that reaches the end of
    // the file leaves no data, so it counts as incomplete.
    if (!isSize(length) || length < 2 || length > MAX_HEADER_BYTES || length + 8 >= size) throw incomplete();
    const header = readExactly(descriptor, length, 8);
    if (!header) throw incomplete();
    const end = endOfTensors(parsedJson(header.toString('utf8')));
    if (end === undefined) throw new Error('QWEN_TTS_WEIGHT_HEADER_INVALID');
    // The data must end exactly where the file does: with 508 bytes and a header of 100, the
    // tensors must end at 400. A download that was cut short fails here.
    if (end !== size - 8 - length) throw incomplete();
  } finally {
    closeSync(descriptor);
  }
}

function endOfTensors(header: unknown): number | undefined {
  if (!isObject(header)) return undefined;
  // This entry holds free text about the file and no tensor, so it would fail rangeOf.
  const { __metadata__: _, ...tensors } = header;
  const ranges = Object.values(tensors).map(rangeOf);
  // A header without tensors, or with a single malformed one, is invalid as a whole.
  return ranges.length && ranges.every((range) => range !== undefined) ? endOfRanges(ranges) : undefined;
}

function rangeOf(tensor: unknown): [number, number] | undefined {
  const { shape, dtype, data_offsets: offsets } = objectOf(tensor);
  const width = DTYPE_BYTES.get(textOf(dtype));
  if (!Array.isArray(shape) || !shape.every(isSize) || !width) return undefined;
  if (!Array.isArray(offsets) || offsets.length !== 2 || !offsets.every(isSize)) return undefined;
  // An F32 tensor of shape [2, 3] takes 6 × 4 = 24 bytes, so offsets [0, 24] fit and [0, 20]
  // don't. A missing count becomes NaN, which fails the integer test below.
  const bytes = (elementCount(shape) ?? Number.NaN) * width;
  const [start, end] = offsets as [number, number];
  return Number.isSafeInteger(bytes) && bytes === end - start ? [start, end] : undefined;
}

const incomplete = () => new Error('QWEN_TTS_WEIGHT_INCOMPLETE');
