// What people see of the language models they can use: everything but the keys.
import type { JsonObject } from '../json-values.ts';
import type { AgentModelSettings } from './model-settings.ts';

/** What is set for one of its models, and for the chosen one beside it. */
export const PROVIDER_MODEL_FIELDS = [
  'contextLength',
  'maxOutputTokens',
  'reasoningEfforts',
  'reasoningEffort',
  'reasoningEffortsSource',
  'thinkingEnabled',
  'imageInputEnabled',
] as const;
/** What a person may set of a provider, but for its key. */
export const PROVIDER_FIELDS = [
  'id',
  'kind',
  'label',
  'baseUrl',
  'model',
  'models',
  'enabledModels',
  ...PROVIDER_MODEL_FIELDS,
  'modelSettings',
] as const;

export type ProviderKind = 'cli' | 'cloud-api' | 'local-http';

export interface AgentProviderPublic extends Partial<AgentModelSettings> {
  id: string;
  label: string;
  kind: ProviderKind;
  tier: string;
  model: string;
  models: string[];
  enabledModels: string[];
  enabled: boolean;
  credentialConfigured: boolean;
  /** Shipped, so that removing it only hides it. */
  builtIn: boolean;
  reasoningEfforts: string[];
  reasoningEffort: string;
  baseUrl?: string;
  modelSettings?: Record<string, AgentModelSettings>;
  driver?: string;
  available?: boolean;
  modelLabels?: Record<string, string>;
  modelMetadata?: Record<string, JsonObject>;
  /** Where the models of a command-line tool come from, and what kept it from naming them. */
  discovery?: JsonObject;
  [member: string]: unknown;
}
