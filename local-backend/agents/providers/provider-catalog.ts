// The list of those who may answer the agent. It is read anew at every call, so that a change of the settings counts at once.
import { join, resolve } from 'node:path';
import { isReasoningEffortList } from '../../../config/contracts/agents/model-settings.ts';
import { type JsonObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { type AgentProviderDefinition, requireProvider } from './provider-definition.ts';
import {
  type FlatProviderFile,
  flattenCatalog,
  mergeCatalog,
  mergedProvider,
  readProviderFile,
  rejectEmbeddedSecrets,
} from './provider-files.ts';

export interface AgentProviderCatalog {
  readonly schemaVersion: number;
  readonly defaultProvider: string;
  readonly configPath: string;
  readonly overridePath: string;
  readonly tierLabels?: Readonly<Record<string, string>>;
  readonly providers: readonly AgentProviderDefinition[];
}

export interface IsolatedProviderCatalog {
  readonly catalog: AgentProviderCatalog;
  readonly configurationError?: 'AGENT_PROVIDER_CONFIG_PARTIAL' | 'AGENT_PROVIDER_CONFIG_INVALID';
}

export interface ProviderCatalogOptions {
  configPath?: string;
  projectRoot?: string;
  overridePath?: string;
}

export const DEFAULT_CONFIG_PATH = join(
  import.meta.dirname,
  '..',
  '..',
  '..',
  'config',
  'agent-providers.json',
);
const OVERRIDE_FILE = 'agent-providers.local.json';

const invalid = (detail: string) => new Error(`AGENT_PROVIDER_CONFIG_INVALID:${detail}`);
const EMPTY: FlatProviderFile = { providers: [], tierLabels: {} };

function placesOf({ configPath, projectRoot, overridePath }: ProviderCatalogOptions) {
  const { QUILLION_PROVIDER_CONFIG, QUILLION_PROVIDER_OVERRIDE } = process.env;
  const usual = join(projectRoot ?? process.cwd(), '.quillion', OVERRIDE_FILE);
  return {
    configPath: resolve(configPath ?? (QUILLION_PROVIDER_CONFIG || DEFAULT_CONFIG_PATH)),
    overridePath: resolve(overridePath ?? (QUILLION_PROVIDER_OVERRIDE || usual)),
  };
}

/** Every provider of both files is sound, or nothing is answered. */
export function loadProviderCatalog(options: ProviderCatalogOptions = {}): AgentProviderCatalog {
  const places = placesOf(options);
  const base = readProviderFile(places.configPath)!;
  const override = readProviderFile(places.overridePath, { optional: true });
  for (const file of [base, override]) rejectEmbeddedSecrets(file);
  refuseRepeats(base, 'base');
  if (override) refuseRepeats(override, 'override');
  return checkedCatalog(
    mergeCatalog(flattenCatalog(base), override ? flattenCatalog(override) : EMPTY),
    places,
  );
}

export function checkedCatalog(
  merged: FlatProviderFile,
  places: { configPath: string; overridePath: string },
): AgentProviderCatalog {
  const { schemaVersion, tierLabels } = merged;
  if (schemaVersion !== 1 && schemaVersion !== 2) throw invalid('schemaVersion');
  const { reasoningEfforts } = objectOf(merged.defaults);
  if (reasoningEfforts !== undefined && !isReasoningEffortList(reasoningEfforts)) {
    throw invalid('defaults.reasoningEfforts');
  }
  const providers = merged.providers.map(requireProvider);
  const chosen = providers.find(({ id }) => id === merged.defaultProvider);
  if (!chosen?.enabled) throw invalid('defaultProvider');
  const hasApi = providers.some(({ enabled, tier }) => enabled && tier === 'api');
  const mayBeOther = listOf(merged.removedProviderIds).length > 0 && !hasApi;
  if (chosen.tier !== 'api' && !mayBeOther) throw invalid('defaultProvider-tier');
  return Object.freeze({
    schemaVersion,
    defaultProvider: chosen.id,
    ...places,
    tierLabels: Object.freeze(tierLabels),
    providers: Object.freeze(providers),
  });
}

function refuseRepeats(file: JsonObject, name: string): void {
  const ids = listOf(file.providers).map((item) => objectOf(item).id);
  if (new Set(ids).size !== ids.length) throw invalid(`duplicate provider id:${name}`);
}

/** One wrong entry costs that provider, not the agent. */
export function loadProviderCatalogIsolated(options: ProviderCatalogOptions = {}): IsolatedProviderCatalog {
  try {
    return Object.freeze({ catalog: loadProviderCatalog(options) });
  } catch {
    const catalog = salvaged(options);
    return Object.freeze({
      catalog: catalog ?? PLACEHOLDER,
      configurationError: catalog ? 'AGENT_PROVIDER_CONFIG_PARTIAL' : 'AGENT_PROVIDER_CONFIG_INVALID',
    } as const);
  }
}

function salvaged(options: ProviderCatalogOptions): AgentProviderCatalog | undefined {
  const places = placesOf(options);
  const kept = new Map<string, AgentProviderDefinition>();
  const keep = (item: JsonObject, trail: string) => {
    try {
      rejectEmbeddedSecrets(item, `${trail}.${textOf(item.id) || 'unknown'}`);
      const known = trail === 'override' ? kept.get(textOf(item.id)) : undefined;
      const provider = requireProvider(mergedProvider(known, item));
      kept.set(provider.id, provider);
    } catch {
      // The others still count.
    }
  };
  let wished: unknown;
  try {
    const base = flattenCatalog(readProviderFile(places.configPath)!);
    for (const item of base.providers) keep(item, 'base');
    wished = base.defaultProvider;
    const override = readable(places.overridePath);
    if (override?.schemaVersion === 1 || override?.schemaVersion === 2) {
      const flat = flattenCatalog(override);
      wished = flat.defaultProvider || wished;
      for (const item of flat.providers) keep(item, 'override');
    }
    for (const id of listOf(override?.removedProviderIds)) kept.delete(String(id));
  } catch {
    return undefined;
  }
  const providers = [...kept.values()];
  const enabled = providers.filter((item) => item.enabled);
  const chosen = enabled.find(({ id }) => id === wished) ?? enabled[0];
  return chosen && Object.freeze({ schemaVersion: 1, defaultProvider: chosen.id, ...places, providers });
}

function readable(path: string): JsonObject | undefined {
  try {
    return readProviderFile(path, { optional: true });
  } catch {
    return undefined;
  }
}

/** Stands where nothing can be read, so that there is something to show. It never runs. */
const PLACEHOLDER: AgentProviderCatalog = Object.freeze({
  schemaVersion: 1,
  defaultProvider: 'configuration-error',
  configPath: '',
  overridePath: '',
  providers: [
    {
      id: 'configuration-error',
      label: 'Agent 配置不可用',
      kind: 'local-http',
      driver: 'openai-compatible',
      enabled: false,
      baseUrl: '',
      model: '',
      credential: { type: 'none' },
    } as unknown as AgentProviderDefinition,
  ],
});
