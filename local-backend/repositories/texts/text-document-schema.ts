// The tables behind text nodes: current texts, their versions, and the bodies that versions share.
import type { ProjectDatabase } from '../database/engine.ts';

/**
 * Used for a fresh table and for the rebuilt one, so both get the same shape. A version's text is
 * either in text_content or, where object_hash is set, in the shared body.
 */
const VERSION_COLUMNS = `
  id INTEGER PRIMARY KEY AUTOINCREMENT,
  document_id TEXT NOT NULL,
  version INTEGER NOT NULL,
  content_hash TEXT NOT NULL,
  text_content TEXT NOT NULL,
  created_at INTEGER NOT NULL,
  object_hash TEXT,
  title TEXT NOT NULL DEFAULT '',
  note TEXT NOT NULL DEFAULT '',
  note_source TEXT NOT NULL DEFAULT 'manual',
  pinned INTEGER NOT NULL DEFAULT 0,
  origin TEXT NOT NULL DEFAULT 'manual',
  restored_from_version INTEGER,
  UNIQUE (document_id, version),
  FOREIGN KEY (document_id) REFERENCES text_documents (document_id) ON DELETE CASCADE`;

/**
 * SQLite adds a NOT NULL column to a table only with a default. The rebuild copies these columns
 * by name too, so one that is added here must also stand in VERSION_COLUMNS.
 */
const ADDED_COLUMNS = [
  ['object_hash', 'TEXT'],
  ['title', "TEXT NOT NULL DEFAULT ''"],
  ['note', "TEXT NOT NULL DEFAULT ''"],
  ['note_source', "TEXT NOT NULL DEFAULT 'manual'"],
  ['pinned', 'INTEGER NOT NULL DEFAULT 0'],
  ['origin', "TEXT NOT NULL DEFAULT 'manual'"],
  ['restored_from_version', 'INTEGER'],
] as const;

/** Creates the tables, or brings those of an older version up to date. */
export function createTextDocumentSchema(db: ProjectDatabase): void {
  // A table that exists is left as it is, whatever its columns; the steps below bring it up to
  // date.
  db.exec(`
    CREATE TABLE IF NOT EXISTS text_documents (
      document_id TEXT PRIMARY KEY,
      node_id TEXT NOT NULL,
      current_version INTEGER NOT NULL,
      content_hash TEXT NOT NULL,
      text_content TEXT NOT NULL,
      updated_at INTEGER NOT NULL
    );
    CREATE TABLE IF NOT EXISTS text_document_versions (${VERSION_COLUMNS});
    CREATE TABLE IF NOT EXISTS text_content_objects (
      content_hash TEXT PRIMARY KEY,
      encoding TEXT NOT NULL CHECK (encoding IN ('gzip')),
      compressed_content BLOB NOT NULL,
      byte_size INTEGER NOT NULL,
      created_at INTEGER NOT NULL
    );`);
  // The order matters: the next step reads origin and restored_from_version, and the rebuild
  // copies every added column.
  addMissingColumns(db);
  keepOneInitialVersion(db);
  addMissingForeignKey(db);
  // Indexes come last. The rebuild drops the old table along with its indexes, and the unique one
  // can't be created while a document has two initial versions.
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_text_document_versions_created
      ON text_document_versions (document_id, created_at DESC);
    CREATE INDEX IF NOT EXISTS idx_text_document_versions_hash ON text_document_versions (content_hash);
    CREATE UNIQUE INDEX IF NOT EXISTS idx_text_document_one_initial
      ON text_document_versions (document_id) WHERE origin = 'initial';`);
}

function addMissingColumns(db: ProjectDatabase): void {
  const columns = new Set(
    db.all("SELECT name FROM pragma_table_info('text_document_versions')").map((row) => row.name),
  );
  for (const [name, definition] of ADDED_COLUMNS) {
    if (!columns.has(name)) db.exec(`ALTER TABLE text_document_versions ADD COLUMN ${name} ${definition}`);
  }
}

/** The first initial version stays, and what was restored from another one points to it. */
function keepOneInitialVersion(db: ProjectDatabase): void {
  const documents = db.all<{ documentId: string; first: number }>(
    `SELECT document_id AS documentId, MIN(version) AS first FROM text_document_versions
     WHERE origin = 'initial' GROUP BY document_id HAVING COUNT(*) > 1`,
  );
  for (const { documentId, first } of documents) {
    // Must run before the deletion, as it finds the surplus versions by their origin. With 1 and 2
    // both initial, a version 3 restored from 2 now names 1.
    db.run(
      `UPDATE text_document_versions SET restored_from_version = ?1
       WHERE document_id = ?2 AND restored_from_version IN (
         SELECT version FROM text_document_versions WHERE document_id = ?2 AND origin = 'initial')`,
      first,
      documentId,
    );
    db.run(
      "DELETE FROM text_document_versions WHERE document_id = ? AND origin = 'initial' AND version <> ?",
      documentId,
      first,
    );
  }
}

/** SQLite adds no key to a table that exists: the rows move to a new one, without those whose document is gone. */
function addMissingForeignKey(db: ProjectDatabase): void {
  // A key without the cascade doesn't count: versions have to go with their document.
  const key = db.get(
    `SELECT 1 FROM pragma_foreign_key_list('text_document_versions')
     WHERE "table" = 'text_documents' AND on_delete = 'CASCADE'`,
  );
  if (key) return;
  // Named on both sides, because added columns stand at the end of an old table and not where the
  // new one has them.
  const names = `id, document_id, version, content_hash, text_content, created_at,
    ${ADDED_COLUMNS.map(([name]) => name).join()}`;
  // In one transaction, since a stop between DROP and RENAME would leave no version table, and a
  // leftover new table would make the next attempt fail.
  db.transaction(() =>
    db.exec(`
      CREATE TABLE text_document_versions_new (${VERSION_COLUMNS});
      INSERT INTO text_document_versions_new (${names})
        SELECT ${names} FROM text_document_versions
        WHERE document_id IN (SELECT document_id FROM text_documents);
      DROP TABLE text_document_versions;
      ALTER TABLE text_document_versions_new RENAME TO text_document_versions;`),
  );
}
