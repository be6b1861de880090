// The files of an asset that was removed for good. They are noted in the same save that forgets the asset and deleted
// after it: a process that dies in between has lost nothing that lives, and the next one finishes the work.
import { rmSync } from 'node:fs';
import { listOf } from '../../../config/contracts/json-values.ts';
import { isOwnFile } from '../assets/own-files.ts';
import { readMeta, writeMeta } from '../database/meta-table.ts';
import type { ProjectStore } from '../projects/project-store.ts';

const KEY = 'removed_asset_files';

export function noteRemovedFiles(store: ProjectStore, paths: readonly string[]): void {
  if (paths.length > 0)
    writeMeta(store.image.db, KEY, JSON.stringify([...new Set([...notedFiles(store), ...paths])]));
}

export function deleteRemovedFiles(store: ProjectStore): void {
  const paths = notedFiles(store);
  if (paths.length === 0) return;
  const { db } = store.image;
  for (const path of paths) {
    // Somebody may have stored something under the same name since then.
    const owner = db.get(
      `SELECT 1 FROM asset_blobs WHERE artifact_path = ?
       UNION ALL SELECT 1 FROM assets WHERE json_valid(metadata_json) AND metadata_json ->> '$.artifactPath' = ?`,
      path,
      path,
    );
    if (!owner && isOwnFile(store, path)) rmSync(path, { force: true });
  }
  // Saved with the next write: until then the files are looked for in vain.
  db.run('DELETE FROM meta WHERE key = ?', KEY);
}

function notedFiles(store: ProjectStore): string[] {
  return listOf(JSON.parse(readMeta(store.image.db, KEY) ?? '[]')) as string[];
}
