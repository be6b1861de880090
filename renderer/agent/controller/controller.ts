// Takes one request of the user to a verified answer: the work, then the check of what was done, and again while something is
// missing. Each step is in the project before the next one is made, so a request goes on where it was left.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import type { ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import type { HostToolRequest, ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import { parseWholeJsonObject } from '../../../config/contracts/agents/whole-json.ts';
import { failureOf, messageOf } from '../../../config/contracts/failure.ts';
import { isText, type JsonObject, textOf } from '../../../config/contracts/json-values.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { NO_TEXT } from '../turns/plain-turn.ts';
import { entryOf, type NormalizedToolCall, normalizeProviderToolCalls } from '../turns/tool-loop.ts';
import { answerFor, contentFor } from '../turns/turn-calls.ts';
import { createWrittenReplies, promptOfResults } from '../turns/written-replies.ts';
import { createAsking } from './asking.ts';
import { CLAIM, directCall, noteMade, refusedStart } from './direct-call.ts';
import { verifierRetryPrompt } from './evidence/evidence-summary.ts';
import { judgeVerdict } from './evidence/final-verdict.ts';
import { makesMedia } from './evidence/media-delivery.ts';
import { answerWithText, saidDeliverable } from './evidence/planning-texts.ts';
import { evidenceIndexDiagnosis } from './evidence/text-evidence.ts';
import { refusedMaking, validationFault } from './evidence/validation-only.ts';
import { beginRound } from './goal-loop.ts';
import { goOnInPlace } from './left-at-work.ts';
import { createPlanning } from './planning.ts';
import { createPromptGuide } from './prompt-guide.ts';
import { type ControllerHost, takeTurn } from './provider-turns.ts';
import { type QuestionReading, questionIn } from './questions.ts';
import { createReadbacks } from './readbacks.ts';
import { createRetries, type Retry } from './retries.ts';
import {
  type ControllerRolePolicy,
  controllerRoleForStage,
  isOnlyChecked,
  refreshContracts,
  roleAdmits,
} from './roles.ts';
import { refusedRepeat, settledBefore } from './settled-results.ts';
import { createSkillOfRequest } from './skill-of-request.ts';
import { type ControllerSteeringInput, createSteering } from './steering.ts';
import { reviewOf, takeUp } from './taking-up.ts';
import { DEFERRED, FORBIDDEN, faultOf, noteDeferred, refusalOf, resultOf, STEERED } from './tool-results.ts';
import { isEnded, wayOn } from './ways-on.ts';

export interface AgentController {
  run(): AgentControllerRun;
  /** Settles when the request has ended, however it did. */
  work(): Promise<AgentControllerRun>;
  /** Fails when the request hears nothing more. */
  steer(input: ControllerSteeringInput): Promise<void>;
  /** Something went wrong beside its work. */
  fail(code: string, message: string): Promise<void>;
  /** With what comes of the word to its provider. */
  stop(told?: Promise<unknown>): Promise<AgentControllerRun>;
}

type Call = NormalizedToolCall & Partial<ProviderToolCall>;

/** What the model is told next; nothing when the request has ended. */
type Next = string | undefined;

const WHOLE_TEXT = '\nThe user reads only your last answer: give the whole text again.';
const SILENT = 'Your last reply was empty. Go on with the request, or answer the user in plain words.';

export function createAgentController(host: ControllerHost): AgentController {
  const { log, actions, tools, signal, calls: turnCalls } = host;
  const skill = createSkillOfRequest(host);
  const steering = createSteering(log, host.onHeard);
  const written = createWrittenReplies(tools);
  const promptGuide = createPromptGuide(host);
  const asking = createAsking(host);
  const planning = createPlanning({
    log,
    asking,
    documents: host.texts.documents,
    check: () => handOver(''),
  });
  const isMutation = (method: string) => !tools.isRead(method);
  const isWanted = () => !signal.aborted && log.run().status === 'running';
  const policy = () => {
    const { stage, route, configuration } = log.run();
    const policies = configuration?.rolePolicies as Record<string, ControllerRolePolicy>;
    return policies[controllerRoleForStage(stage, route)]!;
  };
  /** Ends a provider that goes in circles by itself. */
  const ending = new AbortController();
  /** Media that may have been ordered: whoever made them again would pay twice. */
  let unsettled: ToolReceipt | undefined;
  /** For the calls of the last reply. */
  let results: ProviderToolResult[] = [];

  const appended = (receipt: ToolReceipt) => (run: AgentControllerRun) => ({
    toolResults: [...(run.toolResults ?? []), resultOf(receipt)],
  });

  async function callTool(call: Call, stillWaits?: AbortSignal): Promise<ToolReceipt> {
    if (isOnlyChecked(log.run()) || !roleAdmits(policy(), call.method)) return refusalOf(call, FORBIDDEN);
    const refused = refusedMaking(log.run(), call) ?? refusedRepeat(log.run(), call);
    if (refused) return refusalOf(call, refused);
    const { callId, method } = call;
    const known =
      (await settledBefore(log.run(), call, tools.isRead, host.isUnchangedSince)) ??
      (await readbacks.settledEdit(call).catch(faultOf));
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

  /** One after the other; what comes after one that went wrong may rest on it. */
  async function carryOut(calls: readonly Call[], settled: readonly ToolReceipt[] = []): Promise<Next> {
    const asked = questionIn(calls);
    if (asked) return answerQuestion(asked, calls);
    const receipts: ToolReceipt[] = [];
    let stopped: ToolReceipt['error'];
    let priorCallId = '';
    for (const call of calls) {
      const known = settled.find(({ callId }) => callId === call.callId);
      if (!known && !stopped && steering.hasPending()) stopped = STEERED;
      const receipt = known ?? (stopped ? refusalOf(call, stopped) : await callTool(call));
      receipts.push(receipt);
      if (!isWanted()) return undefined;
      if (stopped === DEFERRED && !known) await noteDeferred(log, call, priorCallId);
      if (receipt.status !== 'succeeded' && !stopped) {
        stopped = DEFERRED;
        priorCallId = call.callId;
      }
    }
    if (unsettled || actions.stopped())
      return endStopped(receipts.findLast(({ status }) => status !== 'succeeded'));
    // A batch is all that a model without tools has to say: nobody could ask it for a verdict.
    if (written.hasBatch()) {
      const batch = written.batchEnd(receipts);
      return batch?.hasFailed
        ? fail('CANVAS_OPERATIONS_INVALID', batch.text)
        : end('completed', 'run.completed', undefined, batch?.text ?? NO_TEXT);
    }
    const entries = receipts.map(entryOf);
    results = entries
      .filter((entry) => !written.isWritten(entry))
      .map((entry) => ({ callId: entry.callId, content: contentFor(entry) }));
    const read = entries.filter(written.isWritten);
    return read.length > 0 ? promptOfResults(read) : '';
  }

  /** Against the user's word, or in circles, nothing more is tried. */
  function endStopped(receipt: ToolReceipt | undefined, text?: string): Promise<Next> {
    if (unsettled) return end('outcome-unknown', 'run.outcome-unknown', { ...unsettled.error });
    if (actions.stopped() === 'repetition') return fail('AGENT_LOOP_BLOCKED');
    const detail = receipt && { ...resultOf(receipt) };
    return receipt?.status === 'failed'
      ? fail(receipt.error?.code ?? 'TOOL_FAILED', text)
      : end('cancelled', 'run.cancelled', detail, text);
  }

  async function answerQuestion(
    asked: QuestionReading,
    calls: readonly Call[],
    questionTransport = 'native-returned-call',
  ): Promise<Next> {
    if ('error' in asked) {
      const error = {
        code: asked.error,
        message: 'Ask one question by itself, in its plain form. Nothing was run.',
      };
      results = calls.map((call) => ({
        callId: call.callId,
        content: contentFor(entryOf(refusalOf(call, error))),
      }));
      return '';
    }
    const { question } = asked;
    return answeredCall(question.callId, await asking.ask(question, { questionTransport }));
  }

  function answeredCall(callId: string, answer: string | undefined): Next {
    if (answer === undefined) return undefined;
    results = [{ callId, content: JSON.stringify({ ok: true, answer }) }];
    return '';
  }

  async function end(
    status: 'completed' | 'cancelled' | 'failed' | 'outcome-unknown',
    type: string,
    detail?: JsonObject,
    text?: string,
  ) {
    await log.event(type, detail, { status, pending: undefined, ...(text && { finalText: text }) });
    return undefined;
  }
  async function fail(code: string, message?: string) {
    await planning.stageFailed(code);
    return end('failed', 'run.failed', { code, ...(message && { message }) }, message);
  }

  const readbacks = createReadbacks(log, (callId, method, params) =>
    runTool({ callId, method, params, argsDelta: '', validation: { ok: true } }),
  );

  /** The work is done, as whoever did it says. */
  async function handOver(text: string): Promise<Next> {
    const seen = await readbacks.beforeCheck().catch((error) => failureOf(error).code);
    if (!isWanted()) return undefined;
    if (isText(seen)) return fail(seen);
    results = [...results, ...seen.pictures];
    const isProse = parseWholeJsonObject(text)?.kind !== 'ready_for_verification';
    const type = isProse ? 'executor.completion.prose-normalized' : 'executor.completion.claimed';
    const run = await log.event(type, undefined, { stage: 'verifier' });
    return [reviewOf(run), seen.text].filter(Boolean).join('\n');
  }

  async function repair(missing: string): Promise<Next> {
    const run = log.run();
    const instruction = `The check found that this is still missing. Do it now, without repeating what has succeeded:\n${missing}${saidDeliverable(run) && WHOLE_TEXT}`;
    if (!run.goalLoop) {
      await log.event('verifier.repair.requested', { missing }, { stage: 'executor' });
      return instruction;
    }
    const round = await beginRound(log, run.goalLoop, missing, instruction, host.goalPauseReason);
    if (round && 'code' in round) return fail(round.code, round.message);
    return round?.instruction;
  }

  async function judged(text: string, retry: Retry): Promise<Next> {
    const run = log.run();
    const verdict = judgeVerdict(text, run.toolResults ?? [], run.projectId);
    const beyond = verdict.kind === 'accepted' && validationFault(run);
    if (beyond) return retry('VERIFICATION_EVIDENCE_FAILED', text, `${beyond}\n${reviewOf(run)}`);
    if (verdict.kind === 'accepted') {
      const answer = verdict.isBlocked ? verdict.text : answerWithText(run, verdict.text, isMutation);
      return end('completed', 'run.completed', undefined, answer);
    }
    if (verdict.kind === 'rejected') return fail('AGENT_MEDIA_QUALITY_REJECTED', verdict.text);
    if (verdict.kind === 'unfinished') {
      // Leave to check again is none to go on working.
      return run.verifierSupplement ? fail('VERIFICATION_FAILED', verdict.text) : repair(verdict.text);
    }
    const cited = evidenceIndexDiagnosis(run, text, isMutation);
    return retry(verdict.code, text, [verdict.note, cited, reviewOf(run)].filter(Boolean).join('\n'));
  }

  /** What needs nothing but one medium is made before any model hears of it. */
  async function begun(): Promise<Next> {
    const first = await planning.begin();
    const call = first === '' && (await directCall(host));
    if (!call) return first;
    const receipt = await callTool(call);
    if (!isWanted()) return undefined;
    if (unsettled || actions.stopped()) return endStopped(receipt);
    if (receipt.status !== 'succeeded') return refusedStart(receipt);
    await noteMade(log, call);
    return handOver(CLAIM);
  }

  /** Where a request is taken up again. */
  async function resumed(): Promise<Next> {
    for (const receipt of host.receipts ?? []) {
      // What was never allowed is asked about again.
      if (receipt.status !== 'invalidated')
        await log.event('tool.result', { ...resultOf(receipt) }, appended(receipt));
    }
    const inPlace = await goOnInPlace({
      log,
      asking,
      receipts: host.receipts ?? [],
      isRead: tools.isRead,
      carryOut,
      answered: planning.answered,
      answeredCall,
      takeResults: () => results.splice(0),
    });
    if (inPlace) return inPlace.next;
    const way = wayOn(log.run());
    if (way === 'stage') return planning.retryFailed();
    if (way === 'outcome' && planning.isStageAtWork()) return planning.reconcile();
    const prompt = await takeUp(log);
    if (way !== 'check') return prompt;
    const { hasLooked, text } = await readbacks.beforeRetry();
    return hasLooked ? [verifierRetryPrompt(log.run()), text].filter(Boolean).join('\n') : prompt;
  }

  /** What becomes of words, by whoever said them. */
  async function said(text: string, retry: Retry): Promise<Next> {
    const { stage } = log.run();
    if (text.trim() === '') return retry('AGENT_PROVIDER_EMPTY_RESPONSE', '', SILENT);
    if (stage === 'verifier') return judged(text, retry);
    if (stage === 'router') return planning.routed(text);
    if (stage === 'planner') return planning.planned(text);
    if (!planning.isStageAtWork()) return handOver(text);
    // What came of a stage stays where it was told.
    host.shown.keepWords();
    return planning.stageDone(text);
  }

  async function pump(first: Next): Promise<void> {
    const retry = createRetries(log, fail);
    let instruction = first;
    while (instruction !== undefined && isWanted()) {
      const steered = await steering.apply();
      if (steered !== undefined) {
        const told = await skill.after(steered);
        instruction = log.run().goalLoop ? `${instruction}\n\n${told}` : told;
        if (log.run().stage === 'verifier')
          await log.event('verifier.interrupted', undefined, { stage: 'executor' });
      }
      const guide = await promptGuide.reading();
      const turn = {
        instruction,
        guide,
        toolResults: results.splice(0),
        policy: policy(),
        answerCall,
        ending,
      };
      const reply = await takeTurn(host, turn).catch((error) => {
        if (ending.signal.aborted) return 'stopped' as const;
        throw error;
      });
      if (!reply) return void (await fail('AGENT_ROLE_STEP_LIMIT'));
      if (!isWanted()) return;
      if (reply === 'stopped' || unsettled || actions.stopped()) {
        return void (await endStopped(undefined, reply === 'stopped' ? undefined : reply.text));
      }
      const answered = written.withCalls(reply);
      const calls = normalizeProviderToolCalls(answered).map((call) => ({
        ...answered.toolCalls.find(({ callId }) => callId === call.callId),
        ...call,
      })) as Call[];
      if (calls.length > 0) instruction = await carryOut(calls);
      // Whatever was answered, the user's last word isn't in it.
      else if (steering.hasPending()) instruction = '';
      else instruction = await said(answered.text, retry);
    }
  }

  /** A provider that waits for the result gets it within its turn. */
  async function answerCall(call: HostToolRequest, stillWaits: AbortSignal) {
    if (steering.hasPending()) return answerFor(refusalOf(call as unknown as Call, STEERED));
    const asked = questionIn([call as unknown as Partial<ProviderToolCall>]);
    if (!asked) {
      const receipt = await callTool(call as unknown as Call, stillWaits);
      if (unsettled || actions.stopped() === 'repetition') ending.abort();
      return answerFor(receipt);
    }
    await answerQuestion(asked, [call as unknown as Call], 'native-live-slot');
    const [result] = results.splice(0);
    const content = textOf(result?.content);
    return { success: content.startsWith('{"ok":true'), content };
  }

  return Object.freeze({
    run: log.run,
    async work() {
      if (isEnded(log.run()) && !wayOn(log.run())) return log.run();
      const isNew = log.run().sequence === 0;
      if (isNew) await log.event('run.started');
      if (isNew) await skill.begin();
      const first = await (isNew ? begun() : resumed());
      if (!isNew && first !== undefined) await refreshContracts(log, host.texts);
      await pump(await readbacks.withSource(first, host.sourceNode));
      return log.run();
    },
    steer: (input: ControllerSteeringInput) => steering.accept(input),
    async fail(code: string, message: string) {
      await planning.stageFailed(code);
      await end('failed', 'run.failed', { code, message });
    },
    async stop(told?: Promise<unknown>) {
      const refused = await told?.then(
        () => undefined,
        (error: unknown) => ({ message: messageOf(error) }),
      );
      if (isEnded(log.run())) return log.run();
      // Its model may go on all the same.
      if (refused)
        return log.event('run.outcome-unknown', refused, { status: 'outcome-unknown', pending: undefined });
      await end('cancelled', 'run.cancelled');
      return log.run();
    },
  });
}
