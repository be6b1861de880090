// The agent back ends as the status routes report them.

import { commandAvailableAsync } from '../local-backend/agents/providers/cli-command.ts';
import { cliProviderDiscovery } from '../local-backend/agents/providers/cli-discovery.ts';
import {
  createProviderAdapter,
  type ProviderAdapter,
} from '../local-backend/agents/providers/provider-adapter.ts';
import { loadProviderCatalogIsolated } from '../local-backend/agents/providers/provider-catalog.ts';
import { credentialAvailable } from '../local-backend/agents/providers/provider-credentials.ts';
import type { AgentProviderStatus } from '../local-backend/runtime/agent-bridge-status.ts';

export interface AgentProviders {
  readonly adapter: ProviderAdapter;
  /** From what is known already: starts no command and no search for models. */
  snapshot(): AgentProviderStatus;
  /** Looks again, for one provider or for all. */
  refresh(provider?: string): Promise<AgentProviderStatus>;
}

export function createAgentProviders(projectRoot: string): AgentProviders {
  let configurationError: string | undefined;
  const getCatalog = () => {
    const loaded = loadProviderCatalogIsolated({ projectRoot });
    configurationError = loaded.configurationError;
    return loaded.catalog;
  };
  const adapter = createProviderAdapter({
    catalog: getCatalog(),
    getCatalog,
    commandAvailable: commandAvailableAsync,
    credentialAvailable: (definition) => credentialAvailable(definition),
    cliDiscovery: cliProviderDiscovery,
  });
  const withError = (status: AgentProviderStatus) => ({
    ...status,
    ...(configurationError && { configurationError }),
  });
  return Object.freeze({
    adapter,
    snapshot: () => withError(adapter.statusSnapshot()),
    refresh: async (provider?: string) => withError(await adapter.statusAsync({ provider })),
  });
}
