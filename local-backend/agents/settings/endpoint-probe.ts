// Asks an endpoint whether it answers, and with which models. A redirect is no answer: it would take the key elsewhere.
import { isReasoningEffortList, uniqueTexts } from '../../../config/contracts/agents/model-settings.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { isObject, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';

export interface ProbedEndpoint {
  baseUrl: string;
  headers: Record<string, string>;
  send: typeof fetch;
}

/**
 * The limits cover the whole exchange, reading the body included, because the signal stays
 * attached to the answer.
 */
const LIST_MS = 15_000;
const TURN_MS = 30_000;
const MAX_MODELS = 2000;
const MAX_TOKENS = 4_000_000;

const failed = (status: number) => failure(`AGENT_PROVIDER_PROBE_FAILED:${status}`);

/**
 * The body decides everything: with one it is a JSON POST with the longer limit, without one a
 * GET. The path is joined on with a slash, so `baseUrl` must not end in one. With `redirect:
 * 'manual'` a 3xx comes back as an answer whose `ok` is false, and the callers treat it as a
 * failure.
 */
function ask({ baseUrl, headers, send }: ProbedEndpoint, path: string, body?: object): Promise<Response> {
  return send(`${baseUrl}/${path}`, {
    redirect: 'manual',
    signal: AbortSignal.timeout(body ? TURN_MS : LIST_MS),
    headers: { ...headers, ...(body && { 'Content-Type': 'application/json' }) },
    ...(body && { method: 'POST', body: JSON.stringify(body) }),
  });
}

/** Nothing for an endpoint that has no list. */
export async function listEndpointModels(endpoint: ProbedEndpoint): Promise<JsonObject | undefined> {
  const answer = await ask(endpoint, 'models');
  // A body that isn't JSON makes json() reject, and that error goes to the caller as it is.
  if (answer.ok) return objectOf(await answer.json());
  // Cancelling the unread body frees the connection.
  await answer.body?.cancel();
  // These two statuses mean that the path or the method is unknown there. Others, such as 401 or a
  // redirect, are thrown with their number.
  if (answer.status === 404 || answer.status === 405) return undefined;
  throw failed(answer.status);
}

/** One word from a model, by the older way of asking or the newer one. */
export async function tryEndpointModel(
  endpoint: ProbedEndpoint,
  model: string,
  /** For these there is no use in asking again. */
  finalStatuses: readonly number[] = [],
): Promise<'chat-completions' | 'responses'> {
  const messages = [{ role: 'user', content: 'Reply OK.' }];
  // The status alone decides, so two tokens are enough and the body is thrown away unread.
  const chat = await ask(endpoint, 'chat/completions', { model, messages, max_tokens: 2, stream: false });
  await chat.body?.cancel();
  if (chat.ok) return 'chat-completions';
  // With the default empty list each failed first request leads to the second. With 401 in the
  // list, a 401 ends it here.
  if (finalStatuses.includes(chat.status)) throw failed(chat.status);
  const response = await ask(endpoint, 'responses', { model, input: 'Reply OK.', max_output_tokens: 16 });
  await response.body?.cancel();
  // The status reported is that of the second request; the first one's is lost.
  if (!response.ok) throw failed(response.status);
  return 'responses';
}

const rowsOf = (body: JsonObject) => listOf(body.data).filter(isObject);

/**
 * The first candidate that passes as a list of efforts wins, so callers put the preferred field
 * first.
 */
function firstEfforts(candidates: readonly unknown[]): string[] {
  return candidates.map(uniqueTexts).find(isReasoningEffortList) ?? [];
}

/** Of a list of models: what it says of one, or of itself. */
export function extractReasoningEfforts(body: JsonObject, modelId: string): string[] {
  const rows = rowsOf(body);
  // If no row has this id, the first row stands in for it. What the row says comes before the
  // capabilities of the whole body.
  const row = objectOf(rows.find(({ id }) => id === modelId) ?? rows[0]);
  const [own, all] = [objectOf(row.capabilities), objectOf(body.capabilities)];
  return firstEfforts([
    row.reasoning_efforts,
    row.supported_reasoning_efforts,
    own.reasoning_efforts,
    own.reasoningEfforts,
    all.reasoning_efforts,
    all.reasoningEfforts,
  ]);
}

export interface ListedModelFacts {
  contextLength?: number;
  maxOutputTokens?: number;
  reasoningEfforts?: string[];
}

export function extractModelMetadata(body: JsonObject): Record<string, ListedModelFacts> {
  const found: Record<string, ListedModelFacts> = {};
  // The cut comes before the checks below, so rows that are skipped count towards the limit too.
  for (const row of rowsOf(body).slice(0, MAX_MODELS)) {
    const id = String(row.id ?? '').trim();
    if (!id || id.length > 200) continue;
    const own = objectOf(row.capabilities);
    const limit = objectOf(row.limit);
    const reasoningEfforts = firstEfforts([
      row.reasoning_efforts,
      row.supported_reasoning_efforts,
      objectOf(row.effort).tiers,
      own.reasoning_efforts,
      own.reasoningEfforts,
    ]);
    const contextLength = firstCount([
      row.context_window,
      row.context_length,
      row.max_context_length,
      own.context_window,
      own.contextLength,
      limit.context,
    ]);
    const maxOutputTokens = firstCount([
      row.max_output_tokens,
      row.output_token_limit,
      own.max_output_tokens,
      own.maxOutputTokens,
      limit.output,
    ]);
    // Facts that weren't found are left out, but the id is still entered, with an empty object. A
    // later row with the same id replaces the earlier one.
    found[id] = {
      ...(contextLength && { contextLength }),
      ...(maxOutputTokens && { maxOutputTokens }),
      ...(reasoningEfforts.length > 0 && { reasoningEfforts }),
    };
  }
  return found;
}

/**
 * The type is checked before the conversion because Number(null) is 0 and Number(true) is 1. From
 * 0 and "128000" the result is 128000: the 0 is out of range, so the search goes on.
 */
function firstCount(candidates: readonly unknown[]): number | undefined {
  return candidates
    .filter((value) => typeof value === 'number' || typeof value === 'string')
    .map(Number)
    .find((value) => Number.isInteger(value) && value >= 1 && value <= MAX_TOKENS);
}
