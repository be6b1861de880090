// What the user has allowed for all of one request. A call that went wrong is asked about again, and so is all of its kind.
import {
  mustAskEachTime,
  productDeletionRequired,
} from '../../../config/contracts/agents/product-approval.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { type ApprovalCategory, approvalCategories } from '../methods/approval-categories.ts';
import { callFingerprint } from './tool-loop-guard.ts';
import type { ToolReceipt } from './tool-receipt.ts';

export interface ApprovalGrants {
  /** Whether it can be allowed for the request. Each deletion and each command is asked about by itself. */
  isGrantable(method: string, params: JsonObject): boolean;
  grant(method: string, params: JsonObject): void;
  allows(method: string, params: JsonObject): boolean;
  settle(method: string, params: JsonObject, status: ToolReceipt['status']): void;
}

const WENT_WRONG: readonly string[] = ['failed', 'cancelled', 'invalidated', 'outcome-unknown'];

export function createApprovalGrants(): ApprovalGrants {
  const granted = new Set<ApprovalCategory>();
  const blocked = new Set<string>();
  const isGrantable = (method: string, params: JsonObject) =>
    !productDeletionRequired(method, params) &&
    !mustAskEachTime(method, params) &&
    approvalCategories(method, params).length > 0 &&
    !blocked.has(callFingerprint(method, params));
  return Object.freeze({
    isGrantable,
    grant(method: string, params: JsonObject) {
      if (!isGrantable(method, params)) return;
      for (const category of approvalCategories(method, params)) granted.add(category);
    },
    allows: (method: string, params: JsonObject) =>
      isGrantable(method, params) &&
      approvalCategories(method, params).every((category) => granted.has(category)),
    settle(method: string, params: JsonObject, status: ToolReceipt['status']) {
      if (!WENT_WRONG.includes(status)) return;
      blocked.add(callFingerprint(method, params));
      for (const category of approvalCategories(method, params)) granted.delete(category);
    },
  });
}
