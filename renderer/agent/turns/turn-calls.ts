// Carries out what a provider asks for within a turn, in the sight of the user.
import { validateAgentMediaContentItems } from '../../../config/contracts/agents/media-content.ts';
import type { ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import type { ActionDescription, HostToolRequest } from '../../../config/contracts/agents/turn-events.ts';
import type { CallOptions, RequestActions } from '../actions/action-runtime.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import type { RequestTools } from '../intent/request-tools.ts';
import type { Place } from '../methods/agent-method.ts';
import type { ShownTurn } from './shown-turn.ts';
import { type NormalizedToolCall, type ToolResultEntry, toolRoleMessage } from './tool-loop.ts';

export interface TurnCallsHost {
  shown: ShownTurn;
  actions: RequestActions;
  tools: Pick<RequestTools, 'noteResult'>;
  /** Of the request that asks. */
  place(): Place;
}

export type TurnCall = NormalizedToolCall & ActionDescription;

/** A little before the provider gives up: what is allowed then still reaches it. */
export const PATIENCE_MS = 590_000;

/** Ends with whoever waits, and in any case before he gives up. */
export const patienceOf = (stillWaits: AbortSignal): AbortSignal =>
  AbortSignal.any([stillWaits, AbortSignal.timeout(PATIENCE_MS)]);

/** Why a call isn't made that the model asked for before it heard the user's last word. */
export const STEERED = {
  code: 'AGENT_STEERING_PENDING',
  message:
    'New user steering is pending. This obsolete tool call was not dispatched; apply the latest input at the next boundary.',
};

export function createTurnCalls({ shown, actions, tools, place }: TurnCallsHost) {
  async function execute(
    call: TurnCall,
    waits: Pick<CallOptions, 'signal' | 'askWithinMs'>,
  ): Promise<ToolReceipt> {
    const own = place();
    const card = shown.call(call, own.requestId);
    const receipt = await actions.invoke(own, call, {
      ...waits,
      onQuestion: () => card.status('waiting-approval'),
      onLateReceipt: card.receipt,
    });
    card.receipt(receipt);
    tools.noteResult(call.method, receipt.data);
    return receipt;
  }

  return Object.freeze({
    execute,
    /** For a provider that waits for the result, as long as it does. */
    answer: (call: HostToolRequest, stillWaits: AbortSignal) =>
      execute(call, { signal: stillWaits, askWithinMs: PATIENCE_MS }),
  });
}

export const answerFor = (receipt: ToolReceipt) => {
  const entry = toolRoleMessage(receipt);
  const { contentItems } = entry;
  return { success: entry.ok, content: contentFor(entry), ...(contentItems && { contentItems }) };
};

const SEEN =
  'Stored frame metadata is not visible pixels. Claim visual findings only from image blocks actually delivered to you; otherwise use measured metadata or request a fresh inspection.';

/** Whoever looks at a medium may have got its measurements only. */
export function imageEvidenceOf({ tool, contentItems = [] }: ToolResultEntry) {
  if (tool !== 'media.inspect') return {};
  const attachedImageBlocks = contentItems.length;
  const basis = attachedImageBlocks > 0 ? 'current-image-content' : 'metadata-only';
  return { imageEvidence: { attachedImageBlocks, basis, instruction: SEEN } };
}

/** As the model hears of it, in the place of its call. */
export const contentFor = (entry: ToolResultEntry): string => {
  const { ok, tool: method, result = '{}', error = 'tool failed', recovery } = entry;
  const { errorCode = error } = entry;
  const errorMessage = entry.errorMessage || '工具未完成；请根据实际错误修正参数后继续。';
  return JSON.stringify(
    ok
      ? { ok, method, result, ...imageEvidenceOf(entry) }
      : { ok, method, error, errorCode, errorMessage, ...(recovery && { recovery }) },
  );
};

/** In the place of its call, with what there is to see of it. */
export const resultFor = (entry: ToolResultEntry): ProviderToolResult => ({
  callId: entry.callId,
  content: contentFor(entry),
  ...(entry.contentItems && { contentItems: entry.contentItems.map((item) => ({ ...item })) }),
});

/** Of calls that were written into a text: their results stand there as well, and only what there is to see goes along. */
export const picturesOf = (entries: readonly ToolResultEntry[]): ProviderToolResult[] =>
  entries.map(resultFor).flatMap(({ callId, contentItems }) => {
    if (!contentItems?.length) return [];
    const content = JSON.stringify({ callId, receiptLocation: 'user-continuation' });
    return [{ callId, content, contentItems, compatibilityContext: true }];
  });

export const hasPictures = (results: readonly ProviderToolResult[] = []): boolean =>
  results.some(({ contentItems = [] }) => contentItems.length > 0);

/** For a model that takes none. What there was only to see is left out. */
export const withoutPictures = (results: readonly ProviderToolResult[]): ProviderToolResult[] =>
  results
    .filter(({ compatibilityContext }) => !compatibilityContext)
    .map(({ contentItems: _, ...result }) => result);

/** A turn carries only so many pictures: what comes too late is told without them. */
export function withinPictureBounds(results: readonly ProviderToolResult[]): ProviderToolResult[] {
  let shown: unknown[] = [];
  return results.flatMap((result) => {
    if (!result.contentItems) return [result];
    try {
      shown = validateAgentMediaContentItems([...shown, ...result.contentItems]);
      return [result];
    } catch {
      return withoutPictures([result]);
    }
  });
}
