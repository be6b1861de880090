// The calls of a request: each is made and written down in one way, whoever asks for it. Those of a reply are carried out one after the
// other, and told to their model with its next turn, or within this one where it waits for them. Whether one may run is up to the
// gates of all calls, which are told here what the request knows of itself.

import { GO_ON } from '../../../config/contracts/agents/controller-context.ts';
import { LIVE_STATUSES } from '../../../config/contracts/agents/controller-runs.ts';
import type { ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import type { HostToolRequest } from '../../../config/contracts/agents/turn-events.ts';
import { equalJson } from '../../../config/contracts/json-values.ts';
import { DECLINED } from '../actions/action-approval.ts';
import { type JudgedRequest, REPEATED } from '../actions/gates.ts';
import { callFingerprint } from '../actions/tool-loop-guard.ts';
import { refusalOf, type ToolReceipt } from '../actions/tool-receipt.ts';
import { publicActionDescription } from '../answers/answer-text.ts';
import { batchEnd } from '../turns/written-replies.ts';
import type { Asking } from './asking.ts';
import type { ConfirmedFilms } from './confirmed-films.ts';
import type { ControllerHost } from './controller-host.ts';
import { verifierEvidenceSummary } from './evidence/evidence-summary.ts';
import { makesMedia } from './evidence/media-delivery.ts';
import type { LiveTurns } from './live-turns.ts';
import { answerSettlement } from './native-question-slots.ts';
import type { Call, ReplyCalls } from './next-step.ts';
import { loopScopeOf } from './plans/stage-plan.ts';
import type { NimbraPromptHost } from './prompt-guide.ts';
import {
  batchToolResultEntries,
  providerToolResults,
  repetitionLimitResults,
  settlementOf,
  toolResultEntry,
} from './provider-results.ts';
import { parseProviderQuestion, type QuestionReading, questionFault } from './questions.ts';
import type { OwnCall, Readbacks } from './readbacks.ts';
import { type Next, NO_TEXT, type RequestEnd } from './request-end.ts';
import { reusableSettledTool } from './settled-results.ts';
import type { ControllerSteering } from './steering.ts';
import { appended, deferSerialBatchRemainder, resultOf, STEERED } from './tool-results.ts';

/** How a call is made. */
export interface Way {
  /** Of a provider that waits for the result. */
  readonly stillWaits?: AbortSignal | undefined;
  /** Within which it may be repeated so often. */
  readonly loopScope: string;
  /** By which it is judged; nobody has to allow the workspace's own. */
  readonly request?: JudgedRequest;
}

export interface ToolCalls {
  make(call: Call, way: Way): Promise<ToolReceipt>;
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

type CallHost = Pick<ControllerHost, 'log' | 'tools' | 'actions' | 'shown' | 'signal' | 'atOnce'>;

const REQUEST_SCOPE = 'request';
/** A little before a provider gives up that waits for a result: what is allowed then still reaches it. */
const PATIENCE_MS = 590_000;
const patienceOf = (stillWaits: AbortSignal) =>
  AbortSignal.any([stillWaits, AbortSignal.timeout(PATIENCE_MS)]);

export function createToolCalls({ log, tools, actions, shown, signal, atOnce }: CallHost): ToolCalls {
  const asked = new Set<string>();
  let unsettled: ToolReceipt | undefined;
  let declined: ToolReceipt | undefined;
  const place = () => {
    const { projectId, canvasId = projectId, threadKey, requestId, provider } = log.run();
    return { projectId, canvasId, threadKey, requestId: atOnce?.requestId() ?? requestId, provider };
  };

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
      async onBegun({ call: begun, fingerprint }, paidTo) {
        params = begun.params;
        const { requestId, threadKey, plan } = log.run();
        const planStageId = plan?.activeStageId;
        await log.event('tool.started', {
          ...{ requestId, threadKey, callId, method, params },
          ...publicActionDescription(call),
          ...(planStageId && { planStageId }),
          ...(paidTo && { paidTo }),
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
    // It ends the request. A provider that waits for the result still has the last word.
    if (isDeclined && !isWaitedFor) return;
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
    make,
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

type OfRequest = 'log' | 'tools' | 'actions' | 'atOnce' | 'isUnchangedSince' | 'bindMediaTarget';

export interface CallBatchesHost extends Pick<ControllerHost, OfRequest> {
  readonly toolCalls: ToolCalls;
  readonly promptGuide: Pick<NimbraPromptHost, 'checked'>;
  readonly films: ConfirmedFilms;
  readonly readbacks: Pick<Readbacks, 'settledImageEditReuse'>;
  readonly steering: ControllerSteering;
  readonly asking: Asking;
  readonly slots: LiveTurns['slots'];
  readonly ends: RequestEnd;
  /** Ends a provider that goes in circles by itself. */
  readonly ending: AbortController;
  isWanted(): boolean;
}

const TOLD =
  'These are the results of the tool calls that you have written. Go on, or answer the user in plain words. Results:';
const LOST_CALL =
  'Your last call was cut off with the turn that it belonged to, and has been carried out since. Do not call it again; go on with its result:';
const DONE_SO_FAR =
  'The other calls of that turn may never have reached you, either. This has been done for the request so far, and is not to be repeated:';
const BATCH_FAILED =
  'A host tool in the native batch failed. Preserve successful earlier results and correct only the failed work. Results:';

export function createCallBatches(host: CallBatchesHost) {
  const { log, tools, actions, toolCalls, steering, asking, slots, ends, ending, isWanted, atOnce } = host;
  /** For the calls of the last reply. */
  let results: readonly ProviderToolResult[] = [];

  /** What the gates of all calls are told of this request. */
  const judged = (stillWaits: AbortSignal | undefined): JudgedRequest => ({
    run: log.run,
    tools,
    ...(host.bindMediaTarget && { bindMediaTarget: host.bindMediaTarget }),
    async settled(call) {
      const known =
        (await reusableSettledTool(log.run(), call, tools.isRead, host.isUnchangedSince)) ??
        (await host.readbacks.settledImageEditReuse(call));
      const { callId, method } = call;
      if (known) await log.event('tool.repeat.reused', { method, callId, priorCallId: known.callId });
      return known;
    },
    prompted: (call) => host.promptGuide.checked(call, stillWaits !== undefined),
    agreed: (call) => host.films.wordFor(call, stillWaits && patienceOf(stillWaits)),
  });

  const loopScopeNow = () => loopScopeOf(log.run().plan) ?? REQUEST_SCOPE;

  /** Whoever asks for the same medium several times in one reply wants so many of it, and doesn't go in circles. */
  function loopScopeIn(calls: readonly Call[], call: Call): string {
    const isSame = ({ method, params }: Call) => method === call.method && equalJson(params, call.params);
    const before = makesMedia(call.method) ? calls.slice(0, calls.indexOf(call)).filter(isSame).length : 0;
    return before > 0 ? `${loopScopeNow()}:${before + 1}` : loopScopeNow();
  }

  const invokeTool = (
    call: Call,
    stillWaits?: AbortSignal,
    loopScope = loopScopeNow(),
  ): Promise<ToolReceipt> => toolCalls.make(call, { stillWaits, loopScope, request: judged(stillWaits) });

  /** One after the other; what comes after one that went wrong may rest on it. */
  async function carryOut({ calls, settled, written }: ReplyCalls): Promise<Next> {
    const asked = atOnce ? undefined : parseProviderQuestion({ toolCalls: calls });
    if (asked) return askUser(asked, calls);
    const receipts: ToolReceipt[] = [];
    const isTold = written !== undefined;
    host.films.expect(calls, settled);
    for (const call of calls) {
      const known = settled.find(({ callId }) => callId === call.callId);
      if (!known && steering.hasPending()) break;
      const receipt = known ?? (await invokeTool(call, undefined, loopScopeIn(calls, call)));
      // The user's no to one action ends the whole request.
      if (!isWanted() && !toolCalls.declined()) return undefined;
      if (receipt.error?.code === REPEATED.code && actions.stopped() === undefined) {
        const [own, told] = repetitionLimitResults(calls, receipts, call, receipt.error, isTold);
        results = own;
        return told;
      }
      receipts.push(receipt);
      if (receipt.status !== 'succeeded' && !atOnce) break;
    }
    if (toolCalls.unsettled() || actions.stopped())
      return ends.stopped(receipts.findLast(({ status }) => status !== 'succeeded'));
    await deferSerialBatchRemainder(calls, receipts, async (receipt) => {
      if (settled.some(({ callId }) => callId === receipt.callId)) return;
      await log.event('tool.result', { ...resultOf(receipt) }, appended(receipt));
    });
    // A batch is all that a model without tools has to say: nobody could ask it for a verdict.
    const [last] = receipts;
    if (written === 'batch' && last && !steering.hasPending()) {
      const batch = batchEnd(last);
      return batch?.hasFailed
        ? ends.fail('CANVAS_OPERATIONS_INVALID', batch.text)
        : ends.end('completed', 'run.completed', undefined, batch?.text ?? NO_TEXT);
    }
    // What was asked for before the user's last word may be wrong by now.
    const all = calls.map((call, at) => receipts[at] ?? refusalOf(call, STEERED));
    results = batchToolResultEntries(calls, all, isTold);
    if (atOnce && !isTold) return '';
    // The user had allowed it, and it went wrong all the same.
    const hasFailed = receipts.some(
      ({ status, callId }) => status === 'failed' && toolCalls.wasAsked(callId),
    );
    if (!isTold && !hasFailed) return GO_ON;
    const head = hasFailed ? BATCH_FAILED : TOLD;
    return `${head} ${JSON.stringify(providerToolResults(calls, all, !isTold))}`;
  }

  /** What a finished reply asks. */
  async function askUser(asked: QuestionReading, calls: readonly Call[]): Promise<Next> {
    const isSteered = steering.hasPending();
    if (isSteered || 'error' in asked) {
      const fault = 'error' in asked ? questionFault(asked.error) : STEERED;
      results = calls.map((call) => toolResultEntry(refusalOf(call, fault), call));
      return calls.length > 0 || isSteered ? '' : `${fault.code}: ${fault.message}`;
    }
    const { question, native } = asked;
    const questionTransport = native ? 'native-returned-call' : 'compatibility';
    await asking.ask(question, { questionTransport });
    return undefined;
  }

  /** Its turn was cut off: the result is told in words. */
  async function makeUpFor(call: Call): Promise<Next> {
    const next = await carryOut({ calls: [call], settled: [] });
    const told = takeResults();
    if (next === undefined || told.length === 0) return next;
    const done = JSON.stringify(verifierEvidenceSummary(log.run().toolResults ?? []));
    return [LOST_CALL, ...told.map(({ content }) => content), DONE_SO_FAR, done].join('\n');
  }

  function answeredCall(callId: string, answer: string): Next {
    results = [{ callId, content: answerSettlement(answer).content }];
    return '';
  }

  function takeResults(): readonly ProviderToolResult[] {
    const taken = results;
    results = [];
    return taken;
  }

  /** A provider that waits for the result gets it within its turn. */
  async function answerCall(call: HostToolRequest, stillWaits: AbortSignal) {
    const given = call as unknown as Call;
    if (steering.hasPending()) return settlementOf(refusalOf(given, STEERED), given);
    const asked = atOnce ? undefined : parseProviderQuestion({ toolCalls: [given] });
    if (!asked) {
      return slots.otherCall(async () => {
        const receipt = await invokeTool(given, stillWaits);
        // While its user is asked about one call, the others of its turn go on.
        const isLive = LIVE_STATUSES.includes(log.run().status);
        if (toolCalls.unsettled() || actions.stopped() === 'repetition' || !isLive) ending.abort();
        return settlementOf(receipt, given);
      });
    }
    if ('error' in asked) return settlementOf(refusalOf(given, questionFault(asked.error)), given);
    const { question } = asked;
    return slots.request(question, () => asking.record(question, { questionTransport: 'native-live-slot' }));
  }

  return Object.freeze({
    invokeTool,
    carryOut,
    makeUpFor,
    askUser,
    answeredCall,
    answerCall,
    takeResults,
    /** What nobody called for, and the model sees with its next turn. */
    add(more: readonly ProviderToolResult[]) {
      results = [...results, ...more];
    },
  });
}

export type CallBatches = ReturnType<typeof createCallBatches>;
