// The texts of text nodes and the history of each. Runs inside the caller's transaction and raises no revision.

import { gunzipSync, gzipSync } from 'node:zlib';
import { IDENTIFIER } from '../../../config/contracts/identifiers.ts';
import type {
  TextDocument,
  TextDocumentVersion,
  TextDocumentVersionRecord,
  TextVersionOrigin,
  VersionLabels,
} from '../../../config/contracts/text-answers.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { errorCode } from '../../files/error-code.ts';
import {
  TEXT_VERSION_MAX_PER_DOCUMENT,
  TEXT_VERSION_MAX_STORED_BYTES_PER_DOCUMENT,
  TEXT_VERSION_NOTE_MAX_CHARS,
  TEXT_VERSION_TITLE_MAX_CHARS,
} from '../../text/text-versions.ts';
import type { ProjectDatabase } from '../database/engine.ts';

/**
 * Counted in UTF-8 bytes, not characters. It bounds what is written and also what is unpacked on
 * reading.
 */
const MAX_TEXT_BYTES = 4 * 1024 * 1024;
const ORIGINS = ['manual', 'agent', 'initial', 'restore'] as const;

/** What a caller sends; every member is checked or brought into its form here. */
export type TextDocumentWrite = Partial<
  Record<
    | 'documentId'
    | 'nodeId'
    | 'text'
    | 'title'
    | 'note'
    | 'noteSource'
    | 'pinned'
    | 'origin'
    | 'restoredFromVersion',
    unknown
  >
>;

/**
 * Text and origin are left out: a version's words and where they came from don't change
 * afterwards.
 */
export type TextVersionPatch = Pick<TextDocumentWrite, 'title' | 'note' | 'noteSource' | 'pinned'>;

/**
 * Null for an unknown document; an id of the wrong form throws.
 */
export function readTextDocument(db: ProjectDatabase, documentId: unknown): TextDocument | null {
  const row = db.get<TextDocument>(
    `SELECT document_id AS documentId, node_id AS nodeId, current_version AS version, content_hash AS contentHash,
       text_content AS text, updated_at AS updatedAt
     FROM text_documents WHERE document_id = ?`,
    requireId(documentId, 'text_document_id_invalid'),
  );
  return row ? { ...row } : null;
}

/** Stores a new version, or answers the current one when the text is the same. */
export function writeTextDocument(
  db: ProjectDatabase,
  input: TextDocumentWrite,
): TextDocument & { idempotent: boolean } {
  const documentId = requireId(input.documentId, 'text_document_id_invalid');
  const nodeId = requireId(input.nodeId, 'text_document_node_id_invalid');
  // As the database will hold it: half a character has no UTF-8 form.
  const text = String(input.text ?? '').toWellFormed();
  const bytes = Buffer.from(text);
  if (bytes.length > MAX_TEXT_BYTES) throw new Error('text_document_too_large');

  const current = readTextDocument(db, documentId);
  // A document stays with the node that it was first written for, so the update below needn't
  // touch node_id.
  if (current && current.nodeId !== nodeId) throw new Error('text_document_node_mismatch');
  const contentHash = sha256(bytes);
  // Only the current text is compared. Writing A, B and A again makes versions 1, 2 and 3, of
  // which 1 and 3 share a body. A title or note sent with an unchanged text is not stored.
  if (current?.contentHash === contentHash) return { ...current, idempotent: true };

  // An unknown origin counts as manual instead of failing the write.
  const origin = ORIGINS.find((known) => known === input.origin) ?? 'manual';
  if (origin === 'initial' && hasInitialVersion(db, documentId))
    throw new Error('text_document_initial_exists');
  // Counted from the document and not from the versions that are left, so numbers of pruned
  // versions below the current one aren't given out again.
  const version = (current?.version ?? 0) + 1;
  const now = Date.now();
  // The document comes before its version, whose foreign key refers to it.
  db.run(
    `INSERT INTO text_documents (document_id, node_id, current_version, content_hash, text_content, updated_at)
     VALUES (?, ?, ?, ?, ?, ?)
     ON CONFLICT (document_id) DO UPDATE SET current_version = excluded.current_version,
       content_hash = excluded.content_hash, text_content = excluded.text_content, updated_at = excluded.updated_at`,
    documentId,
    nodeId,
    version,
    contentHash,
    text,
    now,
  );
  // The body may be there already, from another version or another document with the same text.
  db.run(
    `INSERT OR IGNORE INTO text_content_objects (content_hash, encoding, compressed_content, byte_size, created_at)
     VALUES (?, 'gzip', ?, ?, ?)`,
    contentHash,
    gzipSync(bytes),
    bytes.length,
    now,
  );
  // Only whole numbers above 0 are kept. A string such as '2', a fraction or a negative number is
  // stored as null.
  const restoredFrom = Number.isInteger(input.restoredFromVersion) ? Number(input.restoredFromVersion) : 0;
  // The row's own text stays empty, as the body holds it. Both hash columns get the same value:
  // one identifies the text, the other says that a body exists.
  db.run(
    `INSERT INTO text_document_versions (document_id, version, content_hash, text_content, created_at, object_hash,
       title, note, note_source, pinned, origin, restored_from_version)
     VALUES (?, ?, ?, '', ?, ?, ?, ?, ?, ?, ?, ?)`,
    documentId,
    version,
    contentHash,
    now,
    contentHash,
    trimmed(input.title, TEXT_VERSION_TITLE_MAX_CHARS),
    trimmed(input.note, TEXT_VERSION_NOTE_MAX_CHARS),
    noteSourceOf(input.noteSource),
    input.pinned ? 1 : 0,
    origin,
    restoredFrom > 0 ? restoredFrom : null,
  );
  // Runs after the insert, so the new version counts towards the limits; being current, it can't
  // be removed itself.
  pruneTextDocumentVersions(db, documentId);
  return { documentId, nodeId, version, contentHash, text, updatedAt: now, idempotent: false };
}

/**
 * Stores the text that a step back or forward on the canvas brought. It takes the place of the one that the step before
 * it brought: many steps would push the words that somebody wrote out of the versions. So would an agent that writes between its steps:
 * they count as its own.
 */
export function writeSteppedText(db: ProjectDatabase, input: TextDocumentWrite): void {
  const documentId = requireId(input.documentId, 'text_document_id_invalid');
  // Finds the current version only if a step made it and nobody marked it since. A restore of a
  // chosen version carries that version's number and isn't matched, nor is a version that is
  // pinned, titled or noted.
  const passed = db.get<{ version: number }>(
    `SELECT version FROM text_documents JOIN text_document_versions USING (document_id)
     WHERE document_id = ? AND version = current_version AND origin = 'restore' AND restored_from_version IS NULL
       AND NOT pinned AND title = '' AND note = ''`,
    documentId,
  );
  if (passed) {
    removeTextDocumentVersion(db, documentId, passed.version);
    // Its number goes to the new one: people would look for those that are missing in between.
    db.run(
      'UPDATE text_documents SET current_version = current_version - 1 WHERE document_id = ?',
      documentId,
    );
  }
  // The input is spread last, so an origin that it brings replaces 'restore'. A version stored
  // that way isn't replaced by the next step.
  writeTextDocument(db, { origin: 'restore', ...input });
}

/** The newest version first. */
export function listTextDocumentVersions(db: ProjectDatabase, documentId: unknown): TextDocumentVersion[] {
  // Bodies aren't read here, so a damaged version is still listed.
  const rows = db.all<VersionRow>(
    `SELECT ${VERSION_COLUMNS} FROM text_document_versions WHERE document_id = ? ORDER BY version DESC`,
    requireId(documentId, 'text_document_id_invalid'),
  );
  return rows.map((row) => ({
    version: row.version,
    contentHash: row.content_hash,
    createdAt: row.created_at,
    ...labelsOf(row),
  }));
}

/**
 * Null when there is no such version; throws when its text no longer fits its hash.
 */
export function readTextDocumentVersion(
  db: ProjectDatabase,
  documentId: unknown,
  version: unknown,
): TextDocumentVersionRecord | null {
  const row = readVersionRow(db, documentId, version);
  return row ? recordOf(row) : null;
}

/** Changes what a version is called and whether it is pinned. A member left out stays as it is. */
export function updateTextDocumentVersion(
  db: ProjectDatabase,
  documentId: unknown,
  version: unknown,
  patch: TextVersionPatch,
): (TextDocumentVersionRecord & VersionLabels) | null {
  const row = readVersionRow(db, documentId, version);
  if (!row) return null;
  // Read first: a damaged version can't be updated.
  const record = recordOf(row);
  const { title, note, noteSource, pinned } = patch;
  // Undefined leaves a label alone, while null or an empty text clears it.
  if (title !== undefined) row.title = trimmed(title, TEXT_VERSION_TITLE_MAX_CHARS);
  if (note !== undefined) row.note = trimmed(note, TEXT_VERSION_NOTE_MAX_CHARS);
  if (noteSource !== undefined) row.note_source = noteSourceOf(noteSource);
  if (pinned !== undefined) row.pinned = pinned ? 1 : 0;
  // All four labels are written; those that the patch left out get the value just read.
  db.run(
    `UPDATE text_document_versions SET title = ?, note = ?, note_source = ?, pinned = ?
     WHERE document_id = ? AND version = ?`,
    row.title,
    row.note,
    row.note_source,
    row.pinned,
    row.document_id,
    row.version,
  );
  return { ...record, ...labelsOf(row) };
}

/** Removes a version, and its body when no other version has the same text. */
export function removeTextDocumentVersion(
  db: ProjectDatabase,
  documentId: unknown,
  version: unknown,
): boolean {
  // The hash comes back from the deletion itself, as the row can't be asked for it afterwards.
  const removed = db.get<{ content_hash: string }>(
    'DELETE FROM text_document_versions WHERE document_id = ? AND version = ? RETURNING content_hash',
    requireId(documentId, 'text_document_id_invalid'),
    requireVersion(version),
  );
  if (!removed) return false;
  // The search runs after the deletion, so the removed version doesn't count, and it spans all
  // documents, as bodies are shared between them.
  db.run(
    `DELETE FROM text_content_objects WHERE content_hash = ?1
     AND NOT EXISTS (SELECT 1 FROM text_document_versions WHERE content_hash = ?1)`,
    removed.content_hash,
  );
  return true;
}

/** Keeps a document's history bounded: agents' versions go first, pinned ones and the current one never. */
export function pruneTextDocumentVersions(db: ProjectDatabase, documentId: string): number[] {
  // Sizes are those of the unpacked texts, and a shared body counts for each version that uses it.
  // A text kept in its row counts as 0. The oldest versions come first.
  const versions = db.all<{ version: number; kept: number; origin: string; size: number }>(
    `SELECT version, origin, COALESCE(byte_size, 0) AS size, pinned OR version = current_version AS kept
     FROM text_document_versions JOIN text_documents USING (document_id)
       LEFT JOIN text_content_objects ON text_content_objects.content_hash = object_hash
     WHERE document_id = ? ORDER BY text_document_versions.created_at, version`,
    documentId,
  );
  let count = versions.length;
  let size = versions.reduce((sum, version) => sum + version.size, 0);
  const removed: number[] = [];
  const byAgent = versions.filter(({ origin }) => origin === 'agent');
  const others = versions.filter(({ origin }) => origin !== 'agent');
  // Within each group the oldest goes first. With room for three and versions 1 manual, 2 agent, 3
  // manual and 4 current, version 2 is removed and 1 stays.
  for (const candidate of [...byAgent, ...others]) {
    if (count <= TEXT_VERSION_MAX_PER_DOCUMENT && size <= TEXT_VERSION_MAX_STORED_BYTES_PER_DOCUMENT) break;
    // The last version stays even if it isn't the current one, which may have no row. Kept
    // versions are passed over, so a history with many pins can remain above the limits.
    if (candidate.kept || count === 1) continue;
    removed.push(candidate.version);
    count -= 1;
    size -= candidate.size;
  }
  for (const version of removed) removeTextDocumentVersion(db, documentId, version);
  return removed;
}

/**
 * Two columns carry their table's name because the joined bodies have columns of the same name.
 */
const VERSION_COLUMNS = `document_id, version, text_document_versions.content_hash,
  text_document_versions.created_at, title, note, note_source, pinned, origin, restored_from_version`;

interface VersionRow {
  document_id: string;
  version: number;
  content_hash: string;
  created_at: number;
  title: string;
  note: string;
  note_source: 'manual' | 'ai';
  /**
   * 0 or 1, as SQLite has no boolean; labelsOf turns it into one.
   */
  pinned: number;
  origin: TextVersionOrigin;
  restored_from_version: number | null;
}

/** Null where the version has no body of its own, but its text in its row. */
interface VersionRowWithBody extends VersionRow {
  text_content: string;
  compressed_content: Uint8Array | null;
  byte_size: number | null;
}

function readVersionRow(db: ProjectDatabase, documentId: unknown, version: unknown) {
  // The left join also returns versions without a body, with null in both body columns.
  return db.get<VersionRowWithBody>(
    `SELECT ${VERSION_COLUMNS}, text_content, compressed_content, byte_size
     FROM text_document_versions
       LEFT JOIN text_content_objects ON text_content_objects.content_hash = object_hash AND encoding = 'gzip'
     WHERE document_id = ? AND version = ?`,
    requireId(documentId, 'text_document_id_invalid'),
    requireVersion(version),
  );
}

/**
 * Every text that leaves as a version record passes the hash check here.
 */
function recordOf(row: VersionRowWithBody): TextDocumentVersionRecord {
  const { document_id: documentId, version, content_hash: contentHash, created_at: createdAt } = row;
  return { documentId, version, contentHash, text: verifiedText(row), createdAt };
}

function verifiedText({ text_content: text, compressed_content: body, ...row }: VersionRowWithBody): string {
  if (!body) {
    if (sha256(text) !== row.content_hash) throw new Error('text_document_version_integrity_failed');
    return text;
  }
  // The recorded size limits the unpacking first; length and hash are then compared, since a body
  // may also be shorter than its record or have other bytes.
  const bytes = unpacked(body, Number(row.byte_size));
  if (!bytes || bytes.length !== row.byte_size || sha256(bytes) !== row.content_hash) {
    throw new Error('text_document_object_integrity_failed');
  }
  return bytes.toString();
}

/** Nothing for a body that is larger than its record says, or than any text stored here: it is not unpacked further. */
function unpacked(body: Uint8Array, size: number): Buffer | undefined {
  // Written as a negation so that a size that is not a number is refused too.
  if (!(size <= MAX_TEXT_BYTES)) return undefined;
  try {
    // zlib takes no limit below 1, but an empty text has size 0. A body that yields one byte then
    // gets through here and fails the caller's length check.
    return gunzipSync(body, { maxOutputLength: Math.max(1, size) });
  } catch (error) {
    // Too much output becomes the caller's integrity error; other errors of unpacking are passed
    // on.
    if (errorCode(error) === 'ERR_BUFFER_TOO_LARGE') return undefined;
    throw error;
  }
}

function labelsOf(row: VersionRow): VersionLabels {
  const { title, note, note_source: noteSource, pinned, origin, restored_from_version: restored } = row;
  const labels = { title, note, noteSource, pinned: pinned !== 0, origin };
  // The member is left out, not null, when the version wasn't restored from another.
  return restored === null ? labels : { ...labels, restoredFromVersion: restored };
}

function hasInitialVersion(db: ProjectDatabase, documentId: string): boolean {
  return (
    db.get(
      "SELECT 1 FROM text_document_versions WHERE document_id = ? AND origin = 'initial'",
      documentId,
    ) !== undefined
  );
}

/**
 * The caller picks the error code, which tells a bad document id from a bad node id.
 */
function requireId(value: unknown, code: string): string {
  if (typeof value !== 'string' || !IDENTIFIER.test(value)) throw new Error(code);
  return value;
}

/**
 * Versions start at 1, and a number sent as text is refused, not converted.
 */
function requireVersion(value: unknown): number {
  if (!Number.isInteger(value) || Number(value) < 1) throw new Error('text_document_version_invalid');
  return Number(value);
}

function noteSourceOf(value: unknown): 'manual' | 'ai' {
  return value === 'ai' ? 'ai' : 'manual';
}

/**
 * Trimmed before it is cut, so leading blanks use up no room: with a limit of 4, '  abcdef'
 * becomes 'abcd'. Null and undefined become an empty text.
 */
function trimmed(value: unknown, maxLength: number): string {
  return String(value ?? '')
    .trim()
    .slice(0, maxLength);
}
