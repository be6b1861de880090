// The user's language models: endpoints with their keys, tools of this machine, and which of them answers the agent.
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { AgentProviderPublic } from '../../../config/contracts/agents/agent-providers.ts';
import {
  isReasoningEffort,
  requireReasoningEfforts,
  uniqueTexts,
} from '../../../config/contracts/agents/model-settings.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  equalJson,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { changeTogether, undoCutChange } from '../../files/change-together.ts';
import { writeSettingsFile } from '../../files/settings-file.ts';
import {
  type CliDiscoveryResult,
  type CliProvider,
  type CliProviderDiscovery,
  cliProviderDiscovery,
} from '../providers/cli-discovery.ts';
import { authorizationHeaders, type CredentialHolder } from '../providers/provider-credentials.ts';
import { requireProvider } from '../providers/provider-definition.ts';
import { defaultAmong } from '../providers/provider-files.ts';
import {
  type EffectiveProviders,
  fallbackEfforts,
  findProvider,
  readEffective,
  readShipped,
} from './effective-providers.ts';
import {
  extractModelMetadata,
  extractReasoningEfforts,
  type ListedModelFacts,
  listEndpointModels,
  type ProbedEndpoint,
  tryEndpointModel,
} from './endpoint-probe.ts';
import { inTiers, readOverride, storedProvider, withoutProvider, withProvider } from './override-file.ts';
import { type ProviderDraft, requireDraft } from './provider-draft.ts';
import { createProviderKeys, originOf, providerVariable, type SecureStorage } from './provider-keys.ts';
import { cliEntry, httpEntry, isShown } from './provider-state.ts';

export interface AgentProviderSettingsOptions {
  /** Of the application, or of the server. */
  userDataPath: string;
  secureStorage?: SecureStorage;
  /** For the probes: it honours the proxy of the system. */
  fetchImpl?: typeof fetch;
  cliDiscovery?: CliProviderDiscovery;
  overridePath?: string;
  bundledConfigPath?: string;
}

export interface AgentProviderSettingsState {
  providers: AgentProviderPublic[];
  defaultProvider: string;
  tierLabels: Record<string, string>;
  fallbackReasoningEfforts: string[];
  /** Where the keys come from. */
  storage: 'system-keyring' | 'environment';
  restartRequired: boolean;
  provider: AgentProviderPublic | null;
  credentialConfigured: boolean;
}

export interface AgentProviderProbeResult {
  ok: true;
  providerId: string;
  models: string[];
  modelMetadata: Record<string, ListedModelFacts | JsonObject>;
  modelPresent: boolean;
  modelCount: number | null;
  reasoningEfforts: string[];
  reasoningEffortsSource: 'server' | 'fallback';
  probe: 'cli-models' | 'models' | 'chat-completions' | 'responses';
  modelLabels?: Record<string, string>;
  discovery?: CliDiscoveryResult['discovery'];
}

export type AgentProviderSettings = ReturnType<typeof createAgentProviderSettings>;

const MAX_KEY_LENGTH = 16_384;
const CLI_DRIVERS: readonly unknown[] = ['codex-jsonl', 'antigravity-json'];
const NO_MODEL = '__model_discovery__';
const REFUSED_STATUSES = [401, 403, 429];

export function createAgentProviderSettings(options: AgentProviderSettingsOptions) {
  const { fetchImpl = fetch, cliDiscovery = cliProviderDiscovery, bundledConfigPath = '' } = options;
  const folder = join(resolve(options.userDataPath), 'agent');
  const places = {
    overridePath: resolve(options.overridePath ?? join(folder, 'agent-providers.local.json')),
    bundledConfigPath: bundledConfigPath && resolve(bundledConfigPath),
  };
  const keys = createProviderKeys(join(folder, 'provider-credentials.json'), options.secureStorage);
  const files = [places.overridePath, keys.file] as const;
  undoCutChange(files);
  const discovered = new Map<string, CliDiscoveryResult>();

  const shippedAs = (id: unknown) => findProvider(readShipped(places), id);
  const isSamePlace = (one: JsonObject, other: { baseUrl?: unknown }) =>
    originOf(one.baseUrl) === originOf(other.baseUrl);

  /** Where it was shipped with: what the system knows as its key is for that place. */
  function isAtHome(item: JsonObject): boolean {
    const shipped = shippedAs(item.id);
    return !shipped || isSamePlace(shipped, item);
  }
  const keyOf = (item: JsonObject) => keys.find(item, isAtHome(item));

  function hasKey(item: JsonObject): boolean {
    try {
      return keyOf(item) !== '';
    } catch {
      return false;
    }
  }

  function publicState({ configuredOnly = false } = {}): AgentProviderSettingsState {
    const effective = readEffective(places);
    const fallback = fallbackEfforts(effective);
    const shipped = readShipped(places);
    const isBuiltIn = (id: unknown) => findProvider(shipped, id) !== undefined;
    const shown = effective.providers.filter(isShown);
    const providers = shown.map((item) => {
      if (item.kind !== 'cli') return httpEntry(item, { fallback, isBuiltIn, hasKey: hasKey(item) });
      const known = configuredOnly ? undefined : discovered.get(textOf(item.id));
      return cliEntry(item, { fallback, isBuiltIn, discovered: known, configuredOnly });
    });
    const provider = providers.find(({ id }) => id === effective.defaultProvider) ?? providers[0] ?? null;
    const isFromEnvironment =
      keys.storedIds().length === 0 && providers.some((entry) => entry.credentialConfigured);
    return {
      providers,
      defaultProvider: effective.defaultProvider,
      tierLabels: effective.tierLabels,
      fallbackReasoningEfforts: fallback,
      storage: isFromEnvironment ? 'environment' : 'system-keyring',
      restartRequired: false,
      provider,
      credentialConfigured: provider?.credentialConfigured ?? false,
    };
  }

  async function discover(item: JsonObject, force: boolean): Promise<CliDiscoveryResult> {
    const result = await cliDiscovery.discover(item as unknown as CliProvider, { force });
    discovered.set(textOf(item.id), result);
    return result;
  }

  async function publicStateAsync({ force = false } = {}): Promise<AgentProviderSettingsState> {
    const tools = readEffective(places).providers.filter(({ kind }) => kind === 'cli');
    await Promise.all(tools.map((item) => discover(item, force)));
    return publicState();
  }

  const answer = (selectedProviderId: string, restartRequired: boolean) => ({
    ...publicState(),
    selectedProviderId,
    restartRequired,
  });

  function save(payload: JsonObject) {
    const effective = readEffective(places);
    const known = findProvider(effective, textOf(payload.id).trim());
    if (payload.kind === 'cli' || known?.kind === 'cli') return saveCli(payload, known, effective);
    const knownIds = effective.providers.map(({ id }) => id);
    const draft = withEnabledDefault(
      requireDraft(payload, { fallback: fallbackEfforts(effective), knownIds }),
    );
    const key = textOf(payload.apiKey).trim();
    if (key.length > MAX_KEY_LENGTH) throw failure('AGENT_PROVIDER_CREDENTIAL_INVALID');
    const clears = payload.clearCredential === true;
    if (key && !clears) keys.requireStorage();
    const previous = findProvider(effective, draft.id);
    // A key belongs to the place that it was entered for.
    const moves = previous !== undefined && !isSamePlace(previous, draft);
    const staysKnown = previous !== undefined && !moves && hasKey(previous);
    const shipped = shippedAs(draft.id);
    const isElsewhere =
      previous && !moves
        ? objectOf(previous.credential).isElsewhere === true
        : !(shipped && isSamePlace(shipped, draft));
    const entry = httpProvider(draft, previous, {
      hasKey: !clears && (key !== '' || staysKnown),
      isElsewhere,
    });
    const tier = draft.kind === 'local-http' ? 'local' : 'api';
    requireProvider({ ...entry, tier });

    const file = inTiers(readOverride(places.overridePath, effective));
    const keepsDefault = payload.makeDefault === false || draft.kind === 'local-http';
    // The process forgets a key last: that can't be taken back.
    changeTogether(files, () => {
      writeSettingsFile(places.overridePath, {
        ...withProvider(file, tier, entry),
        schemaVersion: 2,
        removedProviderIds: listOf(file.removedProviderIds).filter((id) => id !== draft.id),
        defaults: { ...effective.defaults, reasoningEfforts: fallbackEfforts(effective) },
        defaultProvider: keepsDefault ? (file.defaultProvider ?? effective.defaultProvider) : draft.id,
      });
      if (clears || (!key && moves)) keys.forget(previous ?? entry);
      else if (key) keys.store(draft, key);
    });
    return answer(draft.id, true);
  }

  function saveCli(payload: JsonObject, known: JsonObject | undefined, effective: EffectiveProviders) {
    if (known?.kind !== 'cli' || !CLI_DRIVERS.includes(known.driver)) {
      throw failure('AGENT_PROVIDER_CLI_UNSUPPORTED');
    }
    const id = textOf(known.id);
    const enabledModels = uniqueTexts(payload.enabledModels);
    const offer = discovered.get(id);
    if (enabledModels.some((name) => !offer?.available || !offer.models.includes(name))) {
      throw failure('AGENT_PROVIDER_CLI_MODEL_UNAVAILABLE');
    }
    const wished = textOf(payload.model);
    const effort = payload.reasoningEffort ?? known.reasoningEffort;
    if (effort !== undefined && !isReasoningEffort(effort)) throw failure('AGENT_PROVIDER_REASONING_INVALID');
    const efforts = effort && requireReasoningEfforts([...uniqueTexts(known.reasoningEfforts), effort], []);
    const entry = {
      id,
      kind: 'cli',
      enabled: payload.enabled === undefined ? known.enabled === true : payload.enabled === true,
      model: enabledModels.includes(wished) ? wished : (enabledModels[0] ?? ''),
      models: enabledModels,
      enabledModels,
      ...(effort && { reasoningEffort: effort, reasoningEfforts: efforts }),
    };
    const file = readOverride(places.overridePath, effective);
    // Choosing what is chosen already must not restart the server.
    if (equalJson(storedProvider(file, 'cli', id), entry)) return answer(id, false);
    writeSettingsFile(places.overridePath, withProvider(file, 'cli', entry));
    return answer(id, true);
  }

  function remove(providerId: unknown): AgentProviderSettingsState {
    const id = String(providerId ?? '');
    const effective = readEffective(places);
    const known = findProvider(effective, id);
    if (!known) return publicState();
    if (known.kind === 'cli') throw failure('AGENT_PROVIDER_BUILTIN_CANNOT_DELETE');
    const file = readOverride(places.overridePath, effective);
    const rest = effective.providers.filter((item) => item !== known);
    changeTogether(files, () => {
      writeSettingsFile(places.overridePath, {
        ...withoutProvider(file, id),
        defaultProvider: effective.defaultProvider === id ? defaultAmong(rest) : effective.defaultProvider,
        removedProviderIds: [...new Set([...listOf(file.removedProviderIds), id])],
      });
      keys.forget(known);
    });
    return publicState();
  }

  /** What the server is started with: it reads the same file, and each key under a variable of its own. */
  function runtimeEnvironment(): Record<string, string> {
    const environment: Record<string, string> = { QUILLION_PROVIDER_OVERRIDE: places.overridePath };
    for (const item of readEffective(places).providers) {
      const { type, variable } = objectOf(item.credential);
      if (type !== 'environment') continue;
      const name = textOf(variable) || providerVariable(textOf(item.id));
      try {
        const key = keyOf(item);
        if (key || !isAtHome(item)) environment[name] = key;
      } catch {
        // An older key of that name must not take its place.
        environment[name] = '';
      }
    }
    return environment;
  }

  /** What a probe asks, and with which key: a stored one only goes where it was entered for. */
  function endpointFor(
    target: { baseUrl: string; kind: unknown },
    saved: JsonObject | undefined,
    payload: JsonObject,
  ): ProbedEndpoint {
    const known = saved && isSamePlace(saved, target) ? saved : undefined;
    const key = textOf(payload.apiKey).trim() || (known ? keyOf(known) : '');
    if (!key && target.kind !== 'local-http') throw failure('AGENT_PROVIDER_CREDENTIAL_UNAVAILABLE');
    const holder: CredentialHolder = known ?? {};
    const plain = { ...holder, credential: { type: 'none' as const } };
    const headers = authorizationHeaders(plain, {}, crypto.randomUUID(), key);
    return { baseUrl: target.baseUrl, headers, send: fetchImpl };
  }

  function chosen(payload: JsonObject, isDraft: boolean, model: string) {
    const state = publicState();
    const id = textOf(payload.providerId) || state.defaultProvider;
    const target = isDraft
      ? requireDraft(
          { ...payload, id: textOf(payload.providerId) || 'cloud-probe', model },
          { fallback: state.fallbackReasoningEfforts, knownIds: [] },
        )
      : state.providers.find((entry) => entry.id === id);
    if (!target) throw failure('AGENT_PROVIDER_NOT_CONFIGURED');
    const { kind, baseUrl = '' } = target;
    const efforts =
      'settings' in target ? (target as ProviderDraft).settings.reasoningEfforts : target.reasoningEfforts;
    const saved = findProvider(readEffective(places), target.id);
    return { id: target.id, model: target.model, efforts: efforts ?? [], place: { kind, baseUrl }, saved };
  }

  const toolNamed = (id: unknown) => {
    const item = id ? findProvider(readEffective(places), id) : undefined;
    return item?.kind === 'cli' ? item : undefined;
  };

  async function probe(payload: JsonObject = {}): Promise<AgentProviderProbeResult> {
    const tool = toolNamed(payload.providerId ?? payload.id);
    if (tool) return probeTool(tool, payload);
    const isDraft = ['baseUrl', 'model', 'apiKey'].some((name) => Boolean(payload[name]));
    const asked = textOf(payload.model).trim();
    const target = chosen(payload, isDraft, asked || NO_MODEL);
    const model = isDraft ? asked : target.model;
    const endpoint = endpointFor(target.place, target.saved, payload);
    const list = await listEndpointModels(endpoint);
    const found = { ok: true as const, providerId: target.id };
    if (!list) {
      const answered = await tryEndpointModel(endpoint, model);
      return {
        ...found,
        models: [model],
        modelMetadata: {},
        modelPresent: true,
        modelCount: null,
        reasoningEfforts: target.efforts,
        reasoningEffortsSource: 'fallback',
        probe: answered,
      };
    }
    const models = listOf(list.data)
      .map((row) => textOf(objectOf(row).id))
      .filter(Boolean);
    const efforts = extractReasoningEfforts(list, model);
    return {
      ...found,
      models,
      modelMetadata: extractModelMetadata(list),
      modelPresent: models.includes(model),
      modelCount: models.length,
      reasoningEfforts: efforts.length ? efforts : target.efforts,
      reasoningEffortsSource: efforts.length ? 'server' : 'fallback',
      probe: 'models',
    };
  }

  async function probeTool(tool: JsonObject, payload: JsonObject): Promise<AgentProviderProbeResult> {
    const result = await discover(tool, true);
    const { available, models, modelLabels, modelMetadata, discovery } = result;
    if (!available) throw failure(`AGENT_PROVIDER_CLI_UNAVAILABLE:${discovery.status}`);
    const model = textOf(payload.model) || textOf(tool.model) || result.defaultModel;
    const efforts = uniqueTexts(objectOf(modelMetadata[model]).reasoningEfforts);
    return {
      ok: true,
      providerId: textOf(tool.id),
      models,
      modelLabels,
      modelMetadata,
      discovery,
      modelPresent: models.includes(model),
      modelCount: models.length,
      reasoningEfforts: efforts.length ? efforts : fallbackEfforts(readShipped(places)),
      reasoningEffortsSource: efforts.length ? 'server' : 'fallback',
      probe: 'cli-models',
    };
  }

  async function probeModel(payload: JsonObject = {}) {
    const model = textOf(payload.model).trim();
    const tool = toolNamed(payload.providerId);
    if (tool) {
      const { available, models, discovery } = await discover(tool, true);
      if (!available || !models.includes(model)) throw failure('AGENT_PROVIDER_MODEL_UNAVAILABLE');
      return { ok: true, providerId: textOf(tool.id), model, protocol: 'cli-model-list', discovery };
    }
    const target = chosen(payload, Boolean(payload.baseUrl), model);
    if (!model) throw failure('AGENT_PROVIDER_MODEL_INVALID');
    const endpoint = endpointFor(target.place, target.saved, payload);
    const protocol = await tryEndpointModel(endpoint, model, REFUSED_STATUSES);
    return { ok: true, providerId: target.id, model, protocol };
  }

  return Object.freeze({
    ...places,
    credentialPath: keys.file,
    publicState,
    publicStateAsync,
    /** With what the tools of this machine offer now, unless that is not wanted. */
    async read({ discoverCli, fromPhone }: { discoverCli?: unknown; fromPhone?: boolean } = {}) {
      const isKnown = discoverCli === false || discoverCli === '0';
      const state = isKnown ? publicState({ configuredOnly: true }) : await publicStateAsync();
      return fromPhone ? withoutAddresses(state) : state;
    },
    save,
    remove,
    runtimeEnvironment,
    probe,
    probeModel,
  });
}

/** With some services the address is the key, and what a phone is told can be read by others. */
const withoutAddresses = <State>(state: State): State =>
  JSON.parse(JSON.stringify(state, (name, value) => (name === 'baseUrl' ? undefined : value)));

/** The shipped list, where it is shipped. */
export const shippedProviderFile = (configRoot: string): string => {
  const file = join(configRoot, 'agent-providers.json');
  return existsSync(file) ? file : '';
};

/** Whoever switches off the default model chooses another one by that. */
function withEnabledDefault(draft: ProviderDraft): ProviderDraft {
  const [first] = draft.enabledModels;
  return !first || draft.enabledModels.includes(draft.model) ? draft : { ...draft, model: first };
}

function httpProvider(
  draft: ProviderDraft,
  previous: JsonObject | undefined,
  { hasKey, isElsewhere }: { hasKey: boolean; isElsewhere: boolean },
): JsonObject {
  const { id, kind, label, baseUrl, host, model, models, enabledModels, modelSettings, settings } = draft;
  const { credential, headers, proxyUrl, apiKeyHeader, apiKeyScheme } = previous ?? {};
  const variable = textOf(objectOf(credential).variable) || providerVariable(id);
  const needsKey = kind === 'cloud-api' || hasKey;
  return {
    id,
    label,
    kind,
    driver: 'openai-compatible',
    enabled: true,
    baseUrl,
    allowedHosts: [host],
    model,
    models,
    enabledModels,
    modelSettings,
    ...(modelSettings[model] ?? settings),
    credential: needsKey
      ? { ...objectOf(credential), type: 'environment', variable, isElsewhere }
      : { type: 'none' },
    ...(isObject(headers) && { headers }),
    ...(typeof proxyUrl === 'string' && { proxyUrl }),
    ...(needsKey && {
      apiKeyHeader: textOf(apiKeyHeader) || 'Authorization',
      apiKeyScheme: typeof apiKeyScheme === 'string' ? apiKeyScheme : 'Bearer',
      apiKeyEnv: variable,
    }),
  };
}
