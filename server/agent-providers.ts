// The agent back ends as the status routes report them.
import { type AgentProviderStatus, PLAIN_PROVIDERS } from '../local-backend/runtime/agent-bridge-status.ts';

export interface AgentProviders {
  /** From what is known already: starts no command and no search for models. */
  snapshot(): AgentProviderStatus;
  /** Looks again, for one provider or for all. */
  refresh(provider?: string): Promise<AgentProviderStatus>;
}

/** Without back ends none can be used; a server that named none would never count as ready. */
export function createAbsentAgentProviders(): AgentProviders {
  const snapshot = () => ({
    providers: Object.fromEntries(PLAIN_PROVIDERS.map((provider) => [provider, false])),
  });
  return Object.freeze({ snapshot, refresh: async () => snapshot() });
}
