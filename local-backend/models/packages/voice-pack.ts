// The voices of a pack, read from the names of its entries: no array is loaded, however large the pack is.
import { open, stat } from 'node:fs/promises';
import { dirname, isAbsolute, join, posix } from 'node:path';
import { failure } from '../../../config/contracts/failure.ts';
import { type JsonObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { unlessMissing } from '../../files/optional-file.ts';

/** As the application's speech configuration declares them. */
export interface VoicePackRules {
  readonly modelFilePattern: string;
  readonly fileName: string;
  readonly prefixes?: readonly (JsonObject & { readonly value: string })[];
  readonly generationAvailable?: boolean;
  readonly runtimeVerified?: boolean;
  readonly referenceAudio?: boolean;
  readonly message?: string;
}

/**
 * The little-endian signatures of the ZIP format, which an npz file is: the record that ends the
 * archive, and the header of one entry in its central directory.
 */
const END = 0x06054b50;
const HEADER = 0x02014b50;
const END_BYTES = 22;
const HEADER_BYTES = 46;
/**
 * The comment's length is a 16-bit field, so the end record starts at most 22 + 65,535 = 65,557
 * bytes before the end of the file.
 */
const MAX_COMMENT = 65_535;
const MAX_PACK = 512 * 1024 ** 2;
const MAX_DIRECTORY = 128 * 1024;
const MAX_VOICES = 256;
/**
 * `af_sky.npy` gives `af_sky`. A name with a folder, a capital or another ending gives no match,
 * and one such entry refuses the whole pack.
 */
const VOICE = /^([a-z]{2}_[a-z0-9_]{1,100})\.npy$/;

function ensure(holds: unknown): asserts holds {
  if (!holds) throw failure('KOKORO_VOICE_PACK_INVALID');
}

export async function npzVoiceIds(file: string): Promise<string[]> {
  const handle = await open(file, 'r');
  try {
    const { size } = await handle.stat();
    ensure(size >= END_BYTES && size <= MAX_PACK);
    const tail = Buffer.alloc(Math.min(size, END_BYTES + MAX_COMMENT));
    await handle.read(tail, 0, tail.length, size - tail.length);
    const end = endRecord(tail);
    const count = tail.readUInt16LE(end + 10);
    const directoryBytes = tail.readUInt32LE(end + 12);
    const offset = tail.readUInt32LE(end + 16);
    // Only an archive on a single disk passes, with its directory ending exactly where the end
    // record starts. For a file of 100,000 bytes without a comment, the tail holds 65,557 and
    // `end` is 65,535, so offset and length must add up to 99,978. The limit on `directoryBytes`
    // also has to hold before the buffer below is allocated.
    ensure(
      tail.readUInt16LE(end + 4) === 0 &&
        tail.readUInt16LE(end + 6) === 0 &&
        count >= 1 &&
        count <= MAX_VOICES &&
        count === tail.readUInt16LE(end + 8) &&
        directoryBytes <= MAX_DIRECTORY &&
        offset + directoryBytes === size - tail.length + end,
    );
    const directory = Buffer.alloc(directoryBytes);
    await handle.read(directory, 0, directoryBytes, offset);
    return voicesOf(directory, count);
  } finally {
    await handle.close();
  }
}

/**
 * Searches backwards, since a comment may follow the record. The signature could also turn up
 * inside that comment, so a hit counts only if its own comment length reaches the end exactly: in
 * a tail of 100 bytes with a comment of 10, position 68 fits, as 68 + 22 + 10 = 100.
 */
function endRecord(tail: Buffer): number {
  for (let position = tail.length - END_BYTES; position >= 0; position -= 1) {
    const isEnd = tail.readUInt32LE(position) === END;
    if (isEnd && position + END_BYTES + tail.readUInt16LE(position + 20) === tail.length) return position;
  }
  throw failure('KOKORO_VOICE_PACK_INVALID');
}

function voicesOf(directory: Buffer, count: number): string[] {
  const ids: string[] = [];
  let position = 0;
  for (let index = 0; index < count; index += 1) {
    // The length is tested first, because reading past the buffer would throw a RangeError instead
    // of the pack's own failure.
    ensure(position + HEADER_BYTES <= directory.length && directory.readUInt32LE(position) === HEADER);
    const isEncrypted = (directory.readUInt16LE(position + 8) & 1) === 1;
    const method = directory.readUInt16LE(position + 10);
    // Entries must be stored (0) or deflated (8), and not empty once unpacked.
    ensure(!isEncrypted && (method === 0 || method === 8) && directory.readUInt32LE(position + 24) > 0);
    const nameEnd = position + HEADER_BYTES + directory.readUInt16LE(position + 28);
    // The name is followed by an extra field and a comment of varying length, so the next header
    // is found only by adding up all three.
    const next = nameEnd + directory.readUInt16LE(position + 30) + directory.readUInt16LE(position + 32);
    ensure(next <= directory.length);
    const id = VOICE.exec(directory.toString('utf8', position + HEADER_BYTES, nameEnd))?.[1];
    ensure(id !== undefined && !ids.includes(id));
    ids.push(id);
    position = next;
  }
  // Bytes left over mean that the directory holds more than the count declares.
  ensure(position === directory.length);
  return ids;
}

/** The pack that belongs to a model file; nothing for a file of another kind. */
export function voicePackName(rules: VoicePackRules | undefined, modelFile: string): string | undefined {
  const match = rules && new RegExp(rules.modelFilePattern, 'i').exec(modelFile);
  // The replacements are functions so that a `$` in the captured text is inserted as it stands. A
  // group that took no part in the match becomes an empty text.
  return match
    ? rules.fileName.replace('{version}', () => match[1] ?? '').replace('{suffix}', () => match[2] ?? '')
    : undefined;
}

/** Nothing for a model of another family, or without its pack. */
export async function readKokoroVoicePack(inspection: unknown, rules: VoicePackRules | undefined) {
  const { compatibility, model } = objectOf(inspection);
  const path = textOf(objectOf(model).filePath);
  if (objectOf(compatibility).familyId !== 'kokoro-onnx' || !isAbsolute(path) || !rules) return undefined;
  const name = voicePackName(rules, posix.basename(path.replaceAll('\\', '/')));
  // A model file that isn't there rejects here, while a pack that isn't there ends in undefined
  // below.
  if (name === undefined || !(await stat(path)).isFile()) return undefined;
  const pack = join(dirname(path), name);
  const found = await stat(pack).catch(unlessMissing);
  if (!found?.isFile()) return undefined;
  const prefixes = listOf(rules.prefixes).map(objectOf);
  const voices = (await npzVoiceIds(pack)).map((id) => {
    // The first prefix that fits wins, so a longer one must be listed before a shorter one that it
    // begins with. A voice without a fitting prefix is still listed, but without language, accent
    // and gender.
    const facts = prefixes.find(({ value }) => id.startsWith(textOf(value)));
    const { language, accent, gender } = facts ?? {};
    return { id, name: id, kind: 'builtin' as const, ...(facts && { language, accent, gender }) };
  });
  const { generationAvailable, runtimeVerified, referenceAudio, message } = rules;
  return {
    voices,
    source: 'installed-voice-pack-index' as const,
    generationAvailable,
    runtimeVerified,
    referenceAudio,
    message,
  };
}
