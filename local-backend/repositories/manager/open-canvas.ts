import type { ProjectSnapshot } from '../../../config/contracts/project-answers.ts';
import type { ProjectStoreManager } from './manager.ts';

/** The canvas that a request names, else the one that is open in the project. */
export function openCanvas(
  repository: Pick<ProjectStoreManager, 'openProject'>,
  projectId: string,
  canvasId: unknown,
): Promise<ProjectSnapshot> {
  return canvasId === undefined
    ? repository.openProject(projectId)
    : repository.openProject(projectId, { canvasId: canvasId as string });
}
