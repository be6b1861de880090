// What a reply says to do by its text alone, for models that can't call tools: calls in their written form, or a batch of edits
// that is the whole answer.
import { ownCallId } from '../../../config/contracts/agents/call-ids.ts';
import type { ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import type { RequestTools } from '../intent/request-tools.ts';
import { parseProviderToolEnvelopes } from '../intent/written-calls.ts';
import { writtenOperations } from '../methods/canvas/written-operations.ts';

type Call = Partial<ProviderToolCall> & { readonly callId: string };

/** What the user had agreed to was no longer there. */
export const STALE = '工程画布内容已变化；Agent 操作未写入，请基于最新画布重新生成。';
const BUSY = '工程版本持续变化；Agent 操作未写入，请稍后重试。';
/** By the tool that a batch is for. */
const BATCH_TEXTS: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  'canvas.edit': {
    done: '画布操作已应用。',
    STALE_PROJECT_AUTHORITY: STALE,
    revision_conflict: BUSY,
    CANVAS_OPERATIONS_INVALID: '画布操作校验未通过。项目内容没有改变，请检查操作目标后重试。',
    CANVAS_LOCKED: '画布编辑已锁定；未应用画布操作。',
  },
  'project.edit': {
    done: '时间线操作已应用。',
    SURFACE_EDIT_REJECTED: '时间线操作校验未通过。项目内容没有改变，请检查操作目标后重试。',
    STALE_PROJECT_AUTHORITY: STALE,
    revision_conflict: BUSY,
    CANVAS_LOCKED: '画布编辑已锁定；未应用时间线操作。',
  },
  'scene.edit': {
    done: '导演台操作已应用。',
    STALE_PROJECT_AUTHORITY: STALE,
    revision_conflict: BUSY,
    CANVAS_LOCKED: '画布编辑已锁定；未应用导演台操作。',
  },
};

/** A batch of edits is all that its model has to say; calls are answered, and it goes on. */
export type WrittenForm = 'calls' | 'batch';

export interface WrittenCalls {
  readonly form: WrittenForm;
  readonly calls: readonly Call[];
}

type Tools = Pick<RequestTools, 'isRead' | 'allowsTools'>;

export function writtenCalls(text: string, { isRead, allowsTools }: Tools): WrittenCalls | undefined {
  const envelopes = allowsTools ? parseProviderToolEnvelopes(text, isRead) : undefined;
  if (envelopes?.ok) {
    const calls = envelopes.envelopes.map(({ callId, method, params }) =>
      callOf(ownCallId(callId), method, params),
    );
    return calls.length > 0 ? { form: 'calls', calls } : undefined;
  }
  const edits = allowsTools ? writtenOperations(text) : undefined;
  if (edits) return { form: 'batch', calls: [callOf(ownCallId('written'), edits.method, edits.params)] };
  if (!envelopes) return undefined;
  const { code, message } = envelopes.error;
  const validation = { ok: false, error: `${code}: ${message}` };
  return {
    form: 'calls',
    calls: [{ callId: ownCallId('written'), method: 'tool.batch', params: {}, validation }],
  };
}

/** How a batch ended, in words: its model says none. */
export function batchEnd({
  error,
  method,
}: ToolReceipt): { readonly text: string; readonly hasFailed: boolean } | undefined {
  const texts = BATCH_TEXTS[method] ?? {};
  const text = error ? (texts[error.code] ?? error.message) : texts.done;
  return text ? { text, hasFailed: error !== undefined } : undefined;
}

const callOf = (callId: string, method: string, params: object): Call => ({
  callId,
  method,
  params: { ...params },
  argsDelta: JSON.stringify(params),
  validation: { ok: true },
});
