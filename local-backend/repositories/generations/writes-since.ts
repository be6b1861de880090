// What was written to a project since a revision, judged entry by entry of its ledger: whether a late result of a generation
// still fits what it was made from.

import { isGeneratedOutputAuditAction } from '../../../config/contracts/audit-actions.ts';
import { isFiniteNumber, isObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { ProjectStore } from '../projects/project-store.ts';

export interface LedgerWrite {
  readonly revision: number;
  readonly action: string;
  readonly column: string;
  /** None for writes from before there were several canvases. */
  readonly canvasId: string | null;
}

/** So many writes are looked at, no more. */
export const MAX_WRITES = 2048;
export const MAX_TICK_BYTES = 8192;

const OPERATIONS: readonly unknown[] = ['add', 'replace', 'remove'];

/** Fails on a gap: what isn't recorded may have changed anything. */
export function everyWriteSince(
  store: ProjectStore,
  from: number,
  to: number,
  accepts: (write: LedgerWrite) => boolean,
): boolean {
  const writes = store.image.db.all<LedgerWrite>(
    `SELECT ledger.revision AS revision, action, payload_json AS column, canvas_id AS canvasId
     FROM ledger LEFT JOIN canvas_ledger_scopes AS scope ON scope.revision = ledger.revision
     WHERE ledger.revision > ? AND ledger.revision <= ? ORDER BY ledger.revision, ledger.id`,
    from,
    to,
  );
  return (
    writes.length === to - from &&
    writes.every((write, index) => write.revision === from + index + 1 && accepts(write))
  );
}

/** Whether nothing but records that no canvas shows were written. */
export function auditOnlySince(store: ProjectStore, from: unknown, to: number): boolean {
  if (!Number.isSafeInteger(from) || Number(from) < 1 || Number(from) > to) return false;
  return (
    from === to ||
    everyWriteSince(store, Number(from), to, ({ action }) => isGeneratedOutputAuditAction(action))
  );
}

export const isElsewhere = ({ action, canvasId }: LedgerWrite, ownCanvasId: string): boolean =>
  isGeneratedOutputAuditAction(action) || (canvasId !== null && canvasId !== ownCanvasId);

export interface PatchStep {
  readonly op: 'add' | 'replace' | 'remove';
  readonly path: string;
  readonly value?: unknown;
}

/** The steps of a write that patched the canvas; nothing for any other, or for more steps than allowed. */
export function patchOf(store: ProjectStore, { column }: LedgerWrite, maxSteps: number) {
  const payload = objectOf(store.payloadFiles.read(column));
  const steps = listOf(payload.patch);
  const isPatch =
    steps.length > 0 &&
    steps.length <= maxSteps &&
    steps.every((step) => isObject(step) && OPERATIONS.includes(step.op) && typeof step.path === 'string');
  return isPatch ? { payload, steps: steps as unknown as PatchStep[] } : undefined;
}

/** A step that only says how far the work on a node has come, by the path within the node. */
export function isProgress({ op, value }: PatchStep, rest: string): boolean {
  if (rest === '/data/progress') {
    return op === 'remove' || (isFiniteNumber(value) && value >= 0 && value <= 100);
  }
  return (
    rest === '/data/status' &&
    (op === 'remove' || (typeof value === 'string' && /^[a-z_]{1,40}$/.test(value)))
  );
}
