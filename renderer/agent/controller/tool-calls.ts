// Every call that a request makes, whoever asks for it: what may be called, what was answered before, and what is written down of it.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import type { HostToolRequest, ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import { refusalOf, type ToolReceipt } from '../actions/tool-receipt.ts';
import type { NormalizedToolCall } from '../turns/tool-loop.ts';
import { makesMedia } from './evidence/media-delivery.ts';
import { refusedMaking } from './evidence/validation-only.ts';
import type { PromptGuide } from './prompt-guide.ts';
import type { ControllerHost } from './provider-turns.ts';
import type { Readbacks } from './readbacks.ts';
import { currentPolicy, isOnlyChecked, roleAdmits } from './roles.ts';
import { refusedRepeat, settledBefore } from './settled-results.ts';
import { FORBIDDEN, faultOf, resultOf } from './tool-results.ts';

export type Call = NormalizedToolCall & Partial<ProviderToolCall>;

export interface ToolCalls {
  /** With all that is asked of a call before it runs. `stillWaits` belongs to a provider that waits for the result. */
  invokeTool(call: Call, stillWaits?: AbortSignal): Promise<ToolReceipt>;
  /** The workspace's own calls: nobody has to allow them. */
  runTool(call: Call, stillWaits?: AbortSignal): Promise<ToolReceipt>;
  /** Media that may have been ordered: whoever made them again would pay twice. */
  unsettled(): ToolReceipt | undefined;
}

export interface ToolCallsHost
  extends Pick<ControllerHost, 'log' | 'tools' | 'calls' | 'signal' | 'wasAsked' | 'isUnchangedSince'> {
  readonly promptGuide: Pick<PromptGuide, 'checked'>;
  settledEdit: Readbacks['settledEdit'];
}

/** For the step in which a receipt is written down. */
export const appended = (receipt: ToolReceipt) => (run: AgentControllerRun) => ({
  toolResults: [...(run.toolResults ?? []), resultOf(receipt)],
});

export function createToolCalls(host: ToolCallsHost): ToolCalls {
  const { log, tools, calls: turnCalls, signal, promptGuide, settledEdit } = host;
  let unsettled: ToolReceipt | undefined;

  async function invokeTool(call: Call, stillWaits?: AbortSignal): Promise<ToolReceipt> {
    if (isOnlyChecked(log.run()) || !roleAdmits(currentPolicy(log.run()), call.method))
      return refusalOf(call, FORBIDDEN);
    const refused = refusedMaking(log.run(), call) ?? refusedRepeat(log.run(), call);
    if (refused) return refusalOf(call, refused);
    const { callId, method } = call;
    const known =
      (await settledBefore(log.run(), call, tools.isRead, host.isUnchangedSince)) ??
      (await settledEdit(call).catch(faultOf));
    if (known && 'message' in known) return refusalOf(call, known);
    if (known) {
      await log.event('tool.repeat.reused', { method, callId, priorCallId: known.callId });
      return { ...known, callId } as ToolReceipt;
    }
    const checked = await promptGuide.checked(call, stillWaits !== undefined);
    if ('refused' in checked) return refusalOf(call, checked.refused);
    return runTool({ ...call, ...checked }, stillWaits);
  }

  async function runTool(call: Call, stillWaits?: AbortSignal): Promise<ToolReceipt> {
    const { callId, method, params } = call;
    await log.event('tool.started', { callId, method, params });
    const receipt = await (stillWaits
      ? turnCalls.answer(call as unknown as HostToolRequest, stillWaits)
      : turnCalls.execute(call, { signal }));
    if (receipt.status === 'outcome-unknown' && makesMedia(method)) unsettled = receipt;
    const wasAsked = host.wasAsked(callId);
    const type = wasAsked ? 'tool.approval.resolved' : 'tool.result';
    await log.event(type, { ...resultOf(receipt) }, (run) => ({
      ...appended(receipt)(run),
      ...(wasAsked && { status: 'running', pending: undefined }),
    }));
    return receipt;
  }

  return Object.freeze({ invokeTool, runTool, unsettled: () => unsettled });
}
