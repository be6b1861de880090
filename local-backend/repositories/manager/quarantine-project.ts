// Moves a project that can't be opened out of the list, whole and unchanged. Nothing reads it there but its user.
import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { ProjectQuarantined } from '../../../config/contracts/project-answers.ts';
import {
  discardFile,
  flushNames,
  renameSyncWithSharingRetry,
  writeFlushedFileSync,
} from '../../files/atomic-file.ts';
import { openOwnProjects } from '../projects/own-projects.ts';
import type { ProjectAccess } from './project-access.ts';

const QUARANTINE_ROOT_SEGMENT = '_quarantine';
const QUARANTINE_RECEIPT = '.quarantined-project.json';
/** What lies in the project itself. A full disk or a missing right passes, and must move nothing. */
const QUARANTINE_REASONS: ReadonlySet<string> = new Set([
  'project_database_corrupt',
  'project_database_integrity_failed',
  'project_database_schema_missing',
  'project_schema_version_unsupported',
  'project_schema_version_invalid',
  'project_database_identity_mismatch',
  'project_document_graph_invalid',
  'project_not_bootstrapped',
]);

/** The caller holds the project's lock. */
export function quarantineProject(access: ProjectAccess, projectId: string): ProjectQuarantined {
  // Has to come before the mark is set below. The finally block takes the mark away again, so a
  // call that got past a mark already there would end somebody else's maintenance.
  access.assertNoMaintenance(projectId);
  if (!access.projectExists(projectId)) throw new Error('project_not_found');
  // Found out while nothing has been touched yet. A project that opens, or fails for a reason
  // outside the set, throws here and leaves its folder as it was.
  const reason = openingFailure(access, projectId);
  access.maintenance.add(projectId);
  try {
    access.discard(projectId);
    const quarantineId = randomUUID();
    const receipt = {
      format: 'fabrio-quarantined-project',
      version: 1,
      quarantineId,
      projectId,
      reason,
      quarantinedAt: Date.now(),
    };
    const directory = access.projectDirectory(projectId);
    const quarantine = join(access.projectsRoot, QUARANTINE_ROOT_SEGMENT);
    mkdirSync(quarantine, { recursive: true });
    const receiptPath = join(directory, QUARANTINE_RECEIPT);
    // The flag 'wx' fails on a receipt that is already there. That failure lies outside the inner
    // try, so the older receipt is not discarded.
    writeFlushedFileSync(receiptPath, JSON.stringify(receipt), 'wx');
    try {
      // The folder takes the random id as its name, so two quarantined projects that had the same
      // projectId don't collide. The receipt inside still says which project it was.
      renameSyncWithSharingRetry(directory, join(quarantine, quarantineId));
    } catch (error) {
      // The folder stayed where it was, so the receipt goes again. Left behind, it would make the
      // next attempt fail at 'wx'.
      discardFile(receiptPath);
      throw error;
    }
    flushNames(access.projectsRoot);
    // Only after the rename: a project that could not be moved keeps its entry.
    openOwnProjects(access.projectsRoot).forget(projectId);
    return { ok: true, ...receipt };
  } finally {
    access.maintenance.delete(projectId);
  }
}

/**
 * Opens the project in order to see it fail, and answers the code of that failure. With
 * 'project_not_bootstrapped' the code comes back as the reason; a code outside the set is wrapped
 * as 'project_quarantine_rejected', with the first error as its cause.
 */
function openingFailure(access: ProjectAccess, projectId: string): string {
  try {
    access.get(projectId, { allowMaintenance: true });
  } catch (error) {
    const { code } = failureOf(error);
    if (QUARANTINE_REASONS.has(code)) return code;
    throw new Error('project_quarantine_rejected', { cause: error });
  }
  throw new Error('project_quarantine_requires_unavailable');
}
