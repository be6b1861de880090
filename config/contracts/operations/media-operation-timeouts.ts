// How long a long operation on media may take, and the requests and helpers around it: each outer one waits a little longer
// than the one within, so that its outcome is still heard.
import { isGenerationOperation } from '../models/generation-operations.ts';
import { ROUTES } from './route-table.ts';

export const DEFAULT_LONG_MEDIA_TIMEOUT_MS = 3_600_000;
export const MAX_LONG_MEDIA_TIMEOUT_MS = 14_400_000;
export const ADAPTER_PROBE_TIMEOUT_MS = 30_000;
export const ORDINARY_BRIDGE_TIMEOUT_MS = 900_000;
export const ADAPTER_SPEECH_PREPARATION_TIMEOUT_MS = 120_000;
export const BRIDGE_SETTLEMENT_GRACE_MS = 120_000;
export const AGENT_TOOL_SETTLEMENT_GRACE_MS = 300_000;

const MIN_LONG_MEDIA_TIMEOUT_MS = 300_000;
const MAX_ADAPTER_PROBE_TIMEOUT_MS = 60_000;
const SHORTEST_ACTION_MS = 1000;

type Environment = Readonly<Record<string, string | undefined>>;

/** The most that one media operation may take. */
export function longMediaTimeoutMs(environment: Environment = {}): number {
  const given = environment.FABRIO_LONG_MEDIA_TIMEOUT_MS;
  return bounded(given, DEFAULT_LONG_MEDIA_TIMEOUT_MS, MIN_LONG_MEDIA_TIMEOUT_MS, MAX_LONG_MEDIA_TIMEOUT_MS);
}

/** For an action of a helper that runs a model. A caller may shorten a long one, never lengthen it. */
export function adapterOperationTimeoutMs(
  action: string,
  requested?: unknown,
  environment?: Environment,
  adapterKind?: string,
): number {
  const upTo = (fallback: number, maximum: number) =>
    bounded(requested, fallback, SHORTEST_ACTION_MS, maximum);
  if (action !== 'probe' && adapterKind === 'llm') {
    return upTo(ORDINARY_BRIDGE_TIMEOUT_MS, ORDINARY_BRIDGE_TIMEOUT_MS);
  }
  if (!isGenerationOperation(action)) return upTo(ADAPTER_PROBE_TIMEOUT_MS, MAX_ADAPTER_PROBE_TIMEOUT_MS);
  const budget = longMediaTimeoutMs(environment);
  return upTo(budget, budget);
}

export const agentMediaToolTimeoutMs = (environment?: Environment): number =>
  longMediaTimeoutMs(environment) + AGENT_TOOL_SETTLEMENT_GRACE_MS;

/** Nothing for a request that may take as long as its connection lives. */
export function bridgeRequestTimeoutMs(
  pathname: string,
  method = 'GET',
  environment?: Environment,
): number | undefined {
  const [path = ''] = pathname.split('?', 1);
  const timeout = ROUTES.find(method.toUpperCase(), path)?.operation.timeout ?? ORDINARY_BRIDGE_TIMEOUT_MS;
  if (timeout === 'none') return undefined;
  return timeout === 'long-media' ? longMediaTimeoutMs(environment) + BRIDGE_SETTLEMENT_GRACE_MS : timeout;
}

/** What can't be read, and what is not above 0, counts as absent. */
function bounded(value: unknown, fallback: number, minimum: number, maximum: number): number {
  const number = Number(value ?? Number.NaN);
  if (!(Number.isFinite(number) && number > 0)) return fallback;
  return Math.min(maximum, Math.max(minimum, Math.trunc(number)));
}
