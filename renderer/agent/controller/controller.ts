// Takes one request of the user to a verified answer: the work, then the check of what was done, and again while something is
// missing. Each step is in the project before the next one is made, and what comes next is read from there: so a request goes on
// where it was left.

import { type AgentControllerRun, LIVE_STATUSES } from '../../../config/contracts/agents/controller-runs.ts';
import { effectiveControllerUserText } from '../../../config/contracts/agents/steering.ts';
import { failure, failureOf, messageOf } from '../../../config/contracts/failure.ts';
import { declinesGeneration } from '../intent/generation-wishes.ts';
import { isSkillQuestion } from '../skills/unclear-skill.ts';
import { createAsking } from './asking.ts';
import { createCallBatches, createToolCalls } from './calls.ts';
import { createCheck } from './check.ts';
import { createConfirmedFilms } from './confirmed-films.ts';
import type { AnsweredAtOnce, ControllerHost } from './controller-host.ts';
import { dispatchOwnedMediaGeneration } from './direct-call.ts';
import { verifierRetryPrompt } from './evidence/verifier-prompts.ts';
import { settleLeft } from './left-at-work.ts';
import { createLiveTurns } from './live-turns.ts';
import { keptReply, type NextStep, nextStep } from './next-step.ts';
import { createPlanning } from './planning.ts';
import { createNimbraPromptHost } from './prompt-guide.ts';
import { takeTurn } from './provider-turns.ts';
import {
  answerInWords,
  type ControllerQuestionRequest,
  type HostQuestionKind,
  normalizeQuestionRequest,
  parseProviderQuestion,
} from './questions.ts';
import { createReadbacks } from './readbacks.ts';
import { createRequestEnd, type Next, type RequestEnd } from './request-end.ts';
import { createRetries } from './retries.ts';
import { currentPolicy, noteContracts } from './roles.ts';
import { createSkillOfRequest } from './skill-of-request.ts';
import { findWay, startRequest } from './starting.ts';
import {
  type ControllerSteering,
  type ControllerSteeringInput,
  createControllerSteering,
  createSteering,
} from './steering.ts';
import { takeUp } from './taking-up.ts';
import { isEnded, type WayOn } from './ways-on.ts';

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

const NOT_BEGUN = { 'zh-CN': '好的，没有开始。', en: 'All right, it was not begun.' };

const SILENT = 'Your last reply was empty. Go on with the request, or answer the user in plain words.';

export function createAgentController(host: ControllerHost): AgentController {
  const { log, actions, tools, signal, atOnce } = host;
  const isWanted = () => !signal.aborted && log.run().status === 'running';
  /** Also while its user is asked about another call of the same turn. */
  const isLive = () => !signal.aborted && LIVE_STATUSES.includes(log.run().status);
  let { receipts: left = [] } = host;
  /** Ends a turn whose model goes in circles. */
  const ending = new AbortController();

  const steering = atOnce ? createControllerSteering(log) : createSteering(log, host.onHeard);
  const asking = createAsking(host);
  const skill = createSkillOfRequest(host, asking);
  const promptGuide = createNimbraPromptHost(host);
  const liveTurns = createLiveTurns({ log, signal: AbortSignal.any([signal, ending.signal]) }, asking);
  const planning = createPlanning({ log, asking, documents: host.texts.documents });
  const toolCalls = createToolCalls(host);
  const ends = createRequestEnd({ log, actions, toolCalls, stageFailed: planning.stageFailed });
  const retry = createRetries(log, ends.fail);
  const isMutation = (method: string) => !tools.isRead(method);
  const readbacks = createReadbacks({ log, call: toolCalls.runOwn, isMutation });
  const films = createConfirmedFilms({ ...host, asking, isWanted: isLive, ends, lookUp: toolCalls.lookUp });
  const batches = createCallBatches({
    ...{ ...host, toolCalls, promptGuide, films, readbacks, steering, asking, ends, ending, isWanted },
    slots: liveTurns.slots,
  });
  const check = createCheck({ ...host, readbacks, ends, isWanted, show: batches.add });
  const makeDirectly = () =>
    dispatchOwnedMediaGeneration({
      ...{ ...host, toolCalls, batches, readbacks, check, ends, isWanted },
      hasPendingSteering: steering.hasPending,
    });
  const start = { log, asking, ends, skill, makeDirectly };

  /** After each turn of its model the record tells what comes next. */
  async function pumpTurns(): Promise<void> {
    let isFirst = true;
    let step = nextStep(log.run());
    while (step) {
      const { sequence } = log.run();
      const next = await make(step);
      const instruction = next === undefined ? next : await (isFirst ? entered : applySteering)(next);
      if (instruction !== undefined && isWanted()) {
        isFirst = false;
        await tell(instruction);
      }
      // Whatever leaves no trace would be done for ever.
      const isOver = !isWanted() || log.run().sequence === sequence;
      step = isOver ? undefined : nextStep(log.run());
    }
  }

  /** Answers what the model is told next; nothing where its record tells what comes then. */
  async function make(step: NextStep): Promise<Next> {
    switch (step.do) {
      case 'begin':
        return atOnce ? atOnce.prompt : startRequest(start);
      case 'hear':
        return hear();
      case 'heed':
        return heed(step.kind, step.answer);
      case 'pass on':
        return step.inWords
          ? answerInWords(step.callId, step.answer)
          : batches.answeredCall(step.callId, step.answer);
      case 'call':
        // Without a trace: whoever takes it over begins with these calls.
        if (!steering.hasPending() && atOnce?.isWork?.(step.calls)) return undefined;
        return readbacks.withSettled(await batches.carryOut(step));
      case 'make up for':
        return batches.makeUpFor(step.call);
      case 'read':
        return read(step.text);
      case 'plan':
        return planning.isDone() ? check.handOver('') : planning.nextStage();
      case 'resume':
        return takeUp(log);
      case 'take up':
        return takeUpBy(step.way);
    }
  }

  /** What was asked before its window closed. */
  async function hear(): Promise<Next> {
    const { pending } = log.run();
    const question = normalizeQuestionRequest(pending);
    if (!question) throw failure('AGENT_CONTROLLER_STATE_INVALID');
    // With all that was kept of it: what it was about is looked up by that.
    const asked = { ...(pending as unknown as ControllerQuestionRequest), ...question };
    await asking.hear(asked, pending?.questionTransport === 'native-live-slot');
    return undefined;
  }

  async function heed(kind: HostQuestionKind, answer: string): Promise<Next> {
    if (kind === 'stage-confirmation' && declinesGeneration(answer)) {
      const text = NOT_BEGUN[log.run().workingLanguage ?? 'zh-CN'];
      return ends.end('cancelled', 'run.cancelled', { answer }, text);
    }
    if (!isSkillQuestion(kind)) return planning.answered(kind, answer);
    return findWay(start, await skill.chosen(answer));
  }

  /** What becomes of words, by whoever said them. */
  async function read(text: string): Promise<Next> {
    const { stage } = log.run();
    // Of the others each has its own way to say what it needs.
    const asked = !atOnce && stage === 'executor' && parseProviderQuestion({ text });
    if (asked) return batches.askUser(asked, []);
    // Whatever was answered, the user's last word isn't in it.
    if (steering.hasPending()) return '';
    if (atOnce) return answerWith(text);
    if (text.trim() === '') return retry('AGENT_PROVIDER_EMPTY_RESPONSE', '', SILENT);
    if (stage === 'verifier') return check.judged(text, retry);
    if (stage === 'router') return planning.routed(text, retry);
    if (stage === 'planner') return planning.planned(text, retry);
    return planning.isStageAtWork() ? planning.stageDone(text, retry) : check.handOver(text);
  }

  let mayAskAgain = log.run().dispatchBudgetPolicy?.automaticRetries !== 0;
  /** Once more where nothing was said. */
  async function answerWith(text: string): Promise<Next> {
    if (text.trim() !== '' || !mayAskAgain) return ends.end('completed', 'run.completed', undefined, text);
    mayAskAgain = false;
    return '';
  }

  async function takeUpBy(way: WayOn): Promise<Next> {
    if (way === 'stage') return planning.retryFailed();
    if (way === 'outcome' && planning.isStageAtWork())
      return planning.reconcile(host.receipts?.findLast(({ status }) => status !== 'invalidated'));
    const prompt = await takeUp(log);
    if (way !== 'check') return prompt;
    const { hasLooked, text } = await readbacks.beforeRetry();
    return hasLooked ? [verifierRetryPrompt(log.run()), text].filter(Boolean).join('\n') : prompt;
  }

  /** What the user has added goes before whatever the model was to be told. */
  async function applySteering(instruction: string): Promise<Next> {
    if (atOnce) return withAdded(instruction, atOnce);
    const steered = await steering.apply();
    const told = steered && (await skill.after(steered));
    if (!isWanted()) return undefined;
    return told && log.run().goalLoop ? `${instruction}\n\n${told}` : told || instruction;
  }

  async function withAdded(instruction: string, { belongingTo }: AnsweredAtOnce): Promise<Next> {
    const added: ControllerSteeringInput[] = [];
    const told = await steering.apply((inputs) => void added.push(...inputs));
    if (told === undefined) return instruction;
    host.onHeard(added.map(({ id }) => id));
    // What was said until then was an answer, too.
    host.shown.keepWords();
    // His last word may want no tools, and to look at something takes one.
    tools.noteRequest(effectiveControllerUserText(log.run()));
    const { instructions, media } = await belongingTo(added);
    batches.add(media);
    const context = added.map(({ executionContext }) => executionContext);
    return [instruction, told, ...context, instructions].filter(Boolean).join('\n\n');
  }

  /** What a turn is told that nothing came before. */
  async function entered(first: string): Promise<Next> {
    if (host.restoredContracts) await noteContracts(log, host.restoredContracts);
    const instruction = await applySteering(first);
    try {
      return await readbacks.withSource(instruction, host.sourceNode);
    } catch (error) {
      return ends.fail(failureOf(error).code);
    }
  }

  /** Its reply is on record then. */
  async function tell(instruction: string): Promise<void> {
    const turn = {
      instruction,
      guide: await promptGuide.reading(),
      toolResults: batches.takeResults(),
      policy: currentPolicy(log.run()),
      answerCall: batches.answerCall,
      ending,
    };
    const now = { ...host, systemPrompt: host.systemPrompt + skill.instructions() };
    const reply = await liveTurns
      .take(() => takeTurn(now, turn))
      .catch((error) => {
        if (ending.signal.aborted) return 'stopped' as const;
        throw error;
      });
    if (reply && reply !== 'stopped') await log.event('provider.turn.completed', keptReply(reply));
    if (!isWanted()) return;
    if (!reply) await ends.fail('AGENT_ROLE_STEP_LIMIT');
    else if (reply === 'stopped' || toolCalls.unsettled() || actions.stopped())
      await ends.stopped(toolCalls.declined(), reply === 'stopped' ? undefined : reply.text);
  }

  return Object.freeze({
    run: log.run,
    async work() {
      const receipts = left;
      left = [];
      if (await settleLeft(log, receipts, tools.isRead)) await pumpTurns();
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
