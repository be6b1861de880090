// A reply that can't be used may be given again, as often as the request allows.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { hasMedia } from './evidence/media-delivery.ts';
import type { RunLog } from './run-log.ts';

/** Answers what the model is told; nothing when the request has failed with it. `reason` is more exact than the code. */
export type Retry = (
  code: string,
  reply: string,
  correction: string,
  reason?: string,
) => Promise<string | undefined>;

/** It can't be read as what it has to be. */
const FORM = 'AGENT_FINAL_PROTOCOL_INVALID';
const INVALID = 'provider.response.invalid';
const SHOWN_REPLY = 500;
const SILENT = 'AGENT_PROVIDER_EMPTY_RESPONSE';
const MEDIA_KEPT = '媒体结果已保留，但尚未收到最终回复。';

export function createRetries(
  log: RunLog,
  fail: (code: string, message?: string) => Promise<undefined>,
): Retry {
  const begun = log.run().sequence;
  return async (code, reply, correction, reason) => {
    const { stage, toolResults = [], events } = log.run();
    // Whoever gets the word anew may err anew.
    const handedOver = events.findLastIndex((event) => event.stage !== stage) + 1;
    const attempt =
      events.slice(Math.max(begun, handedOver)).filter(({ type }) => type === INVALID).length + 1;
    const isForm = reason === FORM;
    if (attempt > retriesOf(log.run(), isForm)) {
      return fail(code, code === SILENT && hasMedia(toolResults) ? MEDIA_KEPT : undefined);
    }
    const detail = { code, attempt, preview: reply.slice(0, SHOWN_REPLY), ...(reason && { reason }) };
    await log.event(INVALID, detail);
    return correction;
  };
}

function retriesOf(run: AgentControllerRun, isForm: boolean): number {
  const { stage, verifierSupplement: leave, dispatchBudgetPolicy } = run;
  if (leave?.mode === 'settled-direct') return 0;
  if (leave && leave.additionalHttp > 0 && stage === 'verifier') return 1;
  if (dispatchBudgetPolicy?.automaticRetries === 0) return 0;
  // Smaller models know what to say, and take a while to say it in the form.
  return stage === 'executor' ? 3 : isForm ? 2 : 1;
}
