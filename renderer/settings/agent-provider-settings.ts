/*
 * Shares requests for provider settings that are still running and forgets each once it settles,
 * so nothing is cached beyond that. Announcing a catalog change drops the running ones first, so
 * listeners that read again start a new request.
 */
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { tellModelCatalogChanged } from './model-catalog-event.ts';

/**
 * Keyed by `discoverCli`, as the two kinds of request are not interchangeable.
 */
type Requests = Map<boolean, Promise<unknown>>;

/** One request for the provider settings, however many ask at once. */
export function createProviderSettingsReader(backendOf: () => LocalBackend = getLocalBackend) {
  const inFlight = new WeakMap<LocalBackend, Requests>();
  return Object.freeze({
    async readSharedAgentProviderSettings(discoverCli = true): Promise<unknown> {
      const backend = backendOf();
      if (!backend.offers('agentProviderSettings')) return undefined;
      const requests: Requests = inFlight.get(backend) ?? new Map();
      inFlight.set(backend, requests);
      let request = requests.get(discoverCli);
      if (!request) {
        const own: Promise<unknown> = Promise.resolve(
          discoverCli ? backend.agentProviderSettings() : backend.agentProviderSettings({ discoverCli }),
        ).finally(() => {
          // Runs after failure as well, so a rejected request isn't handed to later callers.
          if (requests.get(discoverCli) === own) requests.delete(discoverCli);
        });
        request = own;
        requests.set(discoverCli, own);
      }
      // Each caller gets its own copy and can't change what the others received.
      return structuredClone(await request);
    },

    /** Pickers and voice lists load again, and none of them gets an answer asked for earlier. */
    announceModelCatalogChanged(): void {
      inFlight.delete(backendOf());
      tellModelCatalogChanged();
    },
  });
}

export const { readSharedAgentProviderSettings, announceModelCatalogChanged } =
  createProviderSettingsReader();
