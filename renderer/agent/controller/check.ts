// Work that isn't plainly done is handed to whoever checks it, and his verdict decides: the request is done, or goes back to work with what is missing.

import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { parseWholeJsonObject } from '../../../config/contracts/agents/whole-json.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { isNonBlank, isText, textOf } from '../../../config/contracts/json-values.ts';
import { appendMediaResultLinks, mediaResultLinks } from '../answers/media-result-links.ts';
import type { ControllerHost } from './controller-host.ts';
import { judgeVerdict } from './evidence/final-verdict.ts';
import { answerWithText, saidDeliverable } from './evidence/planning-texts.ts';
import { isOtherWork, requestedMediaFault, requestedMethodOf } from './evidence/requested-media.ts';
import { isStoredAsAsked } from './evidence/stored-work.ts';
import { evidenceIndexDiagnosis } from './evidence/text-evidence.ts';
import { claimIn } from './evidence/verifier-prompts.ts';
import { continueGoalLoop } from './goal-loop.ts';
import type { Readbacks, SeenBeforeCheck } from './readbacks.ts';
import type { Next, RequestEnd } from './request-end.ts';
import type { Retry } from './retries.ts';
import { reviewOf } from './taking-up.ts';

/**
 * What the check needs from the request around it. It keeps no state of its own: rounds, repairs
 * and doubts are read from the run's log each time.
 */
export interface CheckHost extends Pick<ControllerHost, 'log' | 'tools' | 'goalPauseReason'> {
  readonly readbacks: Pick<Readbacks, 'beforeCheck'>;
  readonly ends: RequestEnd;
  /**
   * Asked again after a wait, since the request may have been given up meanwhile.
   */
  isWanted(): boolean;
  show(pictures: SeenBeforeCheck['pictures']): void;
}

const REPAIR = 'verifier.repair.requested';
/**
 * Logged when the doubt is raised, so that the same verdict passes the second time instead of
 * being doubted again.
 */
const DOUBT = 'verifier.medium.doubted';
const DOUBTED =
  'The words of the user read as if he wanted a medium, and none was made. If he did want one, return verified false and say so. If he did not, return the same verdict once more.';
/** Who goes on for longer doesn't get there. */
const MAX_REPAIRS = 7;
/** Who was told twice what is missing, and has done nothing about it, won't. */
const MAX_IDLE = 2;
/**
 * Starts with a line break because it is joined directly to the list of what is missing.
 */
const WHOLE_TEXT = '\nThe user reads only your last answer: give the whole text again.';

/** How often in a row nothing has come of it: no call of the worker's, nor another text where that is what was asked for. */
export function idleRepairs(run: AgentControllerRun): number {
  // Cuts the log at each repair: round 0 is the work before the first one, and each later round
  // begins with its repair event. With repairs at 4 and 9 the rounds are 0 to 3, 4 to 8, and 9 to
  // the end. What the checker did in between is filtered out by stage.
  const { events, requestId } = run;
  const starts = events.flatMap(({ type }, at) => (type === REPAIR ? [at] : []));
  const rounds = [0, ...starts].map((start, at) =>
    events.slice(start, starts[at]).filter(({ stage }) => stage === 'executor'),
  );
  // The last words of a round count, not those said on the way.
  const saidIn = (round = events) =>
    round.findLast(({ type }) => type === 'provider.turn.completed')?.detail?.text;
  const isWriting = saidDeliverable(run) !== '';
  // The last round in which something came about. Round 0 always counts as busy, so an index is
  // always found and a run without repairs gives 0. A new text counts only where a text is the
  // deliverable; otherwise it takes a successful call.
  const lastBusy = rounds.findLastIndex(
    (round, at) =>
      at === 0 ||
      (isWriting && saidIn(round) !== saidIn(rounds[at - 1])) ||
      round.some(
        ({ type, detail }) =>
          type.startsWith('tool.') &&
          detail?.status === 'succeeded' &&
          // What the workspace looks up by itself is nobody's work.
          !textOf(detail.callId).startsWith(requestId),
      ),
  );
  return rounds.length - 1 - lastBusy;
}

/** Since the work was handed over. */
const wasDoubted = ({ events, stage }: AgentControllerRun): boolean =>
  events.slice(events.findLastIndex((event) => event.stage !== stage) + 1).some(({ type }) => type === DOUBT);

/**
 * The worker's answer goes to handOver, the checker's to judged. Either ends the request or gives
 * back the instruction for the next turn.
 */
export function createCheck({ log, tools, goalPauseReason, readbacks, ends, isWanted, show }: CheckHost) {
  const isMutation = (method: string) => !tools.isRead(method);

  /** The work is done, as whoever did it says. */
  async function handOver(text: string): Promise<Next> {
    // Work that is already stored as it was asked for ends here, without a checker. The user gets
    // the summary of the claim if it has one, otherwise the text as it came.
    if (isStoredAsAsked(log.run())) {
      const said = claimIn(text)?.summary;
      return ends.end('completed', 'run.completed', undefined, isNonBlank(said) ? said : text);
    }
    // A failed readback becomes its code, a string, which is how it is told from a result below.
    const seen = await readbacks.beforeCheck().catch((error) => failureOf(error).code);
    // Must come before the outcome is used: a request nobody wants any more is neither failed nor
    // shown pictures.
    if (!isWanted()) return undefined;
    if (isText(seen)) return ends.fail(seen);
    show(seen.pictures);
    const isProse = parseWholeJsonObject(text)?.kind !== 'ready_for_verification';
    const type = isProse ? 'executor.completion.prose-normalized' : 'executor.completion.claimed';
    // The stage set here starts the checker's stretch of the log, in which wasDoubted looks. The
    // review is made from the run as it is after this event.
    const run = await log.event(type, undefined, { stage: 'verifier' });
    return [reviewOf(run), seen.text].filter(Boolean).join('\n');
  }

  function deliverArtifacts(text: string): string {
    // Links are taken from the results in the log, so media are linked even if the worker's text
    // doesn't mention them.
    const { toolResults = [], projectId } = log.run();
    return appendMediaResultLinks(text, toolResults.flatMap(mediaResultLinks), projectId);
  }

  async function repair(missing: string): Promise<Next> {
    const run = log.run();
    const instruction = `The check found that this is still missing. Do it now, without repeating what has succeeded:\n${missing}${saidDeliverable(run) && WHOLE_TEXT}`;
    if (!run.goalLoop) {
      // Idleness is tested first, so its failure can say what is missing. With a limit of 2, the
      // third unfinished verdict ends a run whose two repairs brought nothing.
      if (idleRepairs(run) >= MAX_IDLE) return ends.fail('AGENT_WORK_UNFINISHED', missing);
      // Busy rounds count here too: seven repairs are given, and the next unfinished verdict ends
      // the run.
      const repairs = run.events.filter(({ type }) => type === REPAIR).length;
      if (repairs >= MAX_REPAIRS) return ends.fail('AGENT_ROLE_STEP_LIMIT');
      // Puts the run back into the worker's stage. Both limits count this event, and it also ends
      // the stretch in which a doubt holds, so a later check may doubt afresh.
      await log.event(REPAIR, { missing }, { stage: 'executor' });
      return instruction;
    }
    // With a goal loop neither limit above applies, and no repair event is logged here.
    return continueGoalLoop(
      {
        ...{ log, goalPauseReason, deliverArtifacts },
        fail: (code, message, text) => ends.fail(code, message, undefined, text),
      },
      run.goalLoop,
      instruction,
      missing,
    );
  }

  // Order matters: the doubt and the missing medium are dealt with before an accepted verdict may
  // end the request. An accepted verdict that says the work is blocked skips both, as nothing is
  // claimed to be made.
  async function judged(text: string, retry: Retry): Promise<Next> {
    const run = log.run();
    const { projectId, userText, events, toolResults = [] } = run;
    const artifact = requestedMethodOf(run);
    const place = { projectId, userText, events, ...(artifact && { artifact }) };
    const verdict = judgeVerdict(text, toolResults, place);
    const said = parseWholeJsonObject(text) ?? {};
    const beyond = verdict.kind === 'accepted' && !verdict.isBlocked && requestedMediaFault(run, said);
    // The words may mean other work, as in "make sure the pictures line up". Then the checker is
    // asked once and his second word holds. Where they can't, the verdict goes back as lacking
    // evidence.
    const mayBeMeant = beyond && isOtherWork(run, said);
    if (mayBeMeant && !wasDoubted(run)) {
      await log.event(DOUBT);
      return `${DOUBTED}\n${reviewOf(run)}`;
    }
    if (beyond && !mayBeMeant)
      return retry('VERIFICATION_EVIDENCE_FAILED', text, `${beyond}\n${reviewOf(run)}`);
    if (verdict.kind === 'accepted') {
      // A blocked verdict is told in its own words; otherwise the answer is put together from the
      // run and the verdict's text.
      const answer = verdict.isBlocked ? verdict.text : answerWithText(run, verdict.text, isMutation);
      return ends.end('completed', 'run.completed', undefined, answer);
    }
    if (verdict.kind === 'rejected') return ends.fail('AGENT_MEDIA_QUALITY_REJECTED', verdict.text);
    if (verdict.kind === 'unfinished') {
      // Leave to check again is none to go on working.
      return run.verifierSupplement ? ends.fail('VERIFICATION_FAILED', verdict.text) : repair(verdict.text);
    }
    // What is left is a verdict that couldn't be used. The checker tries again, with the reason,
    // what is wrong with the evidence he cited, and the review once more.
    const cited = evidenceIndexDiagnosis(run, text, isMutation);
    return retry(
      verdict.code,
      text,
      [verdict.note, cited, reviewOf(run)].filter(Boolean).join('\n'),
      verdict.reason,
    );
  }

  return Object.freeze({ handOver, judged });
}

export type Check = ReturnType<typeof createCheck>;
