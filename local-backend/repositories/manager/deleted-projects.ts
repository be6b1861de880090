// Projects that earlier versions put aside when they were deleted. They can be listed and brought back; nothing is put
// there any more.
import { existsSync, lstatSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { PROJECT_ID } from '../../../config/contracts/identifiers.ts';
import { isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { DeletedProject, ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import { flushNames, renameSyncWithSharingRetry, writeFlushedFileSync } from '../../files/atomic-file.ts';
import type { HoldProject } from './install-project.ts';
import { bootstrappedProject } from './open-project.ts';
import type { ProjectAccess } from './project-access.ts';

/**
 * The receipt lies directly in the deleted project's folder and moves with it, so during a restore
 * it is for a while a file of the live project.
 */
export const DELETION_RECEIPT = '.deleted-project.json';

/**
 * Checks only length and characters: 36 hex digits or hyphens. Neither a dot nor a slash can pass,
 * so a matching id names a direct child of `_deleted`.
 */
const DELETION_ID = /^[0-9a-f-]{36}$/i;

/** The one deleted last comes first. */
export function listDeletedProjects(projectsRoot: string): DeletedProject[] {
  const folder = join(projectsRoot, '_deleted');
  if (!existsSync(folder)) return [];
  // `listed` answers undefined for a folder without a usable receipt. That becomes an empty array,
  // which `flatMap` drops, so one damaged receipt doesn't cost the whole list.
  return readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && DELETION_ID.test(entry.name))
    .flatMap(({ name }) => listed(folder, name) ?? [])
    .sort((a, b) => b.deletedAt - a.deletedAt);
}

/**
 * Moves the folder to the place of the project its receipt names and opens it there. If that
 * fails, the folder goes back under `_deleted` and the error reaches the caller.
 */
export async function restoreDeletedProject(
  access: ProjectAccess,
  hold: HoldProject,
  deletionId: unknown,
): Promise<ProjectSnapshot & { ok: true }> {
  const id = String(deletionId);
  if (!DELETION_ID.test(id)) throw new Error('project_deletion_id_invalid');
  const stored = join(access.projectsRoot, '_deleted', id);
  const receiptPath = join(stored, DELETION_RECEIPT);
  const found = lstatSync(stored, { throwIfNoEntry: false });
  // `lstatSync` doesn't follow links, so a link that bears a deletion id counts as not found.
  if (!found?.isDirectory() || !existsSync(receiptPath)) throw new Error('project_deleted_not_found');
  const receipt: unknown = JSON.parse(readFileSync(receiptPath, 'utf8'));
  if (!isReceipt(receipt, id)) throw new Error('project_deleted_invalid');
  const { projectId } = receipt;
  const directory = access.projectDirectory(projectId);
  const release = await hold(projectId);
  try {
    // Anything under this name counts as taken, even a link that leads nowhere.
    if (lstatSync(directory, { throwIfNoEntry: false })) throw new Error('project_target_exists');
    access.assertNoMaintenance(projectId);
    access.maintenance.add(projectId);
    renameSyncWithSharingRetry(stored, directory);
    try {
      // The receipt goes last: whatever happens before, the project can be put back as it was.
      const project = bootstrappedProject(access.get(projectId, { allowMaintenance: true }));
      rmSync(join(directory, DELETION_RECEIPT));
      flushNames(access.projectsRoot);
      return { ok: true, ...project };
    } catch (error) {
      access.discard(projectId);
      // The receipt may be gone already, for example when `flushNames` throws. Without it the
      // folder could be neither listed nor restored, so it is written again from the parsed copy.
      if (!existsSync(join(directory, DELETION_RECEIPT))) {
        writeFlushedFileSync(join(directory, DELETION_RECEIPT), JSON.stringify(receipt), 'wx');
      }
      renameSync(directory, stored);
      throw error;
    }
  } finally {
    access.maintenance.delete(projectId);
    release();
  }
}

function listed(folder: string, deletionId: string): DeletedProject | undefined {
  try {
    const path = join(folder, deletionId, DELETION_RECEIPT);
    if (!lstatSync(path).isFile()) return undefined;
    const receipt: unknown = JSON.parse(readFileSync(path, 'utf8'));
    if (!isReceipt(receipt, deletionId)) return undefined;
    const { projectId, title, groupName, deletedAt, revision } = receipt;
    // Odd values are replaced, not refused: a missing title becomes the project id, and a missing
    // `deletedAt` gives NaN, then 0, which sorts the entry last.
    return {
      deletionId,
      projectId,
      title: String(title ?? projectId).slice(0, 256),
      groupName: groupName == null ? null : String(groupName).slice(0, 80),
      deletedAt: Number(deletedAt) || 0,
      revision: Number(revision) || 0,
    };
  } catch {
    return undefined;
  }
}

/**
 * The receipt must name the folder it lies in, so one copied into another folder doesn't count.
 * The project id is checked because a path is made from it.
 */
function isReceipt(receipt: unknown, deletionId: string): receipt is JsonObject & { projectId: string } {
  return (
    isObject(receipt) &&
    receipt.format === 'fabrio-deleted-project' &&
    receipt.version === 1 &&
    receipt.deletionId === deletionId &&
    typeof receipt.projectId === 'string' &&
    PROJECT_ID.test(receipt.projectId)
  );
}
