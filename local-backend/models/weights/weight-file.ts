// Reads the structure of a weight file, and no tensor of it. A file that changes meanwhile is told apart from the one that
// was asked about.
import { createHash, hash } from 'node:crypto';
import { type BigIntStats, closeSync, fstatSync, openSync, realpathSync, statSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { isObject, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { modelCatalogRootsFor } from '../../../config/contracts/models/catalog-roots.ts';
import type { IndexedModel } from '../../../config/contracts/models/product-projection.ts';
import type { WeightStructureSummary } from '../../../config/contracts/models/weights/weight-structure.ts';
import { isInside } from '../../files/contained-path.ts';
import { requireDistinctKeys } from './distinct-keys.ts';
import {
  DTYPE_BYTES,
  elementCount,
  endOfRanges,
  isSize,
  MAX_HEADER_BYTES,
  readExactly,
  readHeaderLength,
} from './safetensors-layout.ts';

/**
 * The claim that passes between the functions here. indexedFile makes it from a path, and both
 * readers compare its identity with the file they have opened before they read a byte.
 */
export interface IndexedWeightFile {
  /** With all links resolved. */
  readonly file: string;
  /** Another text after any rewrite, replacement, move or touch. */
  readonly identity: string;
  /**
   * Exact as a number, since indexedFile refuses whatever lies above the largest safe integer.
   */
  readonly size: number;
}

export interface WeightStructure {
  readonly header: JsonObject;
  readonly summary: WeightStructureSummary;
}

/**
 * The header begins behind these bytes, and the offsets of the tensors count from the end of the
 * header.
 */
const LENGTH_BYTES = 8;
const CHUNK_BYTES = 8 * 1024 * 1024;
const MAX_TENSORS = 100_000;
const MAX_DIMENSIONS = 32;

/** The file of a catalogued model, as long as it lies where the catalogue may look. */
export function indexedFile(model: IndexedModel): IndexedWeightFile {
  const { root, filePath } = model;
  if (!isPath(root) || !isPath(filePath)) throw new Error('MODEL_WEIGHT_INDEX_PATH_REQUIRED');
  // Links are resolved before the roots are asked, so a link inside a root that leads out of it is
  // judged by where it leads.
  const file = realpathSync(filePath);
  // The model's own root counts only where the catalogue names no roots at all.
  const roots = modelCatalogRootsFor(model) ?? [root];
  if (!roots.some((each) => holdsFile(each, file))) throw new Error('MODEL_WEIGHT_PATH_ESCAPE');
  // As big integers, inode numbers and times in nanoseconds keep every digit, which the identity
  // needs to notice a small change.
  const found = statSync(file, { bigint: true });
  if (!found.isFile() || found.size > BigInt(Number.MAX_SAFE_INTEGER))
    throw new Error('MODEL_WEIGHT_FILE_INVALID');
  return { file, identity: identityOf(file, found), size: Number(found.size) };
}

/**
 * Works from the front: length, header, ranges, and last whether they use up the file. With a
 * header of 60 bytes and a last tensor that ends at 4, the file must have 8 + 60 + 4 = 72 bytes.
 */
export function readSafetensors({ file, identity, size }: IndexedWeightFile): WeightStructure {
  const descriptor = openSync(file, 'r');
  try {
    // Asks the open descriptor and not the path, so what is compared is the very file that is read
    // below, even if the path is replaced meanwhile.
    requireSame(identity, file, fstatSync(descriptor, { bigint: true }));
    const length = readHeaderLength(descriptor);
    if (length === undefined) throw new Error('MODEL_WEIGHT_HEADER_INCOMPLETE');
    // The length comes from the file itself, so it is bounded before a buffer of that length is
    // made. Two bytes are the shortest object, and a length too large to be exact fails isSize.
    const isWithin =
      isSize(length) && length >= 2 && length <= MAX_HEADER_BYTES && length + LENGTH_BYTES <= size;
    if (!isWithin) throw new Error('MODEL_WEIGHT_HEADER_LIMIT');
    const bytes = readExactly(descriptor, length, LENGTH_BYTES);
    const header = parsedHeader(bytes);
    // The end serves the check below alone; what is left goes into the summary as it is.
    const { end, ...tensors } = tensorFacts(header);
    if (end !== size - LENGTH_BYTES - length) throw new Error('MODEL_WEIGHT_DATA_INCOMPLETE');
    // The bytes are there, since parsedHeader fails without them. The digest covers the JSON but
    // not the length before it.
    const headerSha256 = hash('sha256', bytes!);
    return {
      header,
      summary: { format: 'safetensors', headerSha256, headerBytes: length + LENGTH_BYTES, ...tensors, size },
    };
  } finally {
    closeSync(descriptor);
  }
}

/** Of the whole file, without holding up anything else. */
export async function hashWeight({ file, identity }: IndexedWeightFile): Promise<string> {
  const handle = await open(file, 'r');
  try {
    requireSame(identity, file, await handle.stat({ bigint: true }));
    const digest = createHash('sha256');
    // One buffer serves all chunks. Its old content does no harm, because only the part just read
    // is hashed, and before the next read overwrites it.
    const buffer = Buffer.allocUnsafe(CHUNK_BYTES);
    for (;;) {
      const { bytesRead } = await handle.read(buffer, 0, CHUNK_BYTES);
      if (bytesRead === 0) return digest.digest('hex');
      digest.update(buffer.subarray(0, bytesRead));
    }
  } finally {
    await handle.close();
  }
}

const isPath = (value: unknown): value is string => typeof value === 'string' && isAbsolute(value);

function holdsFile(root: string, file: string): boolean {
  try {
    // Resolved like the file, so that both are compared without links. A root that can't be
    // resolved holds nothing, and the next one is still asked.
    const folder = realpathSync(root);
    return folder !== file && isInside(folder, file);
  } catch {
    return false;
  }
}

/**
 * A path has no zero character, so it can't run into the numbers. The change time gives a rewrite
 * away even when the modification time is set back.
 */
const identityOf = (file: string, { dev, ino, size, mtimeNs, ctimeNs }: BigIntStats): string =>
  `${file}\0${[dev, ino, size, mtimeNs, ctimeNs].join(':')}`;

function requireSame(identity: string, file: string, found: BigIntStats): void {
  if (identityOf(file, found) !== identity) throw new Error('MODEL_WEIGHT_CHANGED_BEFORE_READ');
}

function parsedHeader(bytes: Buffer | undefined): JsonObject {
  const invalid = () => new Error('MODEL_WEIGHT_HEADER_INVALID');
  // Refuses a space before the object, which the parser would accept, and also the missing bytes
  // of a short read.
  if (bytes?.[0] !== 0x7b) throw invalid();
  let text: string;
  try {
    text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    throw invalid();
  }
  // Stands outside both try blocks, so that its own code reaches the caller.
  requireDistinctKeys(text, 'MODEL_WEIGHT_DUPLICATE_HEADER_KEY');
  let header: unknown;
  try {
    header = JSON.parse(text);
  } catch {
    throw invalid();
  }
  if (!isObject(header)) throw invalid();
  const metadata = Object.hasOwn(header, '__metadata__') ? header.__metadata__ : {};
  if (!isObject(metadata) || !Object.values(metadata).every((value) => typeof value === 'string')) {
    throw new Error('MODEL_WEIGHT_METADATA_INVALID');
  }
  return header;
}

function tensorFacts(header: JsonObject) {
  const tensors = Object.entries(header).filter(([name]) => name !== '__metadata__');
  if (tensors.length < 1 || tensors.length > MAX_TENSORS) throw new Error('MODEL_WEIGHT_TENSORS_INVALID');
  const counts = new Map<string, number>();
  const ranges = tensors.map(([, tensor]) => {
    const { dtype, range } = checkedTensor(tensor);
    counts.set(dtype, (counts.get(dtype) ?? 0) + 1);
    return range;
  });
  // Sorted by start and then by end, an empty tensor at [4, 4] fits behind one at [0, 4].
  const end = endOfRanges(ranges);
  if (end === undefined) throw new Error('MODEL_WEIGHT_TENSOR_OVERLAP_OR_GAP');
  return {
    tensorCount: tensors.length,
    dtypeCounts: Object.fromEntries(counts),
    unknownDtypes: [...counts.keys()].filter((dtype) => !DTYPE_BYTES.has(dtype)),
    end,
  };
}

/** What an unknown type takes in bytes can't be judged; its place in the file can. */
function checkedTensor(value: unknown): { dtype: string; range: readonly [number, number] } {
  const { dtype, shape, data_offsets: offsets } = objectOf(value);
  const isShape = Array.isArray(shape) && shape.length <= MAX_DIMENSIONS && shape.every(isSize);
  // An empty shape is a single value and counts as 1.
  const count = isShape ? elementCount(shape) : undefined;
  // Anything but a pair leaves both undefined, which isSize refuses below.
  const [start, end] = Array.isArray(offsets) && offsets.length === 2 ? offsets : [];
  if (typeof dtype !== 'string' || count === undefined || !isSize(start) || !isSize(end) || end < start) {
    throw new Error('MODEL_WEIGHT_TENSOR_INVALID');
  }
  const width = DTYPE_BYTES.get(dtype);
  // F16 with the shape [2] takes 2 * 2 = 4 bytes, so [0, 4] fits and the shape [3] does not. The
  // product is checked again, as a safe count can still grow too large.
  if (width !== undefined && (!Number.isSafeInteger(count * width) || count * width !== end - start)) {
    throw new Error('MODEL_WEIGHT_TENSOR_EXTENT_INVALID');
  }
  return { dtype, range: [start, end] };
}
