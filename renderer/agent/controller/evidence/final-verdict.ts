// The gate between a verifier's reply and the user. Only a verdict in its own form counts, never prose, and only with receipts of
// this very request.
import type { ControllerToolResult } from '../../../../config/contracts/agents/controller-runs.ts';
import {
  type AgentFinalVerdict,
  isAgentFinalProtocol,
} from '../../../../config/contracts/agents/final-verdict.ts';
import { parseWholeJsonObject } from '../../../../config/contracts/agents/whole-json.ts';
import { failure, failureOf } from '../../../../config/contracts/failure.ts';
import { isBoolean, isCount, isNonBlank, type JsonObject } from '../../../../config/contracts/json-values.ts';
import {
  citedMediaShown,
  isCanvasRead,
  isReceiptEcho,
  makesMedia,
  outputOf,
  undeliveredMedia,
} from './media-delivery.ts';
import {
  isForeign,
  isRead,
  mediaInspectionEvidenceProven,
  receiptIndexFacts,
  unresolvedFailures,
} from './receipt-facts.ts';
import { mediaDeliveryProven, mediaQualityRejectionValid, mediaTargetOf } from './requested-media.ts';
import { type RequestRecord, validationOnlyReceiptBound } from './validation-only.ts';
import { formFault } from './verdict-json.ts';

/**
 * Order matters: verdicts cite receipts by their zero-based place in this list, and a canvas read
 * proves an output only from a later place. Filtering or sorting the list before it is judged
 * would make the indexes point elsewhere.
 */
type Receipts = readonly ControllerToolResult[];

/** What was asked for, and where. */
export interface VerdictPlace {
  /**
   * An empty string counts as left out when judgeVerdict builds the place.
   */
  readonly artifact?: string;
  readonly projectId: string;
}

/**
 * isBlocked is there only on an accepted blocked outcome. A caller that ignores it would take an
 * admitted failure for a success.
 */
export type JudgedVerdict =
  | { readonly kind: 'accepted'; readonly text: string; readonly isBlocked?: true }
  /** What was made is not good enough, and that was seen. */
  | { readonly kind: 'rejected'; readonly text: string }
  /** Work is missing that can be done. */
  | { readonly kind: 'unfinished'; readonly text: string }
  /** Why the model has to say it again, and with which code the request fails where it may not. */
  | { readonly kind: 'refused'; readonly code: VerdictFault; readonly note: string; readonly reason: string };

/**
 * The coarse code. The reason beside it can be finer: a final object in the wrong form has
 * VERIFICATION_FAILED as its code and AGENT_FINAL_PROTOCOL_INVALID as its reason.
 */
export type VerdictFault =
  | 'VERIFICATION_FAILED'
  | 'VERIFICATION_EVIDENCE_FAILED'
  | 'AGENT_MEDIA_DELIVERY_UNVERIFIED'
  | 'AGENT_MEDIA_FINAL_NOT_PROSE';

const PROTOCOL = 'AGENT_FINAL_PROTOCOL_INVALID';
const EVIDENCE = 'AGENT_FINAL_EVIDENCE_UNVERIFIED';
const NOT_PROSE = 'The text of a verdict is the answer to the user in plain words, not the result of a tool.';

/**
 * The order of the steps decides the kind. Unfinished and rejected are settled first, because
 * acceptFinalVerdict would throw on both: it demands verified true, and gives blockedVerdictValid
 * no place to judge quality by. What remains is either proved, and then checked for delivered
 * media, or it throws and becomes a refusal whose note helps the next attempt.
 */
export function judgeVerdict(
  reply: string,
  receipts: Receipts,
  { artifact, projectId, ...request }: VerdictPlace & RequestRecord,
): JudgedVerdict {
  const refused = (code: VerdictFault, note: string, reason: string = code) =>
    ({ kind: 'refused', code, note, reason }) as const;
  const verdict = verdictIn(reply);
  const place = { projectId, ...(artifact && { artifact }) };
  if (isAgentFinalProtocol(verdict)) {
    const text = verdict.text.trim();
    if (verdict.outcome === 'completed' && !verdict.verified) return { kind: 'unfinished', text };
    // blockedVerdictValid also holds for a real failure. Only without an open one is the verdict a
    // rejection; with one it goes on, and ends as accepted with isBlocked.
    const isRejection =
      unresolvedFailures(receipts).length === 0 && blockedVerdictValid(verdict, receipts, place);
    if (isRejection) return { kind: 'rejected', text };
  }
  try {
    // Prose and objects of another kind come back unchanged instead of throwing, so the form has
    // to be asked about again before the text may be used.
    const text = acceptFinalVerdict(reply, receipts, projectId);
    // Prose is none, whoever says it.
    if (!isAgentFinalProtocol(verdict)) {
      return refused('VERIFICATION_FAILED', formFault(reply), PROTOCOL);
    }
    if (verdict.outcome === 'blocked') return { kind: 'accepted', text, isBlocked: true };
    // Two separate questions: whether all that was made is proved to be there, and whether the
    // verdict itself cites a read for each output it cites. With a picture at 0 and its read at 1,
    // citing [0] passes the first and fails the second.
    const left = undeliveredMediaReceipts(text, receipts, projectId, request);
    return left.length === 0 && citedMediaShown(verdict, receipts, projectId)
      ? { kind: 'accepted', text }
      : refused('AGENT_MEDIA_DELIVERY_UNVERIFIED', mediaNote(receipts));
  } catch (error) {
    // The text of a well-formed verdict can be a tool result, for which undeliveredMediaReceipts
    // throws. Without a branch of its own, it would get a note about indexes that may be quite
    // right.
    const { code } = failureOf(error);
    if (code === 'AGENT_MEDIA_FINAL_NOT_PROSE') return refused(code, NOT_PROSE);
    if (!isAgentFinalProtocol(verdict)) return refused('VERIFICATION_FAILED', formFault(reply), code);
    const note =
      verdict.outcome === 'blocked'
        ? blockedVerdictInstruction(receipts, place)
        : evidenceNote(verdict, receipts);
    return refused('VERIFICATION_EVIDENCE_FAILED', note, code);
  }
}

/** Lists that it leaves out are empty. */
function verdictIn(reply: string): JsonObject | null {
  const verdict = parseWholeJsonObject(reply);
  if (verdict?.kind !== 'final') return verdict;
  // Null counts as left out too. A value of the wrong type stays as it is, so that a string such
  // as "0" still fails the form check instead of passing for an empty list.
  const { evidenceIndexes, acknowledgedFailureIndexes } = verdict;
  return {
    ...verdict,
    evidenceIndexes: evidenceIndexes ?? [],
    acknowledgedFailureIndexes: acknowledgedFailureIndexes ?? [],
  };
}

/** The answer that it gives; prose as it was said. Fails when it is a verdict, and doesn't hold. */
export function acceptFinalVerdict(reply: string, receipts: Receipts, projectId?: string): string {
  // Told apart by kind alone: an object that calls itself final has to hold in full, while all
  // else is returned untrimmed, as it came.
  const verdict = verdictIn(reply);
  if (verdict?.kind !== 'final') return reply;
  if (!isAgentFinalProtocol(verdict)) throw failure(PROTOCOL);
  if (!isProven(verdict, receipts, projectId)) throw failure(EVIDENCE);
  return verdict.text.trim();
}

function isProven(verdict: AgentFinalVerdict, receipts: Receipts, projectId: string | undefined): boolean {
  const { outcome, verified, evidenceIndexes, acknowledgedFailureIndexes } = verdict;
  // Places beyond the list vanish here, so that the check for foreign receipts sees only real
  // ones. verdictIndexesValid refuses them afterwards: index 99 of a single receipt has no status,
  // and so hasn't succeeded.
  const cited = evidenceIndexes.flatMap((index) => receipts[index] ?? []);
  const named = [...cited, ...acknowledgedFailureIndexes.flatMap((index) => receipts[index] ?? [])];
  if (!verified || named.some((receipt) => isForeign(receipt, projectId))) return false;
  if (!verdictIndexesValid(verdict, receipts, outcome === 'blocked')) return false;
  // No place is handed on, so without an open failure a blocked verdict never holds here.
  // judgeVerdict has to recognise a quality rejection before it comes this far.
  if (outcome === 'blocked') return blockedVerdictValid(verdict, receipts);
  // Where no tool has run, there is nothing to cite. One receipt is enough to make a completion
  // name its evidence.
  if (receipts.length > 0 && evidenceIndexes.length === 0) return false;
  return !cited.some(isRead) || mediaInspectionEvidenceProven(verdict, receipts, projectId);
}

/** What was made or checked, and isn't proved to be there. Fails when the reply is no answer to who asked for it. */
export function undeliveredMediaReceipts(
  reply: string,
  receipts: Receipts,
  projectId: string,
  request: RequestRecord = {},
): ControllerToolResult[] {
  // Failed attempts at a medium are no concern of this check; they are left to the rules on
  // unresolved failures.
  const isMedium = ({ method, status }: ControllerToolResult) => status === 'succeeded' && makesMedia(method);
  if (!receipts.some(isMedium)) return [];
  if (!isNonBlank(reply)) throw failure('AGENT_PROVIDER_EMPTY_RESPONSE');
  if (isReceiptEcho(reply)) throw failure('AGENT_MEDIA_FINAL_NOT_PROSE');
  // A receipt without an output is excused as validation only if some other one really placed a
  // medium. Otherwise a mere trial could pass for the delivery.
  const isMade = receipts.some((receipt) => isMedium(receipt) && outputOf(receipt));
  const left = undeliveredMedia(receipts, projectId);
  return receipts.filter((receipt, at) => {
    if (!isMedium(receipt)) return false;
    // What the request itself has replaced or removed since needn't be there any more.
    if (outputOf(receipt)) return left.includes(at);
    const { method } = receipt;
    if (isMade && validationOnlyReceiptBound(receipt, method, projectId, request)) return false;
    // Such a receipt is tried with every canvas read after it, not just with those that the
    // verdict cites.
    const reads = receipts.flatMap((read, index) => (index > at && isCanvasRead(read) ? [index] : []));
    return !mediaDeliveryProven({ evidenceIndexes: [at, ...reads] }, receipts, method, projectId, request);
  });
}

export function verdictIndexesValid(
  { evidenceIndexes, acknowledgedFailureIndexes }: AgentFinalVerdict,
  receipts: Receipts,
  allowEmptyEvidence = false,
): boolean {
  // An empty list passes, as does an index given twice; whether empty is enough is decided below.
  const name = (indexes: readonly number[], status: string) =>
    indexes.every((index) => isCount(index) && receipts[index]?.status === status);
  if (!name(evidenceIndexes, 'succeeded') || !name(acknowledgedFailureIndexes, 'failed')) return false;
  // Each unresolved failure has to be named. The reverse isn't asked here: a failed receipt that
  // is no longer open may be acknowledged too.
  const open = unresolvedFailures(receipts);
  if (evidenceIndexes.length === 0 && open.length > 0 && !allowEmptyEvidence) return false;
  return open.every((index) => acknowledgedFailureIndexes.includes(index));
}

/** Something really failed, and all of it is admitted; or what was made was looked at, and isn't good enough. */
export function blockedVerdictValid(
  verdict: AgentFinalVerdict,
  receipts: Receipts,
  place?: VerdictPlace,
): boolean {
  const { outcome, verified, text, evidenceIndexes, acknowledgedFailureIndexes } = verdict;
  // Looks at the members again at run time, so a value that merely claims the type gives false
  // instead of failing further down.
  const isWhole =
    outcome === 'blocked' &&
    isBoolean(verified) &&
    isNonBlank(text) &&
    Array.isArray(evidenceIndexes) &&
    Array.isArray(acknowledgedFailureIndexes);
  if (!isWhole) return false;
  const open = unresolvedFailures(receipts);
  // With no failure to point at, only the quality of a medium can block, and judging that needs
  // the place. Verified isn't asked for on this path.
  if (open.length === 0) {
    return (
      place !== undefined &&
      verdictIndexesValid(verdict, receipts) &&
      mediaQualityRejectionValid(verdict, receipts, place)
    );
  }
  // The acknowledged and the open failures have to be the same set. With 1 and 3 open, naming only
  // 1 hides a failure, and naming 1, 3 and 4 claims one that isn't open. Evidence may be empty,
  // but what is cited must have succeeded.
  return (
    verified &&
    evidenceIndexes.every((index) => isCount(index) && receipts[index]?.status === 'succeeded') &&
    acknowledgedFailureIndexes.every((index) => open.includes(index)) &&
    open.every((index) => acknowledgedFailureIndexes.includes(index))
  );
}

/**
 * Worked out from the same list that the verdict is judged by, so the indexes in a note fit the
 * next attempt as long as no receipts are put before them.
 */
const factsOf = (receipts: Receipts): string =>
  `Current-request index facts: ${JSON.stringify(receiptIndexFacts(receipts))}`;

const mediaNote = (receipts: Receipts): string =>
  [
    'A medium that was made counts only with a later read of the canvas that shows it on its card. Make nothing again.',
    'Cite the receipt that made it together with that read. Where the card shows something else by now, return verified false and say so.',
    factsOf(receipts),
  ].join(' ');

const evidenceNote = ({ evidenceIndexes }: AgentFinalVerdict, receipts: Receipts): string =>
  `The cited indexes ${JSON.stringify(evidenceIndexes)} do not prove this verdict. Evidence indexes are zero-based places of succeeded receipts of this request; every unresolved failed receipt has to be acknowledged. ${factsOf(receipts)}`;

/** What is told to who calls a request blocked, and can't show by what. */
export function blockedVerdictInstruction(
  receipts: Receipts,
  { artifact = '', projectId }: VerdictPlace,
): string {
  // Three situations, tried in this order: failures are open, the medium is already proved, or
  // neither. Open failures come first because they have to be acknowledged even when a medium was
  // made.
  const { succeededReceiptIndexes: evidenceIndexes, unresolvedFailureIndexes } = receiptIndexFacts(receipts);
  if (unresolvedFailureIndexes.length > 0) {
    return [
      'A blocked outcome needs verified true, and the acknowledgement of every actual unresolved failed host receipt.',
      'Cite only the indexes listed here: historical tool slots and claims are no current failures.',
      'Preserve unknown operations, and never repeat a settled or unknown write.',
      factsOf(receipts),
    ].join(' ');
  }
  // All succeeded receipts are offered as evidence, so this asks whether the medium can be proved
  // at all, not whether the verdict cited it well. Without an artifact it is skipped, unless
  // mediaTargetOf knows a target for the empty name.
  const isMade =
    mediaTargetOf(artifact) !== undefined &&
    mediaDeliveryProven({ evidenceIndexes }, receipts, artifact, projectId);
  if (isMade) {
    return [
      'The requested media operation already has a proved result. Do not repeat it to manufacture an execution error.',
      'When its quality cannot be accepted or verified within the constraints of the user, return outcome "blocked" with verified false, and cite the output, its matching canvas read and a current media.inspect of that same output.',
      'Keep the result, and report what is not accepted, without visual or audio findings that the evidence does not support.',
      'A quality rejection ends as a failed task and never as passed. Gather only missing read-only evidence, and run no further operation.',
      factsOf(receipts),
    ].join(' ');
  }
  return [
    'This request has no unresolved failed host receipt, so a verified blocked outcome has nothing to acknowledge. Invent no failure indexes, and borrow no failures or actions from history.',
    'When requested work is incomplete, use the repair form: kind "final", outcome "completed", verified false, a text that describes the missing work, only actual succeeded indexes as evidence and an empty list of acknowledged failures.',
    'Such a verdict accepts no completion: it hands control back to the executor for the missing work.',
    'Settled or unknown operations are not replayed: their exact identity is looked up first. The automatic image inputs of current attachments may prove delivered pixels, but never a new edit or a saved plan.',
    factsOf(receipts),
  ].join(' ');
}
