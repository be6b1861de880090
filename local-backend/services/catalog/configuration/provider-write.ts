// The list of language model providers, changed one provider after another. Their keys stay where they are.
import { PROVIDER_FIELDS } from '../../../../config/contracts/agents/agent-providers.ts';
import { failure, failureOf, finding } from '../../../../config/contracts/failure.ts';
import {
  equalJson,
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  pick,
  textOf,
} from '../../../../config/contracts/json-values.ts';

export interface PublicProvider extends JsonObject {
  id: string;
  kind?: string;
  credentialConfigured?: boolean;
}

/** Who keeps the providers and their keys. */
export interface ProviderSettings {
  publicState(): Promise<ProviderState> | ProviderState;
  save(provider: JsonObject): Promise<unknown> | unknown;
  remove(id: string): Promise<unknown> | unknown;
}

export interface ProviderState {
  defaultProvider: string;
  providers: readonly PublicProvider[];
}

/**
 * The fields of a cli provider that a list of changes may alter. Any other difference makes the
 * whole write fail.
 */
const CLI_EDITABLE = ['enabled', 'model', 'enabledModels', 'reasoningEffort'];

/** What may be edited of a provider; never its key. */
export const providerRecord = (record: PublicProvider): JsonObject & { id: string } => ({
  ...pick(record, record.kind === 'cli' ? [...PROVIDER_FIELDS, 'enabled'] : PROVIDER_FIELDS),
  id: record.id,
});

export const providersValue = ({ defaultProvider, providers }: ProviderState): ProviderState => ({
  defaultProvider,
  providers: providers.map(providerRecord),
});

const hostOf = (address: unknown) => URL.parse(textOf(address))?.host ?? '';

/** Or a page that an agent has read could have a stored key sent wherever it likes. */
function refuseMovedKeys(before: ProviderState, next: ProviderState, hasKey: (id: string) => boolean): void {
  for (const { id, baseUrl } of next.providers) {
    const known = before.providers.find((provider) => provider.id === id);
    // A new provider, or one without a stored key, may point anywhere, since there is no key to
    // send.
    if (known && hasKey(id) && hostOf(known.baseUrl) !== hostOf(baseUrl)) {
      throw failure('CONFIGURATION_AGENT_VALUE_PROTECTED');
    }
  }
}

const unsupported = (fault: string) =>
  failure('AGENT_PROVIDER_CHANGE_UNSUPPORTED', { reason: finding(fault) });

/** Programs that speak for a model are found on this machine: a list of changes neither adds nor rewires them. */
export function assertSupportedChanges(before: ProviderState, next: ProviderState): void {
  // Switching the default is allowed towards a cloud-api provider. A default of another kind may
  // stay as long as it isn't changed.
  const chosen = next.providers.find(({ id }) => id === next.defaultProvider);
  if (before.defaultProvider !== next.defaultProvider && chosen?.kind !== 'cloud-api') {
    throw unsupported('default_provider_not_cloud');
  }
  for (const provider of next.providers) {
    // The kind on either side is enough for the strict check, so turning cli into local-http is
    // caught as well as the reverse: the kind isn't among the editable fields and counts as a
    // difference.
    const known = before.providers.find(({ id }) => id === provider.id);
    // Nor does one become something else.
    if (provider.kind !== 'cli' && known?.kind !== 'cli') continue;
    if (!known) throw unsupported('program_provider_added');
    // The parameter is spread into a new object, so the deletions don't touch the records being
    // compared.
    const fixed = ({ ...record }: JsonObject) => {
      for (const name of CLI_EDITABLE) delete record[name];
      return record;
    };
    if (!equalJson(fixed(known), fixed(provider))) throw unsupported('program_provider_setting_fixed');
    // A provider without a chosen model passes; a chosen one must be among the enabled.
    if (provider.model && !listOf(provider.enabledModels).includes(provider.model)) {
      throw unsupported('program_provider_model_disabled');
    }
  }
}

/**
 * All checks come before the first save, because saves that went through aren't undone when a
 * later one fails.
 */
export async function providerWrite(
  settings: ProviderSettings,
  given: unknown,
  currentValue: unknown,
): Promise<{ ok: true; appliedCount: number }> {
  const before = currentValue as ProviderState;
  const next = requireProviders(given);
  assertSupportedChanges(before, next);
  // Whether a key is stored is asked of the settings and not of the edited value, which the caller
  // could have shaped.
  const { providers: known } = await settings.publicState();
  refuseMovedKeys(before, next, (id) => known.some((each) => each.id === id && each.credentialConfigured));
  const isNewDefault = next.defaultProvider !== before.defaultProvider;
  let appliedCount = 0;
  try {
    for (const provider of next.providers) {
      const known = before.providers.find(({ id }) => id === provider.id);
      const isDefault = provider.id === next.defaultProvider;
      // An unchanged provider is skipped, unless it has just become the default: that choice
      // travels with its save.
      if (equalJson(known, provider) && !(isDefault && isNewDefault)) continue;
      const saved = objectOf(await settings.save({ ...provider, makeDefault: isDefault }));
      // A refusal given as an answer is thrown, so that it leaves through the same catch and
      // carries the count.
      if (saved.ok === false) {
        throw saved.error ? failure(failureOf(saved).code) : failure('CONFIGURATION_PROVIDER_SAVE_REJECTED');
      }
      appliedCount += 1;
    }
    // Removals follow the saves, so a new default is in place before the old one goes. From a and
    // b with default a to b alone with default b: b is saved, then a removed, and the count is 2.
    for (const { id } of before.providers) {
      if (next.providers.some((provider) => provider.id === id)) continue;
      await settings.remove(id);
      appliedCount += 1;
    }
  } catch (error) {
    const { code, values } = failureOf(error);
    // The code stays that of the cause. The count tells the service whether part of the change
    // took hold before the failure.
    throw failure(code, { ...values, appliedCount }, { cause: error });
  }
  return { ok: true, appliedCount };
}

/**
 * The default has to be one of the listed providers, which also refuses an empty list.
 */
function requireProviders(value: unknown): ProviderState {
  const { defaultProvider, providers } = objectOf(value);
  const isValid =
    Array.isArray(providers) &&
    providers.every(isObject) &&
    providers.some(({ id }) => id === defaultProvider);
  if (!isValid) throw failure('CONFIGURATION_DEFAULT_PROVIDER_INVALID');
  return value as ProviderState;
}
