// Who answers the agent: one provider as its file states it, checked member by member.
import type { ProviderKind } from '../../../config/contracts/agents/agent-providers.ts';
import {
  isReasoningEffort,
  isReasoningEffortList,
  normalizeModelSettings,
} from '../../../config/contracts/agents/model-settings.ts';
import {
  isAbsentOr,
  isNonBlank,
  isObject,
  isText,
  type JsonObject,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { isLoopbackHost } from '../../../config/contracts/values/loopback-url.ts';

export type ProviderTier = 'cli' | 'api' | 'local';

export interface ProviderCredential {
  readonly type: 'none' | 'provider-managed' | 'environment';
  /** Of the environment: no file holds a key. */
  readonly variable?: string;
  readonly fallbackVariable?: string;
  /** Somebody has said where it is: what other programs know as the key of its name may be for another place. */
  readonly isElsewhere?: boolean;
}

/**
 * Members that aren't named here, such as baseUrl, proxyUrl or headers, stay on the object through
 * JsonObject. Whoever passes a definition on has to pick its members by name, as
 * publicProviderDescriptor does.
 */
export interface AgentProviderDefinition extends JsonObject {
  readonly id: string;
  readonly label: string;
  readonly kind: ProviderKind;
  readonly tier: ProviderTier;
  readonly driver: string;
  readonly enabled: boolean;
  readonly model: string;
  readonly models?: string[];
  readonly credential: ProviderCredential;
}

/**
 * The one table of valid tiers and kinds: requireProvider checks both against it, and
 * flattenCatalog gives an entry under a tier the kind that stands here. Another tier added here
 * also becomes one that every tiered file has to contain.
 */
export const TIER_KINDS: Readonly<Record<ProviderTier, ProviderKind>> = {
  cli: 'cli',
  api: 'cloud-api',
  local: 'local-http',
};
/**
 * Two to 64 characters, the first a small letter or a digit: "my.api-2" passes, "a" and "-api"
 * don't. There is no colon in it, so the id in an error message ends at the next colon.
 */
export const PROVIDER_ID = /^[a-z0-9][a-z0-9._-]{1,63}$/;
export const MAX_MODELS = 2000;
export const MAX_MODEL_LENGTH = 200;

const OWN_VARIABLE = /^QUILLION_[A-Z0-9_]+$/;
const HEADER_NAME = /^[A-Za-z0-9-]{2,64}$/;

/**
 * Anything but a string fails before the pattern is tried, so the number 12 doesn't pass as "12".
 * The patterns given carry no "g" flag, without which test() keeps no position between calls.
 */
const matches =
  (pattern: RegExp) =>
  (value: unknown): value is string =>
    typeof value === 'string' && pattern.test(value);
/**
 * Only undefined counts as left out. A null from the file goes to the test, so "contextLength":
 * null is refused.
 */
const isOptional = (value: unknown, test: (value: unknown) => boolean) => value === undefined || test(value);

/** Throws "AGENT_PROVIDER_CONFIG_INVALID:<id>:<detail>" for the first member that breaks a rule. */
export function requireProvider(given: unknown): AgentProviderDefinition {
  const item = objectOf(given);
  // The id comes first and has a message of its own, because every later message quotes it.
  if (!matches(PROVIDER_ID)(item.id)) throw new Error('AGENT_PROVIDER_CONFIG_INVALID:provider id');
  const ensure = (holds: boolean, detail: string) => {
    if (!holds) throw new Error(`AGENT_PROVIDER_CONFIG_INVALID:${item.id}:${detail}`);
  };
  const { kind, model, models, modelSettings } = item;
  ensure(isNonBlank(item.label), 'label');
  ensure(Object.values(TIER_KINDS).includes(kind as ProviderKind), 'kind');
  ensure(isText(item.driver) && item.driver !== '', 'driver');
  ensure(typeof item.enabled === 'boolean', 'enabled');
  ensure(isText(model), 'model');
  // An empty list passes here. The upper bounds are inclusive: 2000 names of 200 characters each
  // are still accepted.
  ensure(
    models === undefined ||
      (Array.isArray(models) &&
        models.length <= MAX_MODELS &&
        models.every((id) => isNonBlank(id) && id.length <= MAX_MODEL_LENGTH)),
    'models',
  );
  const known = Array.isArray(models) ? models : undefined;
  // Without a list, the default may have any name. With models ["a", "b"], the default "a" or ""
  // passes and "c" doesn't; with an empty list only "" is left.
  ensure(!known || model === '' || known.includes(model), 'default model missing from models');
  if (modelSettings !== undefined) {
    // Settings may only be kept for listed models. Without a list, known?.includes gives
    // undefined, so a single entry is enough to fail, while an empty object passes.
    ensure(
      isObject(modelSettings) &&
        Object.entries(modelSettings).every(([id, settings]) => known?.includes(id) && isObject(settings)),
      'modelSettings',
    );
    // What the call returns isn't used: the provider keeps its settings as the file gave them. The
    // check above has to come first, since the cast relies on modelSettings being an object.
    for (const settings of Object.values(modelSettings as JsonObject)) normalizeModelSettings(settings, item);
  }
  ensure(isAbsentOr(item.agent, matches(PROVIDER_ID)), 'agent');
  // A bare program name: a slash, a space or an empty text fails, so neither a path nor arguments
  // fit in here.
  if (kind === 'cli') ensure(matches(/^[A-Za-z0-9._-]+$/)(item.command), 'command');
  ensure(isOptional(item.proxyUrl, isLocalProxy), 'proxyUrl');
  checkAddress(item, ensure);
  checkLimits(item, ensure);
  checkCredential(item, ensure);
  ensure(Object.hasOwn(TIER_KINDS, String(item.tier)), 'tier');
  // A provider without a credential gets { type: 'none' }, as spreading undefined adds nothing.
  // Freezing reaches the provider and its credential only; inner lists such as models are still
  // the ones that were given.
  const credential = Object.freeze({ type: 'none', ...(item.credential as object) });
  return Object.freeze({ ...item, credential }) as unknown as AgentProviderDefinition;
}

type Ensure = (holds: boolean, detail: string) => void;

/** A proxy on this machine, so that a file can't send every request elsewhere. */
function isLocalProxy(value: unknown): boolean {
  // URL.parse gives null instead of throwing, and null then fails the first comparison. The port
  // has to be written out and differ from the default: the parser drops ":80" from an http
  // address, which leaves port empty.
  const url = isText(value) ? URL.parse(value) : null;
  return (
    url?.protocol === 'http:' &&
    isLoopbackHost(url.hostname) &&
    url.port !== '' &&
    !url.username &&
    !url.password &&
    url.pathname === '/' &&
    !url.search &&
    !url.hash
  );
}

/**
 * What an address must be depends on the kind: a cli provider may do without, a local one has to
 * stay on this machine, and a cloud one needs https and a host from its own list.
 */
function checkAddress({ kind, baseUrl, enabled, allowedHosts }: JsonObject, ensure: Ensure): void {
  ensure(kind === 'cli' ? isAbsentOr(baseUrl, isText) : isText(baseUrl), 'baseUrl');
  // Three outcomes: undefined when there is no address or an empty one, null when the text is no
  // URL, which the next check refuses, and otherwise the parsed URL that the rules below work on.
  const url = baseUrl ? URL.parse(String(baseUrl)) : undefined;
  ensure(url !== null, 'baseUrl');
  if (url && kind === 'local-http') {
    ensure(isLoopbackHost(url.hostname) && ['http:', 'https:'].includes(url.protocol), 'local endpoint');
  }
  if (kind !== 'cloud-api') return;
  // A cloud provider may lack its address only while it is disabled, so an unfinished entry can
  // stay in the file but can't be switched on.
  ensure(url ? url.protocol === 'https:' : !enabled, 'cloud endpoint');
  if (!url) return;
  // Hosts are compared whole and without the port: "example.com" in the list doesn't admit
  // "api.example.com". The parser gives hostnames in small letters, so entries have to be written
  // that way to match.
  ensure(
    Array.isArray(allowedHosts) &&
      allowedHosts.every(matches(/^[A-Za-z0-9.-]+$/)) &&
      allowedHosts.includes(url.hostname),
    'cloud allowlist',
  );
}

function checkLimits(item: JsonObject, ensure: Ensure): void {
  // Both bounds belong to the range, and only whole numbers pass: "4096" as text is refused.
  const isBetween = (least: number, most: number) => (value: unknown) =>
    Number.isInteger(value) && Number(value) >= least && Number(value) <= most;
  const { contextLength, maxOutputTokens, reasoningEfforts, reasoningEffort } = item;
  ensure(isOptional(contextLength, isBetween(1024, Number.POSITIVE_INFINITY)), 'contextLength');
  // The answer has to fit into the context: with a contextLength of 8192, maxOutputTokens may be
  // 256 to 8192. Without a contextLength there is no upper bound.
  const most = contextLength === undefined ? Number.POSITIVE_INFINITY : Number(contextLength);
  ensure(isOptional(maxOutputTokens, isBetween(256, most)), 'maxOutputTokens');
  ensure(isOptional(item.timeoutMs, isBetween(5000, 600_000)), 'timeoutMs');
  ensure(isOptional(reasoningEfforts, isReasoningEffortList), 'reasoningEfforts');
  // The chosen effort has to be a known one, and one of reasoningEfforts if the provider lists
  // them.
  const isListed = (effort: unknown) =>
    isReasoningEffort(effort) && (!Array.isArray(reasoningEfforts) || reasoningEfforts.includes(effort));
  ensure(isOptional(reasoningEffort, isListed), 'reasoningEffort');
}

function checkCredential(item: JsonObject, ensure: Ensure): void {
  const { credential = { type: 'none' }, headers } = item;
  const type = isObject(credential) ? credential.type : undefined;
  // A credential that is given has to name its type: a missing one becomes the text "undefined"
  // here and fails.
  ensure(['none', 'provider-managed', 'environment'].includes(String(type)), 'credential');
  if (type === 'environment') {
    // The variable has to carry the program's own prefix, so a file can't name just any variable
    // of the environment as its key. Only apiKeyEnvFallback below may have a name without the
    // prefix.
    ensure(matches(OWN_VARIABLE)((credential as JsonObject).variable), 'credential variable');
  }
  ensure(isAbsentOr(item.apiKeyEnv, matches(OWN_VARIABLE)), 'apiKeyEnv');
  ensure(isAbsentOr(item.apiKeyEnvFallback, matches(/^[A-Z][A-Z0-9_]{2,63}$/)), 'apiKeyEnvFallback');
  ensure(isAbsentOr(item.apiKeyHeader, matches(HEADER_NAME)), 'apiKeyHeader');
  ensure(isAbsentOr(item.apiKeyScheme, isText), 'apiKeyScheme');
  ensure(headers === undefined || isObject(headers), 'headers');
  for (const [name, value] of Object.entries((headers as JsonObject) ?? {})) {
    ensure(HEADER_NAME.test(name), 'header name');
    ensure(isText(value), 'header value');
  }
}

export interface PublicProviderDescriptor {
  id: string;
  label: string;
  kind: ProviderKind;
  tier: ProviderTier;
  driver: string;
  enabled: boolean;
  model: string;
  models: string[];
  credentialType: ProviderCredential['type'];
  enabledModels?: string[];
  available: boolean;
  reason?: string;
}

/** What may leave the server: no address, no header, no variable. */
export function publicProviderDescriptor(
  item: AgentProviderDefinition,
  available: boolean,
  reason?: string,
): PublicProviderDescriptor {
  const { id, label, kind, tier, driver, enabled, model, models, credential, enabledModels } = item;
  // Stands in when no models are listed: the default model becomes the only choice, and an empty
  // default gives an empty list.
  const single = model ? [model] : [];
  // The members are named one by one, so a new member of the definition stays inside until it is
  // added here. Lists are copied, so that changing the answer doesn't change the definition.
  return Object.freeze({
    id,
    label,
    kind,
    tier,
    driver,
    enabled,
    model,
    models: models?.length ? [...models] : single,
    credentialType: credential?.type ?? 'none',
    ...(Array.isArray(enabledModels) && { enabledModels: [...enabledModels] }),
    available,
    ...(reason !== undefined && { reason }),
  });
}
