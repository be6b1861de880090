// Who may answer, as the chat offers it: each model of each language service that can be used.
import { isObject, listOf, objectOf, textOf } from '../../config/contracts/json-values.ts';
import type { ChosenProvider } from '../agent/turns/agent-transport.ts';
import { readSharedAgentProviderSettings } from '../settings/agent-provider-settings.ts';
import { readApplicationSettings } from '../settings/stored-settings.ts';
import { resolveAgentModel, shortenModelLabel } from './agent-models.ts';

export interface OfferedModel extends ChosenProvider {
  readonly label: string;
  readonly kind: string;
  /** Its service stands in where none was chosen. */
  readonly isDefault: boolean;
}

export function offeredModels(settings: unknown): OfferedModel[] {
  const { defaultProvider } = objectOf(settings);
  const providers = listOf(objectOf(settings).providers).filter(isObject);
  return providers
    .filter(({ enabled }) => enabled !== false)
    .flatMap((provider) => {
      // What a program offers is known once the user has chosen from it.
      const isProgram = provider.kind === 'cli';
      const own = listOf(provider.enabledModels).length > 0 ? provider.enabledModels : provider.models;
      const listed = isProgram ? provider.enabledModels : [provider.model, ...listOf(own)];
      const models = [...new Set(listOf(listed).map(textOf))].filter(Boolean);
      const isReady = isProgram || provider.kind === 'local-http' || provider.credentialConfigured === true;
      return isReady
        ? models.map((model) => ({
            provider: textOf(provider.id),
            model,
            label: `${provider.label} · ${model}`,
            kind: textOf(provider.kind),
            isDefault: provider.id === defaultProvider,
          }))
        : [];
    });
}

export function nameOfProvider(offered: readonly OfferedModel[], provider: string): string | undefined {
  const known = offered.find((each) => each.provider === provider);
  return known && shortenModelLabel(known).provider;
}

/** Who answers in this installation; nobody where no service is ready. */
export async function readChosenProvider(): Promise<OfferedModel | undefined> {
  const settings = await readSharedAgentProviderSettings(false).catch(() => undefined);
  const { agentProvider: provider, cloudLlmModel: model } = readApplicationSettings({});
  return chosenModel(offeredModels(settings), { ...(provider && { provider }), ...(model && { model }) });
}

/** What was chosen last, as long as it is there; otherwise one of the usual service, of whichever kind. */
export function chosenModel(
  offered: readonly OfferedModel[],
  { provider, model }: Partial<ChosenProvider>,
): OfferedModel | undefined {
  const { providerId = offered[0]?.provider } = resolveAgentModel({
    models: offered.map(({ provider: id, kind }) => ({ id, kind })),
    explicitId: provider,
    configuredDefaultId: offered.find(({ isDefault }) => isDefault)?.provider,
    requireApiTier: false,
  });
  const own = offered.filter((each) => each.provider === providerId);
  return own.find((each) => each.model === model) ?? own[0];
}
