// The tables of a project database. Each is created when it is missing, so an older database gains what it lacks.
import { createAgentControllerSchema } from '../agents/agent-controller-schema.ts';
import { createAssetBlobSchema } from '../assets/asset-rows.ts';
import { createPluginNodeStorageSchema } from '../plugins/plugin-node-storage-schema.ts';
import { createTextDocumentSchema } from '../texts/text-document-schema.ts';
import type { ProjectDatabase } from './engine.ts';
import { META_TABLE } from './meta-table.ts';

/**
 * Holds the SQL for the tables and the two functions that run it. createStoreSchema has to come
 * first: it creates the meta table and the ledger, on which createCanvasSnapshotSchema then builds
 * an index. Some table texts are constants of their own because the migration steps run them too.
 * IF NOT EXISTS makes repeated runs harmless but never alters a table that exists, so a new column
 * needs a migration step as well.
 */
const STORE_TABLES = `
  ${META_TABLE}
  CREATE TABLE IF NOT EXISTS snapshots (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    revision INTEGER NOT NULL,
    document_json TEXT NOT NULL,
    updated_at INTEGER NOT NULL
  );
  CREATE TABLE IF NOT EXISTS assets (
    asset_id TEXT PRIMARY KEY,
    metadata_json TEXT NOT NULL,
    updated_at INTEGER NOT NULL
  );`;

/**
 * input_index uses -1 for "no index" instead of NULL, because SQLite treats NULLs as distinct in a
 * UNIQUE constraint and would let the same dependency in twice. With foreign keys enforced,
 * deleting an asset also deletes its rows here, whether it is child or parent.
 */
export const ASSET_DEPENDENCIES_TABLE = `
  CREATE TABLE IF NOT EXISTS asset_dependencies (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    child_id TEXT NOT NULL REFERENCES assets (asset_id) ON DELETE CASCADE,
    parent_id TEXT NOT NULL REFERENCES assets (asset_id) ON DELETE CASCADE,
    role TEXT NOT NULL,
    input_index INTEGER NOT NULL DEFAULT -1,
    operation TEXT,
    metadata_json TEXT NOT NULL DEFAULT '{}',
    created_at INTEGER NOT NULL,
    UNIQUE (child_id, parent_id, role, input_index)
  );`;

export const PLUGIN_STATES_TABLE = `
  CREATE TABLE IF NOT EXISTS plugin_states (
    plugin_id TEXT PRIMARY KEY,
    enabled INTEGER NOT NULL CHECK (enabled IN (0, 1)),
    updated_at INTEGER NOT NULL
  );`;

/**
 * The CHECK allows a single row, which a migration step inserts. Canvases with rows in
 * canvas_snapshots have their past and future there.
 */
export const CANVAS_HISTORY_TABLE = `
  CREATE TABLE IF NOT EXISTS canvas_history (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    past_json TEXT NOT NULL,
    future_json TEXT NOT NULL
  );`;

export function createStoreSchema(db: ProjectDatabase): void {
  // The order inside the text matters: meta comes first, as the version is inserted at the end.
  // That insert ignores a version already stored, so an older database keeps its number and takes
  // only the steps it lacks.
  db.exec(`${STORE_TABLES}
    ${ASSET_DEPENDENCIES_TABLE}
    CREATE TABLE IF NOT EXISTS generation_tasks (
      task_id TEXT PRIMARY KEY,
      state_json TEXT NOT NULL,
      updated_at INTEGER NOT NULL
    );
    CREATE TABLE IF NOT EXISTS agent_conversations (
      conversation_id TEXT PRIMARY KEY,
      conversation_json TEXT NOT NULL,
      updated_at INTEGER NOT NULL
    );
    CREATE TABLE IF NOT EXISTS agent_runs (
      request_id TEXT PRIMARY KEY,
      run_json TEXT NOT NULL,
      updated_at INTEGER NOT NULL
    );
    ${PLUGIN_STATES_TABLE}
    ${CANVAS_HISTORY_TABLE}
    CREATE TABLE IF NOT EXISTS ledger (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      revision INTEGER NOT NULL,
      action TEXT NOT NULL,
      summary TEXT NOT NULL,
      payload_json TEXT NOT NULL,
      created_at INTEGER NOT NULL
    );
    CREATE TABLE IF NOT EXISTS canvas_previews (
      canvas_id TEXT PRIMARY KEY,
      preview_json TEXT NOT NULL,
      updated_at INTEGER NOT NULL
    );`);
  createPluginNodeStorageSchema(db);
  createAssetBlobSchema(db);
  createTextDocumentSchema(db);
  createAgentControllerSchema(db);
  // A new database starts at the first version and takes every step from there.
  db.run("INSERT OR IGNORE INTO meta (key, value) VALUES ('schema_version', '1')");
}

export function createCanvasSnapshotSchema(db: ProjectDatabase): void {
  // canvas_ledger_scopes assigns each revision to one canvas. The index on canvas and revision
  // lets the highest revision of a canvas be found without going through those of the others.
  db.exec(`
    CREATE TABLE IF NOT EXISTS canvas_ledger_scopes (revision INTEGER PRIMARY KEY, canvas_id TEXT NOT NULL);
    CREATE INDEX IF NOT EXISTS idx_canvas_ledger_scope ON canvas_ledger_scopes (canvas_id, revision);
    -- Every write asks for its canvas's latest entry: without this, each would read the whole ledger.
    CREATE INDEX IF NOT EXISTS idx_ledger_revision ON ledger (revision);
    CREATE TABLE IF NOT EXISTS canvas_snapshots (
      canvas_id TEXT PRIMARY KEY,
      document_json TEXT NOT NULL,
      node_ids_json TEXT NOT NULL,
      past_json TEXT NOT NULL DEFAULT '[]',
      future_json TEXT NOT NULL DEFAULT '[]',
      updated_at INTEGER NOT NULL
    );`);
}
