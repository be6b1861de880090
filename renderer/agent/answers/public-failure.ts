// One form for every failure of an agent that a person reads, a project keeps or a model hears: a code, a reason without
// secrets, and what the service said of itself.
import {
  MAX_AGENT_FAILURE_REASON_LENGTH as MAX_REASON,
  safeAgentFailureReason,
} from '../../../config/contracts/agents/public-failure-text.ts';
import { type FailureValues, failureOf, withTexts } from '../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isText,
  isWholeNumber,
  type JsonObject,
  objectOf,
  textOf,
  withoutAbsent,
} from '../../../config/contracts/json-values.ts';
import { hasMessage } from '../../../config/contracts/messages/message-for.ts';

export interface PublicAgentFailure {
  readonly code: string;
  readonly reason: string;
  readonly providerCode?: string;
  readonly providerErrorType?: string;
  readonly backendCode?: string;
  readonly httpStatus?: number;
  readonly requestId?: string;
}

/** These say only that something failed. */
const GENERIC = ['RUN_OUTCOME_UNKNOWN', 'AGENT_SEND_FAILED', 'AGENT_FAILED', 'AGENT_CONNECTION_INTERRUPTED'];
/**
 * Takes a code only before a colon or when it is the whole message, so a capitalised word in a
 * sentence is not mistaken for one.
 */
const CODE_AT_START = /^([A-Z][A-Z0-9_]{2,79})(?=:|$)/;
const CODE = /^[A-Za-z][A-Za-z0-9_.-]{2,79}$/;
/**
 * A value with spaces, slashes or more than 80 characters is left out entirely rather than
 * shortened.
 */
const PROVIDER_WORD = /^[A-Za-z0-9_.-]{1,80}$/;

/** What a failure without a code of its own says in words, or by its status. */
const MEANINGS: readonly [code: string, words: RegExp, status: (status: number) => boolean][] = [
  [
    'AGENT_PROVIDER_CREDENTIAL_REJECTED',
    /凭据无效|没有访问权限|(?:invalid|incorrect).?api.?key|unauthorized|authentication.?failed/i,
    (status) => status === 401 || status === 403,
  ],
  [
    'AGENT_PROVIDER_QUOTA_EXHAUSTED',
    /额度已用尽|使用额度|insufficient.?quota|quota.?exhausted|usage.?limit/i,
    () => false,
  ],
  ['AGENT_PROVIDER_RATE_LIMIT', /请求过于频繁|限流|rate.?limit/i, (status) => status === 429],
  [
    'AGENT_PROVIDER_UNAVAILABLE',
    /第三方.*API.*(?:暂不可用|暂时不可用)|service.?unavailable/i,
    (status) => status >= 500,
  ],
  ['AGENT_PROVIDER_TIMEOUT', /超时|time(?:d)? *out/i, () => false],
  // The words of browsers: pages ask nobody but the workspace's own server.
  ['AGENT_WORKSPACE_UNREACHABLE', /failed to fetch|networkerror when attempting|^load failed$/i, () => false],
  ['AGENT_PROVIDER_CONNECTION_FAILED', /fetch failed|ECONNREFUSED|ENOTFOUND|network error/i, () => false],
];

const BUDGET = '本次任务已达到调用次数上限，请结束本次任务后重新发起。';
/**
 * These codes have a fixed reason, which replaces whatever the message says.
 */
export const REASONS: Readonly<Record<string, string>> = {
  WORKSPACE_DIRECTORY_AUTHORIZATION_REQUIRED:
    '当前本机访问范围未包含此目录。可在“设置 → 语言模型”顶部的“Agent 本机访问”选择并授权目录，也可填写“授权根目录”后点击“保存授权根”。目录授权无需开启“允许完整操作”。原失败记录会保留。',
  WORKSPACE_FULL_ACCESS_REQUIRED:
    '当前设置已关闭通用命令。可在“设置 → 语言模型”顶部的“Agent 本机访问”开启“允许完整操作”。如只需访问文件，也可以填写“授权根目录”并点击“保存授权根”。',
  AGENT_DISPATCH_BUDGET_EXHAUSTED: BUDGET,
  AGENT_ROLE_STEP_LIMIT: BUDGET,
};
const UNBOUND = '本次任务的调用限制或会话身份无法确认，已停止派发。';
const UNTOLD = '服务未返回更详细的失败原因，请使用诊断码和请求编号核对运行记录。';

/**
 * The failure's own words go before those of the nested error. The given value comes last, for a
 * failure that is nothing but a string.
 */
function messageIn(given: unknown, failure: JsonObject, nested: JsonObject): string {
  const said = [failure.message, failure.reason, nested.message, failure.error, given];
  return said.find(isNonEmptyText) ?? '';
}

export function publicAgentFailure(
  given: unknown,
  defaultCode = 'AGENT_SEND_FAILED',
  requestId?: string,
): PublicAgentFailure {
  const failure: JsonObject = given instanceof Error ? errorRecord(given) : objectOf(given);
  const nested = objectOf(failure.error);
  const message = messageIn(given, failure, nested);
  // The first candidate in the form of a code wins: the failure's, the nested error's, then one at
  // the start of the message. A malformed code is skipped and doesn't hide the next.
  const backendCode = [failure.code, nested.code, CODE_AT_START.exec(message)?.[1]].find(
    (code): code is string => isText(code) && CODE.test(code),
  );
  // Numbers outside 100 to 599 are not taken for an HTTP status.
  const status = [failure.httpStatus, nested.httpStatus].find(
    (value): value is number => isWholeNumber(value) && value >= 100 && value <= 599,
  );
  // A specific code is kept as it is; only a generic or missing one is interpreted by the words
  // and the status.
  const isGeneric = !backendCode || GENERIC.includes(backendCode.toUpperCase());
  // The rows are tried from the top, and words or status suffice. A 429 whose message says
  // "insufficient quota" thus becomes exhausted quota, since that row stands before the one for
  // rate limits.
  const meant = isGeneric
    ? MEANINGS.find(([, words, means]) => words.test(message) || (status !== undefined && means(status)))?.[0]
    : undefined;
  const code = meant ?? backendCode ?? defaultCode;
  const word = (name: string) =>
    [failure[name], nested[name]].find(
      (value): value is string => isText(value) && PROVIDER_WORD.test(value),
    );
  const [providerCode, providerErrorType] = [word('providerCode'), word('providerErrorType')];
  // Made from the final code, so a meaning found just above can also decide the sentence.
  const reason = withDiagnostics(baseReason(code, message), status, [providerErrorType, providerCode]);
  const request = requestId ?? (isText(failure.requestId) ? failure.requestId : undefined);
  return withoutAbsent({
    code,
    reason,
    providerCode,
    providerErrorType,
    backendCode: backendCode === code ? undefined : backendCode,
    httpStatus: status,
    requestId: request,
  });
}

/** The members of an error that spreading would leave out. */
const errorRecord = (error: Error): JsonObject => ({ ...error, message: error.message });

function baseReason(code: string, message: string): string {
  // Has to come before the test of the prefix: AGENT_DISPATCH_BUDGET_EXHAUSTED has a reason of its
  // own but begins with AGENT_DISPATCH_ too.
  if (Object.hasOwn(REASONS, code)) return REASONS[code]!;
  if (code.startsWith('AGENT_DISPATCH_')) return UNBOUND;
  // The leading code is cut off because it is kept as a member already. If no text is left, the
  // general sentence stands in.
  return safeAgentFailureReason(message.replace(/^[A-Z][A-Z0-9_]{2,79}:\s*/, '')) || UNTOLD;
}

function withDiagnostics(
  reason: string,
  status: number | undefined,
  said: readonly (string | undefined)[],
): string {
  const diagnosis = said.filter(Boolean).join(' / ');
  // Status 503 with the type some_type gives the suffix （HTTP 503；服务诊断：some_type）.
  const items = [status && `HTTP ${status}`, diagnosis && `服务诊断：${diagnosis}`].filter(isNonEmptyText);
  // What the reason says already isn't repeated. "HTTP503" and "HTTP：503" count as told, but a
  // longer number that begins with the same digits does not.
  const isTold = (item: string) =>
    item.startsWith('HTTP')
      ? new RegExp(`HTTP[\\s：:]?${status}(?!\\d)`).test(reason)
      : reason.includes(item);
  const suffixOf = (shown: readonly string[]) => (shown.length > 0 ? `（${shown.join('；')}）` : '');
  const whole = reason + suffixOf(items.filter((item) => !isTold(item)));
  if (whole.length <= MAX_REASON) return whole;
  // All items go in again, also those told before, because shortening may cut them from the
  // reason. Its length is taken off the limit first, so the diagnosis stays whole.
  const suffix = suffixOf(items);
  return safeAgentFailureReason(reason, MAX_REASON - suffix.length) + suffix;
}

/** With which the workspace's own server answers where no service has. */
const UNANSWERED = 502;

/** What the workspace's own sentence for it says beside, such as a name; nothing for any other. */
export function toldValues(error: unknown): { values?: FailureValues } {
  const { code, values } = withTexts(failureOf(error), safeAgentFailureReason);
  return hasMessage({ code, values }) && Object.keys(values).length > 0 ? { values } : {};
}

/** To be thrown for a refused request to the server. */
export function providerFailureError(answer: unknown, fallback: string, status?: number): Error {
  const body = objectOf(answer);
  const nested = objectOf(body.error);
  // The member error may be the sentence itself or an object that holds one; the fallback is used
  // when no words are found.
  const message = isText(body.error)
    ? body.error
    : ([body.message, body.reason, nested.message].find(isNonEmptyText) ?? fallback);
  const own = textOf(body.code);
  // A 502 with a specific code of its own is the server's own fault, not a service's status. It is
  // then left out, so that neither the reason nor a later decision on retrying rests on it; a
  // status in the body still counts.
  const isOwnFault =
    status === UNANSWERED && own !== '' && own !== 'AGENT_PROVIDER_HTTP_ERROR' && !GENERIC.includes(own);
  const told = publicAgentFailure(
    { ...body, message, httpStatus: body.httpStatus ?? (isOwnFault ? undefined : status) },
    'AGENT_PROVIDER_HTTP_ERROR',
  );
  const { reason, backendCode, code, ...rest } = told;
  // The error carries the code that the server sent, and the interpreted one only where there was
  // no other.
  return Object.assign(new Error(reason), withoutAbsent({ ...rest, code: backendCode ?? code }));
}

/**
 * Compared with both the interpreted code and the one received. Timeouts and failed connections
 * are absent, since such a request may have reached the provider.
 */
const FINAL = new Set([
  'AGENT_ACTIVE_CONTEXT_TOO_LARGE',
  'AGENT_DISPATCH_BUDGET_EXHAUSTED',
  'AGENT_DISPATCH_BUDGET_INVALID',
  'AGENT_DISPATCH_BUDGET_IMMUTABLE',
  'AGENT_DISPATCH_ROOT_MISMATCH',
  'AGENT_DISPATCH_ROOT_INACTIVE',
  'AGENT_ROLE_STEP_LIMIT',
  'AGENT_PROVIDER_CREDENTIAL_REJECTED',
  'AGENT_PROVIDER_RATE_LIMIT',
  'AGENT_PROVIDER_QUOTA_EXHAUSTED',
  'AGENT_PROVIDER_API_KEY_REQUIRED',
  'AGENT_PROVIDER_CREDENTIAL_UNAVAILABLE',
  'AGENT_PROVIDER_CONFIGURATION_ERROR',
  'AGENT_PROVIDER_UNAVAILABLE',
  'AGENT_PROVIDER_EMPTY_RESPONSE',
  'AGENT_PROVIDER_LENGTH_USED_UP',
  'AGENT_PROVIDER_CONTENT_FILTERED',
  'AGENT_PROVIDER_UNREACHABLE',
  'AGENT_PROVIDER_CONVERSATION_TOO_LARGE',
  'AGENT_PROVIDER_TOOL_RESULT_INCOMPLETE',
]);

/** Whether the provider has definitely refused: all else may have arrived. */
export function nonRetryableProviderFailure(given: unknown): boolean {
  const { code, backendCode = '', httpStatus = 0 } = publicAgentFailure(given);
  // A bare 502 or 503 counts as refused, but a 504 under the same code does not.
  const isGateway = code === 'AGENT_PROVIDER_HTTP_ERROR' && (httpStatus === 502 || httpStatus === 503);
  // 408 is a timeout of the request and so says nothing definite, unlike the other statuses from
  // 400 to 499.
  const isRefusal = httpStatus >= 400 && httpStatus <= 499 && httpStatus !== 408;
  return FINAL.has(code) || FINAL.has(backendCode) || isGateway || isRefusal;
}
