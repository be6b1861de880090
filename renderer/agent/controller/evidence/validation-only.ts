// A request that only wants to know whether an edit of a film would do. Nothing may be made for it, whatever the model calls, and
// its answer rests on a check of the very card and tool.
import type { AgentControllerRun } from '../../../../config/contracts/agents/controller-runs.ts';
import { effectiveControllerUserText } from '../../../../config/contracts/agents/steering.ts';
import { isNonEmptyText, objectOf } from '../../../../config/contracts/json-values.ts';
import { validationOnlyRequest } from '../../intent/validation-requests.ts';
import type { NormalizedToolCall } from '../../turns/tool-loop.ts';
import { makesMedia } from './media-delivery.ts';

const EDIT = 'video.edit';
const REFUSED = {
  code: 'AGENT_VALIDATION_ONLY',
  message:
    'The user wants this checked and nothing made. Call it with validateOnly:true, and tell him what the check has found.',
};

export const isValidationOnly = (run: AgentControllerRun): boolean =>
  run.route?.artifact === EDIT && validationOnlyRequest(effectiveControllerUserText(run));

export const refusedMaking = (
  run: AgentControllerRun,
  { method, params }: Pick<NormalizedToolCall, 'method' | 'params'>,
): typeof REFUSED | undefined =>
  makesMedia(method) && params?.validateOnly !== true && isValidationOnly(run) ? REFUSED : undefined;

/** What its model is told whose verdict goes beyond a check. */
export function validationFault(run: AgentControllerRun): string | undefined {
  if (!isValidationOnly(run)) return undefined;
  const { toolResults = [], events } = run;
  const isPreview = ({ data }: { readonly data?: unknown }) => objectOf(data).status === 'validation_only';
  const made = toolResults.filter(
    (receipt) =>
      makesMedia(receipt.method) &&
      (receipt.status === 'outcome-unknown' || (receipt.status === 'succeeded' && !isPreview(receipt))),
  );
  const wasChecked = toolResults.some((receipt) => {
    const { callId, method, status, data } = receipt;
    const asked = events.find(({ type, detail }) => type === 'tool.started' && detail?.callId === callId);
    const { sourceNodeId, actionId } = objectOf(data);
    return (
      method === EDIT &&
      status === 'succeeded' &&
      isPreview(receipt) &&
      objectOf(asked?.detail?.params).validateOnly === true &&
      isNonEmptyText(sourceNodeId) &&
      isNonEmptyText(actionId)
    );
  });
  return made.length === 0 && wasChecked
    ? undefined
    : 'The user wants a check only. Cite a succeeded validation_only receipt of the card and the tool, made with validateOnly:true. Make nothing, and say no more than that it was checked and nothing was made; where it could not be checked, say that with verified false.';
}
