/*
 * Builds a version table in an older form, upgrades it and then uses it through the storage
 * functions. This covers the clean-up of rows, the reading of texts kept in their row, the
 * numbering of new versions and the deletion that follows a document's.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { sha256 } from '../../files/catalog-files.ts';
import { ProjectDatabase } from '../database/engine.ts';
import { createTextDocumentSchema } from './text-document-schema.ts';
import { readTextDocumentVersion, writeTextDocument } from './text-document-storage.ts';

/**
 * The real hash of the text, because reading a version checks one against the other.
 */
const HASH = sha256('old');

test('versions of texts from before titles, pins and shared bodies stay readable', () => {
  const db = new ProjectDatabase();
  createTextDocumentSchema(db);
  // Dropping the table also drops its unique index, which would refuse the second initial version.
  db.exec(`DROP TABLE text_document_versions;
    CREATE TABLE text_document_versions (
      id INTEGER PRIMARY KEY AUTOINCREMENT, document_id TEXT NOT NULL, version INTEGER NOT NULL,
      content_hash TEXT NOT NULL, text_content TEXT NOT NULL, created_at INTEGER NOT NULL,
      origin TEXT NOT NULL DEFAULT 'manual', restored_from_version INTEGER, UNIQUE (document_id, version));
    INSERT INTO text_documents VALUES ('d', 'n', 4, 'other', 'now', 1);
    INSERT INTO text_document_versions
      (document_id, version, content_hash, text_content, created_at, origin, restored_from_version) VALUES
      ('d', 1, '${HASH}', 'old', 1, 'initial', NULL),
      ('d', 2, '${HASH}', 'old', 1, 'initial', NULL),
      ('d', 3, '${HASH}', 'old', 1, 'restore', 2),
      ('gone', 1, '${HASH}', 'old', 1, 'manual', NULL)`);
  createTextDocumentSchema(db);
  // The second run must find nothing left to change.
  createTextDocumentSchema(db);
  assert.deepEqual(
    db
      .all('SELECT document_id, version, restored_from_version FROM text_document_versions')
      .map((row) => Object.values(row)),
    [
      ['d', 1, null],
      ['d', 3, 1],
    ],
  );
  assert.equal(readTextDocumentVersion(db, 'd', 3)?.text, 'old');
  // Numbering goes on from the document's current version 4, not from the highest row, 3.
  assert.equal(writeTextDocument(db, { documentId: 'd', nodeId: 'n', text: 'next' }).version, 5);
  db.run("DELETE FROM text_documents WHERE document_id = 'd'");
  assert.equal(db.get('SELECT 1 FROM text_document_versions'), undefined);
});
