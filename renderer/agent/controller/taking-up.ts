// A request that had stopped is taken up again: what the project is told of it, and what its model hears first. All that it has
// done comes along, and nothing of it is done twice.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { settledDirectVerifierRetryReason } from '../../../config/contracts/agents/drawing-readback.ts';
import { isNonBlank } from '../../../config/contracts/json-values.ts';
import { verifierEvidenceSummary } from './evidence/evidence-summary.ts';
import { lastClaim, verifierRetryPrompt, verifierReviewPrompt } from './evidence/verifier-prompts.ts';
import { beginGoalRound, goalRoundInstruction } from './goal-loop.ts';
import { lostQuestionSlotNote } from './left-at-work.ts';
import { planStageOutputsText } from './planning.ts';
import { isOnlyChecked } from './roles.ts';
import type { RunLog } from './run-log.ts';
import { wayOn } from './ways-on.ts';

const NOTHING_AGAIN = { replayEdit: false, resetDispatchBudget: false };
/**
 * Both keys travel with the event as one change: `pending` is named with undefined, not left out,
 * so what the run was waiting for is addressed together with its status.
 */
const RUNNING = { status: 'running', pending: undefined } as const;
const READ_BACK =
  'Recover only the already committed native drawing readback and the original verifier. Preserve every existing tool receipt; do not repeat canvas.edit or generate anything.';

/**
 * Chooses by the way on of the run as it stood at the start. The goal, check, drawing and outcome
 * branches wait for their step before any prompt is returned; for another way no event is logged
 * here.
 */
export async function takeUp(log: RunLog): Promise<string> {
  const run = log.run();
  const { stage, goalLoop, plan } = run;
  const way = wayOn(run);
  // The loop's own prompt wins, even an empty one, because `??` falls back only on null or
  // undefined. A goal way without a loop drops through to the end.
  if (way === 'goal' && goalLoop) {
    await beginGoalRound(log, goalLoop, {}, RUNNING);
    return goalLoop.resumePrompt ?? resumePrompt(run);
  }
  if (way === 'check') {
    // With a settled reason the event says that nothing is replayed; otherwise it names the plan
    // revision, which is undefined without a plan.
    const reason = settledDirectVerifierRetryReason(run);
    const detail = reason ? { ...NOTHING_AGAIN, reason } : { planRevision: plan?.revision };
    return verifierRetryPrompt(await log.event('verifier.retry.requested', detail, RUNNING));
  }
  if (way === 'drawing') {
    await log.event('drawing.readback.recovery.requested', NOTHING_AGAIN, RUNNING);
    return READ_BACK;
  }
  if (way === 'outcome') {
    // Must look at the run from before the event below, since `recoveredIn` judges by the very
    // last event. A closing `tool.result` whose receipt succeeded gives 'succeeded'; any other
    // last event gives 'none'.
    const recoveredStatus = recoveredIn(run);
    const isCheck = stage === 'verifier';
    await log.event(
      isCheck ? 'verifier.outcome-reconciled' : 'provider.outcome-reconciled',
      {
        ...(!isCheck && { stage }),
        recoveredStatus,
        ...(isCheck && plan && { planRevision: plan.revision }),
      },
      RUNNING,
    );
  }
  // The run is fetched anew, so that the prompt is built on the state after the event above.
  if (stage !== 'verifier') return resumePrompt(log.run());
  return way === 'outcome' || isOnlyChecked(run) ? verifierRetryPrompt(log.run()) : reviewOf(log.run());
}

/** What the one who checks gets to hear. */
export const reviewOf = (run: AgentControllerRun): string =>
  verifierReviewPrompt(run, planStageOutputsText(run) || lastClaim(run)) +
  (run.goalLoop ? goalRoundInstruction(run.goalLoop) : '');

/** How the last call ended that had been under way. */
const recoveredIn = ({ events, toolResults = [] }: AgentControllerRun): string =>
  events.at(-1)?.type === 'tool.result' ? (toolResults.at(-1)?.status ?? 'none') : 'none';

/** What the check had found, where nobody has answered that yet. */
function stillMissing(events: AgentControllerRun['events']): string {
  // Without a completed turn this is -1, and the slice below then starts at 0 and covers all
  // events.
  const at = events.findLastIndex(({ type }) => type === 'provider.turn.completed');
  // The latest finding counts: completed, missing A, missing B gives B, while missing A, completed
  // gives nothing.
  const missing = events.slice(at + 1).findLast(({ detail }) => isNonBlank(detail?.missing))?.detail?.missing;
  return missing ? `The check found that this is still missing: ${missing}` : '';
}

const resumePrompt = ({ stage, events, toolResults = [] }: AgentControllerRun): string =>
  [
    `Resume only the interrupted ${stage} turn of this same request. Keep every recorded succeeded host result: replay no successful call, and make nothing again that exists.`,
    'An interrupted response does not prove that host work failed or never ran. Read the current state of the project where you need more evidence, above all for calls whose outcome is unknown, and never repeat those blindly.',
    'Then go on with what remains of the request.',
    stillMissing(events),
    `Authoritative receipts: ${JSON.stringify(verifierEvidenceSummary(toolResults))}`,
    lostQuestionSlotNote(events),
  ]
    .filter(Boolean)
    .join('\n');
