// A task of the workspace gets the tools that it names and no others, and nobody can allow an action for it that it hasn't asked for.
import { isNonEmptyText, type JsonObject } from '../../../config/contracts/json-values.ts';
import type { RequestActions } from '../actions/action-runtime.ts';
import type { ApprovalQuestions } from '../actions/approval-questions.ts';
import { type ReceiptError, refusalOf, type ToolReceipt } from '../actions/tool-receipt.ts';
import type { RequestTools } from '../intent/request-tools.ts';

export interface ToolPorts {
  readonly tools: RequestTools;
  readonly invokeTool: RequestActions['invoke'];
  /** The user's yes. Answers why it doesn't count. */
  approveTool(...word: Parameters<ApprovalQuestions['decide']>): RefusedApproval | undefined;
}

export interface RefusedApproval {
  readonly status: 'failed';
  readonly error: ReceiptError;
}

const FORBIDDEN = { code: 'AGENT_TASK_TOOL_FORBIDDEN', message: '此任务不允许执行该操作。' };
const FOREIGN = { code: 'AGENT_TASK_APPROVAL_FORBIDDEN', message: '审批不属于当前任务。' };

/** `pending` is what a task has asked for before it was taken up again. */
export function scopeTaskToolPorts(
  ports: ToolPorts,
  allows?: (method: string) => boolean,
  { actionId: asked, method: wanted }: JsonObject = {},
): ToolPorts {
  if (!allows) return ports;
  const own = new Set<string>();
  if (isNonEmptyText(asked) && isNonEmptyText(wanted) && allows(wanted)) own.add(asked);
  const { tools } = ports;
  return {
    ...ports,
    tools: { ...tools, offered: (run) => tools.offered(run).filter(({ method }) => allows(method)) },
    async invokeTool(place, call, options): Promise<ToolReceipt> {
      if (!allows(call.method)) return refusalOf(call, FORBIDDEN, 'failed');
      return ports.invokeTool(place, call, {
        ...options,
        onQuestion(asked) {
          own.add(asked.actionId);
          options.onQuestion?.(asked);
        },
      });
    },
    approveTool(actionId, ...word) {
      if (!own.has(actionId)) return { status: 'failed', error: FOREIGN };
      return ports.approveTool(actionId, ...word);
    },
  };
}
