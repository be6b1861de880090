// Takes one request of the user to a verified answer: the work, then the check of what was done, and again while something is
// missing. Each step is in the project before the next one is made, so a request goes on where it was left.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { failureOf, messageOf } from '../../../config/contracts/failure.ts';
import { isSkillQuestion } from '../skills/unclear-skill.ts';
import { normalizeProviderToolCalls } from '../turns/tool-loop.ts';
import { createWrittenReplies } from '../turns/written-replies.ts';
import { createAsking } from './asking.ts';
import { createCallBatches } from './call-batches.ts';
import { createCheck } from './check.ts';
import { createConfirmedFilms } from './confirmed-films.ts';
import { dispatchOwnedMediaGeneration } from './direct-call.ts';
import { verifierRetryPrompt } from './evidence/verifier-prompts.ts';
import { goOnInPlace } from './left-at-work.ts';
import { createLiveTurns } from './live-turns.ts';
import { createPlanning } from './planning.ts';
import { createNimbraPromptHost } from './prompt-guide.ts';
import { type ControllerHost, takeTurn } from './provider-turns.ts';
import { type HostQuestionKind, parseProviderQuestion } from './questions.ts';
import { createReadbacks } from './readbacks.ts';
import { createRequestEnd, type Next, type RequestEnd } from './request-end.ts';
import { createRetries, type Retry } from './retries.ts';
import { currentPolicy, noteContracts } from './roles.ts';
import { createSkillOfRequest } from './skill-of-request.ts';
import { findWay, isToBegin, startRequest } from './starting.ts';
import { type ControllerSteering, createSteering } from './steering.ts';
import { takeUp } from './taking-up.ts';
import { appended, type Call, createToolCalls, type ToolCalls } from './tool-calls.ts';
import { resultOf } from './tool-results.ts';
import { isEnded, wayOn } from './ways-on.ts';

export interface AgentController {
  run(): AgentControllerRun;
  /** Settles when the request has ended, however it did. */
  work(): Promise<AgentControllerRun>;
  /** Fails when the request hears nothing more. */
  steer: ControllerSteering['accept'];
  /** Something went wrong beside its work. */
  fail: RequestEnd['fail'];
  /** With what comes of the word to its provider. */
  stop(told?: Promise<unknown>): Promise<AgentControllerRun>;
}

const SILENT = 'Your last reply was empty. Go on with the request, or answer the user in plain words.';

export function createAgentController(host: ControllerHost): AgentController {
  const { log, actions, tools, signal } = host;
  const steering = createSteering(log, host.onHeard);
  const written = createWrittenReplies(tools);
  const promptGuide = createNimbraPromptHost(host);
  const asking = createAsking(host);
  const skill = createSkillOfRequest(host, asking);
  const ending = new AbortController();
  const liveTurns = createLiveTurns({ log, signal: AbortSignal.any([signal, ending.signal]) }, asking);
  const isWanted = () => !signal.aborted && log.run().status === 'running';

  const planning = createPlanning({
    log,
    asking,
    documents: host.texts.documents,
    check: () => check.handOver(''),
  });
  const readbacks = createReadbacks({
    log,
    call: (own, loopScope) => toolCalls.runOwn(own, loopScope),
    isMutation: (method) => !tools.isRead(method),
  });
  const ends = createRequestEnd({
    log,
    actions,
    unsettled: () => toolCalls.unsettled(),
    stageFailed: planning.stageFailed,
  });
  const films = createConfirmedFilms({
    ...{ ...host, asking, isWanted, ends },
    lookUp: (own) => toolCalls.lookUp(own),
  });
  const toolCalls: ToolCalls = createToolCalls({
    ...host,
    promptGuide,
    films,
    settledImageEditReuse: readbacks.settledImageEditReuse,
    declined: (receipt) => ends.stopped(receipt),
  });
  const { unsettled } = toolCalls;
  const batches = createCallBatches({
    ...{ log, actions, toolCalls, steering, asking, written, ends, ending, isWanted },
    slots: liveTurns.slots,
  });
  const check = createCheck({ ...host, readbacks, ends, isWanted, show: batches.add });

  const start = {
    ...{ log, asking, ends },
    makeDirectly: () =>
      dispatchOwnedMediaGeneration({
        ...host,
        toolCalls,
        readbacks,
        check,
        ends,
        isWanted,
        hasPendingSteering: steering.hasPending,
        show: batches.add,
      }),
    skill,
    answered,
  };

  /** What the user said to a question of the workspace's own. */
  async function answered(kind: HostQuestionKind, answer: string): Promise<Next> {
    if (!isSkillQuestion(kind)) return planning.answered(kind, answer);
    return findWay(start, await skill.chosen(answer));
  }

  /** Where a request is taken up again. */
  async function resumed(): Promise<Next> {
    for (const receipt of host.receipts ?? []) {
      // What was never allowed is asked about again.
      if (receipt.status === 'invalidated') continue;
      const { status, pending } = log.run();
      const wasAsked = status === 'waiting-approval' && pending?.callId === receipt.callId;
      const type = wasAsked ? 'tool.approval.reconciled' : 'tool.result';
      await log.event(type, { ...resultOf(receipt) }, (run) => ({
        ...appended(receipt)(run),
        ...(wasAsked && { status: 'running', pending: undefined }),
      }));
    }
    const inPlace = await goOnInPlace({
      log,
      asking,
      receipts: host.receipts ?? [],
      isRead: tools.isRead,
      answered,
      ...batches,
    });
    if (inPlace) return inPlace.next;
    const way = wayOn(log.run());
    if (way === 'stage') return planning.retryFailed();
    if (way === 'outcome' && planning.isStageAtWork())
      return planning.reconcile(host.receipts?.findLast(({ status }) => status !== 'invalidated'));
    const prompt = await takeUp(log);
    if (way !== 'check') return prompt;
    const { hasLooked, text } = await readbacks.beforeRetry();
    return hasLooked ? [verifierRetryPrompt(log.run()), text].filter(Boolean).join('\n') : prompt;
  }

  /** What becomes of words, by whoever said them. */
  async function said(text: string, retry: Retry): Promise<Next> {
    const { stage } = log.run();
    if (text.trim() === '') return retry('AGENT_PROVIDER_EMPTY_RESPONSE', '', SILENT);
    if (stage === 'verifier') return check.judged(text, retry);
    if (stage === 'router') return planning.routed(text, retry);
    if (stage === 'planner') return planning.planned(text, retry);
    if (!planning.isStageAtWork()) return check.handOver(text);
    return planning.stageDone(text);
  }

  /** What the user has added goes before whatever the model was to be told. */
  async function applySteering(instruction: string): Promise<Next> {
    const steered = await steering.apply();
    const told = steered && (await skill.after(steered));
    if (!isWanted()) return undefined;
    return told && log.run().goalLoop ? `${instruction}\n\n${told}` : told || instruction;
  }

  /** What a turn is told that nothing came before. */
  async function entered(first: Next): Promise<Next> {
    if (host.restoredContracts && first !== undefined) await noteContracts(log, host.restoredContracts);
    const instruction = first === undefined ? first : await applySteering(first);
    try {
      return await readbacks.withSource(instruction, host.sourceNode);
    } catch (error) {
      return ends.fail(failureOf(error).code);
    }
  }

  /** Of the others each has its own way to say what it needs. */
  const mayAsk = () => log.run().stage === 'executor';

  async function pumpTurns(first: Next): Promise<void> {
    const retry = createRetries(log, ends.fail);
    let instruction = await entered(first);
    while (instruction !== undefined && isWanted()) {
      const turn = {
        instruction,
        guide: await promptGuide.reading(),
        toolResults: batches.takeResults(),
        policy: currentPolicy(log.run()),
        answerCall: batches.answerCall,
        ending,
      };
      const reply = await liveTurns
        .take(() => takeTurn({ ...host, systemPrompt: host.systemPrompt + skill.instructions() }, turn))
        .catch((error) => {
          if (ending.signal.aborted) return 'stopped' as const;
          throw error;
        });
      if (!isWanted()) return;
      if (!reply) return void (await ends.fail('AGENT_ROLE_STEP_LIMIT'));
      if (reply === 'stopped' || unsettled() || actions.stopped()) {
        return void (await ends.stopped(toolCalls.declined(), reply === 'stopped' ? undefined : reply.text));
      }
      const answered = written.withCalls(reply);
      const calls = normalizeProviderToolCalls(answered).map((call) => ({
        ...answered.toolCalls.find(({ callId }) => callId === call.callId),
        ...call,
      })) as Call[];
      const asked = reply.toolCalls.length === 0 && mayAsk() && parseProviderQuestion(reply);
      if (asked) instruction = await batches.askUser(asked, []);
      else if (calls.length > 0) instruction = await readbacks.withSettled(await batches.carryOut(calls));
      // Whatever was answered, the user's last word isn't in it.
      else if (steering.hasPending()) instruction = '';
      else instruction = await said(answered.text, retry);
      if (instruction !== undefined) instruction = await applySteering(instruction);
    }
  }

  return Object.freeze({
    run: log.run,
    async work() {
      if (isEnded(log.run()) && !wayOn(log.run())) return log.run();
      await pumpTurns(await (isToBegin(log.run()) ? startRequest(start) : resumed()));
      await log.settled();
      return log.run();
    },
    steer: steering.accept,
    fail: ends.fail,
    async stop(told?: Promise<unknown>) {
      const refused = await told?.then(
        () => undefined,
        (error: unknown) => ({ message: messageOf(error) }),
      );
      if (isEnded(log.run())) return log.run();
      // Its model may go on all the same.
      if (refused)
        return log.event('run.outcome-unknown', refused, { status: 'outcome-unknown', pending: undefined });
      await ends.end('cancelled', 'run.cancelled');
      return log.run();
    },
  });
}
