// What the local server says of itself when asked for its health, and how the host judges the answer.
import {
  isNonBlank,
  isObject,
  isPositiveWhole,
  type JsonObject,
  listOf,
  objectOf,
} from '../../config/contracts/json-values.ts';

export interface AgentBridgeStatus extends AgentProviderStatus {
  ok: true;
  protocolVersion: string;
  pid: number;
  host: string;
  port: number;
  /**
   * Not set by createAgentBridgeStatus. Without it the idle probe can't verify the server, though
   * readiness doesn't depend on it.
   */
  runtimeActivity?: RuntimeActivity;
}

/** The agent back ends by provider id. */
export interface AgentProviderStatus {
  /** Whether each one can be used now. */
  providers: Record<string, boolean>;
  /**
   * Model names by provider id; each id must also occur in providers.
   */
  models?: Record<string, string>;
  defaultProvider?: string;
  /**
   * When present, its keys must be exactly those of providers.
   */
  providerDetails?: Record<string, unknown>;
  configurationError?: string;
}

export interface RuntimeActivity {
  protocolVersion: string;
  /**
   * Also true when the state of the runtimes couldn't be determined.
   */
  active: boolean;
}

/**
 * The host's own copy of an accepted status. It exists only for a server that passed, so ready has
 * no false form.
 */
export interface AgentBridgeReadiness {
  readonly ready: true;
  readonly pid: number;
  readonly protocolVersion: string;
  readonly providers: Readonly<Record<string, boolean>>;
  readonly models: Readonly<Record<string, string>>;
  readonly defaultProvider?: string;
  readonly providerDetails?: Readonly<JsonObject>;
}

/**
 * Compared as a whole string by both the readiness check and the idle probe, so a server with
 * another version is refused, not adapted to.
 */
export const AGENT_BRIDGE_PROTOCOL_VERSION = 'agent-bridge.v1';
export const ACTIVITY_PROTOCOL = 'agent-bridge-owned-activity.v1';

/** A server that describes no provider in detail must have exactly these. */
export const PLAIN_PROVIDERS = ['codex-cli', 'antigravity-cli'] as const;

/**
 * Allows 2 to 64 characters, the first a lower-case letter or a digit.
 */
const PROVIDER_ID = /^[a-z0-9][a-z0-9._-]{1,63}$/;
/** As in the settings of the providers. */
const MAX_MODEL_LENGTH = 200;
/**
 * Bounds both the lease counts and the helper list; a longer one makes the status invalid and thus
 * active.
 */
const MAX_HELPERS = 8;

export function createAgentBridgeStatus({
  pid,
  host,
  port,
  providers,
  models,
  defaultProvider,
  providerDetails,
}: Omit<AgentBridgeStatus, 'ok' | 'protocolVersion'>): AgentBridgeStatus {
  if (!Number.isInteger(pid) || pid < 1) throw new Error('AGENT_BRIDGE_PID_INVALID');
  // Models are present even when empty, while an empty default provider or absent details leave no
  // key behind.
  return {
    ok: true,
    protocolVersion: AGENT_BRIDGE_PROTOCOL_VERSION,
    pid,
    host,
    port,
    providers,
    models: models ?? {},
    ...(defaultProvider && { defaultProvider }),
    ...(providerDetails && { providerDetails }),
  };
}

/** Whether the server holds runtimes that someone uses. Uncertainty never reports idle. */
export function readRuntimeActivity(runtimeService: { status(): unknown }): RuntimeActivity {
  // Starts as active, so a status() that throws leaves the cautious answer in place.
  let active = true;
  try {
    active = isActive(runtimeService.status());
  } catch {
    // A status that can't be read says nothing about its runtimes.
  }
  return { protocolVersion: ACTIVITY_PROTOCOL, active };
}

/**
 * Accepts a status only from the expected process and protocol version, and throws one error for
 * whatever is wrong. The parameter for the version lets a caller expect another than the current
 * one.
 */
export function validateAgentBridgeReadiness(
  value: unknown,
  expectedPid: number,
  protocolVersion: string = AGENT_BRIDGE_PROTOCOL_VERSION,
): AgentBridgeReadiness {
  const status = objectOf(value);
  const { providers, models = {}, providerDetails, defaultProvider } = status;
  // The order matters: areProviders must pass first, because the two checks after it read the keys
  // of providers and would fail on undefined.
  if (
    status.ok !== true ||
    status.protocolVersion !== protocolVersion ||
    status.pid !== expectedPid ||
    !areProviders(providers) ||
    !areDescribed(providers, providerDetails) ||
    !areModelsOf(providers, models)
  ) {
    throw new Error('AGENT_BRIDGE_READINESS_INVALID');
  }
  // The records are copied before freezing, so the caller's value stays changeable. Freezing is
  // shallow: objects nested in providerDetails are still shared with that value.
  return Object.freeze({
    ready: true,
    pid: expectedPid,
    protocolVersion,
    providers: Object.freeze({ ...providers }),
    models: Object.freeze({ ...models }),
    ...(defaultProvider ? { defaultProvider: defaultProvider as string } : {}),
    ...(isObject(providerDetails) && { providerDetails: Object.freeze({ ...providerDetails }) }),
  });
}

/** A runtime that this application started, and that can serve the next request as it is. */
export function reusableManagedRuntime<State extends { ownership?: unknown; status?: unknown }>(
  state: State | undefined,
): State | undefined {
  // Both conditions are needed: an external runtime is not ours to reuse, and a managed one may
  // still be starting or stopping. The same object is answered, not a copy.
  return state?.ownership === 'managed' && state.status === 'ready' ? state : undefined;
}

/**
 * Answers false only for a well-formed status with no lease in use and no managed runtime running
 * or in transition.
 */
function isActive(status: unknown): boolean {
  const { leases, helpers } = objectOf(status);
  const counts = Object.values(objectOf(leases));
  const isValid =
    counts.length <= MAX_HELPERS &&
    counts.every((count) => Number.isSafeInteger(count) && (count as number) >= 0) &&
    Array.isArray(helpers) &&
    helpers.length <= MAX_HELPERS &&
    helpers.every(isObject);
  // A negative count, a missing helper list or too many entries means that the status can't be
  // relied on, so it counts as active.
  if (!isValid) return true;
  // The server's own entry is left out; its pid would otherwise keep it active for as long as it
  // runs.
  const owned = (listOf(helpers) as JsonObject[]).filter(
    ({ name, ownership }) => name !== 'agent-bridge' && ownership === 'managed',
  );
  // A lease counts even without a matching helper. A helper counts without a lease too: a pid
  // means a process exists, and the two transitional states cover a moment when none may be
  // recorded.
  return (
    counts.some((count) => (count as number) > 0) ||
    owned.some(
      ({ pid, status: state }) => isPositiveWhole(pid) || state === 'starting' || state === 'stopping',
    )
  );
}

/**
 * An empty record is refused, but one whose providers are all unavailable passes.
 */
function areProviders(providers: unknown): providers is Record<string, boolean> {
  return (
    isObject(providers) &&
    Object.keys(providers).length > 0 &&
    Object.entries(providers).every(
      ([id, available]) => PROVIDER_ID.test(id) && typeof available === 'boolean',
    )
  );
}

function areDescribed(providers: Record<string, boolean>, details: unknown): boolean {
  if (details !== undefined && !isObject(details)) return false;
  // The constant is copied because sort works in place and would reorder it for everyone.
  const expected = details === undefined ? [...PLAIN_PROVIDERS] : Object.keys(details);
  // Sorting makes the order of keys irrelevant: own and codex-cli give codex-cli,own on both
  // sides. A missing or surplus id makes the texts differ.
  return Object.keys(providers).sort().join() === expected.sort().join();
}

/**
 * Not every provider needs a model, so an empty record passes. Object.hasOwn keeps an inherited
 * name such as constructor from counting as a provider.
 */
function areModelsOf(providers: Record<string, boolean>, models: unknown): models is Record<string, string> {
  return (
    isObject(models) &&
    Object.entries(models).every(
      ([id, model]) => Object.hasOwn(providers, id) && isNonBlank(model) && model.length <= MAX_MODEL_LENGTH,
    )
  );
}
