// The files of an asset that was removed for good. They are noted in the same save that forgets the asset and deleted
// after it: a process that dies in between has lost nothing that lives, and the next one finishes the work.
import { rmSync } from 'node:fs';
import { listOf } from '../../../config/contracts/json-values.ts';
import { isOwnFile, isTrashedFile } from '../assets/own-files.ts';
import { readMeta, writeMeta } from '../database/meta-table.ts';
import type { ProjectStore } from '../projects/project-store.ts';

const KEY = 'removed_asset_files';

export function noteRemovedFiles(store: ProjectStore, paths: readonly string[]): void {
  if (paths.length > 0)
    writeMeta(store.image.db, KEY, JSON.stringify([...new Set([...notedFiles(store), ...paths])]));
}

/** A file that another program holds open stays noted: the removal is done all the same, and so is opening a project. */
export function deleteRemovedFiles(store: ProjectStore): void {
  const paths = notedFiles(store);
  if (paths.length === 0) return;
  // Saved with the next write: until then the files that are gone are looked for in vain.
  const left = paths.filter((path) => !deleteUnused(store, path));
  if (left.length < paths.length) writeMeta(store.image.db, KEY, JSON.stringify(left));
}

function deleteUnused(store: ProjectStore, path: string): boolean {
  try {
    // Somebody may have stored something under the same name since then.
    const owner = store.image.db.get(
      `SELECT 1 FROM asset_blobs WHERE artifact_path = ?
       UNION ALL SELECT 1 FROM assets WHERE json_valid(metadata_json) AND metadata_json ->> '$.artifactPath' = ?`,
      path,
      path,
    );
    if (!owner && (isOwnFile(store, path) || isTrashedFile(store, path))) rmSync(path, { force: true });
    return true;
  } catch {
    return false;
  }
}

function notedFiles(store: ProjectStore): string[] {
  return listOf(JSON.parse(readMeta(store.image.db, KEY) ?? '[]')) as string[];
}
