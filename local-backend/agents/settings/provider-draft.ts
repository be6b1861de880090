// A provider as a person fills it in, checked before it is stored or tried.
import {
  type AgentModelSettings,
  DEFAULT_CONTEXT_LENGTH,
  DEFAULT_MAX_OUTPUT_TOKENS,
  effortsSource,
  normalizeModelSettings,
  requireReasoningEfforts,
  uniqueTexts,
} from '../../../config/contracts/agents/model-settings.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { type JsonObject, objectOf, textOf } from '../../../config/contracts/json-values.ts';
import { isLoopbackHost } from '../../../config/contracts/values/loopback-url.ts';
import { MAX_MODEL_LENGTH, MAX_MODELS, PROVIDER_ID } from '../providers/provider-definition.ts';

export interface ProviderDraft {
  id: string;
  kind: 'cloud-api' | 'local-http';
  label: string;
  baseUrl: string;
  host: string;
  model: string;
  models: string[];
  enabledModels: string[];
  settings: AgentModelSettings;
  modelSettings: Record<string, AgentModelSettings>;
}

const MAX_LABEL = 100;

/** Plain http and a host of this machine only for a local provider, as the catalogue has it. */
export function endpointOf(value: unknown, kind: ProviderDraft['kind']): { baseUrl: string; host: string } {
  const baseUrl = textOf(value).trim().replace(/\/+$/, '');
  const url = URL.parse(baseUrl);
  // A query or fragment would swallow the path that is joined on later, and a user or password
  // would put a secret into the address. URL.parse gives null for text that is no address, hence
  // the first test.
  const isAllowed =
    url !== null &&
    (kind === 'local-http'
      ? isLoopbackHost(url.hostname) && ['http:', 'https:'].includes(url.protocol)
      : url.protocol === 'https:') &&
    !url.username &&
    !url.password &&
    !url.search &&
    !url.hash;
  if (!isAllowed) throw failure('AGENT_PROVIDER_BASE_URL_INVALID');
  return { baseUrl, host: url.hostname };
}

/** Of a provider that is new: by its label, and by none that is there. */
export function newProviderId(label: string, kind: ProviderDraft['kind'], known: readonly unknown[]): string {
  // NFKD splits an accented letter into the letter and its mark, and the mark falls to the
  // pattern: "Café Pro!" becomes "cafe-pro-", and with its end trimmed "cafe-pro".
  const words = label
    .toLowerCase()
    .normalize('NFKD')
    .replaceAll(/[^a-z0-9]+/g, '-');
  // A label without Latin letters or digits leaves nothing, so its stem is "provider".
  const stem = words.replaceAll(/^-+|-+$/g, '').slice(0, 40) || 'provider';
  const id = `${kind === 'local-http' ? 'local' : 'cloud'}-${stem}`;
  // If "cloud-cafe-pro" is taken, "cloud-cafe-pro-2" is tried next, and so on until one is free.
  for (let number = 1; ; number += 1) {
    const next = number === 1 ? id : `${id}-${number}`;
    if (!known.includes(next)) return next;
  }
}

export function requireDraft(
  payload: JsonObject,
  { fallback, knownIds }: { fallback: readonly string[]; knownIds: readonly unknown[] },
): ProviderDraft {
  // Any other value counts as a cloud provider, which then needs https.
  const kind = payload.kind === 'local-http' ? 'local-http' : 'cloud-api';
  const endpoint = endpointOf(payload.baseUrl, kind);
  const model = textOf(payload.model).trim();
  const listed = uniqueTexts(payload.models).filter(({ length }) => length <= MAX_MODEL_LENGTH);
  const models = listed.slice(0, MAX_MODELS);
  // The chosen model goes to the front if the payload didn't list it or the cut above dropped it.
  // An empty one is refused further down.
  if (model && !models.includes(model)) models.unshift(model);
  const label = textOf(payload.label).trim() || '云端模型';
  const id = textOf(payload.id).trim() || newProviderId(label, kind, knownIds);
  if (!PROVIDER_ID.test(id)) throw failure('AGENT_PROVIDER_ID_INVALID');
  if (!model || model.length > MAX_MODEL_LENGTH || label.length > MAX_LABEL) {
    throw failure('AGENT_PROVIDER_MODEL_INVALID');
  }
  const efforts = requireReasoningEfforts(payload.reasoningEfforts, fallback);
  const wished = textOf(payload.reasoningEffort).trim();
  // Zero, missing or unreadable counts fall to the defaults through `||`. An effort that isn't in
  // the list gives way to the first one, and the two switches are on unless they are literally
  // false.
  const settings = normalizeModelSettings({
    contextLength: Number(payload.contextLength) || DEFAULT_CONTEXT_LENGTH,
    maxOutputTokens: Number(payload.maxOutputTokens) || DEFAULT_MAX_OUTPUT_TOKENS,
    reasoningEfforts: efforts,
    reasoningEffort: efforts.includes(wished) ? wished : efforts[0],
    reasoningEffortsSource: effortsSource(payload.reasoningEffortsSource),
    thinkingEnabled: payload.thinkingEnabled !== false,
    imageInputEnabled: payload.imageInputEnabled !== false,
  });
  const own = objectOf(payload.modelSettings);
  // Object.hasOwn keeps a model with a name like "constructor" from picking up an inherited
  // property. Each call gets its own copy of the provider's settings.
  const settingsOf = (name: string) =>
    normalizeModelSettings(Object.hasOwn(own, name) ? own[name] : {}, { ...settings });
  // Without a list of enabled models the chosen one alone is enabled, while an empty list stays
  // empty. Names outside `models` are dropped.
  return {
    id,
    kind,
    label,
    model,
    models,
    settings,
    ...endpoint,
    enabledModels: Array.isArray(payload.enabledModels)
      ? uniqueTexts(payload.enabledModels).filter((name) => models.includes(name))
      : [model],
    modelSettings: Object.fromEntries(models.map((name) => [name, settingsOf(name)])),
  };
}
