// Which results prove a text that was written on the canvas, for whoever has cited others.
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import {
  committedTextDelivery,
  type TextDelivery,
} from '../../../../config/contracts/agents/text-delivery.ts';
import { listOf, objectOf } from '../../../../config/contracts/json-values.ts';
import { finalJsonDiagnostic } from './verdict-json.ts';

/**
 * With five results, writes at 1 and 3 and the latest read at 4, the valid range is [0,4] and the
 * required indexes are [1,3,4].
 */
export const canvasTextEvidenceBlock = (
  { toolResults = [] }: AgentControllerRun,
  { writeIndexes, readIndex, previewIndexes }: TextDelivery,
): string =>
  [
    '[Canvas text evidence indexes]',
    'Indexes are zero-based places in the current list of results, not call numbers and not ledger ids.',
    JSON.stringify({
      receiptCount: toolResults.length,
      validIndexRange: [0, toolResults.length - 1],
      committedWriteIndexes: writeIndexes,
      latestCanonicalReadIndex: readIndex,
      requiredCompletedEvidenceIndexes: [...writeIndexes, readIndex],
      previewIndexes,
    }),
    'A preview is no committed write. Whoever says that the text is there cites the committed writes and the latest read of the canvas; an older read cannot replace it. None of this decides whether the text is good.',
  ].join('\n');

/** Nothing where no text was written. */
export function evidenceIndexDiagnosis(
  run: AgentControllerRun,
  reply: string,
  isMutation: (method: string) => boolean,
): string {
  const delivery = committedTextDelivery(run, undefined, isMutation);
  if (!delivery) return '';
  const { toolResults = [] } = run;
  // The same list that the block names as required, so the diagnosis and the format example below
  // agree with it.
  const required = [...delivery.writeIndexes, delivery.readIndex];
  const cited = objectOf(finalJsonDiagnostic(reply).value).evidenceIndexes;
  // Refuses strings, fractions, negative numbers and anything from the length of the list upwards.
  const isPlace = (index: unknown): index is number =>
    Number.isSafeInteger(index) && Number(index) in toolResults;
  const indexes = listOf(cited);
  // Comparison is strict. If [1,3,4] is required of five results and [1,"3",9] was cited, then "3"
  // and 9 are invalid and 3 and 4 are missing. One index may stand in several lists, as a cited
  // preview that failed does.
  const diagnosis = {
    invalidIndexes: indexes.filter((index) => !isPlace(index)),
    missingRequiredIndexes: required.filter((index) => !indexes.includes(index)),
    previewIndexesCited: delivery.previewIndexes.filter((index) => indexes.includes(index)),
    nonSucceededIndexes: indexes.filter(
      (index) => isPlace(index) && toolResults[index]!.status !== 'succeeded',
    ),
  };
  // The diagnosis is shown only if the reply held a real array; otherwise all required indexes
  // would be reported missing when the JSON itself is what has to be mended first.
  return [
    canvasTextEvidenceBlock(run, delivery),
    Array.isArray(cited)
      ? `Previous evidence index diagnosis: ${JSON.stringify(diagnosis)}.`
      : 'No trustworthy list of evidenceIndexes was found: mend the JSON first, with indexes from the current receipts.',
    `Evidence-fields format example only, not a verdict: ${JSON.stringify({ evidenceIndexes: required })}`,
    'Acknowledged failure indexes come from actual failed receipts. Decide outcome, verified and text independently: these indexes do not imply verified true, and the host puts none in their place. The text is a short conclusion, with its quotes, backslashes and line breaks escaped.',
  ].join('\n');
}
