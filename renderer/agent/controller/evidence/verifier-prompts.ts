// What a verifier is asked: to judge the request by its receipts, never by what whoever did the work says of it.
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import { parseWholeJsonObject } from '../../../../config/contracts/agents/whole-json.ts';
import { isObject, type JsonObject, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import { isStagePlan } from '../plans/stage-plan.ts';
import { verifierEvidenceSummary } from './evidence-summary.ts';
import { saidDeliverable } from './planning-texts.ts';
import { receiptIndexFacts } from './receipt-facts.ts';
import { isValidationOnly } from './validation-only.ts';

/**
 * Also the length up to which a text isn't sent a second time as the deliverable.
 */
const CLAIM = 1800;
const DELIVERED = 40_000;
const TEMPLATE =
  '{"kind":"final","outcome":"completed|blocked","verified":true|false,"text":"…","evidenceIndexes":[],"acknowledgedFailureIndexes":[]}';

const CLAIMS = /^(?:provider\.turn\.completed|owned-\w+\.verification\.requested)$/;

/** With which whoever did the work said that it is done. */
export const lastClaim = ({ events }: AgentControllerRun): string => {
  // The last claim counts, as later work replaces what was said before. The stage has to be
  // checked too: a turn that ended in another stage is no claim of the work.
  const said = events.findLast(({ type, stage }) => CLAIMS.test(type) && stage === 'executor');
  return textOf(said?.detail?.text);
};

/** What whoever did the work has said of it. Of work in stages, what came of each. */
export function recordedClaim({ plan }: Pick<AgentControllerRun, 'plan'>, claim?: JsonObject): JsonObject {
  // Until a stage plan is completed, the claim goes through as it was given; with none, a
  // placeholder says so instead of leaving a gap in the prompt.
  if (!isStagePlan(plan) || plan.status !== 'completed') {
    return claim ?? { kind: 'ready_for_verification', summary: 'unavailable' };
  }
  const { workflowId, workflowVersion, revision: planRevision, stages, workItems } = plan;
  // Results are grouped under the stage that their work item belongs to. Items without a result
  // object are left out, so a stage can stand here with empty outputs.
  return {
    kind: 'ready_for_verification',
    summaryPreview: textOf(claim?.summary).slice(0, CLAIM),
    workflowId,
    workflowVersion,
    planRevision,
    stageOutputs: stages.map(({ id: stageId, attempt }) => ({
      stageId,
      attempt,
      outputs: workItems
        .filter((item) => item.stageId === stageId && isObject(item.result))
        .map(({ result }) => {
          const { summary, toolResultCount } = objectOf(result);
          const text = textOf(summary);
          // The full length stands beside the cut text, so the verifier can tell that there is
          // more: a summary of 2500 characters goes out as its first 1800 with summaryChars 2500.
          return { summaryPreview: text.slice(0, CLAIM), summaryChars: text.length, toolResultCount };
        }),
    })),
  };
}

/** Said in plain words it counts as well. */
export function claimIn(said: string): JsonObject | undefined {
  // A whole JSON object of the right kind is kept as it stands, uncut. Anything else, JSON of
  // another kind included, becomes a summary of at most 1800 characters. An empty text gives
  // nothing, which recordedClaim turns into "unavailable".
  const claim = parseWholeJsonObject(said);
  if (claim?.kind === 'ready_for_verification') return claim;
  return said === '' ? undefined : { kind: 'ready_for_verification', summary: said.slice(0, CLAIM) };
}

const CITATION =
  'A medium that was made is cited together with one of its matchingCanvasReadIndexes; the receipt that made it is not enough alone. They prove where it is: not how it looks, and neither that a sound was listened to or written down nor whose voice it is like.';

/** Nobody can judge a text by its beginning. */
function deliveredText(run: AgentControllerRun): string[] {
  const text = saidDeliverable(run);
  // At 1800 characters nothing is added, at 1801 the text follows. A plain claim up to that length
  // already stands uncut in the recorded claim.
  return text.length <= CLAIM
    ? []
    : [
        'The text that was asked for follows whole. The user reads it as it stands: judge it, and answer in a sentence without repeating it.',
        text.slice(0, DELIVERED),
      ];
}

function evidenceFor(run: AgentControllerRun, claim: string): string[] {
  const { toolResults = [] } = run;
  // Made into text once, then both searched and sent. The search includes the quotes of the
  // member's name; quotes within a longer text are escaped by JSON.stringify, so a mere mention
  // there doesn't bring in the citation rule.
  const summary = JSON.stringify(verifierEvidenceSummary(toolResults));
  return [
    ...(summary.includes('"matchingCanvasReadIndexes"') ? [CITATION] : []),
    `Recorded claim: ${JSON.stringify(recordedClaim(run, claimIn(claim)))}`,
    `Current-request index facts: ${JSON.stringify(receiptIndexFacts(toolResults))}`,
    `Evidence summary: ${summary}`,
    ...deliveredText(run),
  ];
}

/** Only the check is made once more, of what there is. */
export function verifierRetryPrompt(run: AgentControllerRun): string {
  // Takes the claim from the events of the run, as no new one is handed over, whereas
  // verifierReviewPrompt gets it from its caller. Receipts and facts are built the same way for
  // both, so a retry is judged by the same kinds of evidence.
  return [
    'Retry the verifier only. Execute or repeat no stage and no host tool.',
    `Return exactly one valid JSON object and nothing else: ${TEMPLATE}. Escape every double quote, backslash and line break inside strings.`,
    'A reply that could not be read stands recorded as a failure, not as an accepted verdict. Judge the request of the user independently against the same receipts.',
    ...evidenceFor(run, lastClaim(run)),
  ].join('\n');
}

const REVIEW =
  'Review the entire user request against the settled operations of this request and the matching canonical reads of their output.';
/**
 * Takes the place of REVIEW for a request that only wants a check. No output is made for it, so
 * asking for canonical reads of output would ask for something that can't be there.
 */
const REVIEW_CHECK =
  'Review validation only: confirm the current succeeded validation_only receipt and its exact source and action against its validateOnly:true call. No generated asset and no quality verdict is needed. Request no new output, and repeat no settled check.';

/** Hands the work to the verifier. How it is judged stands among the rules. */
export function verifierReviewPrompt(run: AgentControllerRun, claim: string): string {
  return [
    isValidationOnly(run) ? REVIEW_CHECK : REVIEW,
    `Return exactly one JSON object of this shape and nothing else: ${TEMPLATE}.`,
    ...evidenceFor(run, claim),
  ].join('\n');
}
