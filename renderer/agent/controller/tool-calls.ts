// Every call that a request makes, whoever asks for it, and what is written down of it. Whether it may run is up to the gates of all
// calls, which the request tells what it knows of itself.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { DECLINED } from '../actions/action-approval.ts';
import { type JudgedRequest, REPEATED } from '../actions/gates.ts';
import { callFingerprint } from '../actions/tool-loop-guard.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { publicActionDescription } from '../answers/answer-text.ts';
import type { ConfirmedFilms } from './confirmed-films.ts';
import { makesMedia } from './evidence/media-delivery.ts';
import type { Call } from './next-step.ts';
import { loopScopeOf } from './plans/stage-plan.ts';
import type { NimbraPromptHost } from './prompt-guide.ts';
import type { ControllerHost } from './provider-turns.ts';
import type { OwnCall, Readbacks } from './readbacks.ts';
import { reusableSettledTool } from './settled-results.ts';
import { resultOf } from './tool-results.ts';

export interface CallWays {
  /** Of a provider that waits for the result. */
  readonly stillWaits?: AbortSignal | undefined;
  /** Within which it may be repeated so often; what is at work now where nothing is said. */
  readonly loopScope?: string;
}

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
  /** Whether the user had to decide about it. */
  wasAsked(callId: string): boolean;
}

export interface ToolCallsHost
  extends Pick<
    ControllerHost,
    'log' | 'tools' | 'actions' | 'shown' | 'signal' | 'isUnchangedSince' | 'bindMediaTarget' | 'atOnce'
  > {
  readonly promptGuide: Pick<NimbraPromptHost, 'checked'>;
  readonly films: ConfirmedFilms;
  settledImageEditReuse: Readbacks['settledImageEditReuse'];
  /** The user's no to one action ends the whole request. */
  declined(receipt: ToolReceipt): Promise<unknown>;
}

const REQUEST_SCOPE = 'request';
/** A little before a provider gives up that waits for a result: what is allowed then still reaches it. */
const PATIENCE_MS = 590_000;
const patienceOf = (stillWaits: AbortSignal) =>
  AbortSignal.any([stillWaits, AbortSignal.timeout(PATIENCE_MS)]);
/** For the step in which a receipt is written down. */
export const appended = (receipt: ToolReceipt) => (run: AgentControllerRun) => ({
  toolResults: [...(run.toolResults ?? []), resultOf(receipt)],
});

/** How a call is made. */
interface Way extends Omit<CallWays, 'loopScope'> {
  readonly loopScope: string;
  readonly request?: JudgedRequest;
}

export function createToolCalls(host: ToolCallsHost): ToolCalls {
  const { log, tools, actions, shown, signal, promptGuide, films, settledImageEditReuse, atOnce } = host;
  const asked = new Set<string>();
  let unsettled: ToolReceipt | undefined;
  let declined: ToolReceipt | undefined;
  const place = () => {
    const { projectId, canvasId = projectId, threadKey, requestId, provider } = log.run();
    return { projectId, canvasId, threadKey, requestId: atOnce?.requestId() ?? requestId, provider };
  };

  const judged = (stillWaits: AbortSignal | undefined): JudgedRequest => ({
    run: log.run,
    tools,
    ...(host.bindMediaTarget && { bindMediaTarget: host.bindMediaTarget }),
    async settled(call) {
      const known =
        (await reusableSettledTool(log.run(), call, tools.isRead, host.isUnchangedSince)) ??
        (await settledImageEditReuse(call));
      const { callId, method } = call;
      if (known) await log.event('tool.repeat.reused', { method, callId, priorCallId: known.callId });
      return known;
    },
    prompted: (call) => promptGuide.checked(call, stillWaits !== undefined),
    agreed: (call) => films.wordFor(call, stillWaits && patienceOf(stillWaits)),
  });

  /** Its end is written down, too; of one that never began only what whoever judges the work has to know. */
  async function make(call: Call, { loopScope, stillWaits, request }: Way): Promise<ToolReceipt> {
    const { callId, method } = call;
    let { params } = call;
    // What a message calls for that is answered at once is shown, also where it is refused.
    let card = atOnce && shown.call(call, place().requestId);
    let isBegun = false;
    const receipt = await actions.invoke(place(), call, {
      signal: stillWaits ?? signal,
      ...(stillWaits && { askWithinMs: PATIENCE_MS }),
      ...(request && { request }),
      loopScope,
      async onBegun({ call: begun, fingerprint }) {
        params = begun.params;
        const { requestId, threadKey, plan } = log.run();
        const planStageId = plan?.activeStageId;
        await log.event('tool.started', {
          ...{ requestId, threadKey, callId, method, params },
          ...publicActionDescription(call),
          ...(planStageId && { planStageId }),
          ...{ fingerprint, loopScope },
        });
        card ??= shown.call(call, requestId);
        isBegun = true;
      },
      onQuestion({ actionId, preview }) {
        asked.add(callId);
        card?.status('waiting-approval');
        const { requestId, threadKey } = log.run();
        const pending = { requestId, threadKey, callId, method, params, actionId, preview };
        void log
          .event('tool.awaiting-approval', pending, { status: 'waiting-approval', pending })
          .catch(() => {});
      },
      onLateReceipt: (late) => card?.receipt(late),
    });
    card?.receipt(receipt);
    if (isBegun) {
      tools.noteResult(method, receipt.data);
      await noteEnd(receipt, stillWaits !== undefined);
    } else if (receipt.error?.code === REPEATED.code) {
      const fingerprint = callFingerprint(method, params);
      await log.event('tool.repeat.rejected', {
        callId,
        method,
        code: REPEATED.code,
        fingerprint,
        loopScope,
      });
    } else if (receipt.status === 'failed' || atOnce) {
      // Whoever judges the work hears of it, unless it was himself.
      const isOfWork = log.run().stage === 'executor';
      await log.event('tool.result', { ...resultOf(receipt) }, isOfWork ? appended(receipt) : {});
    }
    return receipt;
  }

  async function noteEnd(receipt: ToolReceipt, isWaitedFor: boolean): Promise<void> {
    const { callId, method, status, error } = receipt;
    if (status === 'outcome-unknown' && makesMedia(method)) unsettled = receipt;
    const wasAsked = asked.has(callId);
    const isDeclined = wasAsked && error?.code === DECLINED.code;
    if (isDeclined) declined = receipt;
    // A provider that waits for the result still has the last word.
    if (isDeclined && !isWaitedFor) return void (await host.declined(receipt));
    const type = wasAsked ? 'tool.approval.resolved' : 'tool.result';
    await log.event(type, { ...resultOf(receipt) }, (now) => ({
      // What the user didn't want is nothing that anybody has to account for.
      ...(!isDeclined && appended(receipt)(now)),
      ...(wasAsked && { status: 'running', pending: undefined }),
    }));
  }

  const own = (given: Parameters<OwnCall>[0]): Call => ({
    ...given,
    argsDelta: '',
    validation: { ok: true },
  });

  return Object.freeze({
    invokeTool(call: Call, { loopScope: scope, ...way }: CallWays = {}) {
      const loopScope = scope ?? loopScopeOf(log.run().plan) ?? REQUEST_SCOPE;
      return make(call, { ...way, loopScope, request: judged(way.stillWaits) });
    },
    async runOwn(given: Parameters<OwnCall>[0], loopScope: string) {
      const receipt = await make(own(given), { loopScope });
      return receipt.error?.code === REPEATED.code ? undefined : receipt;
    },
    async lookUp(given: Parameters<OwnCall>[0]) {
      const receipt = await actions.invoke(place(), own(given), { signal, loopScope: given.callId });
      tools.noteResult(given.method, receipt.data);
      return receipt;
    },
    unsettled: () => unsettled,
    declined: () => declined,
    wasAsked: (callId: string) => asked.has(callId),
  });
}
