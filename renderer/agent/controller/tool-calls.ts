// Every call that a request makes, whoever asks for it: what may be called, what was answered before, and what is written down of it.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import type { HostToolRequest, ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { DECLINED } from '../actions/action-approval.ts';
import { type CallOptions, REPEATED, unfitError } from '../actions/action-runtime.ts';
import { begunCalls } from '../actions/begun-calls.ts';
import { refusalOf, type ToolReceipt } from '../actions/tool-receipt.ts';
import { publicActionDescription } from '../answers/answer-text.ts';
import { type NormalizedToolCall, UNKNOWN_TOOL } from '../turns/tool-loop.ts';
import { patienceOf } from '../turns/turn-calls.ts';
import type { ConfirmedFilms } from './confirmed-films.ts';
import { makesMedia } from './evidence/media-delivery.ts';
import { refusedMaking } from './evidence/validation-only.ts';
import { loopScopeOf } from './plans/stage-plan.ts';
import type { NimbraPromptHost } from './prompt-guide.ts';
import type { ControllerHost } from './provider-turns.ts';
import type { OwnCall, Readbacks } from './readbacks.ts';
import { ownedToolAllowed } from './roles.ts';
import { isAlike, refusedRepeat, reusableSettledTool } from './settled-results.ts';
import { FORBIDDEN, faultOf, resultOf } from './tool-results.ts';

export type Call = NormalizedToolCall & Partial<ProviderToolCall>;

export interface CallWays {
  /** Of a provider that waits for the result. */
  readonly stillWaits?: AbortSignal | undefined;
  /** Within which it may be repeated so often; what is at work now where nothing is said. */
  readonly loopScope?: string;
  /** It stands in a reply that was being carried out when its window closed. */
  readonly isResumed?: boolean;
}

type AgreedCall = Pick<CallOptions, 'agreedTo'>;

export interface ToolCalls {
  /** With all that is asked of a call before it runs. */
  invokeTool(call: Call, how?: CallWays): Promise<ToolReceipt>;
  /** The workspace's own calls: nobody has to allow them. Nothing when the same was made too often. */
  runOwn: OwnCall;
  /** For a question of the workspace's own: on record like any call, and no part of the work on the request. */
  lookUp(call: Parameters<OwnCall>[0]): Promise<ToolReceipt>;
  /** Media that may have been ordered: whoever made them again would pay twice. */
  unsettled(): ToolReceipt | undefined;
  /** To which the user has said no. */
  declined(): ToolReceipt | undefined;
}

export interface ToolCallsHost
  extends Pick<
    ControllerHost,
    'log' | 'tools' | 'actions' | 'calls' | 'signal' | 'wasAsked' | 'isUnchangedSince' | 'bindMediaTarget'
  > {
  readonly promptGuide: Pick<NimbraPromptHost, 'checked'>;
  readonly films: ConfirmedFilms;
  settledImageEditReuse: Readbacks['settledImageEditReuse'];
  /** The user's no to one action ends the whole request. */
  declined(receipt: ToolReceipt): Promise<unknown>;
}

const REQUEST_SCOPE = 'request';
const REPEATED_UNFIT = {
  ...REPEATED,
  message:
    'Not executed: these same invalid parameters reached the existing semantic repetition limit. Do not issue this fingerprint again; correct the parameters or proceed to the next authorized action. No media was written.',
};

/** For the step in which a receipt is written down. */
export const appended = (receipt: ToolReceipt) => (run: AgentControllerRun) => ({
  toolResults: [...(run.toolResults ?? []), resultOf(receipt)],
});

export function createToolCalls(host: ToolCallsHost): ToolCalls {
  const { log, tools, actions, calls: turnCalls, signal, promptGuide, films, settledImageEditReuse } = host;
  let unsettled: ToolReceipt | undefined;
  let declined: ToolReceipt | undefined;

  async function invokeTool(
    asked: Call,
    { stillWaits, isResumed, loopScope: scope }: CallWays = {},
  ): Promise<ToolReceipt> {
    const loopScope = scope ?? loopScopeOf(log.run().plan) ?? REQUEST_SCOPE;
    if (!ownedToolAllowed(log.run(), asked.method, tools)) return forbidden(asked, loopScope);
    const call = await prepareModelToolCall(asked);
    const refused = refusedMaking(log.run(), call) ?? refusedRepeat(log.run(), call);
    if (refused) return (await counted(call, loopScope)).blocked ?? refusalOf(call, refused);
    const { callId, method } = call;
    const known =
      (await reusableSettledTool(log.run(), call, tools.isRead, host.isUnchangedSince)) ??
      (await settledImageEditReuse(call).catch(faultOf));
    if (known && 'message' in known) return refusalOf(call, known);
    if (known) {
      await log.event('tool.repeat.reused', { method, callId, priorCallId: known.callId });
      return { ...known, callId } as ToolReceipt;
    }
    const checked = await promptGuide.checked(call, stillWaits !== undefined);
    if ('refused' in checked) return refusalOf(call, checked.refused);
    const own = { ...call, ...checked };
    const { blocked, fingerprint } = await counted(own, loopScope);
    if (blocked) return blocked;
    // It never begins.
    if (!call.validation.ok && method !== UNKNOWN_TOOL) {
      const unfit = refusalOf(call, unfitError(call.validation), 'failed');
      await log.event('tool.result', { ...resultOf(unfit) }, appended(unfit));
      return unfit;
    }
    // What is refused anyway is never put to the user.
    const unwanted = tools.refusalOf(method);
    if (unwanted) return refusalOf(call, unwanted);
    const word = await films.wordFor(own, stillWaits && patienceOf(stillWaits));
    if ('refused' in word) return refusalOf(call, word.refused);
    const started = { fingerprint, loopScope, ...(isResumed && { resumedNativeBatch: true }) };
    return run(own, started, stillWaits, word);
  }

  /** Blocked is what was asked for too often, also where it can't be had at all. */
  async function counted(
    call: Call,
    loopScope: string,
  ): Promise<{ readonly blocked?: ToolReceipt; readonly fingerprint: string }> {
    const { callId, method } = call;
    const { ok, code, fingerprint } = actions.admit(call, loopScope);
    if (ok) return { fingerprint };
    await log.event('tool.repeat.rejected', { callId, method, code, fingerprint, loopScope });
    return { blocked: refusalOf(call, isUnfit(call) ? REPEATED_UNFIT : REPEATED), fingerprint };
  }

  /** Whoever judges the work hears of it, unless it was himself. */
  async function forbidden(call: Call, loopScope: string): Promise<ToolReceipt> {
    const { blocked } = await counted(call, loopScope);
    if (blocked) return blocked;
    const receipt = refusalOf(call, FORBIDDEN, 'failed');
    const isOfWork = log.run().stage === 'executor';
    await log.event('tool.result', { ...resultOf(receipt) }, isOfWork ? appended(receipt) : {});
    return receipt;
  }

  /** Whether its parameters are why it was made so often. */
  const isUnfit = (call: Call): boolean =>
    !call.validation.ok ||
    begunCalls(log.run().events).some(
      (made) => isAlike(made, call) && made.heard?.error?.code === 'INVALID_PARAMS',
    );

  /** With the card that the user's words mean. Where they and the call disagree, the tool itself says so, and the model corrects it. */
  async function prepareModelToolCall(call: Call): Promise<Call> {
    const { method, params, validation } = call;
    const isOfMedia = makesMedia(method) && params && validation.ok;
    if (!isOfMedia || !host.bindMediaTarget) return call;
    return { ...call, params: await host.bindMediaTarget(method, params).catch(() => params) };
  }

  async function run(
    call: Call,
    started: JsonObject,
    stillWaits?: AbortSignal,
    word: AgreedCall = {},
  ): Promise<ToolReceipt> {
    const { callId, method, params } = call;
    const { requestId, threadKey, plan } = log.run();
    const planStageId = plan?.activeStageId;
    const envelope = { requestId, threadKey, callId, method, params, ...publicActionDescription(call) };
    await log.event('tool.started', { ...envelope, ...(planStageId && { planStageId }), ...started });
    const isAdmitted = 'fingerprint' in started;
    const receipt = await (stillWaits
      ? turnCalls.answer(call as unknown as HostToolRequest, stillWaits, { isAdmitted, ...word })
      : turnCalls.execute(call, { signal, isAdmitted, ...word }));
    if (receipt.status === 'outcome-unknown' && makesMedia(method)) unsettled = receipt;
    const wasAsked = host.wasAsked(callId);
    const isDeclined = wasAsked && receipt.error?.code === DECLINED.code;
    if (isDeclined) declined = receipt;
    // A provider that waits for the result still has the last word.
    if (isDeclined && !stillWaits) {
      await host.declined(receipt);
      return receipt;
    }
    const type = wasAsked ? 'tool.approval.resolved' : 'tool.result';
    await log.event(type, { ...resultOf(receipt) }, (now) => ({
      // What the user didn't want is nothing that anybody has to account for.
      ...(!isDeclined && appended(receipt)(now)),
      ...(wasAsked && { status: 'running', pending: undefined }),
    }));
    return receipt;
  }

  return Object.freeze({
    invokeTool,
    async runOwn(own: Parameters<OwnCall>[0], loopScope: string) {
      const call = { ...own, argsDelta: '', validation: { ok: true } };
      const { ok, fingerprint } = actions.admit(call, loopScope);
      return ok ? run(call, { fingerprint, loopScope }) : undefined;
    },
    lookUp: (own: Parameters<OwnCall>[0]) =>
      turnCalls.execute({ ...own, argsDelta: '', validation: { ok: true } }, { signal, isAdmitted: true }),
    unsettled: () => unsettled,
    declined: () => declined,
  });
}
