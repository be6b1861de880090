// Checks 3D models before they enter a project: they must hold a shape, and must not point at files of their own.
import { closeSync, fstatSync, lstatSync, openSync, readSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { isObject, listOf } from '../../config/contracts/json-values.ts';

export const MODEL_MIME: Readonly<Record<string, string>> = {
  '.glb': 'model/gltf-binary',
  '.gltf': 'model/gltf+json',
  '.obj': 'model/obj',
  '.stl': 'model/stl',
};

/** The most that is read of a model at once, and so the largest file of a format that is read whole. */
const MAX_MODEL_METADATA_BYTES = 32 * 1024 ** 2;
const READ_BYTES = 1024 ** 2;
/**
 * isGltf throws this and validateOwnedModel knows it again by its message, so both have to use the
 * one constant.
 */
const EXTERNAL = 'asset_owned_import_model_external';
const GLB_MAGIC = 0x46546c67;
const GLB_JSON_CHUNK = 0x4e4f534a;

/**
 * One view of a model in memory or in an open file, so that the checks needn't know which. `read`
 * gives exactly `length` bytes or throws; it never gives fewer.
 */
interface ModelBytes {
  length: number;
  read(offset: number, length: number): Buffer;
}

/** Answers nothing for an extension that is no model's. */
export function validateOwnedModel(
  model: Uint8Array | string,
  extension: string,
  { signal }: { signal?: AbortSignal } = {},
): { mimeType: string } | undefined {
  // Without hasOwn, an inherited name such as 'constructor' would find something in the table.
  const mimeType = Object.hasOwn(MODEL_MIME, extension) ? MODEL_MIME[extension] : undefined;
  if (mimeType === undefined) return undefined;
  try {
    const isValid =
      typeof model === 'string'
        ? withModelFile(model, signal, (bytes) => holdsShape(bytes, extension))
        : holdsShape(bytesOf(model), extension);
    if (isValid) return { mimeType };
  } catch (error) {
    // Callers can tell this one reason from the rest. All else that is thrown, a stop signal
    // included, becomes the invalid code with its cause kept.
    if (error instanceof Error && error.message === EXTERNAL) throw error;
    throw new Error('asset_owned_import_model_invalid', { cause: error });
  }
  throw new Error('asset_owned_import_model_invalid');
}

/** 3D models have no streams that a probe could read: their first bytes tell them. */
export async function inspectModel(file: string) {
  const handle = await open(file, 'r');
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(64), 0, 64, 0);
    const start = buffer.toString('latin1', 0, bytesRead);
    if (start.startsWith('glTF')) return { extension: '.glb', mimeType: 'model/gltf-binary' };
    if (start.trimStart().startsWith('{')) return { extension: '.gltf', mimeType: 'model/gltf+json' };
    throw new Error('generated_media_format_unsupported');
  } finally {
    await handle.close();
  }
}

/**
 * A GLB is read in part, its header and JSON only, so its file may be larger than what is read at
 * once; the others are read whole. Binary STL has to be tried before the decoder, which throws on
 * bytes that aren't UTF-8.
 */
function holdsShape(model: ModelBytes, extension: string): boolean {
  if (extension === '.glb') return isGltf(glbJson(model));
  const bytes = model.read(0, model.length);
  if (extension === '.stl' && isBinaryStl(bytes)) return true;
  const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  if (extension === '.gltf') return isGltf(text);
  return extension === '.obj' ? isObj(text) : isTextStl(text);
}

/**
 * The first 20 bytes are the header of the file and that of its first chunk. The length at 8 must
 * be that of the whole model, and the JSON must fit behind: in a model of 1000 bytes it has 980 at
 * most.
 */
function glbJson(model: ModelBytes): string {
  const header = model.read(0, 20);
  const length = header.readUInt32LE(12);
  const isGlb =
    header.readUInt32LE(0) === GLB_MAGIC &&
    header.readUInt32LE(4) === 2 &&
    header.readUInt32LE(8) === model.length &&
    header.readUInt32LE(16) === GLB_JSON_CHUNK &&
    length <= model.length - 20;
  if (!isGlb) throw new Error('glb_header_invalid');
  return model.read(20, length).toString('utf8');
}

function isGltf(text: string): boolean {
  const gltf: unknown = JSON.parse(text);
  if (!isObject(gltf) || !isObject(gltf.asset) || gltf.asset.version !== '2.0') return false;
  for (const entry of [...listOf(gltf.buffers), ...listOf(gltf.images)]) {
    const uri = isObject(entry) ? entry.uri : undefined;
    // An entry without a URI names no file and passes; a name such as 'scene.bin', or a value that
    // is no text, ends the check.
    if (uri !== undefined && !(typeof uri === 'string' && uri.startsWith('data:'))) throw new Error(EXTERNAL);
  }
  return listOf(gltf.meshes).some((mesh) =>
    listOf(isObject(mesh) && mesh.primitives).some(
      (primitive) =>
        isObject(primitive) && isObject(primitive.attributes) && primitive.attributes.POSITION !== undefined,
    ),
  );
}

function isObj(text: string): boolean {
  let points = 0;
  let hasFace = false;
  for (const line of text.split('\n')) {
    const [name, ...entries] = line.trim().split(/\s+/);
    if (name === 'v' && entries.length >= 3 && entries.slice(0, 3).every(isNumber)) points += 1;
    if (name === 'f' && entries.length >= 3) hasFace = true;
  }
  return points >= 3 && hasFace;
}

const isNumber = (text: string): boolean => text !== '' && Number.isFinite(Number(text));

function isBinaryStl(bytes: Buffer): boolean {
  if (bytes.length < 84) return false;
  const triangles = bytes.readUInt32LE(80);
  // The size must match to the byte: 12 triangles make 84 + 600 = 684. So a text is hardly taken
  // for one.
  return triangles > 0 && bytes.length === 84 + 50 * triangles;
}

function isTextStl(text: string): boolean {
  return (
    /^\s*solid\b/.test(text) &&
    /facet\s+normal/.test(text) &&
    (text.match(/\bvertex\s/g)?.length ?? 0) >= 3 &&
    text.includes('endsolid')
  );
}

function bytesOf(model: Uint8Array): ModelBytes {
  // Offset and length matter, as the array may be a window on a larger buffer. Nothing is copied.
  const buffer = Buffer.from(model.buffer, model.byteOffset, model.byteLength);
  return {
    length: buffer.length,
    read(offset, length) {
      // subarray would shorten a range that is too long without a word.
      if (offset < 0 || length < 0 || offset + length > buffer.length) throw new Error('model_range_invalid');
      return buffer.subarray(offset, offset + length);
    },
  };
}

function withModelFile(
  path: string,
  signal: AbortSignal | undefined,
  check: (model: ModelBytes) => boolean,
): boolean {
  // lstat doesn't follow links, so a link is refused like a folder.
  if (!lstatSync(path).isFile()) throw new Error('model_file_invalid');
  const file = openSync(path, 'r');
  try {
    const size = fstatSync(file).size;
    return check({
      length: size,
      read(offset, length) {
        const isRefused =
          length < 0 || length > MAX_MODEL_METADATA_BYTES || offset < 0 || offset + length > size;
        if (isRefused) throw new Error('model_range_invalid');
        const bytes = Buffer.alloc(length);
        // readSync may give less than it was asked for, so this goes on until the buffer is full.
        // Nothing read means that the file ended before the size that was taken at the start.
        for (let done = 0; done < length; ) {
          signal?.throwIfAborted();
          const count = readSync(file, bytes, done, Math.min(READ_BYTES, length - done), offset + done);
          if (count === 0) throw new Error('model_file_truncated');
          done += count;
        }
        return bytes;
      },
    });
  } finally {
    // `check` must be done when it returns: its model can't be read after this.
    closeSync(file);
  }
}
