// Moves the large values of an older database into payload files, so that the image stays small.
import { hash } from 'node:crypto';
import { withCurrentIdentities } from '../../../config/canvas-model/document/node-identity.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { createFilesSync } from '../../files/file-batch.ts';
import { OBJECTS_FOLDER } from '../agents/controllers/controller-objects.ts';
import { snapshotPayload } from '../canvases/stored-snapshot.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { canonicalForm, requireCanonicalForm } from './canonical-form.ts';
import { readMeta, writeMeta } from './meta-table.ts';
import { STEPS_FOLDER } from './packed-steps.ts';
import { isPayloadReference } from './payload-files.ts';
import { keepMigrationCopy, readStoredDocument } from './schema-migrations.ts';

/**
 * Two passes over a project database share one mark in its meta table. normalizePortableDocuments
 * rewrites the stored document and the history entries into canonical form, but does not set the
 * mark. migratePayloadFiles puts the large values into payload files, leaves references in their
 * rows and sets the mark to '2' in the same transaction. Normalizing therefore has to come first:
 * once the mark is '2' it returns at once. The move functions open no transaction of their own and
 * rely on the one around them, so an error in any of them undoes the row changes of all.
 */
const PAYLOADS_VERSION = 'file_payloads_version';

/** Brings the stored documents of an older database into the form that is written today. */
export function normalizePortableDocuments(store: ProjectStore): void {
  const { db } = store.image;
  if (readMeta(db, PAYLOADS_VERSION) === '2') return;
  const stored = readStoredDocument(store);
  if (stored !== undefined) {
    const document = requireCanonicalForm(store, withCurrentIdentities(stored as JsonObject));
    const text = JSON.stringify(document);
    // Compared as text, so a different key order alone also counts as a change. The document goes
    // in inline here; migratePayloadFiles turns it into a reference.
    if (text !== JSON.stringify(stored)) db.run('UPDATE snapshots SET document_json = ? WHERE id = 1', text);
  }
  changeHistoryEntries(store, (entry) => normalizedEntry(store, entry));
}

/** An entry whose scripts are in conflict stays as it is; the step back to it is what refuses. */
function normalizedEntry(store: ProjectStore, entry: unknown): unknown {
  const original = store.payloadFiles.resolve(entry);
  const { document, scriptMigration } = canonicalForm(store, withCurrentIdentities(original as JsonObject));
  // Gives back the entry itself and not the resolved original, so an unchanged reference stays a
  // reference and is not spread out inline again.
  if (scriptMigration.conflicts.length || JSON.stringify(document) === JSON.stringify(original)) return entry;
  // The form of the entry is kept: a reference is replaced by a new reference that is handed the
  // old one's fields, while an inline entry stays inline until the move.
  return isPayloadReference(entry) ? historyReference(store, document, entry) : document;
}

/** Not validated: a step back that no longer works must not keep the whole project from opening. */
function historyReference(store: ProjectStore, document: unknown, copiedFields?: JsonObject): unknown {
  // put answers JSON text. It is parsed because the whole list of entries is stringified later;
  // left as text, the reference would end up as a quoted string inside the array.
  return JSON.parse(store.payloadFiles.put(document, STEPS_FOLDER, copiedFields));
}

/** The history of the one canvas that a database of this age has; the canvases' own rows come later. */
function changeHistoryEntries(store: ProjectStore, change: (entry: unknown) => unknown): void {
  const { db } = store.image;
  const row = db.get<{ past: string; future: string }>(
    'SELECT past_json AS past, future_json AS future FROM canvas_history WHERE id = 1',
  );
  // A missing row yields 'null' for both lists, which parses to null and ends the work at the next
  // check. Nothing is inserted then.
  const [past, future] = [JSON.parse(row?.past ?? 'null'), JSON.parse(row?.future ?? 'null')];
  if (!Array.isArray(past) || !Array.isArray(future)) return;
  db.run(
    'UPDATE canvas_history SET past_json = ?, future_json = ? WHERE id = 1',
    JSON.stringify(past.map(change)),
    JSON.stringify(future.map(change)),
  );
}

export function migratePayloadFiles(
  store: ProjectStore,
  openingBytes: Uint8Array | undefined,
  payloadMigrationNeeded: boolean,
): void {
  const { db } = store.image;
  // The flag from migrateSchema overrides the mark: a database whose schema version was below 10
  // is moved even when the mark already reads '2'.
  if (readMeta(db, PAYLOADS_VERSION) === '2' && !payloadMigrationNeeded) return;
  // Has to precede the transaction, so that the bytes from before the move are on disk before any
  // row changes.
  keepMigrationCopy(store, 'file-payloads-v1', openingBytes);
  db.transaction(() => {
    moveConversations(store);
    moveRuns(store);
    moveControllerObjects(store);
    const document = readStoredDocument(store);
    if (document !== undefined) {
      const reference = snapshotPayload(store, document as CanvasDocument);
      db.run('UPDATE snapshots SET document_json = ? WHERE id = 1', reference);
    }
    // Entries that are references already pass through untouched, so a list that mixes inline
    // documents and references is handled in one go.
    changeHistoryEntries(store, (entry) =>
      isPayloadReference(entry) ? entry : historyReference(store, entry),
    );
    moveLedgerPayloads(store);
    writeMeta(db, PAYLOADS_VERSION, '2');
  });
  // SQLite refuses VACUUM inside a transaction, so it comes after the commit. It rebuilds the
  // database without the pages that the inline values used to fill.
  db.exec('VACUUM');
}

/**
 * Table and column names can't be bound as SQL parameters and are put into the text, so pass only
 * literals, as the callers here do. In the result, `column` is the content of the cell, not its
 * name.
 */
function rowsOf(store: ProjectStore, table: string, key: string, column: string) {
  return store.image.db.all<{ id: string | number; column: string }>(
    `SELECT ${key} AS id, ${column} AS column FROM ${table}`,
  );
}

const sameJson = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other);

function moveConversations(store: ProjectStore): void {
  const { payloadFiles, image } = store;
  for (const { id, column } of rowsOf(store, 'agent_conversations', 'conversation_id', 'conversation_json')) {
    const conversation = payloadFiles.readConversation(column);
    const reference = payloadFiles.putConversation(conversation as JsonObject);
    // Reads the new file back before the row gives up its inline value. A difference throws, and
    // the surrounding transaction restores the rows.
    if (!sameJson(payloadFiles.readConversation(reference), conversation)) {
      throw new Error('project_conversation_migration_failed');
    }
    image.db.run(
      'UPDATE agent_conversations SET conversation_json = ? WHERE conversation_id = ?',
      reference,
      id,
    );
  }
}

function moveRuns(store: ProjectStore): void {
  const { payloadFiles, image } = store;
  for (const { id, column } of rowsOf(store, 'agent_runs', 'request_id', 'run_json')) {
    const run = payloadFiles.read(column) as JsonObject;
    // Runs with controllerStorage set keep their row exactly as it is.
    if (run.controllerStorage) continue;
    const reference = payloadFiles.putRun(run);
    if (!sameJson(payloadFiles.read(reference), run)) throw new Error('project_run_migration_failed');
    image.db.run('UPDATE agent_runs SET run_json = ? WHERE request_id = ?', reference, id);
  }
}

function moveControllerObjects(store: ProjectStore): void {
  const { payloadFiles, image } = store;
  for (const { id, column } of rowsOf(store, 'agent_controller_objects', 'hash', 'payload_json')) {
    // Handled as plain text, never parsed, so the comparison below is exact to the character.
    const text = payloadFiles.readText(column);
    const reference = payloadFiles.putText(text, OBJECTS_FOLDER);
    if (payloadFiles.readText(reference) !== text) throw new Error('project_controller_migration_failed');
    image.db.run('UPDATE agent_controller_objects SET payload_json = ? WHERE hash = ?', reference, id);
  }
}

/** A ledger has an entry for every edit ever made, so its files are written together: the disk is waited for once. */
function moveLedgerPayloads({ payloadFiles, image }: ProjectStore): void {
  const folder = 'sessions/project/operations/objects';
  const rows = image.db.all<{ id: number; column: string }>('SELECT id, payload_json AS column FROM ledger');
  // Each payload is read and stringified anew, and this one text serves for the file name, the
  // file and the reference. The map is keyed by a path made from the text's SHA-256, so ten
  // entries with the same payload give one file to write, while the loop below still updates ten
  // rows.
  const payloads = rows.map(({ id, column }) => ({ id, text: JSON.stringify(payloadFiles.read(column)) }));
  createFilesSync(
    new Map(
      payloads.map(({ text }) => [payloadFiles.target(`${folder}/${hash('sha256', text)}.json`), text]),
    ),
  );
  for (const { id, text } of payloads) {
    image.db.run('UPDATE ledger SET payload_json = ? WHERE id = ?', payloadFiles.putText(text, folder), id);
  }
}
