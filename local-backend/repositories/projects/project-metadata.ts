// A project's first document, its name and its group.
import { resolve } from 'node:path';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import { hasControlCharacter, textOf } from '../../../config/contracts/json-values.ts';
import { MAX_GROUP_NAME_LENGTH } from '../../../config/contracts/limits.ts';
import type { RevisionConflict, StoreWriteResult } from '../../../config/contracts/project-answers.ts';
import { isInside } from '../../files/contained-path.ts';
import { noteArrival } from '../canvases/canvas-history.ts';
import { readSnapshot, requireSnapshot, writeSnapshot } from '../canvases/snapshots.ts';
import { snapshotPayload } from '../canvases/stored-snapshot.ts';
import { requireCanonicalForm } from '../database/canonical-form.ts';
import { savedWrite, Unchanged } from '../database/saved-write.ts';
import { appendLedger } from '../writes/ledger.ts';
import { syncReadModels } from '../writes/read-models.ts';
import { revisionedWrite } from '../writes/revisioned-write.ts';
import type { ProjectStore } from './project-store.ts';

/**
 * In UTF-16 units. The first document's title is cut to this length, while a longer name in an
 * update is refused.
 */
const MAX_NAME_LENGTH = 256;

/**
 * Read from the project_info row, with defaults for what is not set there.
 */
export interface ProjectMetadata {
  displayName: string;
  groupName: string | null;
  createdAt: number;
  /**
   * When the name or group was last written, which is kept apart from the time of the snapshot.
   */
  metadataUpdatedAt: number;
}

export interface BootstrapAnswer {
  projectId: string;
  /**
   * 1 for a document just created, otherwise whatever revision the project has reached.
   */
  revision: number;
  document: CanvasDocument;
  updatedAt: number;
  /** False when the project had its first document already; that one is answered then. */
  created: boolean;
  /**
   * Present only when this call created the document.
   */
  ledgerId?: number;
}

type MetadataAnswer = StoreWriteResult & { title: string; groupName: string | null };

/**
 * Can be repeated: once a snapshot exists, it is returned and the given document is not even
 * checked. Otherwise the snapshot, the project's name, the read models and the ledger entry are
 * written inside one savedWrite, so a failed save leaves no half-made project behind.
 */
export function bootstrap(store: ProjectStore, initialDocument: CanvasDocument): BootstrapAnswer {
  const { projectId } = store;
  const existing = readSnapshot(store);
  if (existing) return { projectId, ...existing, created: false };
  // Checked before the write begins, so a document that is refused touches nothing.
  const document = requireCanonicalForm(store, initialDocument);
  const now = Date.now();
  return savedWrite(store, () => {
    const { db } = store.image;
    db.run(
      'INSERT INTO snapshots (id, revision, document_json, updated_at) VALUES (1, 1, ?, ?)',
      snapshotPayload(store, document),
      now,
    );
    writeSnapshot(store, 1, document, now);
    // Each run of control characters becomes one space, so "a\n\nb" is stored as "a b". A title
    // with nothing left after tidying gives way to the project id.
    db.run(
      'UPDATE project_info SET display_name = ?, group_name = NULL, updated_at = ? WHERE id = 1',
      tidy(textOf(document.title).replace(/\p{Cc}+/gu, ' ')).slice(0, MAX_NAME_LENGTH) || projectId,
      now,
    );
    syncReadModels(store, document, now);
    const ledgerId = appendLedger(store, 1, 'project.created', '创建独立项目库', { schemaVersion: 1 });
    // Answers what was stored, read back within the same write, and not the document passed in.
    return { projectId, ...requireSnapshot(store), created: true, ledgerId };
  });
}

export function projectMetadata(store: ProjectStore): ProjectMetadata {
  const row = store.image.db.get<{
    display_name: string | null;
    group_name: string | null;
    created_at: number | null;
    updated_at: number | null;
  }>('SELECT display_name, group_name, created_at, updated_at FROM project_info WHERE id = 1');
  // An empty display name falls back to the project id just as a missing one does. Without a row
  // the times are 0 and the group is null.
  return {
    displayName: row?.display_name || store.projectId,
    groupName: row?.group_name ?? null,
    createdAt: row?.created_at ?? 0,
    metadataUpdatedAt: row?.updated_at ?? 0,
  };
}

/** Renames a project or moves it to another group; a member that is left out stays as it is. */
export function updateProjectMetadata(
  store: ProjectStore,
  change: { displayName?: unknown; groupName?: unknown; expectedRevision: unknown },
): MetadataAnswer | RevisionConflict {
  // The callback runs against the current revision; an outdated expectedRevision gives a
  // RevisionConflict instead.
  return revisionedWrite(store, change.expectedRevision, ({ current, now }) => {
    const { displayName, groupName } = projectMetadata(store);
    // Only undefined means "leave as it is". A null name tidies to the empty text and is refused
    // below, while a null or empty group takes the project out of its group.
    const title = change.displayName === undefined ? displayName : tidy(change.displayName);
    const group = change.groupName === undefined ? groupName : tidy(change.groupName) || null;
    // Checked after tidying: "a\n" passes as "a" because trimming removes the line break, but
    // "a\nb" throws. A member left out reads as empty and passes.
    for (const name of [change.displayName, change.groupName]) assertProjectDisplayNameSafe(tidy(name));
    if (title === '' || title.length > MAX_NAME_LENGTH) throw new Error('project_name_invalid');
    if (group && group.length > MAX_GROUP_NAME_LENGTH) throw new Error('project_group_invalid');
    // Compared in tidied form, so " x " equals a stored "x". Returning here skips the row update
    // and the ledger entry.
    if (title === displayName && group === groupName) {
      return new Unchanged<MetadataAnswer>({
        ok: true,
        idempotent: true,
        projectId: store.projectId,
        ...current,
        title,
        groupName: group,
      });
    }
    store.image.db.run(
      'UPDATE project_info SET display_name = ?, group_name = ?, updated_at = ? WHERE id = 1',
      title,
      group,
      now,
    );
    noteArrival(store, current.stored.document);
    // A call that gives both a name and a group is logged as a rename; the payload still records
    // the group.
    const isRename = change.displayName !== undefined;
    const groupSummary = group === null ? '移出项目分组' : '移动项目到分组';
    // The title goes into the document as well as into project_info, so that both carry the same
    // name.
    return {
      document: { ...current.document, title, lastModified: now },
      ledger: {
        action: isRename ? 'project.rename' : 'project.group',
        summary: isRename ? '重命名项目' : groupSummary,
        payload: { groupName: group },
      },
      detail: { title, groupName: group },
    };
  });
}

/** Whether a path is one of the project's managed files or, with `includeDescendants`, a folder that holds one. */
export function isManagedWorkspaceTarget(
  store: ProjectStore,
  { target, includeDescendants = false }: { target: string; includeDescendants?: boolean },
): boolean {
  const path = resolve(target);
  // Paths come from two places, asset metadata and blobs, and UNION drops the duplicates. The
  // json_valid filter is needed because SQLite raises an error when it extracts from malformed
  // JSON, which would fail the whole query.
  const managed = store.image.db.all<{ path: unknown }>(
    `SELECT metadata_json ->> '$.artifactPath' AS path FROM assets WHERE json_valid(metadata_json)
     UNION SELECT artifact_path FROM asset_blobs`,
  );
  return managed.some(({ path: file }) => {
    // Metadata without an artifactPath yields null. An empty text must be skipped too, because
    // resolve('') is the current directory.
    if (typeof file !== 'string' || file === '') return false;
    // By containment in both directions, since the letter case of a path counts on some systems only.
    return isInside(path, resolve(file)) && (includeDescendants || isInside(resolve(file), path));
  });
}

/**
 * Returns the text as given, neither trimmed nor normalised. Null and undefined read as the empty
 * text and pass.
 */
export function assertProjectDisplayNameSafe(value: unknown): string {
  const name = String(value ?? '');
  if (hasControlCharacter(name)) throw new Error('project_name_blocked');
  return name;
}

/** Every false value reads as the empty text. */
function tidy(value: unknown): string {
  // NFC makes two spellings of the same accented letter equal, which the comparison with the
  // stored name relies on.
  return String(value || '')
    .normalize('NFC')
    .trim();
}
