// What an import needs time for and no lock: it is done while others go on working on the project.
import { join } from 'node:path';
import { stageImport } from '../imports/staged-content.ts';
import type { ProjectAccess } from './project-access.ts';

/** Answers what is to be called once the import has ended, however it did. */
export async function prepareImport(
  access: ProjectAccess,
  projectId: string,
  payload: unknown,
): Promise<(() => void) | undefined> {
  if (!access.projectExists(projectId)) return undefined;
  return stageImport(payload, {
    projectsRoot: access.projectsRoot,
    assetDirectory: join(access.projectDirectory(projectId), 'assets'),
    store: access.stores.get(projectId),
  });
}
