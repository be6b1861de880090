// Deletes stored contents that nothing names any more, in two steps: a plan, and its confirmation while it still holds.
import type { AssetBlobGcPlan } from '../../../config/contracts/asset-operations.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { sha256 } from '../../files/catalog-files.ts';
import { isInside } from '../../files/contained-path.ts';
import { isOwnFile } from '../assets/own-files.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import { removalOnFullDisk, savedWrite } from '../database/saved-write.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { appendLedger } from '../writes/ledger.ts';
import { filesInUse, gcPathKey } from './media-roots.ts';
import { deleteRemovedFiles, noteRemovedFiles } from './removed-files.ts';

/**
 * The ids in removed are those whose files passed the check for own files; rows without such a
 * file are dropped but not listed.
 */
export interface BlobPurge {
  ok: true;
  projectId: string;
  removed: string[];
  bytes: number;
}

/**
 * Works out what could go and changes nothing. The purge calls it again, so the plan shown to a
 * person and the one carried out follow the same rules.
 */
export function planAssetBlobGc(store: ProjectStore): AssetBlobGcPlan {
  requireSnapshot(store);
  const { db } = store.image;
  // Ids of contents that an asset row points at. Rows with malformed JSON are filtered out, since
  // reading a member of them would fail the whole query.
  const pinned = new Set(
    db
      .all<{ id: unknown }>(
        "SELECT metadata_json ->> '$.blobId' AS id FROM assets WHERE json_valid(metadata_json)",
      )
      .map(({ id }) => id),
  );
  const inUse = filesInUse(store);
  // Contents must be free in both ways, by id and by file: two rows can share one path, and a
  // canvas can name a file without any asset row. The fixed order also matters for the token.
  const candidates = db
    .all<AssetBlobGcPlan['candidates'][number]>(
      `SELECT blob_id AS blobId, sha256, byte_size AS size, artifact_path AS artifactPath, created_at AS createdAt
       FROM asset_blobs ORDER BY created_at, rowid`,
    )
    .filter(({ blobId, artifactPath }) => !pinned.has(blobId) && !inUse.has(gcPathKey(artifactPath)));
  // The token is a digest of the candidates' ids in order. Ids a and b are hashed as ["a","b"], so
  // one more, one fewer or another order gives a different token.
  return {
    projectId: store.projectId,
    candidates,
    count: candidates.length,
    bytes: candidates.reduce((sum, { size }) => sum + size, 0),
    confirmationToken: sha256(JSON.stringify(candidates.map(({ blobId }) => blobId))),
  };
}

/**
 * Both members are unknown because they come from a request and are checked while running.
 */
interface ConfirmedPurge {
  confirm?: unknown;
  confirmationToken?: unknown;
}

export const purgeAssetBlobs = (store: ProjectStore, request: ConfirmedPurge): BlobPurge =>
  removalOnFullDisk(store, () => purge(store, request));

function purge(store: ProjectStore, request: ConfirmedPurge): BlobPurge {
  // The plan is made afresh, so a token from before something changed the candidates no longer
  // fits and nothing is deleted. A truthy confirm is not enough, it has to be true itself.
  const { candidates, bytes, confirmationToken } = planAssetBlobGc(store);
  if (request?.confirm !== true || request.confirmationToken !== confirmationToken) {
    throw failure('asset_blob_gc_confirmation_required');
  }
  const { assetDirectory, projectId } = store;
  // A single path outside the asset folder, or the folder itself, stops the whole purge before any
  // row is deleted.
  if (
    candidates.some(({ artifactPath: path }) => path === assetDirectory || !isInside(assetDirectory, path))
  ) {
    throw new Error('asset_blob_gc_path_invalid');
  }
  // Candidates whose file is not the project's own still lose their row below, but their path is
  // not noted for deletion.
  const found = candidates.filter(({ artifactPath }) => isOwnFile(store, artifactPath));
  const removed = found.map(({ blobId }) => blobId);
  // Rows, noted paths and the ledger entry are saved together. The files follow after the save, so
  // a failed save leaves both rows and files in place.
  savedWrite(store, () => {
    for (const { blobId } of candidates)
      store.image.db.run('DELETE FROM asset_blobs WHERE blob_id = ?', blobId);
    noteRemovedFiles(
      store,
      found.map(({ artifactPath }) => artifactPath),
    );
    // The entry is made under the present revision, as no canvas changes here.
    const { revision } = requireSnapshot(store);
    appendLedger(store, revision, 'asset.blob.gc', `回收 ${removed.length} 个零引用资产版本`, {
      blobIds: removed,
    });
  });
  deleteRemovedFiles(store);
  return { ok: true, projectId, removed, bytes };
}
