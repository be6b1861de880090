// A system does something by itself with files of some names: as soon as their folder is shown, or at a double click. In an archive from
// somebody they would lie among its pictures.
import { existsSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import { textOf } from '../../../config/contracts/json-values.ts';
import { isClicked, READ } from '../../../config/contracts/values/clicked-names.ts';
import { writeFlushedFileSync } from '../../files/atomic-file.ts';
import { DATABASE_NAME, openProjectDatabase } from '../database/database-image.ts';
import type { ProjectDatabase } from '../database/engine.ts';
import { isWrittenHere } from '../projects/own-signature.ts';
import { readImage } from '../relocation/project-images.ts';
import type { ArchiveEntry } from './archive-reader.ts';

/**
 * What the project's user has brought himself stays as it is. `directory` holds the unpacked project, which will lie in `target`.
 */
export function calmForeignFiles(directory: string, target: string, files: readonly ArchiveEntry[]): void {
  const clicked = files.flatMap(({ path, sha256 }) => {
    const name = textOf(path).replaceAll('\\', '/');
    return name.startsWith('assets/') && isClicked(name) ? { name, sha256 } : [];
  });
  if (clicked.length === 0) return;
  const file = join(directory, DATABASE_NAME);
  const db = openProjectDatabase(readImage(file));
  try {
    const own = isWrittenHere(db) ? digestsOf(db) : new Map<string, string>();
    const renamed = new Map<string, string>();
    for (const { name, sha256 } of clicked) {
      const path = join(target, name);
      if (own.get(path) === sha256) continue;
      let calm = name + READ;
      while (existsSync(join(directory, calm))) calm += READ;
      renameSync(join(directory, name), join(directory, calm));
      renamed.set(path, join(target, calm));
    }
    if (renameIn(db, renamed)) writeFlushedFileSync(file, db.serialize(), 'w');
  } finally {
    db.close();
  }
}

const assetsWithFiles = (db: ProjectDatabase) =>
  db.all<{ id: string; path: string; sha256: string }>(
    `SELECT asset_id AS id, metadata_json ->> '$.artifactPath' AS path, lower(metadata_json ->> '$.sha256') AS sha256
     FROM assets WHERE json_valid(metadata_json)`,
  );

const digestsOf = (db: ProjectDatabase): Map<string, string> =>
  new Map(assetsWithFiles(db).map(({ path, sha256 }) => [path, sha256]));

/** Answers whether any of them is known there. */
function renameIn(db: ProjectDatabase, renamed: ReadonlyMap<string, string>): boolean {
  const found = assetsWithFiles(db).filter(({ path }) => renamed.has(path));
  db.transaction(() => {
    for (const { id, path } of found) {
      const next = renamed.get(path)!;
      db.run(
        "UPDATE assets SET metadata_json = json_set(metadata_json, '$.artifactPath', ?) WHERE asset_id = ?",
        next,
        id,
      );
      db.run('UPDATE asset_blobs SET artifact_path = ? WHERE artifact_path = ?', next, path);
    }
  });
  return found.length > 0;
}
