// What went wrong at a provider, in a sentence that may be shown, with a code of ours and its own.
import { safeAgentFailureReason } from '../../../config/contracts/agents/public-failure-text.ts';
import type { ProviderFailureReceipt } from '../../../config/contracts/agents/turn-events.ts';
import { reasonIn } from '../../../config/contracts/cloud-media/provider-words.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isCount,
  isNonEmptyText,
  isObject,
  isText,
  isWholeNumber,
  type JsonObject,
  listOf,
  objectOf,
  parsedJson,
  textOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';

/** An error whose message is what the user reads. */
export interface ProviderError extends Error {
  code: string;
  /**
   * Not always the status of the HTTP answer: for a failure inside a successful answer,
   * providerResponseError takes it from the body or infers 401 or 429 from its words.
   */
  httpStatus?: number;
  providerCode?: string;
  providerErrorType?: string;
  responseDiagnostic?: ProviderResponseDiagnostic;
}

/** The shape of an answer that says nothing: none of its words. */
export interface ProviderResponseDiagnostic {
  readonly schema: typeof DIAGNOSTIC;
  readonly choices: number;
  readonly finishReason: string;
  readonly contentType: string;
  readonly contentChars: number;
  readonly reasoningChars: number;
  readonly toolCalls: number;
  readonly usage: JsonObject;
}

const DIAGNOSTIC = 'agent-provider-response-shape.v1';
/**
 * A finish reason outside this list is told as 'unknown', so free text from a provider can't
 * travel in the diagnostic.
 */
const FINISH_REASONS = ['stop', 'length', 'tool_calls', 'content_filter', 'function_call'];
const CONTENT_TYPES = ['string', 'array'];
const USAGE_MEMBERS = ['prompt_tokens', 'completion_tokens', 'total_tokens'];

const READ_CHARACTERS = 16_384;
const MAX_REASON = 800;
/** Longer waits are no use to anybody who sits before the screen. */
const MAX_QUOTED_WAIT_SECONDS = 3600;

/**
 * One to 80 letters, digits, underscores, dots or hyphens. An empty text or a sentence with spaces
 * fails, and the member is then left out rather than shortened.
 */
const PROVIDER_WORD = /^[a-z0-9_.-]{1,80}$/i;
/**
 * A letter first, then 2 to 79 more characters: 'E42' passes, 'E4' is too short.
 */
const OWN_CODE = /^[a-z][a-z0-9_.-]{2,79}$/i;
const QUOTA = /go_?usage_?limit|usage_?limit|insufficient_?quota|quota_?exhausted|billing/i;
const CREDENTIAL = /authentication|invalid_api_key|unauthorized/i;
/**
 * Decides only that an answer without a status counts as 429. Whether that means a used-up quota
 * or a passing limit is left to quotaExhausted: 'rate_limit_exceeded' matches here but not in
 * QUOTA.
 */
const LIMIT = /rate_limit|quota|usage_limit/i;

interface ReportedError {
  type: string;
  code: string;
  message: string;
  limitName: string;
}

function reportedError(body: unknown): ReportedError {
  const error = objectOf(objectOf(body).error);
  const metadata = objectOf(objectOf(body).metadata);
  return {
    type: textOf(error.type),
    code: textOf(error.code),
    message: reasonIn(body, isNonEmptyText),
    limitName: textOf(metadata.limitName) || textOf(objectOf(error.metadata).limitName),
  };
}

/**
 * A named limit is enough, whatever type and code say. Without one, the two are searched together,
 * so 'insufficient_quota' counts in either place.
 */
const quotaExhausted = ({ type, code, limitName }: ReportedError) =>
  limitName !== '' || QUOTA.test(`${type} ${code}`);

/** For the user. Of what the provider said only its own reason is told, without keys and addresses. */
export function safeProviderMessage(status: number, body: unknown, retryAfter?: string | null): string {
  const reported = reportedError(body);
  if (status === 401 || status === 403) {
    return '第三方 Agent API 凭据无效或没有访问权限，请在设置中更新后重试。';
  }
  // A missing header becomes 0 or NaN and one that holds a date becomes NaN. Neither passes the
  // range test in limitMessage, so the sentence then names no wait.
  if (status === 429) return limitMessage(reported, Number(retryAfter));
  if (status >= 500) return '第三方 Agent API 暂时不可用，请稍后重试或切换模型。';
  const reason = safeAgentFailureReason(reported.message, MAX_REASON);
  const message = `第三方 Agent API 请求失败（${status}），请检查模型与服务配置。`;
  return reason ? `${message}\n服务拒绝原因：${reason}` : message;
}

function limitMessage(reported: ReportedError, waitSeconds: number): string {
  // Comes before the wait is looked at: a used-up quota is told as such even if the provider sent
  // a retry-after.
  if (quotaExhausted(reported)) {
    const which = reported.limitName === 'weekly' ? '每周使用额度' : '使用额度';
    return `第三方 Agent API 的${which}已用尽，请切换模型、更新套餐或等待额度恢复。`;
  }
  if (reported.type === 'server_error') {
    return '第三方 Agent API 返回服务端异常（HTTP 429），本次请求未成功；请稍后重试或切换模型。';
  }
  // Both bounds are exclusive and NaN fails them. A wait of 12.2 is told as 13 seconds, since
  // rounding down would send the user back too early; 3600 gets the general sentence.
  if (waitSeconds > 0 && waitSeconds < MAX_QUOTED_WAIT_SECONDS) {
    return `第三方 Agent API 请求过于频繁，请在 ${Math.ceil(waitSeconds)} 秒后重试。`;
  }
  return '第三方 Agent API 请求触发限流（429），请稍后重试或切换模型。';
}

/**
 * Asks the same questions in the same order as safeProviderMessage and limitMessage. Change them
 * together, or code and sentence will tell of different failures. `usual` covers what is neither
 * 401, 403 nor 429, an unknown status included.
 */
function codeFor(status: number | undefined, reported: ReportedError, usual: string): string {
  if (status === 401 || status === 403) return 'AGENT_PROVIDER_CREDENTIAL_REJECTED';
  if (status !== 429) return usual;
  if (quotaExhausted(reported)) return 'AGENT_PROVIDER_QUOTA_EXHAUSTED';
  return reported.type === 'server_error' ? 'AGENT_PROVIDER_UNAVAILABLE' : 'AGENT_PROVIDER_RATE_LIMIT';
}

function providerError(
  message: string,
  code: string,
  { type, code: own }: ReportedError,
  httpStatus: number | undefined,
): ProviderError {
  // Spreading false adds nothing, so a member that has no value or breaks its pattern is absent,
  // not present as undefined.
  return Object.assign(new Error(message), {
    code,
    ...(httpStatus !== undefined && { httpStatus }),
    ...(PROVIDER_WORD.test(own) && { providerCode: own }),
    ...(PROVIDER_WORD.test(type) && { providerErrorType: type }),
  });
}

/** Of an answer that is no success. */
export async function providerHttpError(response: Response, said?: string): Promise<ProviderError> {
  const { status, headers } = response;
  // A body can be read only once, so a caller that has already read it hands the text over as
  // `said`. Even an empty text counts as given and keeps the body from being read again.
  const body = parsedJson(said ?? (await startOf(response)));
  const reported = reportedError(body);
  const message = safeProviderMessage(status, body, headers.get('retry-after'));
  return providerError(message, codeFor(status, reported, 'AGENT_PROVIDER_HTTP_ERROR'), reported, status);
}

/** No more of it is read than is looked at: one that goes on is no JSON that could be read. */
export async function startOf(response: Response): Promise<string> {
  // One decoder for the whole body: with `stream` set it keeps the bytes of a character that was
  // split between two chunks and finishes it with the next.
  const decoder = new TextDecoder();
  let text = '';
  try {
    // Leaving the loop cancels the rest, which may never end.
    for await (const chunk of response.body ?? []) {
      text += decoder.decode(chunk, { stream: true });
      // Tested after a chunk was added, so the text may overshoot by most of a chunk; the slice at
      // the end brings it back to the limit.
      if (text.length > READ_CHARACTERS) break;
    }
  } catch {
    // What has come counts.
  }
  return text.slice(0, READ_CHARACTERS);
}

/** Some gateways report a failure within a successful answer. */
export function providerResponseError(body: unknown): ProviderError | undefined {
  if (!isObject(body) || !body.error) return undefined;
  const reported = reportedError(body);
  const error = objectOf(body.error);
  const words = `${reported.type} ${reported.code}`;
  // The first usable status wins, in this order. The text "429" counts as 429, while 200, null or
  // a word such as 'failed' falls outside the range and the next is tried.
  const stated = [error.status, error.status_code, body.status]
    .map(Number)
    .find((status) => Number.isInteger(status) && status >= 400 && status <= 599);
  // A stated status goes before the words. With none stated, 'invalid_api_key' gives 401 and
  // 'rate_limit_exceeded' gives 429; other words leave it undefined.
  const status = stated ?? (CREDENTIAL.test(words) ? 401 : LIMIT.test(words) ? 429 : undefined);
  // 503 only picks the sentence about a service that is unavailable for now. The error itself
  // keeps the undefined status, so it carries no httpStatus and gets the usual stream code.
  const message = safeProviderMessage(status ?? 503, body);
  return providerError(message, codeFor(status, reported, 'AGENT_PROVIDER_STREAM_ERROR'), reported, status);
}

/**
 * Looks at the first choice alone and keeps lengths and counts in place of its texts, so the error
 * can be passed on without the words of the answer.
 */
export function invalidProviderResponse(body: unknown): Error {
  const { choices, usage } = objectOf(body);
  const choice = objectOf(listOf(choices)[0]);
  const { content, reasoning_content: reasoning, tool_calls: calls } = objectOf(choice.message);
  const responseDiagnostic = safeResponseDiagnostic({
    schema: DIAGNOSTIC,
    choices: listOf(choices).length,
    finishReason: choice.finish_reason,
    contentType: Array.isArray(content) ? 'array' : typeof content,
    contentChars: textOf(content).length,
    reasoningChars: textOf(reasoning).length,
    toolCalls: listOf(calls).length,
    usage,
  });
  return Object.assign(failure(emptyCode(choice)), { responseDiagnostic });
}

/** Why there is no answer. Whoever asked again would pay for the same once more. */
const EMPTY_BECAUSE: Readonly<Record<string, string>> = {
  length: 'AGENT_PROVIDER_LENGTH_USED_UP',
  content_filter: 'AGENT_PROVIDER_CONTENT_FILTERED',
};
/**
 * The finish reason goes first: 'length' gives its own code even where the message is missing. For
 * 'stop' it depends on whether a message object is there.
 */
const emptyCode = ({ finish_reason: reason, message }: JsonObject): string =>
  EMPTY_BECAUSE[textOf(reason)] ??
  (isObject(message) ? 'AGENT_PROVIDER_EMPTY_RESPONSE' : 'AGENT_PROVIDER_RESPONSE_INVALID');

/**
 * Builds a new object from known members, so extra ones are dropped. It runs when the error is
 * made and again for the receipt, where the diagnostic may come from anything that was thrown.
 */
function safeResponseDiagnostic(value: unknown): ProviderResponseDiagnostic | undefined {
  if (!isObject(value) || value.schema !== DIAGNOSTIC) return undefined;
  const count = (member: unknown) => (isCount(member) ? member : 0);
  const usage = objectOf(value.usage);
  const oneOf = (known: readonly string[], member: unknown, other: string) =>
    isText(member) && known.includes(member) ? member : other;
  return {
    schema: DIAGNOSTIC,
    choices: count(value.choices),
    finishReason: oneOf(FINISH_REASONS, value.finishReason, 'unknown'),
    contentType: oneOf(CONTENT_TYPES, value.contentType, 'absent-or-other'),
    contentChars: count(value.contentChars),
    reasoningChars: count(value.reasoningChars),
    toolCalls: count(value.toolCalls),
    usage: Object.fromEntries(
      USAGE_MEMBERS.filter((name) => isCount(usage[name])).map((name) => [name, usage[name]]),
    ),
  };
}

/** What the page gets of a failed turn: each member that keeps its rule. */
export function providerFailureReceipt(
  thrown: unknown,
  message: string,
  requestId?: string,
): ProviderFailureReceipt {
  // The cast checks nothing at run time, which is why each member is tested below. A thrown text
  // or null has no members to read and leaves a receipt with the message and perhaps the request
  // id.
  const { code, providerCode, providerErrorType, responseDiagnostic, httpStatus } =
    thrown instanceof Error || isObject(thrown) ? (thrown as Partial<ProviderError>) : {};
  const when = (value: unknown, pattern: RegExp) =>
    isText(value) && pattern.test(value) ? value : undefined;
  const isStatus = isWholeNumber(httpStatus) && httpStatus >= 100 && httpStatus <= 599;
  return withoutAbsent({
    error: message,
    code: when(code, OWN_CODE),
    providerCode: when(providerCode, PROVIDER_WORD),
    providerErrorType: when(providerErrorType, PROVIDER_WORD),
    responseDiagnostic: safeResponseDiagnostic(responseDiagnostic),
    httpStatus: isStatus ? httpStatus : undefined,
    requestId: isNonEmptyText(requestId) ? requestId : undefined,
  });
}
