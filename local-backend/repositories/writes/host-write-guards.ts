// Capabilities that let the program's own services pass a check that every public command meets. They are unique
// values of this process: no JSON can spell them, and a copy to another thread loses them.
import { documentHash } from '../canvases/canvas-snapshots.ts';

export const CLIP_IMPORT_AUDIT_GUARD: unique symbol = Symbol('clip import');
export const CLIP_STATE_AUDIT_GUARD: unique symbol = Symbol('clip state');
export const GENERATED_OUTPUT_RUN_GUARD: unique symbol = Symbol('generated output run');

export type ClipAuditGuard = typeof CLIP_IMPORT_AUDIT_GUARD | typeof CLIP_STATE_AUDIT_GUARD;
export type AuditCapability = 'clip-import' | 'clip-state' | 'generated-output-run';

const GUARD_OF_ACTION = new Map<unknown, ClipAuditGuard>([
  ['plugin.clip-studio.attach-media', CLIP_IMPORT_AUDIT_GUARD],
  ['plugin.clip-studio.state.commit', CLIP_STATE_AUDIT_GUARD],
]);
const GUARD_OF_CAPABILITY = new Map<unknown, ClipAuditGuard>([
  ['clip-import', CLIP_IMPORT_AUDIT_GUARD],
  ['clip-state', CLIP_STATE_AUDIT_GUARD],
]);
const RUN_GUARDED_METHODS: ReadonlySet<string> = new Set([
  'restoreGeneratedOutputBasis',
  'validateGeneratedOutputState',
]);

/** A copy of a transaction request that carries a guard. Only a holder of the import guard can name its member. */
export function withAuditAuthorization<Request extends object>(
  request: Request,
  guard: ClipAuditGuard,
): Request {
  return { ...request, [CLIP_IMPORT_AUDIT_GUARD]: guard };
}

export function auditAuthorization(request: object): unknown {
  return (request as { [CLIP_IMPORT_AUDIT_GUARD]?: unknown })[CLIP_IMPORT_AUDIT_GUARD];
}

/**
 * Whether a write based on `expectedRevision` may proceed. An older basis passes only for a clip editor's write that
 * carries the guard of its action, and only while the canvas is exactly the one it was based on.
 */
export function pluginImportRevisionMatches(
  projectId: string,
  snapshot: { revision: number; document: unknown },
  expectedRevision: unknown,
  expectedDocumentHash?: unknown,
  action?: unknown,
  authorization?: unknown,
): boolean {
  if (!Number.isInteger(expectedRevision) || (expectedRevision as number) < 0) return false;
  if (expectedRevision === snapshot.revision) return true;
  const guard = GUARD_OF_ACTION.get(action);
  return (
    guard !== undefined &&
    authorization === guard &&
    (expectedRevision as number) < snapshot.revision &&
    expectedDocumentHash === documentHash(snapshot.document, projectId)
  );
}

/** The form in which a call's guard crosses to the worker; nothing else in the arguments can make one. */
export function encodeAuditCapability(method: string, args: readonly unknown[]): AuditCapability | undefined {
  if (RUN_GUARDED_METHODS.has(method)) {
    return args[3] === GENERATED_OUTPUT_RUN_GUARD ? 'generated-output-run' : undefined;
  }
  const request = args[1];
  if (method !== 'transact' || typeof request !== 'object' || request === null) return undefined;
  const authorization = auditAuthorization(request);
  if (authorization === CLIP_IMPORT_AUDIT_GUARD) return 'clip-import';
  return authorization === CLIP_STATE_AUDIT_GUARD ? 'clip-state' : undefined;
}

/** The arguments to run in the worker, with the guard put back in its place. */
export function restoreAuditCapability(
  method: string,
  args: readonly unknown[],
  capability: unknown,
): unknown[] {
  if (RUN_GUARDED_METHODS.has(method)) {
    const [projectId, state, context] = args;
    return [
      projectId,
      state,
      context,
      capability === 'generated-output-run' ? GENERATED_OUTPUT_RUN_GUARD : undefined,
    ];
  }
  const guard = GUARD_OF_CAPABILITY.get(capability);
  const [projectId, request, ...rest] = args;
  if (method !== 'transact' || !guard || typeof request !== 'object' || request === null) return [...args];
  return [projectId, withAuditAuthorization(request, guard), ...rest];
}
