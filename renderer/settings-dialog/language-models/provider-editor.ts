// One language model service while it is added or changed. Each of its models keeps settings of its own.
import {
  type AgentProviderPublic,
  PROVIDER_FIELDS,
  PROVIDER_MODEL_FIELDS,
} from '../../../config/contracts/agents/agent-providers.ts';
import {
  type AgentModelSettings,
  DEFAULT_CONTEXT_LENGTH,
  DEFAULT_MAX_OUTPUT_TOKENS,
  DEFAULT_REASONING_EFFORTS,
  uniqueTexts,
} from '../../../config/contracts/agents/model-settings.ts';
import { failure } from '../../../config/contracts/failure.ts';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  parsedJson,
  pick,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { withScheme } from '../../../config/contracts/values/with-scheme.ts';
import languageModelServices from '../../../config/language-model-services.json' with { type: 'json' };

/** An emptied number field has no value. */
export type ModelForm = Omit<AgentModelSettings, 'contextLength' | 'maxOutputTokens'> & {
  contextLength?: number;
  maxOutputTokens?: number;
};

export interface ProviderEditor {
  /** None for a new one. */
  editingProviderId?: string;
  editingProviderKind: 'cloud-api' | 'local-http';
  credentialConfigured: boolean;
  /** As typed since the editor opened; a stored one is never read. */
  cloudApiKey: string;
  cloudModelDisplayName: string;
  cloudBaseUrl: string;
  cloudLlmModel: string;
  /** Of the current model. */
  settings: ModelForm;
  /** Of the models that were current before. */
  modelSettings: Record<string, ModelForm>;
  providerModels: string[];
  providerEnabledModels: string[];
  /** What the last test has found out about them. */
  providerModelMetadata: Record<string, JsonObject>;
  fallbackReasoningEfforts: readonly string[];
  /** The whole provider as text, in place of the form. */
  json?: string;
}

interface KnownService {
  readonly label: string;
  readonly baseUrl: string;
  /** What it is asked for by whoever hasn't chosen: the first one that it has. */
  readonly usualModels: readonly string[];
}

/** Nobody knows such an address by heart, or what the models are called. */
export const KNOWN_SERVICES: readonly KnownService[] = languageModelServices.services;

export const knownService = ({ cloudBaseUrl }: ProviderEditor): KnownService | undefined =>
  KNOWN_SERVICES.find(({ baseUrl }) => baseUrl === cloudBaseUrl);

/**
 * Whose address nobody has to see before he hands over his key: that of a known service, and no other one under its name.
 * `first` is what stood there when the form opened, so that the field stays where it is while somebody writes in it.
 */
export function hasUsualAddress(
  { editingProviderKind, cloudModelDisplayName: name }: ProviderEditor,
  first: string,
): boolean {
  if (editingProviderKind === 'local-http') return false;
  const service = KNOWN_SERVICES.find(({ label }) => label === name);
  return first === '' ? name === '' || service !== undefined : service?.baseUrl === first;
}

/** The model that nobody has to choose; empty where he has to. */
export function usualModel(editor: ProviderEditor, listed: readonly string[]): string {
  if (listed.length === 1) return listed[0]!;
  return knownService(editor)?.usualModels.find((model) => listed.includes(model)) ?? '';
}

/** A known service brings its address along, unless its user has written one himself. */
export function withServiceName(editor: ProviderEditor, name: string): ProviderEditor {
  const service = KNOWN_SERVICES.find(({ label }) => label === name);
  const isFree = editor.cloudBaseUrl.trim() === '' || knownService(editor) !== undefined;
  return {
    ...editor,
    cloudModelDisplayName: name,
    ...(service && isFree && { cloudBaseUrl: service.baseUrl }),
  };
}

const PAYLOAD_KEYS: readonly string[] = [...PROVIDER_FIELDS, 'apiKey', 'makeDefault', 'clearCredential'];

export function newProvider(
  editingProviderKind: ProviderEditor['editingProviderKind'],
  fallbackReasoningEfforts: readonly string[],
): ProviderEditor {
  return {
    editingProviderKind,
    credentialConfigured: false,
    cloudApiKey: '',
    cloudModelDisplayName: '',
    cloudBaseUrl: '',
    cloudLlmModel: '',
    settings: modelForm({}, {}, fallbackReasoningEfforts),
    modelSettings: {},
    providerModels: [],
    providerEnabledModels: [],
    providerModelMetadata: {},
    fallbackReasoningEfforts,
  };
}

export function editorFor(
  provider: AgentProviderPublic,
  fallbackReasoningEfforts: readonly string[],
): ProviderEditor {
  const { id, kind, label, baseUrl = '', model, credentialConfigured, modelSettings = {} } = provider;
  const single = model ? [model] : [];
  return {
    ...newProvider(kind === 'local-http' ? kind : 'cloud-api', fallbackReasoningEfforts),
    editingProviderId: id,
    credentialConfigured,
    cloudModelDisplayName: label,
    cloudBaseUrl: baseUrl,
    cloudLlmModel: model,
    settings: modelForm(objectOf(modelSettings[model] ?? provider), {}, fallbackReasoningEfforts),
    modelSettings,
    providerModels: provider.models.length > 0 ? provider.models : single,
    providerEnabledModels: provider.enabledModels ?? single,
  };
}

/** What is stored comes first, then what the service has reported, then the usual. */
function modelForm(stored: JsonObject, reported: JsonObject, fallback: readonly string[]): ModelForm {
  const listed = listOf(reported.reasoningEfforts) as string[];
  const known = listOf(stored.reasoningEfforts) as string[];
  const usual = fallback.length > 0 ? fallback : DEFAULT_REASONING_EFFORTS;
  const reasoningEfforts = [known, listed, usual].find((efforts) => efforts.length > 0)!;
  const context = Number(reported.contextLength) || DEFAULT_CONTEXT_LENGTH;
  const own = stored as Partial<ModelForm>;
  return {
    contextLength: own.contextLength ?? context,
    maxOutputTokens:
      own.maxOutputTokens ??
      (Number(reported.maxOutputTokens) || Math.min(DEFAULT_MAX_OUTPUT_TOKENS, context)),
    reasoningEfforts: [...reasoningEfforts],
    reasoningEffort: own.reasoningEffort ?? reasoningEfforts[0] ?? 'medium',
    reasoningEffortsSource: own.reasoningEffortsSource ?? (listed.length > 0 ? 'server' : 'fallback'),
    thinkingEnabled: own.thinkingEnabled ?? true,
    imageInputEnabled: own.imageInputEnabled ?? true,
  };
}

/** Makes a model the current one; the one before it keeps what was set for it. */
export function selectProviderModel(editor: ProviderEditor, wished: string): ProviderEditor {
  const model = wished.trim();
  const { cloudLlmModel: previous, settings, providerModelMetadata } = editor;
  if (model === previous) return editor;
  const modelSettings = previous ? { ...editor.modelSettings, [previous]: settings } : editor.modelSettings;
  const stored = Object.hasOwn(modelSettings, model) ? modelSettings[model] : {};
  const isNew = model !== '' && !editor.providerModels.includes(model);
  return {
    ...editor,
    cloudLlmModel: model,
    settings: modelForm(
      objectOf(stored),
      objectOf(providerModelMetadata[model]),
      editor.fallbackReasoningEfforts,
    ),
    modelSettings,
    ...(isNew && { providerModels: [...editor.providerModels, model] }),
    // A service without any model in the menu of the agent would be of no use.
    ...((isNew || (model && editor.providerEnabledModels.length === 0)) && {
      providerEnabledModels: [...editor.providerEnabledModels, model],
    }),
  };
}

export const toggled = (list: readonly string[], member: string): string[] =>
  list.includes(member) ? list.filter((each) => each !== member) : [...list, member];

/** What the connection test has answered. */
export interface FoundModels {
  models: string[];
  modelMetadata: Record<string, JsonObject>;
  reasoningEfforts: string[];
  reasoningEffortsSource: AgentModelSettings['reasoningEffortsSource'];
}

export function withFoundModels(editor: ProviderEditor, found: FoundModels): ProviderEditor {
  const { cloudLlmModel: model, providerEnabledModels, settings } = editor;
  const stillListed = providerEnabledModels.filter((each) => found.models.includes(each));
  const current = found.models.includes(model) ? [model] : [];
  const { contextLength, maxOutputTokens } = objectOf(found.modelMetadata[model]) as Partial<ModelForm>;
  const { reasoningEfforts, reasoningEffortsSource } = found;
  const isOffered = reasoningEfforts.includes(settings.reasoningEffort);
  return {
    ...editor,
    providerModels: found.models,
    providerEnabledModels: stillListed.length > 0 ? stillListed : current,
    providerModelMetadata: found.modelMetadata,
    settings: {
      ...settings,
      ...(contextLength && { contextLength }),
      ...(maxOutputTokens && { maxOutputTokens }),
      reasoningEfforts,
      reasoningEffortsSource,
      reasoningEffort: isOffered ? settings.reasoningEffort : (reasoningEfforts[0] ?? 'medium'),
    },
  };
}

export const addressOf = ({ cloudBaseUrl, editingProviderKind }: ProviderEditor): string =>
  withScheme(cloudBaseUrl, editingProviderKind === 'local-http' ? 'http' : 'https');

/** The provider as it is saved. The typed key only goes along where it is asked for. */
export function cloudProviderSavePayload(editor: ProviderEditor): JsonObject {
  const { cloudLlmModel: model, settings } = editor;
  return {
    ...(editor.editingProviderId && { id: editor.editingProviderId }),
    kind: editor.editingProviderKind,
    label: editor.cloudModelDisplayName,
    baseUrl: addressOf(editor),
    ...(editor.cloudApiKey && { apiKey: editor.cloudApiKey }),
    model,
    models: editor.providerModels,
    enabledModels: editor.providerEnabledModels,
    ...settings,
    modelSettings: { ...editor.modelSettings, ...(model && { [model]: settings }) },
  };
}

/**
 * As its text begins. A key is never put on the screen, and what is set for the current model stands there once: a second time
 * it would go before what somebody changes.
 */
function writtenProvider(editor: ProviderEditor): JsonObject {
  const payload = cloudProviderSavePayload({ ...editor, cloudApiKey: '' });
  const { [editor.cloudLlmModel]: _, ...modelSettings } = objectOf(payload.modelSettings);
  return { ...payload, modelSettings };
}

export const providerJson = (editor: ProviderEditor): string =>
  JSON.stringify(writtenProvider(editor), null, 2);

/** What the text leaves out is as in the form. */
export function readProviderJson(text: string, editor: ProviderEditor): JsonObject {
  const parsed = parsedJson(text);
  if (parsed === undefined) throw failure('provider_json_malformed');
  if (!isObject(parsed)) throw failure('provider_json_no_object');
  if (Object.keys(parsed).some((key) => !PAYLOAD_KEYS.includes(key))) {
    throw failure('provider_json_unknown_field');
  }
  const written: JsonObject = { ...writtenProvider(editor), ...parsed };
  const { cloudLlmModel: former, settings } = editor;
  if (!former || written.model === former) return written;
  // What stands beside the model is said of another one now.
  return { ...written, modelSettings: { [former]: settings, ...objectOf(written.modelSettings) } };
}

/** The form in place of the text, with all that was written there. */
export function withProviderJson({ json = '', ...editor }: ProviderEditor): ProviderEditor {
  const written = readProviderJson(json, editor);
  const model = textOf(written.model);
  const modelSettings = objectOf(written.modelSettings);
  const own = Object.hasOwn(modelSettings, model) ? objectOf(modelSettings[model]) : {};
  return {
    ...editor,
    cloudApiKey: textOf(written.apiKey) || editor.cloudApiKey,
    cloudModelDisplayName: textOf(written.label),
    cloudBaseUrl: textOf(written.baseUrl),
    cloudLlmModel: model,
    settings: modelForm(
      { ...pick(written, PROVIDER_MODEL_FIELDS), ...own },
      {},
      editor.fallbackReasoningEfforts,
    ),
    modelSettings: modelSettings as Record<string, ModelForm>,
    providerModels: uniqueTexts(written.models),
    providerEnabledModels: uniqueTexts(written.enabledModels),
  };
}
