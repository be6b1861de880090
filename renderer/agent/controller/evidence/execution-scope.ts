// Tells the receipts of a request from the history of its conversation, so that nothing earlier is taken for its work.
import type {
  AgentControllerRun,
  ControllerToolResult,
} from '../../../../config/contracts/agents/controller-runs.ts';
import { type JsonObject, listOf, textOf } from '../../../../config/contracts/json-values.ts';
import { currentMediaOutputs } from './evidence-summary.ts';
import { hasSucceeded, receiptIndexFacts } from './receipt-facts.ts';
import { isValidationOnly } from './validation-only.ts';

const SHOWN_CALLS = 64;
const MEDIA_ROUTE = /^(image|video|audio|3d)(?:\.(generate|edit|voice_change))?$/;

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

/** Which receipts are of this request. What follows from that stands among the rules: this comes with each of its turns. */
export function executionScopeBlock(run: AgentControllerRun): string {
  const { requestId, toolResults = [], events, stage } = run;
  const isWork = stage === 'executor';
  const required = requiredMediaCompletion(run);
  const scope = {
    requestId,
    totalReceipts: toolResults.length,
    ...(required && { requiredMediaCompletion: required }),
    ...(!isWork && receiptIndexFacts(toolResults)),
    // Whoever works has their results before him: told one by one at each turn, they would soon be most of a long request.
    ...(isWork && { succeeded: countsOf(toolResults.filter(hasSucceeded)) }),
    calls: toolResults
      .map((receipt, index) => ({ receipt, index }))
      .filter(({ receipt }) => !isWork || !hasSucceeded(receipt))
      .slice(-SHOWN_CALLS)
      .map(({ receipt: { callId, method, status, error }, index }) => ({
        index,
        callId,
        method,
        status,
        ...(error && { errorCode: error.code }),
      })),
    currentMediaOutputs: currentMediaOutputs(toolResults, events),
  };
  return `[Current controller execution scope]\n${JSON.stringify(scope)}`;
}

function countsOf(receipts: readonly ControllerToolResult[]): Record<string, number> {
  const counts: Record<string, number> = {};
  for (const { method } of receipts) counts[method] = (counts[method] ?? 0) + 1;
  return counts;
}
