// Which pictures have crossed to the Codex tool and back, by their digests only: enough to compare them afterwards. Nothing that
// goes wrong here changes anything else.
import { hash } from 'node:crypto';
import { mkdirSync, readFileSync, statSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import {
  AGENT_MEDIA_CONTENT_LIMITS,
  validateAgentMediaContentItems,
} from '../../../config/contracts/agents/media-content.ts';
import {
  hasOnly,
  isCount,
  isDigest,
  isFiniteNumber,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  parsedJson,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { replacePrivateFileSync } from '../../files/atomic-file.ts';
import { CALL_ID, type CarriedMedia, MAX_RESULT_CHARS } from './turn-media.ts';

/**
 * One line of the journal. It holds counts, types, ids and digests, while the words and the
 * picture data themselves stay out. isRow checks the same members on reading, so a change here has
 * to be made there and in MEMBERS too.
 */
export interface MediaTransportRow {
  readonly at: number;
  readonly stage: 'sent' | 'settled';
  readonly callId: string | null;
  readonly inspectionId: string | null;
  readonly contentItemTypes: readonly string[];
  readonly imageCount: number;
  readonly byteCount: number;
  readonly sha256: readonly string[];
}

export interface MediaTransportDiagnostic {
  readonly file: string;
  /** Whether it was written. */
  record(stage: MediaTransportRow['stage'], input: CarriedMedia): boolean;
}

export const MAX_ROWS = 200;
export const MAX_BYTES = 128 * 1024;

/**
 * Cuts the types of a new row and bounds them again in isRow, so that a long list does not make a
 * row that is dropped on the next reading.
 */
const MAX_TYPES = 16;
/** What the longest addresses that are let through hold: a little above 4 MiB. */
const MAX_IMAGE_BYTES = (AGENT_MEDIA_CONTENT_LIMITS.maxTotalChars * 3) / 4;
const TYPES = ['inputText', 'inputImage'];
const UUID = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;
const MEMBERS = [
  'at',
  'stage',
  'callId',
  'inspectionId',
  'contentItemTypes',
  'imageCount',
  'byteCount',
  'sha256',
];

const matching = (value: unknown, form: RegExp) => (isText(value) && form.test(value) ? value : null);

/**
 * Throws when the pictures do not pass validation; record turns that into false, and no row is
 * written. A type outside TYPES is noted as 'unsupported' instead of being copied.
 */
export function mediaTransportSummary({ callId, text, contentItems }: CarriedMedia) {
  const items = listOf(contentItems).map(objectOf);
  const images = validateAgentMediaContentItems(items.filter(({ type }) => type === 'inputImage'));
  // Size and digest are those of the decoded bytes behind the comma of the data URL:
  // "data:image/png;base64,AAAA" counts as 3 bytes.
  const bytes = images.map(({ imageUrl }) =>
    Buffer.from(imageUrl.slice(imageUrl.indexOf(',') + 1), 'base64'),
  );
  // An empty text falls back to the first 'inputText' item, cut to the same length before it is
  // parsed.
  const told = text || textOf(items.find(({ type }) => type === 'inputText')?.text);
  const answer = objectOf(parsedJson(told.slice(0, MAX_RESULT_CHARS)));
  // The id nested under result.data wins over one at the top of the answer. Whatever is not a UUID
  // becomes null below.
  const inspectionId = objectOf(objectOf(answer.result).data).inspectionId ?? answer.inspectionId;
  return {
    callId: matching(callId, CALL_ID),
    inspectionId: matching(inspectionId, UUID),
    contentItemTypes: items
      .slice(0, MAX_TYPES)
      .map(({ type }) => (TYPES.includes(textOf(type)) ? textOf(type) : 'unsupported')),
    imageCount: images.length,
    byteCount: bytes.reduce((sum, { length }) => sum + length, 0),
    sha256: bytes.map((image) => hash('sha256', image)),
  };
}

export function createMediaTransportDiagnostic({
  projectRoot = process.env.QUILLION_PROJECT_ROOT || '.',
}: {
  projectRoot?: string;
} = {}): MediaTransportDiagnostic {
  const folder = join(resolve(projectRoot), '.quillion', 'runtime-diagnostics');
  const file = join(folder, 'agent-media-transport.jsonl');

  function earlierRows(): string[] {
    const { size = 0 } = statSync(file, { throwIfNoEntry: false }) ?? {};
    // A file above the limit is not read at all, so the next record starts the journal anew with a
    // single row.
    if (size === 0 || size > MAX_BYTES) return [];
    const lines = readFileSync(file, 'utf8').split(/\r?\n/).filter(Boolean);
    // Keeps the last 199 lines, which leaves room for the new row. The check comes after the cut:
    // 200 good lines with a bad one behind them leave 198, and 199 rows once the new one is added.
    return lines.slice(1 - MAX_ROWS).filter((line) => isRow(parsedJson(line)));
  }

  return Object.freeze({
    file,
    record(stage, input) {
      try {
        const row: MediaTransportRow = { at: Date.now(), stage, ...mediaTransportSummary(input) };
        const rows = [...earlierRows(), JSON.stringify(row)];
        // The oldest rows go first until the file fits, counted in bytes with the last newline.
        // The new row stays in any case.
        while (rows.length > 1 && Buffer.byteLength(`${rows.join('\n')}\n`) > MAX_BYTES) rows.shift();
        mkdirSync(dirname(file), { recursive: true });
        replacePrivateFileSync(file, `${rows.join('\n')}\n`);
        return true;
      } catch {
        // Validation, reading and writing all end here, so a caller sees a failure as false and
        // its turn goes on.
        return false;
      }
    },
  } satisfies MediaTransportDiagnostic);
}

/**
 * Guards what is carried over from the file: a line that fails is left out of the next write. The
 * number of digests has to equal imageCount, and ids have to be null or well formed.
 */
function isRow(value: unknown): value is JsonObject {
  if (!isObject(value) || !hasOnly(value, MEMBERS)) return false;
  const { at, stage, callId, inspectionId, contentItemTypes: types, imageCount, byteCount, sha256 } = value;
  return (
    isFiniteNumber(at) &&
    (stage === 'sent' || stage === 'settled') &&
    (callId === null || matching(callId, CALL_ID) !== null) &&
    (inspectionId === null || matching(inspectionId, UUID) !== null) &&
    Array.isArray(types) &&
    types.length <= MAX_TYPES &&
    types.every((type) => [...TYPES, 'unsupported'].includes(type)) &&
    isCount(imageCount) &&
    imageCount <= AGENT_MEDIA_CONTENT_LIMITS.maxItems &&
    isCount(byteCount) &&
    byteCount <= MAX_IMAGE_BYTES &&
    Array.isArray(sha256) &&
    sha256.length === imageCount &&
    sha256.every(isDigest)
  );
}
