// Project files as the manager takes them in, and where it puts those that are backups.
import { randomUUID } from 'node:crypto';
import { requireNewProjectId, requireProjectId } from '../../../config/contracts/identifiers.ts';
import type { BackupDirectory, ProjectFileImport } from '../../../config/contracts/project-answers.ts';
import { closeProjectStore, openProjectStore } from '../database/open-store.ts';
import { resolveBackupDirectory } from '../portable/project-backups.ts';
import { parseProjectFile } from '../portable/project-file-codec.ts';
import { fillFromProjectFile, type ImportedCanvases } from '../portable/project-import.ts';
import { writersOfFile } from '../projects/own-signature.ts';
import { type HoldProject, installProject } from './install-project.ts';
import { bootstrappedProject } from './open-project.ts';
import type { ProjectAccess } from './project-access.ts';

export async function importProjectFile(
  access: ProjectAccess,
  hold: HoldProject,
  input: { content?: unknown; projectId?: unknown },
): Promise<ProjectFileImport> {
  const file = await parseProjectFile(input.content);
  const projectId = requireNewProjectId(
    input.projectId === undefined ? `project_${randomUUID().replaceAll('-', '')}` : String(input.projectId),
  );
  let canvases: ImportedCanvases;
  const release = await hold(projectId);
  try {
    return await installProject(access, {
      projectId,
      arrival: 'import',
      writers: writersOfFile(String(input.content)),
      async build(_, site) {
        const store = openProjectStore(site, projectId);
        try {
          canvases = await fillFromProjectFile(store, file, access.projectDirectory(projectId));
        } finally {
          closeProjectStore(store);
        }
      },
      open: (store) => ({ ok: true as const, ...bootstrappedProject(store), ...canvases }),
    });
  } finally {
    release();
  }
}

/** Looks at the folder alone: a backup asks while it holds the project's lock. */
export function validateBackupDirectory(
  access: ProjectAccess,
  { directory, projectId }: { directory?: unknown; projectId?: unknown },
): BackupDirectory {
  const { projectsRoot } = access;
  if (projectId === undefined) return resolveBackupDirectory(directory, { projectsRoot });
  const id = requireProjectId(projectId);
  access.assertNoMaintenance(id);
  if (!access.projectExists(id)) throw new Error('project_not_found');
  return resolveBackupDirectory(directory, { projectsRoot, projectDirectory: access.projectDirectory(id) });
}
