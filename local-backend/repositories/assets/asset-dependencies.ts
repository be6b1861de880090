// Which asset was made from which, and in what role.
import {
  isAbsentOr,
  isNonEmptyText,
  isObject,
  type JsonObject,
} from '../../../config/contracts/json-values.ts';
import type { RecordedWrite, RevisionConflict } from '../../../config/contracts/project-answers.ts';
import { requireSnapshot } from '../canvases/snapshots.ts';
import type { ProjectStore } from '../projects/project-store.ts';
import { recordedWrite, revisionConflict } from '../writes/revisioned-write.ts';
import { readAssetRow } from './asset-rows.ts';

export interface AssetDependency {
  id: number;
  child_id: string;
  parent_id: string;
  role: string;
  /**
   * Left out when the dependency has no position; the table then holds -1.
   */
  input_index?: number;
  operation?: string;
  metadata: JsonObject;
  created_at: number;
}

export type NewAssetDependency = Partial<Omit<AssetDependency, 'id' | 'created_at'>> & {
  expectedRevision: number;
};

/**
 * Typed as unknown so that a role from a request can be looked up before it is known to be text.
 */
const ROLES = new Set<unknown>([
  'source',
  'init_image',
  'style',
  'subject',
  'mask',
  'pose',
  'depth',
  'audio_track',
  'subtitle',
  'frame',
  'reference',
]);
const MAX_INPUT_INDEX = 1_000_000;

/**
 * Turns rows back into the public form, oldest id first: an input_index of -1 and an empty or null
 * operation are left out rather than shown, and the metadata text is parsed.
 */
export function listAssetDependencies(store: ProjectStore): AssetDependency[] {
  requireSnapshot(store);
  return store.image.db
    .all<Omit<Required<AssetDependency>, 'metadata'> & { metadata_json: string }>(
      'SELECT * FROM asset_dependencies ORDER BY id',
    )
    .map(({ input_index, operation, metadata_json, created_at, ...row }) => ({
      ...row,
      ...(input_index >= 0 && { input_index }),
      ...(operation && { operation }),
      metadata: JSON.parse(metadata_json) as JsonObject,
      created_at,
    }));
}

export function addAssetDependency(
  store: ProjectStore,
  { expectedRevision, ...dependency }: NewAssetDependency,
): (RecordedWrite & { id: number }) | RevisionConflict {
  // Set inside the write and read after it, because the answer of recordedWrite does not carry the
  // new row's id.
  let id = 0;
  const answer = recordedWrite(store, expectedRevision, ({ now }) => {
    const { child_id: childId, parent_id: parentId, role } = dependency;
    // The default -1 is only for a missing index. The check below looks at the value as it was
    // sent, so a caller who sends -1 is refused, and so is null.
    const { input_index: index = -1, operation, metadata } = dependency;
    const isValid =
      typeof childId === 'string' &&
      typeof parentId === 'string' &&
      childId !== parentId &&
      ROLES.has(role) &&
      (dependency.input_index === undefined ||
        (Number.isInteger(index) && index >= 0 && index <= MAX_INPUT_INDEX)) &&
      isAbsentOr(operation, (value) => typeof value === 'string') &&
      isAbsentOr(metadata, isObject);
    if (!isValid) throw new Error('asset_dependency_invalid');
    const { db } = store.image;
    if (!readAssetRow(db, childId) || !readAssetRow(db, parentId))
      throw new Error('asset_dependency_asset_missing');
    // The same two assets may be linked again in another role or at another index. Storing -1
    // instead of NULL matters here: in SQL NULL = NULL is not true, so two links without an index
    // would not be found equal.
    const same = db.get(
      'SELECT 1 FROM asset_dependencies WHERE child_id = ? AND parent_id = ? AND role = ? AND input_index = ?',
      childId,
      parentId,
      String(role),
      index,
    );
    if (same) throw new Error('asset_dependency_exists');
    db.run(
      `INSERT INTO asset_dependencies (child_id, parent_id, role, input_index, operation, metadata_json, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
      childId,
      parentId,
      String(role),
      index,
      isNonEmptyText(operation) ? operation : null,
      JSON.stringify(metadata ?? {}),
      now,
    );
    // Has to be read right after the insert, since any later insert on this connection would
    // change it.
    id = Number(db.get<{ id: number }>('SELECT last_insert_rowid() AS id')?.id);
    return {
      action: 'asset.dependency.add',
      summary: `添加资产依赖 ${id}`,
      payload: { id, childId, parentId, role },
    };
  });
  return answer.ok ? { ...answer, id } : answer;
}

export type DependencyRemoval =
  | (RecordedWrite & { deleted: true; id: number })
  | { ok: true; projectId: string; revision: number; deleted: false; idempotent: true }
  | RevisionConflict;

/**
 * Checks the revision first, so an outdated caller gets the conflict even with a bad id. Then an
 * impossible id throws, an unknown one answers as already gone, and only an existing row leads to
 * a recorded write.
 */
export function removeAssetDependency(
  store: ProjectStore,
  { id, expectedRevision }: { id: number; expectedRevision: number },
): DependencyRemoval {
  const current = requireSnapshot(store);
  const { revision } = current;
  if (expectedRevision !== revision) return revisionConflict(store, current);
  if (!Number.isInteger(id) || id < 1) throw new Error('asset_dependency_id_invalid');
  const { db } = store.image;
  // Answered before recordedWrite is reached, so that removing nothing neither adds an entry nor
  // moves the revision.
  if (!db.get('SELECT 1 FROM asset_dependencies WHERE id = ?', id)) {
    return { ok: true, projectId: store.projectId, revision, deleted: false, idempotent: true };
  }
  const answer = recordedWrite(store, expectedRevision, () => {
    db.run('DELETE FROM asset_dependencies WHERE id = ?', id);
    return { action: 'asset.dependency.remove', summary: `删除资产依赖 ${id}`, payload: { id } };
  });
  return answer.ok ? { ...answer, deleted: true, id } : answer;
}
