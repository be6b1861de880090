// The files that list providers: the shipped one, and the user's own laid over it. Neither may hold a key.
import { readFileSync } from 'node:fs';
import { messageOf } from '../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
} from '../../../config/contracts/json-values.ts';
import { errorCode } from '../../files/error-code.ts';
import { type ProviderTier, TIER_KINDS } from './provider-definition.ts';

export interface FlatProviderFile extends JsonObject {
  providers: JsonObject[];
  tierLabels: Record<string, string>;
}

const TIERS = Object.keys(TIER_KINDS) as ProviderTier[];
/**
 * Matches the whole name in either case: "api_key" and "Token" are caught, while "apiKeyEnv" and
 * "maxOutputTokens" aren't, since they only contain such a word.
 */
const SECRET_NAME = /^(api[-_]?key|token|secret|password|authorization)$/i;

const invalid = (detail: string) => new Error(`AGENT_PROVIDER_CONFIG_INVALID:${detail}`);

/** Nothing for a file that isn't there and needn't be. */
export function readProviderFile(path: string, { optional = false } = {}): JsonObject | undefined {
  try {
    return objectOf(JSON.parse(readFileSync(path, 'utf8')));
  } catch (error) {
    // Optional excuses absence only. A file that exists but can't be read or parsed still throws,
    // so a broken override isn't mistaken for none.
    if (optional && errorCode(error) === 'ENOENT') return undefined;
    throw invalid(`${path}:${messageOf(error)}`);
  }
}

/**
 * Walks objects and arrays alike and throws at the first forbidden name, whatever its value. The
 * message has the path, such as "config.providers.0.token", but not the value.
 */
export function rejectEmbeddedSecrets(value: unknown, trail = 'config'): void {
  if (typeof value !== 'object' || value === null) return;
  for (const [name, member] of Object.entries(value)) {
    if (SECRET_NAME.test(name)) throw new Error(`AGENT_PROVIDER_SECRET_IN_CONFIG:${trail}.${name}`);
    rejectEmbeddedSecrets(member, `${trail}.${name}`);
  }
}

/** Both forms of the file as a plain list, each entry with its tier. */
export function flattenCatalog(config: JsonObject): FlatProviderFile {
  const { tiers, ...rest } = config;
  // Without tiers it is the flat form: entries stand in one list and keep their own tier, or get
  // one from their kind.
  if (!isObject(tiers)) {
    const providers = listOf(config.providers).filter(isObject).map(withCredential);
    return {
      ...rest,
      providers: providers.map((item) => ({ ...item, tier: item.tier ?? tierOf(item.kind) })),
      tierLabels: {},
    };
  }
  // A tiered file has to hold exactly the tiers of TIER_KINDS. An empty object is enough for a
  // tier without providers, but it can't be left out.
  const unknown = Object.keys(tiers).find((name) => !Object.hasOwn(TIER_KINDS, name));
  if (unknown !== undefined) throw invalid(`tier:${unknown}`);
  const missing = TIERS.filter((name) => !isObject(tiers[name]));
  if (missing.length > 0) throw invalid(`missing tier:${missing.join(',')}`);
  const tierLabels: Record<string, string> = {};
  const providers = Object.entries(tiers).flatMap(([name, given]) => {
    const { label, providers: listed } = objectOf(given);
    if (label !== undefined && typeof label !== 'string') throw invalid(`tier label:${name}`);
    tierLabels[name] = label || name;
    const kind = TIER_KINDS[name as ProviderTier];
    return listOf(listed)
      .filter(isObject)
      .map((item) => {
        // The tier decides the kind: an entry may repeat it but not contradict it. Kind and tier
        // are spread last below, so they win over what the entry says.
        if (item.kind !== undefined && item.kind !== kind) throw invalid(`${item.id}:tier kind mismatch`);
        return { ...withCredential(item), kind, tier: name };
      });
  });
  return { ...rest, providers, tierLabels };
}

const tierOf = (kind: unknown): ProviderTier =>
  kind === 'cli' ? 'cli' : kind === 'local-http' ? 'local' : 'api';

/** "apiKeyEnv" is short for a credential of the environment. */
function withCredential(item: JsonObject): JsonObject {
  const { apiKeyEnv, apiKeyEnvFallback } = item;
  // A credential that states its type wins over the short form; then the entry is returned
  // unchanged.
  if (objectOf(item.credential).type !== undefined || !isNonEmptyText(apiKeyEnv)) return item;
  const fallback = isNonEmptyText(apiKeyEnvFallback) && { fallbackVariable: apiKeyEnvFallback };
  return { ...item, credential: { type: 'environment', variable: apiKeyEnv, ...fallback } };
}

/** An entry laid over the one that it changes: what it leaves out stays. */
export function mergedProvider(known: JsonObject | undefined, change: JsonObject): JsonObject {
  // Credentials are merged member by member: { type: 'environment', variable: 'A' } changed by {
  // variable: 'B' } keeps its type. Other members, lists such as models included, are replaced
  // whole.
  const credential =
    change.credential === undefined
      ? known?.credential
      : { ...objectOf(known?.credential), ...objectOf(change.credential) };
  return { ...known, ...change, ...(credential !== undefined && { credential }) };
}

export function mergeCatalog(base: FlatProviderFile, override: FlatProviderFile): FlatProviderFile {
  // A Map keeps the place of a key that is set again, so changed providers stay where they were
  // and new ones follow at the end. defaultAmong depends on this order.
  const byId = new Map(base.providers.map((item) => [item.id, item]));
  for (const change of override.providers) {
    if (typeof change.id !== 'string') throw invalid('override provider id');
    byId.set(change.id, mergedProvider(byId.get(change.id), change));
  }
  // Removal comes after merging, so an id that is both changed and removed is gone. If the wished
  // default was removed, another is chosen from those left.
  const removed = listOf(override.removedProviderIds);
  const providers = [...byId.values()].filter(({ id }) => !removed.includes(id));
  const wished = override.defaultProvider ?? base.defaultProvider;
  return {
    ...base,
    ...override,
    defaultProvider: removed.includes(wished) ? defaultAmong(providers) : wished,
    providers,
    tierLabels: { ...base.tierLabels, ...override.tierLabels },
  };
}

/** The first cloud provider that may be used, otherwise the first at all. */
export function defaultAmong(providers: readonly JsonObject[]): string {
  // Disabled providers don't count for the fallback either. If none is enabled, the answer is an
  // empty text.
  const enabled = providers.filter((item) => item.enabled === true);
  const chosen = enabled.find(({ kind }) => kind === 'cloud-api') ?? enabled[0];
  return typeof chosen?.id === 'string' ? chosen.id : '';
}
