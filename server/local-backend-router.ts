// Finds the controller that owns a path. Several share a prefix, so each answers null for what isn't exactly its own.
import type { LocalBackendFacade } from './composition/local-backend-facade.ts';
import { createCanvasHttpController } from './controllers/canvas-controller.ts';
import { createComfyRunHttpController } from './controllers/comfy-run-controller.ts';
import { answered, type Controller } from './controllers/controller.ts';
import { createPendingDomainsController } from './controllers/pending-domains-controller.ts';
import { createProjectHttpController } from './controllers/project-controller.ts';
import { createRuntimeHttpController } from './controllers/runtime-controller.ts';
import { createTransitionalDomainHttpController } from './controllers/transitional-domain-controller.ts';

export function createLocalBackendHttpRouter(localBackend: LocalBackendFacade): Controller {
  const { projectService, canvasService, canvasComfyExecutionService, invokeCommand } = localBackend;
  /** Asked in this order. */
  const controllers: readonly Controller[] = Object.freeze([
    createProjectHttpController(projectService),
    createCanvasHttpController(canvasService, invokeCommand),
    createRuntimeHttpController(localBackend.runtimeService, localBackend.prewarmComfy),
    createComfyRunHttpController(canvasComfyExecutionService),
    createTransitionalDomainHttpController(invokeCommand),
    createPendingDomainsController(),
  ]);

  return Object.freeze({
    async route(method: string, url: URL, body: unknown = {}) {
      if (method === 'GET' && url.pathname === '/api/local-backend/status') {
        const { descriptor, domains, methods, capabilities } = localBackend;
        return answered({ ok: true, descriptor, domains, methods, capabilities });
      }
      for (const controller of controllers) {
        const result = await controller.route(method, url, body);
        if (result) return result;
      }
      return null;
    },
  });
}
