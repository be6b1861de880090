// How a request ends: with its reason in its record, and the reason first where a stage was at work.
import type { FailureValues } from '../../../config/contracts/failure.ts';
import { type JsonObject, withoutAbsent } from '../../../config/contracts/json-values.ts';
import type { RequestActions } from '../actions/action-runtime.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { STALE } from '../turns/written-replies.ts';
import type { RunLog } from './run-log.ts';
import { resultOf } from './tool-results.ts';

/** What the model is told next; nothing when the request has ended. */
export type Next = string | undefined;

export const NO_TEXT = '操作已经执行完成，但模型没有返回正文说明。';
const STOPPED_TEXTS = {
  approval: '工具操作未完成，本次执行已停止。',
  repetition: 'Agent 一直重复同一个操作，本次执行已停止。',
} as const;
const CHANGED_MEANWHILE: Readonly<Record<string, string>> = {
  STALE_PROJECT_AUTHORITY: STALE,
  GENERATION_SETTINGS_CHANGED: '生成设置在确认期间已变化，没有生成。请重新提出要求。',
};

/** Nobody asks the model for a word about it: it hears of it with the next message. */
export const stoppedText = (stopped: keyof typeof STOPPED_TEXTS, code = ''): string =>
  CHANGED_MEANWHILE[code] ?? STOPPED_TEXTS[stopped];

/** What is known of a failure beside its code and its words. */
interface FailureFacts {
  readonly httpStatus?: number | undefined;
  readonly values?: FailureValues;
}

export interface RequestEnd {
  end(
    status: 'completed' | 'cancelled' | 'failed' | 'outcome-unknown',
    type: string,
    detail?: JsonObject,
    text?: string,
  ): Promise<undefined>;
  /** What it waited for stays in its record. `text` is what its user reads, where that is more than the reason. */
  fail(code: string, message?: string, more?: FailureFacts, text?: string): Promise<undefined>;
  /** Against the user's word, or in circles, nothing more is tried. */
  stopped(receipt: ToolReceipt | undefined, text?: string): Promise<undefined>;
}

export interface RequestEndHost {
  readonly log: RunLog;
  readonly actions: Pick<RequestActions, 'stopped'>;
  readonly toolCalls: { unsettled(): ToolReceipt | undefined };
  stageFailed(code: string): Promise<void>;
}

export function createRequestEnd({ log, actions, toolCalls, stageFailed }: RequestEndHost): RequestEnd {
  const end: RequestEnd['end'] = async (status, type, detail, text) => {
    await log.event(type, detail, { status, pending: undefined, ...(text && { finalText: text }) });
    return undefined;
  };
  const fail: RequestEnd['fail'] = async (code, message, more = {}, text = message) => {
    // Whatever keeps its stage from failing doesn't keep the request from it.
    await stageFailed(code).catch(() => {});
    const detail = withoutAbsent({ code, message: message || undefined, ...more });
    await log.event('run.failed', detail, { status: 'failed', ...(text && { finalText: text }) });
    return undefined;
  };
  return Object.freeze({
    end,
    fail,
    async stopped(receipt: ToolReceipt | undefined, text?: string) {
      const open = toolCalls.unsettled();
      if (open) return end('outcome-unknown', 'run.outcome-unknown', { ...open.error });
      if (actions.stopped() === 'repetition') return fail('AGENT_LOOP_BLOCKED');
      return receipt?.status === 'failed'
        ? fail(receipt.error?.code ?? 'TOOL_FAILED', text)
        : end('cancelled', 'run.cancelled', receipt && { ...resultOf(receipt) }, text);
    },
  });
}
