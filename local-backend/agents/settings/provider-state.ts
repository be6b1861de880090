// What the settings show of the providers: everything but their keys.
import type { AgentProviderPublic, ProviderKind } from '../../../config/contracts/agents/agent-providers.ts';
import {
  DEFAULT_CONTEXT_LENGTH,
  DEFAULT_MAX_OUTPUT_TOKENS,
  modelSettingsFor,
  requireReasoningEfforts,
  uniqueTexts,
} from '../../../config/contracts/agents/model-settings.ts';
import { isText, type JsonObject, listOf, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import type { CliDiscoveryResult } from '../providers/cli-discovery.ts';

export interface StateContext {
  fallback: readonly string[];
  isBuiltIn(id: unknown): boolean;
}

/**
 * A CLI provider is shown whatever its driver; the two HTTP kinds need the one driver named here.
 */
export const isShown = ({ kind, driver }: JsonObject): boolean =>
  kind === 'cli' || ((kind === 'cloud-api' || kind === 'local-http') && driver === 'openai-compatible');

export function httpEntry(
  item: JsonObject,
  { fallback, isBuiltIn, hasKey }: StateContext & { hasKey: boolean },
): AgentProviderPublic {
  const model = textOf(item.model);
  const listed = uniqueTexts(item.models);
  // The stored list comes first, then the single model; with neither, the list is empty.
  const models = listed.length ? listed : model ? [model] : [];
  // The efforts are settled once on a copy, so that the settings of each model and of the provider
  // itself start from the same list.
  const provider = { ...item, reasoningEfforts: requireReasoningEfforts(item.reasoningEfforts, fallback) };
  // The settings of the chosen model are spread into the top level, beside those kept per model.
  // Of the key, only whether there is one goes in.
  return {
    id: textOf(item.id),
    label: textOf(item.label),
    baseUrl: textOf(item.baseUrl),
    model,
    models,
    enabledModels: Array.isArray(item.enabledModels)
      ? uniqueTexts(item.enabledModels).filter((name) => models.includes(name))
      : model
        ? [model]
        : [],
    modelSettings: Object.fromEntries(models.map((name) => [name, modelSettingsFor(provider, name)])),
    tier: textOf(item.tier) || (item.kind === 'local-http' ? 'local' : 'api'),
    kind: item.kind as ProviderKind,
    enabled: item.enabled === true,
    ...modelSettingsFor(provider, model),
    credentialConfigured: hasKey,
    builtIn: isBuiltIn(item.id),
  };
}

export function cliEntry(
  item: JsonObject,
  {
    fallback,
    discovered,
    configuredOnly,
  }: StateContext & { discovered: CliDiscoveryResult | undefined; configuredOnly: boolean },
): AgentProviderPublic {
  const storedModel = textOf(item.model);
  // With `configuredOnly` the models come from the settings, the chosen one included; otherwise
  // there are none until discovery has run.
  const own = configuredOnly ? uniqueTexts([...listOf(item.models), storedModel]) : [];
  // `??` lets a discovered list win even when it is empty.
  const models = discovered?.models ?? own;
  // A stored model that isn't in the list gives way: with "a" stored, "b" and "c" discovered and
  // "b" as their default, the result is "b". Without a discovery it is empty.
  const model = models.includes(storedModel) ? storedModel : (discovered?.defaultModel ?? '');
  // The optional chaining covers the index as well, so this gives an empty list when nothing was
  // discovered.
  const known = listOf(objectOf(discovered?.modelMetadata[model]).reasoningEfforts).filter(isText);
  const stored = requireReasoningEfforts(item.reasoningEfforts, fallback);
  // Efforts that discovery reports for the model win over the stored ones, and
  // `reasoningEffortsSource` below tells which were used.
  const reasoningEfforts = known.length ? known : stored;
  const effort = textOf(item.reasoningEffort);
  // With `configuredOnly` the field `available` is left out rather than set to false, so that not
  // having looked isn't taken for absence. A stored effort that the list lacks gives way to the
  // first one.
  return {
    id: textOf(item.id),
    label: textOf(item.label),
    kind: 'cli',
    tier: 'cli',
    driver: textOf(item.driver),
    model,
    models,
    enabledModels: uniqueTexts(item.enabledModels).filter((name) => models.includes(name)),
    modelLabels: discovered?.modelLabels ?? {},
    modelMetadata: discovered?.modelMetadata ?? {},
    enabled: item.enabled === true,
    ...(!configuredOnly && { available: discovered?.available ?? false }),
    credentialConfigured: discovered?.credentialConfigured ?? false,
    builtIn: true,
    reasoningEfforts,
    reasoningEffort: reasoningEfforts.includes(effort) ? effort : reasoningEfforts[0]!,
    reasoningEffortsSource: known.length ? 'server' : 'fallback',
    contextLength: Number(item.contextLength) || DEFAULT_CONTEXT_LENGTH,
    maxOutputTokens: Number(item.maxOutputTokens) || DEFAULT_MAX_OUTPUT_TOKENS,
    thinkingEnabled: item.thinkingEnabled !== false,
    discovery: discovered?.discovery ?? { source: 'cli', status: 'not-checked' },
  };
}
