// How the answer of a stored request reads: its words, what kind of end it came to, and why.
import { isMediaTool } from '../../../../config/contracts/agents/agent-tools.ts';
import type { ChatMessageKind } from '../../../../config/contracts/agents/chat-message.ts';
import {
  type AgentControllerRun,
  type CheckpointFailure,
  lastEvent,
} from '../../../../config/contracts/agents/controller-runs.ts';
import {
  isNonBlank,
  isObject,
  isText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
  withoutAbsent,
} from '../../../../config/contracts/json-values.ts';
import { begunCalls } from '../../actions/begun-calls.ts';
import { appendMediaResultLinks, mediaResultLinks } from '../../answers/media-result-links.ts';
import { type PublicAgentFailure, publicAgentFailure } from '../../answers/public-failure.ts';
import { MESSAGE_SCHEMA, projectAgentMessageData } from '../stored-message.ts';
import { isToolResult, toolCallRecords } from './run-calls.ts';

/**
 * Why a request didn't end well, in the form in which the answer keeps it. The code may be missing
 * here, unlike in the failure that it extends.
 */
export interface ErrorReceipt extends Omit<PublicAgentFailure, 'code'> {
  readonly code?: string;
  readonly stage: string;
  readonly event: string;
  readonly diagnosticCode?: string;
  readonly diagnosticDetails?: string;
  /** For the sentence of its code. */
  readonly values?: JsonObject;
}

/** What the answer to a request takes from it. */
export interface RunCard {
  readonly kind: ChatMessageKind;
  readonly requestId: string;
  readonly status: AgentControllerRun['status'];
  readonly text: string;
  readonly error: boolean;
  readonly stageId: string;
  /**
   * Left out, and not set to undefined, where no stage was chosen or the chosen one has no count.
   */
  readonly attempt?: number;
  readonly data: JsonObject;
}

const UNCONFIRMED = 'VERIFIER_COMPLETION_NOT_CONFIRMED';
const INTERRUPTED = 'AGENT_CONNECTION_INTERRUPTED';
const STOPPED = '本次 Agent 请求已停止；已提交的媒体任务可能继续运行，请在工程中核对结果。';
const PAUSED =
  '项目进度保存暂时失败，当前请求已暂停。已完成的媒体操作不会自动重做；请检查项目存储后恢复同一请求。';
const CUT_OFF = '模型服务连接在当前推理轮结束前中断，最后一步是否完成尚未得到确认。';
/**
 * The keys are also the kinds that mediaModelMissingText accepts, compared with what stands before
 * the first dot of the route's artifact.
 */
export const WITHOUT_MODEL: Readonly<Record<string, string>> = {
  image: '尚未配置图像模型，暂时无法完成这次图像操作。请打开“设置 → 模型接入”，选择图像模型后重试。',
  video: '尚未配置视频模型，暂时无法完成这次视频操作。请打开“设置 → 模型接入”，选择视频模型后重试。',
  audio: '尚未配置音频模型，暂时无法完成这次音频操作。请打开“设置 → 模型接入”，选择音频模型后重试。',
  '3d': '尚未配置3D模型，暂时无法完成这次3D操作。请打开“设置 → 模型接入”，选择3D模型后重试。',
};

export const isVerifierNotConfirmed = (code: unknown): boolean => code === UNCONFIRMED;

/**
 * A failed save outranks what the last event says, because the run stopped for it. Without either
 * code, the status chooses between a cancelled request and a general failure.
 */
export function controllerFailureCode({ checkpointFailure, events, status }: AgentControllerRun): string {
  const code = lastEvent(events)?.detail?.code;
  if (checkpointFailure) return checkpointFailure.code;
  if (isText(code)) return code;
  return status === 'cancelled' ? 'AGENT_REQUEST_CANCELLED' : 'AGENT_FAILED';
}

/**
 * The work was done and just its check gave no yes, so the card stays a plain message without an
 * error. A failed save takes that mildness away, though the last event has the same code.
 */
const isMerelyUnconfirmed = (run: AgentControllerRun): boolean =>
  run.status === 'failed' && !run.checkpointFailure && isVerifierNotConfirmed(controllerFailureCode(run));

/**
 * There is no default, so a status without a case of its own would come back as undefined. A
 * running request shows its plan as soon as it has one.
 */
export function controllerCardKind(run: AgentControllerRun): ChatMessageKind {
  switch (run.status) {
    case 'running':
      return run.plan ? 'production-plan' : 'message';
    case 'waiting-question':
      return 'question';
    case 'waiting-approval':
      return 'approval';
    case 'outcome-unknown':
      return 'unknown-outcome';
    case 'completed':
      return 'verification';
    case 'failed':
      return isMerelyUnconfirmed(run) ? 'message' : 'failure';
    case 'cancelled':
      return 'failure';
  }
}

/** For a picture, film, sound or model that nothing here can make. */
export function mediaModelMissingText({ route, events, toolResults = [] }: AgentControllerRun) {
  // "image.generate" gives "image". A missing artifact gives an empty text, which the next check
  // turns away.
  const kind = textOf(route?.artifact).split('.')[0]!;
  // Own keys only: a name that every object inherits, such as "constructor", must not pass as a
  // kind.
  if (!Object.hasOwn(WITHOUT_MODEL, kind)) return undefined;
  // The latest outcome among the events is asked first. The stored results serve where there is
  // none, or where it has no detail.
  const last = events.findLast(({ type }) => isToolResult(type))?.detail ?? toolResults.at(-1);
  const { code, message } = objectOf(last?.error);
  const isRefused =
    code === 'MEDIA_MODEL_NOT_CONFIGURED' ||
    code === 'MEDIA_ROUTE_REQUIRED' ||
    textOf(message).includes(`MEDIA_ROUTE_REQUIRED:${kind}`);
  // An error with another code has a cause of its own, so a missing route is considered only where
  // no code was given. It is never found for "3d", which mediaRouteMissing doesn't look for.
  const isMissing = !isNonBlank(code) && mediaRouteMissing({ route, toolResults });
  return isRefused || isMissing ? WITHOUT_MODEL[kind] : undefined;
}

/** The model has looked for one, and neither the project nor a card of it has any. */
export function mediaRouteMissing({
  route,
  toolResults = [],
}: Pick<AgentControllerRun, 'route' | 'toolResults'>): boolean {
  const kind = /^(image|video|audio)\./.exec(route?.artifact ?? '')?.[1];
  // The last successful look counts, since a model may have been set up after an earlier one.
  const looked = toolResults.findLast(
    ({ method, status }) => method === 'media.status' && status === 'succeeded',
  );
  // Without a successful look nothing is known about the routes, and not knowing isn't the same as
  // missing.
  if (route?.routeOwner !== 'direct' || !kind || !looked) return false;
  const { routes, nodeDefaultRoutes, nodes } = objectOf(looked.data);
  const isOfCard = listOf(nodes)
    .map(objectOf)
    .some(({ type, effectiveRoute }) => type === kind && isObject(effectiveRoute));
  // A route may be known for the project or as the default of its nodes; either one is enough to
  // say that a model is there.
  const isKnown = [routes, nodeDefaultRoutes].some((known) => objectOf(known)[kind] !== undefined);
  // The list of routes must have been given as an object. If it is absent, the answer says nothing
  // about what is set up.
  return isObject(routes) && !isKnown && !isOfCard;
}

/**
 * Gathers code, message and HTTP status from the failed save, the last event and the error nested
 * in it, and has publicAgentFailure make a public failure of them. Its reason is then replaced by
 * reasonOf, which knows how the run stands.
 */
export function controllerErrorReceipt(run: AgentControllerRun): ErrorReceipt {
  const { checkpointFailure, status, plan, stage, requestId, events } = run;
  const last = lastEvent(events);
  const detail = objectOf(last?.detail);
  const nested = objectOf(detail.error);
  // The order is the rank: the failed save, then the event itself, then the error within it.
  const ownCode = [checkpointFailure?.code, detail.code, nested.code].find(isText);
  const unknown = status === 'outcome-unknown' ? INTERRUPTED : undefined;
  const message = [detail.message, detail.reason, nested.message].find(isNonBlank)?.trim();
  const httpStatus = detail.httpStatus ?? nested.httpStatus;
  const failed = withoutAbsent({ code: ownCode, message, httpStatus });
  // An unknown outcome without a code is told as an interrupted connection. controllerFailureCode
  // alone would call it AGENT_FAILED, so it comes last.
  const fallback = ownCode ?? unknown ?? controllerFailureCode(run);
  const told = publicAgentFailure(failed, fallback, requestId);
  return withoutAbsent({
    ...told,
    reason: reasonOf(run, message !== undefined, told.reason),
    stage: plan?.activeStageId || stage || 'agent',
    event: last?.type ?? 'run.failed',
    values: isObject(detail.values) ? detail.values : undefined,
    ...(checkpointFailure && diagnosisOf(checkpointFailure)),
  });
}

/**
 * An empty text counts as missing too, so the code always has something in it.
 */
const diagnosisOf = ({ diagnosticCode, diagnosticDetails }: CheckpointFailure) => ({
  diagnosticCode: diagnosticCode || 'CHECKPOINT_PERSISTENCE_ERROR',
  diagnosticDetails: diagnosticDetails || '',
});

/** These tell how it stands with the request itself, and not what a service has said. */
export const isRunReason = (reason: unknown): boolean =>
  ['', STOPPED, PAUSED, CUT_OFF, ...Object.values(WITHOUT_MODEL)].includes(reason as string);

/** Whoever makes them may go on. */
const isMakingMedia = ({ events }: AgentControllerRun): boolean =>
  begunCalls(events).some(({ method, heard }) => isMediaTool(method) && heard?.status !== 'succeeded');

/**
 * The first that fits is told. Cancelling comes before a failed save, and gives an empty reason
 * unless media may still be in the making. What a service said comes before the guesses by status,
 * so CUT_OFF and the missing model appear only where no message was given.
 */
function reasonOf(run: AgentControllerRun, isTold: boolean, told: string): string {
  if (run.status === 'cancelled') return isMakingMedia(run) ? STOPPED : '';
  if (run.checkpointFailure) return PAUSED;
  if (isTold) return told;
  return run.status === 'outcome-unknown' ? CUT_OFF : (mediaModelMissingText(run) ?? told);
}

/** Why it ended is told beside it. */
function cardText(run: AgentControllerRun): string {
  const { status, finalText = '', toolResults = [], projectId, events } = run;
  if (status === 'completed')
    return appendMediaResultLinks(finalText, toolResults.flatMap(mediaResultLinks), projectId);
  // Where the final text is just the message of the last event, the receipt tells it already and
  // the card would say it twice.
  return finalText === lastEvent(events)?.detail?.message ? '' : finalText;
}

export function projectControllerCard(run: AgentControllerRun): RunCard {
  const { plan, stage, status, requestId, route, provider, providerTurnCount = 0, pending } = run;
  const { toolResults = [], loadedReferences = [], events } = run;
  const stages = plan?.stages ?? [];
  // The active stage is the one to show. If none is active, a failed one says more than a blocked
  // one, and without all three the stage of the run itself is named.
  const own =
    stages.find(({ id }) => id === plan?.activeStageId) ??
    stages.find((each) => each.status === 'failed') ??
    stages.find((each) => each.status === 'blocked');
  const isFailed = status === 'failed' && !isMerelyUnconfirmed(run);
  // A cancelled or unknown request gets a receipt without being marked as an error; that mark is
  // for failures alone.
  const isExplained = isFailed || status === 'cancelled' || status === 'outcome-unknown';
  return {
    kind: controllerCardKind(run),
    requestId,
    status,
    text: cardText(run),
    error: isFailed,
    stageId: own?.id ?? stage,
    ...(own?.attempt !== undefined && { attempt: own.attempt }),
    data: projectAgentMessageData(
      withoutAbsent({
        schema: MESSAGE_SCHEMA,
        route,
        plan,
        provider,
        providerTurnCount,
        toolCalls: toolCallRecords(run),
        toolResults,
        references: loadedReferences.map(({ path, sha256 }) => ({ path, sha256 })),
        pending,
        finalEvent: lastEvent(events),
        errorReceipt: isExplained ? controllerErrorReceipt(run) : undefined,
      }),
    ),
  };
}
