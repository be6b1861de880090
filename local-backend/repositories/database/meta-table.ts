// The project database's own settings, one text for each key.
import type { ProjectDatabase } from './engine.ts';

const FORM = '(key TEXT PRIMARY KEY, value TEXT NOT NULL)';
export const META_TABLE = `CREATE TABLE IF NOT EXISTS meta ${FORM};`;

export function readMeta(db: ProjectDatabase, key: string): string | undefined {
  return db.get<{ value: string }>('SELECT value FROM meta WHERE key = ?', key)?.value;
}

export function writeMeta(db: ProjectDatabase, key: string, value: string): void {
  db.run('INSERT OR REPLACE INTO meta (key, value) VALUES (?, ?)', key, value);
}

/** In a table of somebody else, a key could keep its old text beside the new one, or make a number of it. */
export function bringMetaIntoForm(db: ProjectDatabase): void {
  const parts = db.all("SELECT sql FROM sqlite_master WHERE lower(tbl_name) = 'meta' AND sql <> ''");
  if (parts.length === 1 && parts[0]!.sql === `CREATE TABLE meta ${FORM}`) return;
  db.transaction(() => {
    const kept = db.all('SELECT key, value FROM meta');
    db.exec(`DROP TABLE meta; ${META_TABLE}`);
    for (const { key, value } of kept) writeMeta(db, String(key), String(value));
  });
}
