// Tells the receipts of a request from the history of its conversation, so that nothing earlier is taken for its work.
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import { type JsonObject, listOf, textOf } from '../../../../config/contracts/json-values.ts';
import { currentMediaOutputs } from './evidence-summary.ts';
import { receiptIndexFacts } from './receipt-facts.ts';
import { isValidationOnly } from './validation-only.ts';

const SHOWN_CALLS = 64;
const MEDIA_ROUTE = /^(image|video|audio|3d)(?:\.(generate|edit|voice_change))?$/;

const RULES = [
  'Only these host receipts belong to this controller request. Earlier tool results of the conversation are historical context: they are no edits, failures or retries of the latest request. An empty ledger means that no host tool has run for it.',
  'Canvas structure and stored dimensions prove recorded metadata, not a fresh probe of a file and not an inspection of pixels. Only methods that have succeeded here count as having run. Reuse historical facts only with explicit attribution; a current canvas read does not attest that an older inspection ran again.',
  'Receipts of automatic attachments with matching project and asset and actual image blocks are separate visual inputs: no tool executions, edits or saved plans. Without a matching current pixel input reject fresh visual claims, rather than certify them with a canvas index.',
  'Each inspection is bound to its exact asset id, and each transform to its recorded effective recipe. Historical output pixels cannot disprove a different current output. Geometry goes by measured dimensions, not by the size on the canvas or by invented criteria of framing. Claim no visual inspection without received image content.',
  'Preserve historical unknown mutations, and inspect their exact identity before any retry: they are no failed receipts of the new request. With zero current failed receipts invent no failure index to justify a blocked outcome. Follow the latest authorisation of the user, and present no historical write as having just run.',
];

/** Of a request for a medium: which call makes it, and what proves that it was made. */
function requiredMediaCompletion(run: AgentControllerRun): JsonObject | undefined {
  const { route, events, toolResults = [] } = run;
  const [, kind, verb = 'generate'] = MEDIA_ROUTE.exec(textOf(route?.artifact)) ?? [];
  if (!kind) return undefined;
  const method = `${kind}.${verb}`;
  return {
    method,
    requires: isValidationOnly(run)
      ? 'a current validation_only receipt of a validateOnly:true call for the exact source and action; no generated asset and no verdict on quality'
      : 'the current promoted asset and node, and a later canvas read that shows it there',
    currentOperationIndexes: toolResults.flatMap((receipt, index) =>
      receipt.method === method ? [index] : [],
    ),
    observedAvailableInExecutor: events.some(
      ({ type, stage, detail }) =>
        type === 'stage.prompt.selected' &&
        stage === 'executor' &&
        listOf(detail?.toolWhitelist).includes(method),
    ),
  };
}

/** Which receipts are of this request, so that nothing earlier is taken for its work. */
export function executionScopeBlock(run: AgentControllerRun): string {
  const { requestId, toolResults = [], events } = run;
  const skipped = Math.max(0, toolResults.length - SHOWN_CALLS);
  const required = requiredMediaCompletion(run);
  const scope = {
    requestId,
    totalReceipts: toolResults.length,
    ...(required && { requiredMediaCompletion: required }),
    ...receiptIndexFacts(toolResults),
    calls: toolResults.slice(skipped).map(({ callId, method, status, error }, at) => ({
      index: skipped + at,
      callId,
      method,
      status,
      ...(error && { errorCode: error.code }),
    })),
    currentMediaOutputs: currentMediaOutputs(toolResults, events),
  };
  return ['[Current controller execution scope]', JSON.stringify(scope), RULES.join(' ')].join('\n');
}
