// Values that plug-ins keep with their nodes: one scope for each node, keyed by node id across all canvases. Runs
// inside the caller's transaction, which is rolled back on every failure.
import { isPluginFile } from '../../../config/canvas-model/kinds/file.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { isDigest } from '../../../config/contracts/json-values.ts';
import type {
  PluginStorageConflict,
  PluginStorageRecord,
  PluginStorageWritten,
} from '../../../config/contracts/plugin-answers.ts';
import { sha256 } from '../../files/catalog-files.ts';
import type { ProjectDatabase } from '../database/engine.ts';

export const COMFYUI_WORKFLOW_DRAFT_STORAGE_KEY = 'comfyui.workflow-draft.v1';
export const PLUGIN_EDITOR_DRAFT_STORAGE_KEY = 'plugin.draft.v1';
/**
 * A scope that holds one of these keys gets the larger total limit, whichever plug-in owns it; see
 * requireRoom.
 */
const DRAFT_KEYS = [COMFYUI_WORKFLOW_DRAFT_STORAGE_KEY, PLUGIN_EDITOR_DRAFT_STORAGE_KEY];

/**
 * One to 160 characters, the first a letter or digit: "plugin.draft.v1" passes, while ".a", "a/b"
 * and an empty key do not.
 */
const STORAGE_KEY = /^[a-zA-Z0-9][a-zA-Z0-9._:-]{0,159}$/;
const KIB = 1024;
const MIB = 1024 * KIB;
/**
 * Sizes are the UTF-8 bytes of the JSON text, so the string "x" counts 3 with its quotes.
 */
const PLUGIN_STORAGE_MAX_VALUE_BYTES = 256 * KIB;
const PLUGIN_EDITOR_DRAFT_MAX_BYTES = 16 * MIB;
const COMFYUI_WORKFLOW_DRAFT_MAX_BYTES = 5 * MIB;
const PLUGIN_STORAGE_MAX_TOTAL_BYTES = MIB;
/**
 * 17 MiB: an editor draft of full size still leaves the ordinary 1 MiB for the node's other
 * values.
 */
const PLUGIN_DRAFT_MAX_TOTAL_BYTES = PLUGIN_EDITOR_DRAFT_MAX_BYTES + MIB;
const PLUGIN_STORAGE_MAX_KEYS = 256;

export interface PluginStorageTarget {
  nodeId: string;
  /** Without "plugin:". */
  pluginId: string;
}

export interface PluginStorageChange {
  key: unknown;
  /**
   * Ignored when deleteKey is true. Otherwise an absent value is stored as null.
   */
  value?: unknown;
  deleteKey?: unknown;
  /**
   * Compared strictly with the scope's number, so the text "3" conflicts with revision 3. A node
   * without values of this plug-in expects 0.
   */
  expectedStorageRevision: unknown;
  /** The digest of the key's JSON text, for a writer who replaces exactly that value. */
  expectedValueSha256?: unknown;
}

export type PluginStorageWriteResult = PluginStorageWritten | PluginStorageConflict;

/** A scope of another plug-in counts as empty. */
export function readPluginStorage(
  db: ProjectDatabase,
  { nodeId, pluginId, key }: PluginStorageTarget & { key?: unknown },
): PluginStorageRecord {
  // Checked before the scope is looked up, so a malformed key throws even where nothing is stored.
  const requested = key === undefined ? undefined : requireKey(key);
  const scope = scopeOf(db, nodeId);
  // A missing scope gives the same answer as a foreign one, and neither has an updatedAt. Revision
  // 0 is what a first writer then has to expect.
  if (scope?.plugin_id !== pluginId) return { nodeId, pluginId, keys: [], revision: 0, totalBytes: 0 };
  const entries = entriesOf(db, nodeId);
  const record = {
    nodeId,
    pluginId,
    keys: entries.map((entry) => entry.key),
    revision: scope.revision,
    totalBytes: totalOf(entries),
    updatedAt: scope.updated_at,
  };
  // A requested key that is not stored leaves `value` out of the record, while a stored null comes
  // back as `value: null`. Callers tell the two apart by undefined.
  const json = requested && storedJson(db, nodeId, requested);
  return json === undefined ? record : { ...record, value: JSON.parse(json) };
}

/** Sets or deletes one key, if the node's values are still those that the writer knows. */
export function writePluginStorage(
  db: ProjectDatabase,
  { nodeId, pluginId, ...change }: PluginStorageTarget & PluginStorageChange,
): PluginStorageWriteResult {
  const key = requireKey(change.key);
  const { deleteKey = false } = change;
  if (typeof deleteKey !== 'boolean') throw new Error('plugin_storage_delete_invalid');
  const current = readPluginStorage(db, { nodeId, pluginId });
  // The key list is empty for a scope of another plug-in, so that plug-in's text is neither
  // compared nor taken for an unchanged value.
  const stored = current.keys.includes(key) ? storedJson(db, nodeId, key) : undefined;
  // Conflicts come before the value is serialized: a stale writer gets the current record even if
  // its value is invalid or too large.
  const error = conflictWith(change, current.revision, stored);
  if (error) return { ok: false, error, current };

  const json = deleteKey ? undefined : jsonOf(change.value);
  // A deletion counts as 0 bytes and so passes the size limit.
  const bytes = Buffer.byteLength(json ?? '');
  if (bytes > maxValueBytes(pluginId, key)) throw new Error('plugin_storage_value_too_large');
  // The answer shows the value as a later read will: { a: undefined } comes back as {}.
  const answer = { ok: true, key, ...(json !== undefined && { value: JSON.parse(json) }) } as const;
  // Equal text means nothing to do, and so does deleting a missing key, where both sides are
  // undefined. The revision stays as it was. Texts are compared, not structures: {"a":1,"b":2} and
  // {"b":2,"a":1} count as a change.
  if (json === stored) return { ...current, ...answer, changed: false, idempotent: true };

  const now = Date.now();
  // The upsert below does not update plugin_id, so a foreign scope has to go first; otherwise the
  // new value would join the other plug-in's entries under its name.
  if (scopeOf(db, nodeId)?.plugin_id !== pluginId) deleteScope(db, nodeId);
  // The scope is written before the entry because the entry refers to it. A foreign or missing
  // scope was read as revision 0, so its first write stores 1. Deletions raise the revision too,
  // and the scope stays when its last key goes.
  db.run(
    `INSERT INTO plugin_node_storage_scopes (node_id, plugin_id, revision, updated_at) VALUES (?, ?, ?, ?)
     ON CONFLICT (node_id) DO UPDATE SET revision = excluded.revision, updated_at = excluded.updated_at`,
    nodeId,
    pluginId,
    current.revision + 1,
    now,
  );
  if (json === undefined) {
    db.run('DELETE FROM plugin_node_storage_entries WHERE node_id = ? AND storage_key = ?', nodeId, key);
  } else {
    db.run(
      `INSERT OR REPLACE INTO plugin_node_storage_entries (node_id, storage_key, value_json, value_bytes, updated_at)
       VALUES (?, ?, ?, ?, ?)`,
      nodeId,
      key,
      json,
      bytes,
      now,
    );
  }
  // The caller rolls back what no longer fits.
  requireRoom(entriesOf(db, nodeId));
  // Read again so that keys, total and revision include this write.
  return { ...readPluginStorage(db, { nodeId, pluginId }), ...answer, changed: true };
}

/** Drops the scopes of nodes that no canvas shows any more, or that another plug-in took over. */
export function reconcilePluginStorageScopes(
  db: ProjectDatabase,
  document: CanvasDocument,
  retainedNodeIds: ReadonlySet<string> = new Set(),
): number {
  const scopes = db.all<{ nodeId: string; pluginId: string }>(
    'SELECT node_id AS nodeId, plugin_id AS pluginId FROM plugin_node_storage_scopes',
  );
  if (scopes.length === 0) return 0;
  const pluginOfNode = new Map(
    document.nodes.filter(isPluginFile).map((node) => [node.id, node.data.pluginId]),
  );
  // A retained id keeps its scope whatever the document says. For a node that is not a plug-in
  // file of this document the map gives undefined, which differs from any stored plugin_id, so its
  // scope is dropped.
  const dropped = scopes.filter(
    ({ nodeId, pluginId }) => !retainedNodeIds.has(nodeId) && pluginOfNode.get(nodeId) !== pluginId,
  );
  for (const { nodeId } of dropped) deleteScope(db, nodeId);
  return dropped.length;
}

/** Gives a clone its own copy of its source's values. False when it has values of this plug-in already. */
export function copyPluginStorageScope(
  db: ProjectDatabase,
  sourceNodeId: string,
  targetNodeId: string,
  pluginId: string,
): boolean {
  if (scopeOf(db, targetNodeId)?.plugin_id === pluginId) return false;
  // Only a scope of another plug-in can be left here. Removing it frees the primary key for the
  // insert below.
  deleteScope(db, targetNodeId);
  const source = scopeOf(db, sourceNodeId);
  const isSamePlugin = source?.plugin_id === pluginId;
  const now = Date.now();
  // The clone gets a scope even if the source has none of this plug-in, then with revision 0 and
  // no entries. A second copy therefore answers false. A real copy keeps the source's revision, so
  // a writer who knew revision 2 there can expect 2 here.
  db.run(
    'INSERT INTO plugin_node_storage_scopes (node_id, plugin_id, revision, updated_at) VALUES (?, ?, ?, ?)',
    targetNodeId,
    pluginId,
    isSamePlugin ? source.revision : 0,
    now,
  );
  if (isSamePlugin) {
    db.run(
      `INSERT INTO plugin_node_storage_entries (node_id, storage_key, value_json, value_bytes, updated_at)
       SELECT ?, storage_key, value_json, value_bytes, ? FROM plugin_node_storage_entries WHERE node_id = ?`,
      targetNodeId,
      now,
      sourceNodeId,
    );
  }
  return true;
}

interface StorageEntry {
  key: string;
  bytes: number;
}

function entriesOf(db: ProjectDatabase, nodeId: string): StorageEntry[] {
  // Sizes come from value_bytes, so totals are counted without loading the values.
  return db.all<StorageEntry>(
    `SELECT storage_key AS key, value_bytes AS bytes FROM plugin_node_storage_entries
     WHERE node_id = ? ORDER BY storage_key`,
    nodeId,
  );
}

function totalOf(entries: readonly StorageEntry[]): number {
  return entries.reduce((sum, { bytes }) => sum + bytes, 0);
}

function storedJson(db: ProjectDatabase, nodeId: string, key: string): string | undefined {
  return db.get<{ value_json: string }>(
    'SELECT value_json FROM plugin_node_storage_entries WHERE node_id = ? AND storage_key = ?',
    nodeId,
    key,
  )?.value_json;
}

function requireKey(key: unknown): string {
  if (typeof key !== 'string' || !STORAGE_KEY.test(key)) throw new Error('plugin_storage_key_invalid');
  return key;
}

function conflictWith(
  { expectedStorageRevision, expectedValueSha256 }: PluginStorageChange,
  revision: number,
  stored: string | undefined,
): PluginStorageConflict['error'] | undefined {
  // The revision is checked first, so a malformed digest throws only once the revision matches.
  if (expectedStorageRevision !== revision) return 'storage_revision_conflict';
  if (expectedValueSha256 === undefined) return undefined;
  if (!isDigest(expectedValueSha256)) throw new Error('plugin_storage_value_hash_invalid');
  // A missing key is hashed as the text null, so the digest of "null" fits both a missing key and
  // a stored null.
  return sha256(stored ?? 'null') === expectedValueSha256 ? undefined : 'storage_value_conflict';
}

/** The value's JSON text. An absent value is null. */
function jsonOf(value: unknown): string {
  let json: string | undefined;
  try {
    // For a function or symbol JSON.stringify returns undefined instead of throwing, and the check
    // below catches that. NaN and Infinity pass, as null.
    json = JSON.stringify(value ?? null);
  } catch {
    // A cycle, or a number that JSON does not know.
  }
  if (json === undefined) throw new Error('plugin_storage_value_invalid');
  return json;
}

/** Checks the limits of a whole scope. */
function requireRoom(entries: readonly StorageEntry[]): void {
  // Runs after the entry was written, so the new key is already counted: the 256th is accepted and
  // the 257th throws.
  if (entries.length > PLUGIN_STORAGE_MAX_KEYS) throw new Error('plugin_storage_too_many_keys');
  const holdsDraft = entries.some(({ key }) => DRAFT_KEYS.includes(key));
  const maxTotal = holdsDraft ? PLUGIN_DRAFT_MAX_TOTAL_BYTES : PLUGIN_STORAGE_MAX_TOTAL_BYTES;
  if (totalOf(entries) > maxTotal) throw new Error('plugin_storage_total_too_large');
}

/**
 * The editor draft key has its 16 MiB for any plug-in, but the workflow draft key has 5 MiB only
 * for comfyui. Another plug-in that uses it gets the ordinary 256 KiB.
 */
function maxValueBytes(pluginId: string, key: string): number {
  if (key === PLUGIN_EDITOR_DRAFT_STORAGE_KEY) return PLUGIN_EDITOR_DRAFT_MAX_BYTES;
  return key === COMFYUI_WORKFLOW_DRAFT_STORAGE_KEY && pluginId === 'comfyui'
    ? COMFYUI_WORKFLOW_DRAFT_MAX_BYTES
    : PLUGIN_STORAGE_MAX_VALUE_BYTES;
}

function scopeOf(db: ProjectDatabase, nodeId: string) {
  return db.get<{ plugin_id: string; revision: number; updated_at: number }>(
    'SELECT plugin_id, revision, updated_at FROM plugin_node_storage_scopes WHERE node_id = ?',
    nodeId,
  );
}

/** The scope's entries go with it, by their foreign key. */
function deleteScope(db: ProjectDatabase, nodeId: string): void {
  db.run('DELETE FROM plugin_node_storage_scopes WHERE node_id = ?', nodeId);
}
