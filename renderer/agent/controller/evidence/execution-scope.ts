// Tells the receipts of a request from the history of its conversation, so that nothing earlier is taken for its work.
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import { type JsonObject, listOf, textOf } from '../../../../config/contracts/json-values.ts';
import { currentMediaOutputs } from './evidence-summary.ts';
import { receiptIndexFacts } from './receipt-facts.ts';
import { isValidationOnly } from './validation-only.ts';

const SHOWN_CALLS = 64;
const MEDIA_ROUTE = /^(image|video|audio|3d)(?:\.(generate|edit|voice_change))?$/;

/** It comes with each turn of a request, and stays in its conversation. */
const RULES = [
  'Only these receipts belong to this request: earlier results of the conversation are history, and none of them has just run.',
  'Call a method done only where it has succeeded here, and say that you have seen a picture or a film only where its image came with this request.',
  'What ended as unknown may have happened: read its state before you try it again.',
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
