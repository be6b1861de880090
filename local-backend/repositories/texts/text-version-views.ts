// A stored version in pieces, and what changed between two of them.
import type { AnchoredTextEdit } from '../../text/anchored-text-edits.ts';
import { planAgentTextDiffEdits } from '../../text/diff-edits.ts';
import { computeLineDiffHunks, type LineDiffHunk, type LineDiffResult } from '../../text/line-diff.ts';
import {
  resolveTextVersionTier,
  TEXT_VERSION_CONTENT_CHUNK_MAX_BYTES,
  TEXT_VERSION_DIFF_CONTEXT_LINES,
  TEXT_VERSION_DIFF_HUNK_LIMIT,
  type TextVersionTier,
} from '../../text/text-versions.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import { readTextDocument, readTextDocumentVersion } from './text-document-storage.ts';

/** `offset` and `length` count UTF-8 bytes. */
export interface TextVersionContentChunk {
  documentId: string;
  version: number;
  content: string;
  /**
   * Where the piece really begins, which can lie after the offset asked for. The next piece starts
   * at `offset` plus `length`.
   */
  offset: number;
  length: number;
  totalBytes: number;
  eof: boolean;
  tier: TextVersionTier;
}

export interface TextVersionDiffHunk {
  oldStart: number;
  oldLines: number;
  newStart: number;
  newLines: number;
  /**
   * A removed line has only `oldLine`, an added one only `newLine`, a context line both.
   */
  lines: { type: 'remove' | 'add' | 'context'; content: string; oldLine?: number; newLine?: number }[];
}

export interface TextVersionDiff extends Omit<LineDiffResult, 'hunks'> {
  documentId: string;
  fromVersion: number;
  toVersion: number;
  hunks: TextVersionDiffHunk[];
  offset: 0;
  /**
   * Follows the larger of the two texts and decides how many context lines and hunks the answer
   * may hold.
   */
  tier: TextVersionTier;
  /** Lead from the first text to the second. Empty when no such list can be made. */
  anchoredEdits: AnchoredTextEdit[];
}

/** A part of a version's text that begins and ends between characters. */
export function readTextDocumentVersionContent(
  db: ProjectDatabase,
  documentId: unknown,
  version: unknown,
  offset: unknown = 0,
  limit: unknown = TEXT_VERSION_CONTENT_CHUNK_MAX_BYTES,
): TextVersionContentChunk | null {
  const record = readTextDocumentVersion(db, documentId, version);
  if (!record) return null;
  const bytes = Buffer.from(record.text);
  // Anything but an integer gives the fallback, even a numeric string; an integer outside the
  // range is moved to its nearest end.
  const within = (value: unknown, fallback: number, max: number) =>
    Math.min(max, Math.max(0, Number.isInteger(value) ? Number(value) : fallback));
  // In UTF-8 the bytes after a character's first have the form 10xxxxxx. The end of the text
  // counts as a boundary, since no byte stands there.
  const isInsideCharacter = (at: number) => at < bytes.length && (bytes[at]! & 0xc0) === 0x80;

  let start = within(offset, 0, bytes.length);
  // Moves forward past the rest of a split character. The end is measured from the moved start, so
  // this does not use up the limit.
  while (isInsideCharacter(start)) start += 1;
  const length = within(limit, TEXT_VERSION_CONTENT_CHUNK_MAX_BYTES, TEXT_VERSION_CONTENT_CHUNK_MAX_BYTES);
  let end = Math.min(bytes.length, start + length);
  // Moves back so that the last character is not cut, which would decode to replacement
  // characters. If the limit is smaller than the first character, `end` falls back to `start`: the
  // piece is empty without being the last, and a caller has to ask for more bytes.
  while (end > start && isInsideCharacter(end)) end -= 1;
  return {
    documentId: record.documentId,
    version: record.version,
    content: bytes.toString('utf8', start, end),
    offset: start,
    length: end - start,
    totalBytes: bytes.length,
    eof: end === bytes.length,
    tier: resolveTextVersionTier(bytes.length),
  };
}

/** Without `toVersion`, the version is compared with the current text. */
export function diffTextDocumentVersions(
  db: ProjectDatabase,
  documentId: unknown,
  fromVersion: unknown,
  toVersion?: unknown,
): TextVersionDiff | null {
  const from = readTextDocumentVersion(db, documentId, fromVersion);
  if (!from) return null;
  const to =
    toVersion === undefined
      ? readTextDocument(db, documentId)
      : readTextDocumentVersion(db, documentId, toVersion);
  if (!to) return null;

  // Measured on the stored texts, before line endings are unified, so a CRLF counts as two bytes.
  const tier = resolveTextVersionTier(Math.max(Buffer.byteLength(from.text), Buffer.byteLength(to.text)));
  // Otherwise a change from CRLF to LF alone would mark its lines as changed.
  const [oldText, newText] = [from.text, to.text].map((text) => text.replaceAll('\r\n', '\n')) as [
    string,
    string,
  ];
  const { hunks, ...counts } = computeLineDiffHunks(oldText, newText, {
    ignoreWhitespace: true,
    coalesceBlankGaps: true,
    contextLines: TEXT_VERSION_DIFF_CONTEXT_LINES[tier],
    maxHunks: TEXT_VERSION_DIFF_HUNK_LIMIT[tier],
  });
  // The hunks come from the unified texts, but the anchored edits are planned on the stored ones,
  // whose line endings are intact.
  return {
    documentId: from.documentId,
    fromVersion: from.version,
    toVersion: to.version,
    hunks: hunks.map(diffHunk),
    offset: 0,
    ...counts,
    tier,
    anchoredEdits: planAgentTextDiffEdits(from.text, to.text)?.edits ?? [],
  };
}

/**
 * Readers of a diff know three types of line, so `retained` lines are shown as context.
 */
const LINE_TYPES = { del: 'remove', add: 'add', context: 'context', retained: 'context' } as const;

function diffHunk({ oldStart, oldCount, newStart, newCount, lines }: LineDiffHunk): TextVersionDiffHunk {
  // The line numbers pass through `numbers` unchanged, so a number that a line lacks stays absent.
  return {
    oldStart,
    oldLines: oldCount,
    newStart,
    newLines: newCount,
    lines: lines.map(({ kind, text, ...numbers }) => ({ type: LINE_TYPES[kind], content: text, ...numbers })),
  };
}
