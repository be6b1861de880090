// The one way from the server to those who answer the agent: who of them can, and how a turn with one of them is planned.
// The settings are read anew at each question.
import { modelSettingsFor } from '../../../config/contracts/agents/model-settings.ts';
import type { DeclaredTool } from '../../../config/contracts/agents/run-request.ts';
import { failure } from '../../../config/contracts/failure.ts';
import type { AgentProviderStatus } from '../../runtime/agent-bridge-status.ts';
import { antigravityDriver } from '../drivers/antigravity-driver.ts';
import { chatCompletionsDriver } from '../drivers/chat-completions-driver.ts';
import { codexDriver } from '../drivers/codex-driver.ts';
import type {
  DriverCapabilities,
  ProviderDriver,
  ProviderStreamDecoder,
  ProviderTurnPlan,
  ProviderTurnResult,
} from '../drivers/provider-driver.ts';
import type { CliDiscoveryResult, CliProviderDiscovery } from './cli-discovery.ts';
import { type AgentProviderCatalog, loadProviderCatalog } from './provider-catalog.ts';
import { type AgentProviderDefinition, publicProviderDescriptor } from './provider-definition.ts';

export const DRIVERS: Readonly<Record<string, ProviderDriver>> = Object.freeze({
  'codex-jsonl': codexDriver,
  'antigravity-json': antigravityDriver,
  'openai-compatible': chatCompletionsDriver,
});

export interface TurnRequest {
  provider: string;
  prompt: string;
  conversationId?: string;
  persistent?: boolean;
  model?: string;
}

export interface ProviderAdapter {
  readonly defaultProvider: string;
  /** Before a turn: looks at the provider's program, if it is one. */
  prepare(provider: string): Promise<void>;
  /** From what is known already. */
  statusSnapshot(): AgentProviderStatus;
  /** Looks again, for one provider or for all. */
  statusAsync(scope?: { provider?: string }): Promise<AgentProviderStatus>;
  /** Under which name the conversations with a provider are kept. */
  sessionNamespace(provider: string, model?: string): string;
  planTurn(turn: TurnRequest): ProviderTurnPlan;
  parseFinal(plan: ProviderTurnPlan, output: unknown, fallbackConversationId?: string): ProviderTurnResult;
  createStreamDecoder(plan: ProviderTurnPlan, tools?: readonly DeclaredTool[]): ProviderStreamDecoder;
}

export interface ProviderAdapterOptions {
  catalog?: AgentProviderCatalog;
  getCatalog?: () => AgentProviderCatalog;
  commandAvailable?: (command: string) => Promise<boolean>;
  credentialAvailable?: (definition: AgentProviderDefinition) => boolean;
  cliDiscovery?: Pick<CliProviderDiscovery, 'discover'>;
}

const NO_CAPABILITIES: DriverCapabilities = Object.freeze({
  nativeToolCalls: false,
  inlineToolResults: false,
  reasoningStream: false,
  persistentConversation: false,
  source: 'unknown',
});

/** It becomes an argument of a program, which must not take it for a switch. */
const PROGRAM_CONVERSATION = /^[A-Za-z0-9][\w.:-]*$/;

const isProgram = ({ kind }: AgentProviderDefinition) => kind === 'cli';
const isConfigured = (item: AgentProviderDefinition) =>
  isProgram(item) || Boolean(item.baseUrl && item.model);
const commandOf = ({ command }: AgentProviderDefinition) => String(command ?? '');
const driverOf = ({ driver }: AgentProviderDefinition) =>
  Object.hasOwn(DRIVERS, driver) ? DRIVERS[driver] : undefined;

export function createProviderAdapter(options: ProviderAdapterOptions = {}): ProviderAdapter {
  const { commandAvailable = async () => false, credentialAvailable = () => true, cliDiscovery } = options;
  let catalog = options.catalog ?? loadProviderCatalog();
  const discovered = new Map<string, CliDiscoveryResult>();
  const commands = new Map<string, boolean>();
  const refreshing = new Map<string, Promise<AgentProviderStatus>>();

  const find = (id: string) => catalog.providers.find((item) => item.id === id);
  const discoveryOf = (item: AgentProviderDefinition) =>
    isProgram(item) && cliDiscovery ? discovered.get(item.id) : undefined;
  const isCommandReady = (item: AgentProviderDefinition) => commands.get(commandOf(item)) ?? false;

  function refreshCatalog(): void {
    if (!options.getCatalog) return;
    catalog = options.getCatalog();
    const used = catalog.providers.filter((item) => item.enabled && isProgram(item)).map(commandOf);
    for (const command of commands.keys()) if (!used.includes(command)) commands.delete(command);
  }

  async function look(selected: readonly AgentProviderDefinition[]): Promise<void> {
    const distinct = [...new Set(selected.map(commandOf))];
    await Promise.all(
      distinct.map(async (command) =>
        commands.set(command, await commandAvailable(command).catch(() => false)),
      ),
    );
    if (!cliDiscovery) return;
    await Promise.all(
      selected.filter(isCommandReady).map(async (item) => {
        const program = { ...item, command: commandOf(item) } as Parameters<
          CliProviderDiscovery['discover']
        >[0];
        discovered.set(item.id, await cliDiscovery.discover(program));
      }),
    );
  }

  function reasonFor(item: AgentProviderDefinition): string | undefined {
    const discovery = discoveryOf(item);
    if (!item.enabled) return 'disabled';
    if (!driverOf(item)) return 'driver-unavailable';
    if (!isConfigured(item)) return 'not-configured';
    if (!credentialAvailable(item)) return 'credential-unavailable';
    if (!isProgram(item) || (isCommandReady(item) && (!cliDiscovery || discovery?.available)))
      return undefined;
    const status = discovery?.discovery.status;
    return !status || status === 'ready' ? 'runtime-unavailable' : status;
  }

  function detailOf(item: AgentProviderDefinition) {
    const reason = reasonFor(item);
    const discovery = discoveryOf(item);
    const isUnknown = isProgram(item) && cliDiscovery && !discovery;
    const models = discovery?.models ?? (isUnknown ? [] : item.models);
    const own = !discovery || discovery.models.includes(item.model) ? item.model : discovery.defaultModel;
    const basis = { ...item, model: isUnknown ? '' : own, ...(models && { models: [...models] }) };
    const enabledModels = Array.isArray(item.enabledModels) ? item.enabledModels : [];
    return {
      ...publicProviderDescriptor(basis, reason === undefined, reason),
      ...(discovery && {
        modelLabels: discovery.modelLabels,
        modelMetadata: discovery.modelMetadata,
        discovery: discovery.discovery,
        credentialConfigured: discovery.credentialConfigured,
        enabledModels: enabledModels.filter((model) => discovery.models.includes(model)),
      }),
      capabilities: driverOf(item)?.capabilities(item) ?? NO_CAPABILITIES,
    };
  }

  function buildStatus(): AgentProviderStatus {
    const details = catalog.providers.map(detailOf);
    return {
      defaultProvider: catalog.defaultProvider,
      providers: Object.fromEntries(details.map(({ id, available }) => [id, available])),
      models: Object.fromEntries(details.filter(({ model }) => model).map(({ id, model }) => [id, model])),
      providerDetails: Object.fromEntries(details.map((detail) => [detail.id, detail])),
    };
  }

  async function refresh(provider: string): Promise<AgentProviderStatus> {
    refreshCatalog();
    const isMeant = (item: AgentProviderDefinition) => provider === '' || item.id === provider;
    await look(
      catalog.providers.filter((item) => item.enabled && isProgram(item) && driverOf(item) && isMeant(item)),
    );
    // What the settings have turned off meanwhile stays off.
    refreshCatalog();
    return buildStatus();
  }

  function resolve(provider: string, requestedModel = '') {
    refreshCatalog();
    const item = find(provider);
    if (!item?.enabled) throw failure('AGENT_PROVIDER_UNSUPPORTED');
    const driver = driverOf(item);
    if (!driver) throw new Error(`AGENT_PROVIDER_DRIVER_UNAVAILABLE:${item.driver}`);
    if (isProgram(item) && !isCommandReady(item))
      throw new Error(`AGENT_PROVIDER_UNAVAILABLE:${commandOf(item)}`);
    if (!isConfigured(item)) throw failure('AGENT_PROVIDER_NOT_CONFIGURED');
    if (!credentialAvailable(item)) throw failure('AGENT_PROVIDER_CREDENTIAL_UNAVAILABLE');
    const model = chosenModel(item, requestedModel.trim());
    const settings = isProgram(item) ? {} : modelSettingsFor(item, model);
    return { driver, definition: { ...item, ...settings, model } as AgentProviderDefinition };
  }

  function chosenModel(item: AgentProviderDefinition, requested: string): string {
    const discovery = discoveryOf(item);
    if (isProgram(item) && cliDiscovery && !discovery?.available) {
      throw failure('AGENT_PROVIDER_CLI_DISCOVERY_REQUIRED');
    }
    const offered = discovery?.models ?? (item.models?.length ? item.models : [item.model]);
    const enabled = Array.isArray(item.enabledModels) ? item.enabledModels : undefined;
    const allowed = enabled ? offered.filter((model) => enabled.includes(model)) : discovery ? [] : offered;
    if (requested && !allowed.includes(requested)) throw failure('AGENT_PROVIDER_MODEL_UNAVAILABLE');
    const model = requested || (allowed.includes(item.model) ? item.model : (allowed[0] ?? ''));
    // A program that nobody has asked for its models runs its own.
    const hasOwn = isProgram(item) && !cliDiscovery && !enabled;
    if (!model && !hasOwn) throw failure('AGENT_PROVIDER_MODEL_NOT_ENABLED');
    return model;
  }

  /** A turn that was planned before a change of the settings still ends. */
  function driverOfPlan({ provider }: ProviderTurnPlan): ProviderDriver {
    const item = find(provider);
    const driver = item && driverOf(item);
    if (!driver) throw failure('AGENT_PROVIDER_DRIVER_UNAVAILABLE');
    return driver;
  }

  return Object.freeze({
    get defaultProvider() {
      return catalog.defaultProvider;
    },
    async prepare(provider: string) {
      refreshCatalog();
      const item = find(provider);
      if (item?.enabled && isProgram(item)) await look([item]);
    },
    statusSnapshot() {
      refreshCatalog();
      return buildStatus();
    },
    statusAsync({ provider = '' } = {}) {
      const running = refreshing.get(provider);
      if (running) return running;
      const started = refresh(provider).finally(() => refreshing.delete(provider));
      refreshing.set(provider, started);
      return started;
    },
    sessionNamespace(provider: string, model?: string) {
      const { definition } = resolve(provider, model);
      return isProgram(definition) ? `${definition.id}@${definition.model}` : definition.id;
    },
    planTurn({ provider, prompt, conversationId, persistent, model }: TurnRequest) {
      const { driver, definition } = resolve(provider, model);
      if (conversationId && isProgram(definition) && !PROGRAM_CONVERSATION.test(conversationId)) {
        throw failure('AGENT_CONVERSATION_ID_INVALID');
      }
      return driver.buildPlan(definition, prompt, conversationId, { persistent });
    },
    parseFinal: (plan: ProviderTurnPlan, output: unknown, fallback?: string) =>
      driverOfPlan(plan).parseFinal(plan, output, fallback),
    createStreamDecoder: (plan: ProviderTurnPlan, tools?: readonly DeclaredTool[]) =>
      driverOfPlan(plan).createStreamDecoder(plan, tools),
  });
}
