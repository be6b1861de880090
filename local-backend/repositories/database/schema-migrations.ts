// Brings a database of an older version to the present one, step by step. Every step is whole or did not happen.
import { existsSync, mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { isObject, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { replaceFileSync } from '../../files/atomic-file.ts';
import { registerAssetBlob } from '../assets/asset-rows.ts';
import {
  COMFYUI_WORKFLOW_DRAFT_STORAGE_KEY,
  PLUGIN_EDITOR_DRAFT_STORAGE_KEY,
} from '../plugins/plugin-node-storage.ts';
import { SCHEMA_VERSION } from '../projects/project-sidecar.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import type { ProjectDatabase } from './engine.ts';
import { migrateLegacyScriptNodes } from './legacy-script-migration.ts';
import { readMeta, writeMeta } from './meta-table.ts';
import { ASSET_DEPENDENCIES_TABLE, CANVAS_HISTORY_TABLE, PLUGIN_STATES_TABLE } from './schema.ts';

/**
 * Reads the stored schema version once and applies each step from that version on, every step
 * committing together with the number it leads to. The steps create missing tables, move plug-in
 * drafts, and rewrite the stored document by way of readStoredDocument and writeStoredDocument.
 * They expect the tables of createStoreSchema to be there, since they read snapshots, assets and
 * meta without creating them. Script nodes are migrated after the steps, and the answer tells the
 * caller whether large values still have to move into payload files.
 */
const MAX_DISPLAY_NAME = 256;

/** The steps that are one transaction each; index 0 leads from version 1 to 2. */
const STEPS: readonly ((store: ProjectStore, db: ProjectDatabase) => void)[] = [
  createProjectInfo,
  (_, db) => {
    // plugin_drafts exists only between two steps: the next one empties it into the plug-in
    // storage tables and drops it.
    db.exec(`${PLUGIN_STATES_TABLE}
      CREATE TABLE IF NOT EXISTS plugin_drafts (
        node_id TEXT, plugin_id TEXT, draft_revision INTEGER NOT NULL, base_source_sha256 TEXT,
        draft_json TEXT NOT NULL, updated_at INTEGER NOT NULL, PRIMARY KEY (node_id, plugin_id)
      );`);
  },
  (store, db) => {
    // withPluginNodeNames returns the very same object when it changed nothing, so comparing
    // identity is enough to skip the write. Without a stored row both sides are undefined and
    // nothing is written either.
    const document = readStoredDocument(store);
    const named = isObject(document) ? withPluginNodeNames(document) : document;
    if (named !== document) writeStoredDocument(db, named);
    movePluginDrafts(db);
  },
  (_, db) => db.exec(ASSET_DEPENDENCIES_TABLE),
  (_, db) => registerIndependentAssets(db),
  (_, db) => {
    db.exec(CANVAS_HISTORY_TABLE);
    // The single row has to exist because later code only updates it; OR IGNORE keeps a history
    // that is already there.
    db.run("INSERT OR IGNORE INTO canvas_history (id, past_json, future_json) VALUES (1, '[]', '[]')");
  },
  (store) => {
    // Fills the setting only where it is missing or empty. When the following step runs too,
    // nameProject takes it out again.
    changeSettings(store, (settings) =>
      settings.projectStorageDirectory
        ? settings
        : { ...settings, projectStorageDirectory: store.projectsRoot },
    );
  },
  nameProject,
];

/** To be asked before anything else: a later version may have tables that this one would misread. */
export function requireKnownVersion(db: ProjectDatabase): number {
  // No stored version counts as 1. Text that is no number becomes NaN and is refused by the
  // integer check.
  const stored = Number(readMeta(db, 'schema_version') ?? 1);
  if (!Number.isInteger(stored) || stored < 1) throw new Error('project_schema_version_invalid');
  if (stored > SCHEMA_VERSION) throw new Error('project_schema_version_unsupported');
  return stored;
}

/** Answers whether the database was of a version that kept its large values inline. */
export function migrateSchema(store: ProjectStore): { payloadMigrationNeeded: boolean } {
  const { db } = store.image;
  const stored = requireKnownVersion(db);
  STEPS.forEach((step, index) => {
    // Compared with the version read at the start, not the one just written. With 7 stored, the
    // steps from 1 to 6 are skipped, the one from 7 writes '8' and the one from 8 writes '9'; the
    // line after the loop then makes it '10'.
    const from = index + 1;
    if (stored > from) return;
    db.transaction(() => {
      step(store, db);
      writeMeta(db, 'schema_version', String(from + 1));
    });
  });
  // From 9 to 10 no table changes here. What differs is where large values are kept, which the
  // returned flag leaves to the caller.
  if (stored <= 9) writeMeta(db, 'schema_version', '10');
  if (stored <= 10) migrateLegacyScriptNodes(store);
  // Asked only after the steps, as the oldest databases have no project_info before them. A
  // database from version 1 has just been given this store's id and passes; a later one that
  // belongs to another project is refused.
  const info = store.image.db.get<{ project_id: string }>('SELECT project_id FROM project_info WHERE id = 1');
  if (info && info.project_id !== store.projectId) throw new Error('project_database_identity_mismatch');
  return { payloadMigrationNeeded: stored < 10 };
}

function createProjectInfo(store: ProjectStore, db: ProjectDatabase): void {
  db.exec(`CREATE TABLE IF NOT EXISTS project_info (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    project_id TEXT NOT NULL UNIQUE,
    created_at INTEGER NOT NULL,
    updated_at INTEGER NOT NULL
  );`);
  const row = db.get<{ updated_at: number }>('SELECT updated_at FROM snapshots WHERE id = 1');
  // Prefers the time of the last save, so that repeating the step gives the same row. The clock is
  // used when there is no snapshot or its time is 0.
  const time = row?.updated_at || Date.now();
  db.run(
    'INSERT OR REPLACE INTO project_info (id, project_id, created_at, updated_at) VALUES (1, ?, ?, ?)',
    store.projectId,
    time,
    time,
  );
}

/** Plug-in nodes had no name once; the validator wants one. The same document when none lacks it. */
export function withPluginNodeNames(document: JsonObject): JsonObject {
  if (!Array.isArray(document.nodes)) return document;
  let changed = false;
  const nodes = document.nodes.map((node) => {
    // Anything that is not a file node with an object for its data gives undefined here, and so is
    // returned as it came.
    const data = isObject(node) && node.type === 'file' && isObject(node.data) ? node.data : undefined;
    if (data?.model !== 'plugin' || typeof data.name === 'string') return node;
    changed = true;
    const { title, pluginId } = data;
    // A title of only spaces counts as none, so the plug-in's id becomes the name. A usable title
    // is taken as it is, untrimmed.
    const name = typeof title === 'string' && title.trim() ? title : pluginId;
    return { ...(node as JsonObject), data: { ...data, name } };
  });
  return changed ? { ...document, nodes } : document;
}

interface PluginDraft {
  node_id: string;
  plugin_id: string;
  draft_revision: number;
  base_source_sha256: string | null;
  draft_json: string;
  updated_at: number;
}

function movePluginDrafts(db: ProjectDatabase): void {
  // The table is gone once this step has been done, and createStoreSchema doesn't create it, so
  // its absence means there is nothing to move.
  if (!db.get("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'plugin_drafts'")) return;
  for (const row of db.all<PluginDraft>('SELECT * FROM plugin_drafts')) {
    // Only a leading prefix is cut: 'plugin:comfyui' becomes 'comfyui', which then selects the
    // workflow key below.
    const pluginId = row.plugin_id.replace(/^plugin:/, '');
    const key = pluginId === 'comfyui' ? COMFYUI_WORKFLOW_DRAFT_STORAGE_KEY : PLUGIN_EDITOR_DRAFT_STORAGE_KEY;
    const value = JSON.stringify({
      $schema: 'legacy-plugin-draft.v1',
      draft: JSON.parse(row.draft_json),
      ...(row.base_source_sha256 && { baseSourceSha256: row.base_source_sha256 }),
    });
    db.run(
      'INSERT OR REPLACE INTO plugin_node_storage_scopes (node_id, plugin_id, revision, updated_at) VALUES (?, ?, ?, ?)',
      row.node_id,
      pluginId,
      row.draft_revision,
      row.updated_at,
    );
    // value_bytes is the UTF-8 size, which differs from the string's length: 'é' has length 1 but
    // takes 2 bytes.
    db.run(
      `INSERT OR REPLACE INTO plugin_node_storage_entries (node_id, storage_key, value_json, value_bytes, updated_at)
       VALUES (?, ?, ?, ?, ?)`,
      row.node_id,
      key,
      value,
      Buffer.byteLength(value),
      row.updated_at,
    );
  }
  db.exec('DROP TABLE plugin_drafts');
}

/** Takes no time from the clock: a step that is repeated makes the same image, and so needs no further copy. */
function registerIndependentAssets(db: ProjectDatabase): void {
  // json_valid keeps broken metadata out, since one failing JSON.parse would abort the whole step.
  const rows = db.all<{ id: string; text: string; updatedAt: number }>(
    'SELECT asset_id AS id, metadata_json AS text, updated_at AS updatedAt FROM assets WHERE json_valid(metadata_json)',
  );
  for (const { id, text, updatedAt } of rows) {
    const metadata = JSON.parse(text) as JsonObject;
    if (metadata?.lifecycle !== 'independent') continue;
    const registered = registerAssetBlob(db, metadata, updatedAt);
    if (registered === metadata) continue;
    db.run('UPDATE assets SET metadata_json = ? WHERE asset_id = ?', JSON.stringify(registered), id);
  }
}

function nameProject(store: ProjectStore, db: ProjectDatabase): void {
  // SQLite's ADD COLUMN has no IF NOT EXISTS and fails on a column that is already there, so the
  // present ones are looked up first.
  const present = new Set(
    db.all<{ name: string }>("SELECT name FROM pragma_table_info('project_info')").map((row) => row.name),
  );
  for (const column of ['display_name', 'group_name']) {
    if (!present.has(column)) db.exec(`ALTER TABLE project_info ADD COLUMN ${column} TEXT`);
  }
  db.run('UPDATE project_info SET display_name = ? WHERE id = 1', displayNameOf(store));
  changeSettings(store, ({ projectStorageDirectory: _, ...settings }) => settings);
}

function displayNameOf(store: ProjectStore): string {
  let title: unknown;
  try {
    title = (readStoredDocument(store) as CanvasDocument | undefined)?.title;
  } catch {
    // A canvas that can't be read still leaves the project its id for a name.
  }
  // A title of 300 characters is cut to its first 256. A blank one trims to '' and falls back to
  // the project id below, as does a missing one.
  const name = String(title ?? store.projectId)
    .normalize('NFC')
    .trim()
    .slice(0, MAX_DISPLAY_NAME);
  return name || store.projectId;
}

function changeSettings(store: ProjectStore, change: (settings: JsonObject) => JsonObject): void {
  // A missing row or a stored value that is no object ends here, and settings that come out the
  // same cause no write.
  const document = readStoredDocument(store);
  if (!isObject(document)) return;
  const before = objectOf(document.settings);
  const settings = change(before);
  if (JSON.stringify(settings) === JSON.stringify(before)) return;
  writeStoredDocument(store.image.db, { ...document, settings });
}

/** The active canvas as it is stored, which may be no valid document yet. */
export function readStoredDocument(store: ProjectStore): unknown {
  // Read through payloadFiles because the column holds the document inline or, after the move, a
  // reference to its file. Answers undefined without a row; unparsable text throws.
  const row = store.image.db.get<{ document_json: string }>(
    'SELECT document_json FROM snapshots WHERE id = 1',
  );
  return row && JSON.parse(store.payloadFiles.readText(row.document_json));
}

/** Inline for now: the move into payload files follows. */
function writeStoredDocument(db: ProjectDatabase, document: unknown): void {
  db.run('UPDATE snapshots SET document_json = ? WHERE id = 1', JSON.stringify(document));
}

/** Keeps the file as it was before a migration. The first copy stays, whatever later attempts do. */
export function keepMigrationCopy(store: ProjectStore, name: string, bytes: Uint8Array | undefined): void {
  const folder = join(store.projectDirectory, '.migration', name);
  const copy = join(folder, 'project.sqlite');
  // An existing copy is never overwritten: a second attempt might bring bytes that an earlier one
  // had already changed.
  if (!bytes || existsSync(copy)) return;
  mkdirSync(folder, { recursive: true });
  replaceFileSync(copy, bytes);
}
