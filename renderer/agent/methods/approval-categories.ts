// What a user can allow for a whole request at once: moving many things, deleting many, or one tool of others.
import { agentTool } from '../../../config/contracts/agents/agent-tools.ts';
import {
  isOfType,
  operationsOf,
  productApprovalRequired,
} from '../../../config/contracts/agents/product-approval.ts';
import { PRODUCT_APPROVAL_RULES as RULES } from '../../../config/contracts/agents/product-approval-rules.ts';
import { workspaceCommandApproval } from '../../../config/contracts/agents/workspace-command-approval.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';

export type ApprovalCategory = 'batch-move' | 'batch-delete' | `tool:${string}`;

// Who lets many things be moved has not let any be removed.
const MOVES = /(?<!re)move|transfer/i;

/** Nothing for a call that nobody has to allow. */
export function approvalCategories(method: string, params: JsonObject = {}): ApprovalCategory[] {
  if (!productApprovalRequired(method, params)) return [];
  if (Object.hasOwn(workspaceCommandApproval, method)) {
    return [method.toLowerCase() === 'canvas.arrange' || MOVES.test(method) ? 'batch-move' : 'batch-delete'];
  }
  // What it does, only its maker knows: whoever lets one go on has let no other.
  if (!agentTool(method)) return [`tool:${method}`];
  const operations = operationsOf(params);
  const needsWord = (types: readonly string[]) =>
    productApprovalRequired(method, {
      operations: operations.filter((each) => isOfType(each, types)),
    });
  const found = new Set<ApprovalCategory>();
  if (needsWord(RULES.deletedTypes)) found.add('batch-delete');
  if (needsWord(RULES.movedTypes)) found.add('batch-move');
  if (productApprovalRequired(method, { ...params, operations: [] })) found.add('batch-delete');
  return [...found];
}
