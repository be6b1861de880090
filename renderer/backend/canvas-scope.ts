// A view of the backend bound to one canvas: calls of that project that leave the canvas open get it filled in,
// so that they never act on whatever canvas another window made current.
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import { OPERATIONS, type PageOperations } from '../../config/contracts/operations/index.ts';

export interface CanvasScope {
  projectId: string;
  canvasId?: string;
}

export const CANVAS_SCOPED_METHODS: ReadonlySet<string> = new Set([
  ...Object.entries<PageOperations[string]>(OPERATIONS)
    .filter(([, { scope }]) => scope === 'canvas')
    .map(([method]) => method),
  'canvasFocus',
  'clipFinalizeRendered',
  'directorFinalizeRendered',
  'projectImportWebFiles',
]);

export function scopedToCanvas(backend: LocalBackend, scope: CanvasScope): LocalBackend {
  if (!scope.canvasId) return backend;
  // Over an object of its own: a proxy must hand out the members of a frozen backend as they are.
  return new Proxy({} as LocalBackend, {
    get(_, name) {
      const value = Reflect.get(backend, name);
      if (typeof value !== 'function' || typeof name !== 'string') return value;
      if (!CANVAS_SCOPED_METHODS.has(name)) return value;
      return (first: unknown, ...rest: unknown[]) => value.call(backend, withCanvas(first, scope), ...rest);
    },
  });
}

function withCanvas(payload: unknown, { projectId, canvasId }: CanvasScope): unknown {
  if (typeof payload !== 'object' || payload === null) return payload;
  const given = payload as { projectId?: unknown; canvasId?: unknown };
  if (given.projectId !== projectId) return payload;
  if (given.canvasId !== undefined && given.canvasId !== canvasId) throw new Error('CANVAS_SCOPE_MISMATCH');
  return { ...payload, canvasId };
}
