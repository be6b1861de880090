// Runs of a canvas group on ComfyUI.
import type { CanvasComfyExecutionService } from '../../local-backend/services/projects/canvas-comfy-execution-service.ts';
import { answered, type Controller } from './controller.ts';

/**
 * Maps three POST paths to the run, cancel and recover operations of the execution service and
 * passes the body on untouched. They are called as bare functions, without the service as
 * receiver. Any other method or path gives null.
 */
export function createComfyRunHttpController(execution: CanvasComfyExecutionService): Controller {
  const routes: Readonly<Record<string, (request: unknown) => Promise<unknown>>> = {
    '/api/canvas/execution-run': execution.run,
    '/api/canvas/execution-cancel': execution.cancel,
    '/api/canvas/execution-recover': execution.recover,
  };
  return Object.freeze({
    async route(method: string, { pathname }: URL, body: unknown) {
      const operation = method === 'POST' && Object.hasOwn(routes, pathname) ? routes[pathname] : undefined;
      return operation ? answered(await operation(body)) : null;
    },
  });
}
