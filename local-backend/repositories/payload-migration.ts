// Moves the large values of an older database into payload files, so that the image stays small.
import type { CanvasDocument } from '../../config/contracts/canvas-document.ts';
import { isObject, type JsonObject } from '../../config/contracts/json-values.ts';
import { canonicalForm, requireCanonicalForm } from './canonical-form.ts';
import { readStoredHistory, type StoredHistoryEntry, writeCanvasHistory } from './canvas-history.ts';
import { readCanvasHistoryRow, writeCanvasHistoryRow } from './canvas-snapshots.ts';
import { readMeta, writeMeta } from './meta-table.ts';
import type { ProjectStore } from './project-store.ts';
import { keepMigrationCopy, readStoredDocument } from './schema-migrations.ts';
import { snapshotPayload } from './stored-snapshot.ts';

/**
 * Both functions below skip a database whose entry reads "2". Only migratePayloadFiles writes it,
 * as the last step of its transaction.
 */
const PAYLOADS_VERSION = 'file_payloads_version';

/** Brings the stored documents of an older database into the form that is written today. */
export function normalizePortableDocuments(store: ProjectStore): void {
  const { db } = store.image;
  if (readMeta(db, PAYLOADS_VERSION) === '2') return;
  const stored = readStoredDocument(store);
  if (stored !== undefined) {
    const document = requireCanonicalForm(store, stored);
    const text = JSON.stringify(document);
    // Compared as text, so a document that is already in today's form causes no write.
    if (text !== JSON.stringify(stored)) db.run('UPDATE snapshots SET document_json = ? WHERE id = 1', text);
  }
  const row = readCanvasHistoryRow(store);
  if (!row) return;
  const [past, future] = [JSON.parse(row.past), JSON.parse(row.future)];
  // A history that isn't a pair of lists is left untouched.
  if (!Array.isArray(past) || !Array.isArray(future)) return;
  const normalized = (entries: StoredHistoryEntry[]) =>
    JSON.stringify(entries.map((entry) => normalizedEntry(store, entry)));
  const [nextPast, nextFuture] = [normalized(past), normalized(future)];
  // Both lists are written together, even if just one of them changed.
  if (nextPast !== row.past || nextFuture !== row.future) writeCanvasHistoryRow(store, nextPast, nextFuture);
}

/** An entry whose scripts are in conflict stays as it is; the step back to it is what refuses. */
function normalizedEntry(store: ProjectStore, entry: StoredHistoryEntry): unknown {
  const original = store.payloadFiles.resolve(entry);
  const { document, scriptMigration } = canonicalForm(store, original);
  // Handing back the same entry keeps its JSON equal to what is stored, so an untouched history
  // isn't rewritten.
  if (scriptMigration.conflicts.length || JSON.stringify(document) === JSON.stringify(original)) return entry;
  // An entry that holds its document inline becomes the new document itself; one that points to a
  // file gets a new reference.
  if (!isObject(entry) || !('filePayload' in entry)) return document;
  // The old reference is dropped and the fields beside it are kept for the new one. The written
  // column is text, so it is parsed again: the whole list is serialized later, and a string in it
  // would be encoded twice.
  const { filePayload: _, ...copied } = entry;
  return JSON.parse(store.documents.write(document, 'canvases/history/objects', copied));
}

export function migratePayloadFiles(
  store: ProjectStore,
  openingBytes: Uint8Array | undefined,
  payloadMigrationNeeded: boolean,
): void {
  // payloadMigrationNeeded forces a run even where the entry reads "2". The row updates and the
  // entry share one transaction, so that the entry can't vouch for rows that weren't moved.
  const { db } = store.image;
  if (readMeta(db, PAYLOADS_VERSION) === '2' && !payloadMigrationNeeded) return;
  // Runs ahead of the transaction, so an error here stops the migration before it has changed a
  // row.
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
    writeCanvasHistory(store, readStoredHistory(store));
    // Reading a column and putting its value again works on the value, whichever way the column
    // held it.
    for (const { id, column } of rowsOf(store, 'ledger', 'id', 'payload_json')) {
      const reference = store.payloadFiles.put(
        store.payloadFiles.read(column),
        'sessions/project/operations/objects',
      );
      db.run('UPDATE ledger SET payload_json = ? WHERE id = ?', reference, id);
    }
    writeMeta(db, PAYLOADS_VERSION, '2');
  });
  // VACUUM can't run inside a transaction. It gives back the space that the moved values took up.
  db.exec('VACUUM');
}

/**
 * The names go into the SQL as they are, so callers may pass only fixed identifiers, never data.
 * The aliases give each table the same row shape.
 */
function rowsOf(store: ProjectStore, table: string, key: string, column: string) {
  return store.image.db.all<{ id: string | number; column: string }>(
    `SELECT ${key} AS id, ${column} AS column FROM ${table}`,
  );
}

/**
 * Key order counts: {"a":1,"b":2} and {"b":2,"a":1} differ. A member that is undefined equals a
 * missing one.
 */
const sameJson = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other);

function moveConversations(store: ProjectStore): void {
  const { payloadFiles, image } = store;
  for (const { id, column } of rowsOf(store, 'agent_conversations', 'conversation_id', 'conversation_json')) {
    const conversation = payloadFiles.readConversation(column);
    const reference = payloadFiles.putConversation(conversation as JsonObject);
    // The new file is read back before the row lets go of the old value. A difference throws,
    // which keeps the migration from being marked as done.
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
    // A run with controllerStorage keeps its column unchanged.
    if (run.controllerStorage) continue;
    const reference = payloadFiles.putRun(run);
    if (!sameJson(payloadFiles.read(reference), run)) throw new Error('project_run_migration_failed');
    image.db.run('UPDATE agent_runs SET run_json = ? WHERE request_id = ?', reference, id);
  }
}

function moveControllerObjects(store: ProjectStore): void {
  const { payloadFiles, image } = store;
  for (const { id, column } of rowsOf(store, 'agent_controller_objects', 'hash', 'payload_json')) {
    // Handled as text and not as a parsed value, so that spacing and key order stay exactly as
    // they were under this hash.
    const text = payloadFiles.readText(column);
    const reference = payloadFiles.putText(text, 'sessions/project/controller-objects');
    if (payloadFiles.readText(reference) !== text) throw new Error('project_controller_migration_failed');
    image.db.run('UPDATE agent_controller_objects SET payload_json = ? WHERE hash = ?', reference, id);
  }
}
