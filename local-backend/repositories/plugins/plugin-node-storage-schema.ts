// The tables of the values that plug-ins keep with their nodes.
import type { ProjectDatabase } from '../database/engine.ts';

export function createPluginNodeStorageSchema(db: ProjectDatabase): void {
  // The scope row carries the revision and the entry rows carry the values, so a scope must exist
  // before its entries. SQLite honours the cascade only on a connection that enforces foreign
  // keys. Without a rowid the entries lie in primary key order, so listing one node's keys in
  // order needs no further index or sort.
  db.exec(`
    CREATE TABLE IF NOT EXISTS plugin_node_storage_scopes (
      node_id TEXT PRIMARY KEY,
      plugin_id TEXT NOT NULL,
      revision INTEGER NOT NULL DEFAULT 0 CHECK (revision >= 0),
      updated_at INTEGER NOT NULL CHECK (updated_at >= 0)
    );
    CREATE INDEX IF NOT EXISTS idx_plugin_node_storage_scopes_plugin_id ON plugin_node_storage_scopes (plugin_id);
    CREATE INDEX IF NOT EXISTS idx_plugin_node_storage_scopes_updated_at ON plugin_node_storage_scopes (updated_at);
    CREATE TABLE IF NOT EXISTS plugin_node_storage_entries (
      node_id TEXT NOT NULL REFERENCES plugin_node_storage_scopes (node_id) ON DELETE CASCADE,
      storage_key TEXT NOT NULL,
      value_json TEXT NOT NULL CHECK (json_valid(value_json)),
      value_bytes INTEGER NOT NULL CHECK (value_bytes >= 0),
      updated_at INTEGER NOT NULL CHECK (updated_at >= 0),
      PRIMARY KEY (node_id, storage_key)
    ) WITHOUT ROWID;`);
}
