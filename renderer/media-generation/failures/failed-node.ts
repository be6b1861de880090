// What a node says of a generation that has ended.
import { restingStatus } from '../../../config/canvas-model/kinds/resting-status.ts';
import type { CanvasNode } from '../../../config/contracts/canvas-document.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { isObject, textOf } from '../../../config/contracts/json-values.ts';
import type { NodeData, Stored } from '../../../config/contracts/node-data/node-data.ts';

export type NodePatch = Readonly<Stored<NodeData>>;

/**
 * Spread into a patch, this wipes the message, reason and failure that an earlier attempt left.
 */
export const FINISHED = { errorMessage: '', errorReason: undefined, generationFailure: undefined };

/** What the user did himself is no failure: the node is as it was, and says so. */
export function failedNode(
  node: CanvasNode,
  error: unknown,
  description: Record<string, unknown> | undefined,
): NodePatch {
  const { code } = failureOf(error);
  // Either sign is enough: the description, or the code of an error thrown on abort.
  const isCancelled = description?.status === 'cancelled' || code === 'SURFACE_ABORTED';
  if (isCancelled) {
    // The order matters: generationFailure stands after the spread of FINISHED, which would
    // otherwise set it to undefined.
    return {
      status: restingStatus(node),
      ...FINISHED,
      progress: 0,
      generationFailure: { status: 'cancelled' },
    };
  }
  // If this comes out empty, the node shows the failure's code.
  const message =
    isObject(error) || error instanceof Error ? textOf((error as Error).message) : textOf(error);
  return {
    status: failedStatus(description?.status),
    progress: 0,
    errorMessage: message || code,
    generationFailure: description,
  };
}

/**
 * A missing or unfamiliar status becomes a plain error. `submitted` counts as recoverable, since
 * something may still be fetched.
 */
function failedStatus(told: unknown): string {
  if (told === 'outcome-unknown') return 'status_unknown';
  return told === 'recoverable-output' || told === 'submitted' ? 'recoverable_error' : 'error';
}
