// Puts the services together behind the one object that requests reach.
import { resolveProjectsRoot } from '../../local-backend/files/projects-root.ts';
import { attachProjectCanvasStore } from '../../local-backend/repositories/canvases/canvas-collection.ts';
import { createWorkerProjectStoreManager } from '../../local-backend/repositories/manager/worker-manager.ts';
import { createLocalBackendFacade, type LocalBackendFacade } from './local-backend-facade.ts';
import {
  createLocalBackendServices,
  type LocalBackendOptions,
  type LocalBackendServiceOptions,
} from './local-backend-services.ts';

/**
 * Makes the project store itself and leaves the rest to `createLocalBackendComposition`. The root
 * is resolved once, so store, canvases and services agree on it.
 */
export function createSqliteLocalBackendComposition(
  projectRoot: string,
  options: LocalBackendOptions = {},
): LocalBackendFacade {
  const projectsRoot = resolveProjectsRoot(projectRoot, options.projectsRoot);
  const manager = createWorkerProjectStoreManager(projectsRoot);
  const projectRepository = attachProjectCanvasStore(projectsRoot, manager);
  // The resolved root stands after the spread and so replaces the one in the options, which may be
  // missing.
  return createLocalBackendComposition(projectRoot, { ...options, projectRepository, projectsRoot });
}

/**
 * For callers that bring their own project store; without one, building the services throws
 * `PROJECT_REPOSITORY_REQUIRED`.
 */
export function createLocalBackendComposition(
  projectRoot: string,
  options: LocalBackendServiceOptions,
): LocalBackendFacade {
  return createLocalBackendFacade(createLocalBackendServices(projectRoot, options));
}
