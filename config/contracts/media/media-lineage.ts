// A small account of where media came from, and whether its bytes are those that were meant. It travels with the media, so it
// names no folder of anybody's machine.
import {
  isFiniteNumber,
  isNonBlank,
  isObject,
  isWrittenDigest,
  type JsonObject,
  textOf,
  withoutAbsent,
} from '../json-values.ts';

/**
 * Counted in UTF-16 units. The cut is made at the end, so a path that is too long loses the tail
 * of its file name.
 */
export const MEDIA_LINEAGE_MAX_TEXT = 192;

export type LineageHashStatus = 'full' | 'size-limit' | 'busy' | 'unavailable' | 'changed';

/**
 * Input, stored and output share this shape; the phase becomes the prefix of each field, as in
 * outputHashStatus.
 */
export interface LineageFingerprint {
  hashStatus: LineageHashStatus;
  sizeBytes?: number;
  detectedFormat?: string;
  sha256?: string;
}

/** What is known of a step; whatever is no plain value of its kind is left out. */
export interface LineageRecord {
  stage: string;
  input?: LineageFingerprint;
  stored?: LineageFingerprint;
  output?: LineageFingerprint;
  /**
   * Callers may write any member here, but only the names that mediaLineageFields asks for reach
   * the result.
   */
  [member: string]: unknown;
}

const TOKENS = [
  'requestId',
  'generationAttemptId',
  'nodeId',
  'sourceNodeId',
  'assetId',
  'source',
  'backend',
  'modelId',
  'errorKind',
  'errorCode',
  'decoderReason',
];
const NUMBERS = ['referenceIndex', 'referenceCount', 'omittedCount', 'durationMs'];
/**
 * Typed as unknown so that any value can be looked up in it. A status added to LineageHashStatus
 * has to be added here too, or it is written as 'unavailable'.
 */
const HASH_STATUSES: readonly unknown[] = ['full', 'size-limit', 'busy', 'unavailable', 'changed'];
/**
 * Text passes whole or not at all: nothing is trimmed or shortened. 'two words' fails because of
 * its blank, and so does text of 129 characters.
 */
export function mediaLineageToken(value: unknown): string | undefined {
  return typeof value === 'string' && /^[A-Za-z0-9_.:-]{1,128}$/.test(value) ? value : undefined;
}

/** Only what lies in the project keeps its folders. */
export function mediaLineagePath(value: unknown): string | undefined {
  if (!isNonBlank(value)) return undefined;
  const text = value.trim();
  // The known schemes have to come before the general test for a scheme below, which would match
  // them as well.
  if (/^data:/i.test(text)) return '<inline>';
  if (/^(?:https?:|blob:|\/\/)/i.test(text)) return '<remote>';
  if (/^asset:/i.test(text)) return '<asset-reference>';
  // A drive such as C:\ looks like a scheme of one letter, so a letter, a colon and a slash of
  // either kind are let through to be handled as a path.
  if (/^[a-z][a-z0-9+.-]*:/i.test(text) && !/^[a-z]:[\\/]/i.test(text)) return '<external-reference>';
  // The query goes first, so that a slash or ".." inside it can't be taken for part of the path.
  // With backslashes turned, the checks below need to know only one separator.
  const path = text.replace(/[?#].*$/s, '').replaceAll('\\', '/');
  // One ".." anywhere is enough, even where the path would end up inside again: the segments are
  // not resolved.
  const isOutside = /^(?:\/|[a-z]:\/)/i.test(path) || path.split('/').includes('..');
  // Only the last segment is kept: 'C:\\Users\\Anna\\a.png' has become 'C:/Users/Anna/a.png' by
  // now and is shown as '<external>/a.png'.
  const shown = isOutside ? `<external>/${path.split('/').at(-1)}` : path;
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is replaced
  return shown.replace(/[\u0000-\u001f\u007f]/g, '_').slice(0, MEDIA_LINEAGE_MAX_TEXT);
}

/**
 * Works on the path as it is shown, so a remote address yields '<remote>' and not the name at its
 * end.
 */
export const mediaLineageFilename = (value: unknown): string | undefined =>
  mediaLineagePath(value)?.split('/').at(-1);

/**
 * Input that is too short needs no check of its length: a missing byte equals no expected one, and
 * subarray stops at the end. Empty input therefore falls through to 'unknown'.
 */
export function mediaLineageFormat(bytes: Uint8Array): string {
  const text = (from: number, length: number) => String.fromCharCode(...bytes.subarray(from, from + length));
  const begins = (...expected: number[]) => expected.every((byte, index) => bytes[index] === byte);
  if (begins(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a)) return 'png';
  if (begins(0xff, 0xd8, 0xff)) return 'jpeg';
  if (['GIF87a', 'GIF89a'].includes(text(0, 6))) return 'gif';
  if (text(0, 4) === 'RIFF' && text(8, 4) === 'WEBP') return 'webp';
  if (text(0, 2) === 'BM') return 'bmp';
  if (begins(0x49, 0x49, 0x2a, 0) || begins(0x4d, 0x4d, 0, 0x2a)) return 'tiff';
  // In this family of containers the first four bytes hold a size, 'ftyp' follows at 4 and the
  // main brand at 8. The list of compatible brands is not read, so a film with the brand 'isom' is
  // 'unknown'.
  if (text(4, 4) !== 'ftyp') return 'unknown';
  const brand = text(8, 4);
  if (['heic', 'heix', 'hevc', 'hevx', 'mif1', 'msf1'].includes(brand)) return 'heif';
  return ['avif', 'avis'].includes(brand) ? 'avif' : 'unknown';
}

/**
 * Each member is checked by itself, and one that fails becomes undefined and is dropped at the
 * end. Only the stage has a substitute, so a record always yields a schema and a stage.
 */
export function mediaLineageFields(record: LineageRecord): JsonObject {
  const tokens = TOKENS.map((name) => [name, mediaLineageToken(record[name])]);
  const numbers = NUMBERS.map((name) => [name, notNegative(record[name])]);
  const mime = textOf(record.declaredMime);
  const fields = {
    schema: 1,
    stage: mediaLineageToken(record.stage) ?? 'unknown',
    ...Object.fromEntries([...tokens, ...numbers]),
    filename: mediaLineageFilename(record.filename),
    path: mediaLineagePath(record.path),
    declaredMime: /^[\w.+-]+\/[\w.+-]{1,80}$/.test(mime) ? mime : undefined,
    bytesMatch: typeof record.bytesMatch === 'boolean' ? record.bytesMatch : undefined,
    ...fingerprintFields('input', record.input),
    ...fingerprintFields('stored', record.stored),
    ...fingerprintFields('output', record.output),
  };
  return withoutAbsent(fields);
}

function fingerprintFields(phase: string, given: LineageFingerprint | undefined): JsonObject {
  if (!isObject(given)) return {};
  const { hashStatus, sizeBytes, detectedFormat, sha256 } = given;
  // With any other status a digest is left out, even a well-formed one.
  const isDigest = hashStatus === 'full' && isWrittenDigest(sha256);
  return {
    [`${phase}HashStatus`]: HASH_STATUSES.includes(hashStatus) ? hashStatus : 'unavailable',
    [`${phase}SizeBytes`]: notNegative(sizeBytes),
    [`${phase}Format`]: mediaLineageToken(detectedFormat),
    [`${phase}Sha256`]: isDigest ? sha256 : undefined,
  };
}

/**
 * Zero is a valid count and stays.
 */
const notNegative = (value: unknown) => (isFiniteNumber(value) && value >= 0 ? value : undefined);
