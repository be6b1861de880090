// What a group says about its content.

import {
  childrenOf,
  nodesById,
  withDescendants,
} from '../../../config/canvas-model/document/document-index.ts';
import type { CanvasDocument } from '../../../config/contracts/canvas-document.ts';
import type { Said } from '../../../config/contracts/messages/message-table.ts';
import { dataOf } from '../../../config/contracts/node-data/node-data.ts';

export interface GroupPresentation {
  /**
   * The run's own phase when a run is given; otherwise failed, running, queued, ready or empty.
   */
  phase: string;
  directMembers: number;
  descendantMembers: number;
  /**
   * Groups at any depth, also included in descendantMembers.
   */
  nestedGroups: number;
  /** A run holds the group's content as it is. */
  frozen: boolean;
  /**
   * The run's message goes first. Without one, a failed member is named even if the run has
   * another phase.
   */
  message: Said;
}

export interface GroupRun {
  phase: string;
  message?: Said;
}

/**
 * These three lists are matched against the status of single nodes; FREEZING is matched against
 * the phase of a run.
 */
const FAILED = ['failed', 'error'];
const RUNNING = ['generating', 'running', 'reconnecting', 'reconciling'];
const QUEUED = ['queued', 'submitting'];
const FREEZING = ['queuing', 'queued', 'running', 'cancelling'];

export function groupPresentation(
  document: CanvasDocument,
  groupId: string,
  run?: GroupRun,
): GroupPresentation {
  const nodes = nodesById(document);
  // withDescendants also returns the group itself, which must not count as its own content.
  const inside = [...withDescendants(document, [groupId])]
    .filter((id) => id !== groupId)
    .map((id) => nodes.get(id)!);
  const statusOf = (index: number) => dataOf(inside[index]).status ?? '';
  const withStatus = (wanted: readonly string[]) =>
    inside.find((_, index) => wanted.includes(statusOf(index)));
  const failed = withStatus(FAILED);
  // One member decides for all, the worst first: queued, generating and failed together give
  // failed, and without the failed one they give running. A status in none of the lists counts as
  // ready.
  const phase =
    run?.phase ??
    (failed
      ? 'failed'
      : withStatus(RUNNING)
        ? 'running'
        : withStatus(QUEUED)
          ? 'queued'
          : inside.length > 0
            ? 'ready'
            : 'empty');
  return {
    phase,
    directMembers: childrenOf(document, groupId).length,
    descendantMembers: inside.length,
    nestedGroups: inside.filter(({ type }) => type === 'group').length,
    frozen: run !== undefined && FREEZING.includes(run.phase),
    message: run?.message || (failed ? `${failed.id} 执行失败` : ''),
  };
}
