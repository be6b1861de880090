// The project database's own settings, one text for each key.
import type { ProjectDatabase } from './engine.ts';

export function readMeta(db: ProjectDatabase, key: string): string | undefined {
  return db.get<{ value: string }>('SELECT value FROM meta WHERE key = ?', key)?.value;
}

export function writeMeta(db: ProjectDatabase, key: string, value: string): void {
  db.run('INSERT OR REPLACE INTO meta (key, value) VALUES (?, ?)', key, value);
}
