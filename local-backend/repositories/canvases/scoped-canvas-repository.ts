// The store manager as a service sees it that acts on one canvas: what it asks of that project is asked of that canvas.
import { isObject, type JsonObject } from '../../../config/contracts/json-values.ts';
import { requireCanvasIdForm } from './canvas-snapshots.ts';

export function scopedCanvasRepository<Manager extends object>(
  manager: Manager,
  projectId: string,
  canvasId?: string,
): Manager {
  if (!canvasId) return manager;
  requireCanvasIdForm(canvasId);
  // The manager finds its operations by name, so they can't be listed.
  return new Proxy({} as Manager, {
    get(_, name) {
      const member: unknown = Reflect.get(manager, name);
      if (typeof member !== 'function' || typeof name !== 'string') return member;
      return (...args: unknown[]) =>
        member.apply(manager, args[0] === projectId ? onCanvas(name, args, canvasId) : args);
    },
  });
}

function onCanvas(name: string, args: readonly unknown[], canvasId: string): readonly unknown[] {
  if (name === 'captureGeneratedOutputBasis') {
    requireSameCanvas(args[3], canvasId);
    return [args[0], args[1], args[2], canvasId, ...args.slice(4)];
  }
  const [projectId, request = name === 'openProject' ? {} : undefined, ...rest] = args;
  // A token that stands for a generation's basis counts by its identity: no copy of it would.
  if (name === 'importGeneratedAsset' || !isRequest(request)) return args;
  requireSameCanvas(request.canvasId, canvasId);
  return [projectId, { ...request, canvasId }, ...rest];
}

function requireSameCanvas(named: unknown, canvasId: string): void {
  if (named !== undefined && named !== canvasId) throw new Error('canvas_scope_mismatch');
}

/** A set of ids, for one, is an object too. */
function isRequest(value: unknown): value is JsonObject {
  return isObject(value) && [Object.prototype, null].includes(Object.getPrototypeOf(value));
}
