// A request that needs nothing but one medium: the workspace makes it at once, with everything that is asked and checked for a call
// of the model, and tells whoever goes on or checks what there is.

import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { correctableToolFailure } from '../actions/correctable-failures.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { publicAgentFailure } from '../answers/public-failure.ts';
import { directMediaCall } from '../intent/direct-media.ts';
import type { CallBatches, ToolCalls } from './calls.ts';
import type { Check } from './check.ts';
import type { ControllerHost } from './controller-host.ts';
import { verifierEvidenceSummary } from './evidence/evidence-summary.ts';
import type { Call } from './next-step.ts';
import type { Readbacks } from './readbacks.ts';
import type { Next, RequestEnd } from './request-end.ts';
import { FORBIDDEN } from './tool-results.ts';

/**
 * Narrow slices of the controller, so that a caller has to supply no more than this path uses. The
 * two questions at the end are functions because their answers can change during an await.
 */
export interface DirectCallHost
  extends Pick<ControllerHost, 'log' | 'actions' | 'mediaPrompts' | 'standsAlone'> {
  readonly toolCalls: ToolCalls;
  readonly batches: Pick<CallBatches, 'invokeTool' | 'add'>;
  readonly readbacks: Pick<Readbacks, 'ownedImageQualityCheck'>;
  readonly check: Check;
  readonly ends: RequestEnd;
  isWanted(): boolean;
  /**
   * Words of the user that wait to be heard. While there are some, the call isn't begun, because
   * they may change what should be made.
   */
  hasPendingSteering(): boolean;
}

/** Nothing beside the user's words but which model he uses for such media. */
const ROUTE_NOTE = /^(?:\[生成模型路由\]\n[^\n]*\n(?:image|video|audio)：[^\n]*)?$/;
const LOOP_SCOPE = 'product-owned-direct-media';
/** As whoever works says that he is done. */
const CLAIM = '{"kind":"ready_for_verification"}';

/**
 * Also stands in for the artifact of a run that has no route yet.
 */
const FILM = 'video.generate';
/**
 * The owner `direct` and the stage `executor` that is logged with it are the same two facts by
 * which directCall knows an owned route.
 */
const FILM_ROUTE = {
  routeKind: 'direct',
  routeOwner: 'direct',
  artifact: FILM,
  requiredCapabilities: ['canvas', 'media'],
};
/** A film from a card as it is saved is begun before anybody looks for its way. */
const isBeforeRoute = ({ route, stage }: AgentControllerRun): boolean => !route && stage === 'router';

/**
 * Looked up by method and put before the instruction of the check. A method without an entry, such
 * as `video.generate`, adds nothing.
 */
const REVIEWS: Readonly<Record<string, string>> = {
  'audio.generate': [
    'Review the whole audio request as it was first asked against the settled generation receipt. Read the output node, and inspect the asset as needed. Cite the generation and the matching canvas read in the normal final verdict.',
    'Input text and prompt fields are no status of a generation. Never poll or generate again for a succeeded receipt. Metadata prove nothing of what is heard, of a transcription or of the quality of a voice: claim none of it. Return verified false when anything remains unsatisfied.',
  ].join('\n'),
  'image.generate': [
    "Review this generation-only request against the same controller's canonical receipts and the attached pixels. No executor action remains authorized, but the deliverable is not accepted yet.",
    'Cite the generation, the canonical canvas read and the inspection. Answer verified false when the quality or a requirement is unmet. Never infer from metadata what is seen, and reuse settled reads.',
  ].join('\n'),
};

/** Nothing where somebody has to think about it first. */
export async function directCall({
  log,
  mediaPrompts,
  standsAlone,
}: Pick<DirectCallHost, 'log' | 'mediaPrompts' | 'standsAlone'>): Promise<
  { readonly call: Call; readonly isBegun: boolean } | undefined
> {
  const { userText, executionContext = '', route, goalLoop, requestId, requestedSkillId, stage } = log.run();
  // Either the route already belongs to this path and work has begun, or the run still stands
  // before its routing. Any other stage or owner leaves the request to a model.
  const isOwned = route?.routeOwner === 'direct' && stage === 'executor';
  // A requested skill, a goal loop or any context beyond the route note means that there is more
  // to heed than the user's words. An empty context passes, since the whole pattern is optional; a
  // further paragraph fails, since each part stays within its line.
  const isPlain =
    (isOwned || isBeforeRoute(log.run())) &&
    !requestedSkillId &&
    !goalLoop &&
    ROUTE_NOTE.test(executionContext.trim());
  const found = isPlain ? directMediaCall(textOf(route?.artifact) || FILM, userText) : undefined;
  if (!found) return undefined;
  const { method, params, isBegun = false } = found;
  if (method === FILM) {
    // Its graph is looked at as a whole before it runs: nobody has to read its prompt before.
    const context = await mediaPrompts?.context(params, method).catch(() => undefined);
    // A lookup that fails counts as no context, so a film is left to the model unless its context
    // vouches for the check of the compiled product. Other media depend on `standsAlone` instead.
    if (!context?.nimbra || !context.validatesCompiledProduct) return undefined;
  } else if (!standsAlone) return undefined;
  // Derived from the request and the method, so the same request gets the same id again: `msg_1`
  // with `image.generate` gives `msg_1:owned-image-generate`.
  const callId = `${requestId}:owned-${method.replace('.', '-')}`;
  return { call: { callId, method, params, argsDelta: '', validation: { ok: true } }, isBegun };
}

/** Nothing for a request that a model has to read first. */
export async function dispatchOwnedMediaGeneration(
  host: DirectCallHost,
): Promise<{ readonly next: Next } | undefined> {
  // Each outcome is wrapped in an object, because `undefined` alone tells the caller that nothing
  // was done here, while `{ next: undefined }` says that this path took the request and has
  // nothing further to say.
  const { log, actions, toolCalls, batches, readbacks, check, ends, isWanted } = host;
  const found = await directCall(host);
  if (!found) return undefined;
  const { call, isBegun } = found;
  // What was just added may ask for something else.
  if (!isWanted() || host.hasPendingSteering()) return undefined;
  // The route is recorded before the tool is invoked, so the journal shows the way chosen ahead of
  // the call that follows from it.
  if (isBeforeRoute(log.run()))
    await log.event('route.selected', FILM_ROUTE, { route: FILM_ROUTE, stage: 'executor' });
  const receipt = await batches.invokeTool(call, undefined, LOOP_SCOPE);
  // The wish may have gone while the tool ran. A declined call still goes on to the checks below
  // instead of ending without a word.
  if (!isWanted() && !toolCalls.declined()) return { next: undefined };
  // Asked before the status is read: a call that is unsettled or was stopped must not be told as
  // an ordinary refusal, which could invite another try.
  if (toolCalls.unsettled() || actions.stopped()) return { next: await ends.stopped(receipt) };
  if (receipt.status !== 'succeeded') return { next: await refused(receipt, log.run(), ends) };
  // Media other than images get an empty list here, and that later also decides which instruction
  // a begun request receives.
  const pictures = call.method === 'image.generate' ? await readbacks.ownedImageQualityCheck(receipt) : [];
  if (!isWanted()) return { next: undefined };
  // Added before the check is handed over, because the review of an image speaks of attached
  // pixels.
  batches.add(pictures);
  // Where the call was the whole request, it goes straight to the check. Where it was just the
  // beginning, the model gets the result and does the rest.
  if (!isBegun) {
    const { callId, method, params } = call;
    // The part before the dot names the event: `audio.generate` gives
    // `owned-audio.verification.requested`.
    const kind = method.split('.')[0]!;
    await log.event(`owned-${kind}.verification.requested`, {
      wholeRequestAccepted: false,
      generatedCallId: callId,
      text: `The workspace made it at once with ${method}, and nothing else was done. ${textOf(params?.prompt)}`.trim(),
    });
    const told = await check.handOver(CLAIM);
    // The review stands before what the check says. If the check hands back nothing, that is
    // passed on as it is, without a review that would have nobody to read it.
    return { next: told && [REVIEWS[method], told].filter(Boolean).join('\n') };
  }
  // With pictures the reads are already done and the model is told not to repeat them; without
  // them it has to read the canvas first.
  return { next: pictures.length > 0 ? goOnWith(call.method, log.run()) : readFirst(receipt) };
}

/**
 * Takes the receipts from the run as it is after the call and its reads, so the summary includes
 * them.
 */
const goOnWith = (method: string, { toolResults = [] }: AgentControllerRun): string =>
  `Product-owned ${method} result and canonical canvas/QC receipts: ${JSON.stringify(verifierEvidenceSummary(toolResults))}. Inspect the attached real pixels and complete any remaining user-requested actions before ready_for_verification. Do not repeat these reads unless their identity or freshness is insufficient. The verifier must still judge the final deliverable.`;

/**
 * Content items are left out of the text; the rest of the receipt is told in full.
 */
const readFirst = ({ contentItems: _, ...receipt }: ToolReceipt): string =>
  `Product-owned ${receipt.method} result: ${JSON.stringify(receipt)}. Read the canonical canvas now, then complete what remains of the request and return ready_for_verification.`;

/** The model takes over where nothing was ordered; what has failed after that isn't ordered anew by itself. */
async function refused(
  receipt: ToolReceipt,
  { requestId }: AgentControllerRun,
  ends: RequestEnd,
): Promise<Next> {
  const { method, status, data, error } = receipt;
  // Holds for films alone. Another medium with the same code goes through the distinctions below.
  if (method === FILM && error?.code === FORBIDDEN.code) return ends.fail(FORBIDDEN.code);
  // How far the call came, as its own data tell it, apart from the status of the receipt.
  const { status: reached } = objectOf(data);
  // A failed receipt without a status in its data, or with `preparation`, counts as not sent. Any
  // other status there means that the work may already have been done, so it must not be ordered
  // again.
  const wasSent = status === 'failed' && reached !== undefined && reached !== 'preparation';
  const detail = `Detail: ${error?.message ?? error?.code ?? 'none was given'}`;
  // Something was made and can still be put right, so the model gets the whole record and is told
  // to make nothing new.
  if (wasSent && correctableToolFailure(receipt)) {
    return `${method} was carried out, and what it has made is kept, but it could not be put in its place. Make nothing again: bring the kept result back as its record says, or tell the user where it is. ${detail} Record: ${JSON.stringify(data)}`;
  }
  // Nothing went out, so the model may correct the fields and try again.
  if (!wasSent) {
    return `The host rejected ${method} before dispatch. Read the current canvas target and its live tool and model contracts, correct the rejected fields and continue the authorized request. ${detail}`;
  }
  // What is left was sent and can't be corrected: the request ends with the public form of the
  // error, and `TOOL_FAILED` stands in where that has no code.
  const {
    code = 'TOOL_FAILED',
    reason,
    httpStatus,
  } = publicAgentFailure(objectOf(error), 'TOOL_FAILED', requestId);
  return ends.fail(code, reason, { httpStatus });
}
