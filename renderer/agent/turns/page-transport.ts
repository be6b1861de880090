// The way of this page to the server's agent routes, and the project's record of what went over it.

import { bridgeFetch } from '../../backend/bridge-session.ts';
import { getLocalBackend } from '../../backend/local-backend.ts';
import { forget } from '../../backend/stored-text.ts';
import { registerExitGuard } from '../../persistence/persistence-registry.ts';
import { createProviderRequestLedger } from '../journal/provider-request-ledger.ts';
import { type AgentTransport, createAgentTransport, type TransportHost } from './agent-transport.ts';

export const pageLedger = createProviderRequestLedger(() => getLocalBackend());

// Earlier versions copied the project's records here: they filled the room for settings, and outlived what was deleted.
for (const key of ['quillion:agent-provider-requests', 'quillion:agent-actions']) forget(key);

async function holdServer(): Promise<() => void> {
  const { offers, runtimeEnsure, runtimeRelease } = getLocalBackend();
  // The desktop of a phone holds it.
  if (!offers('runtimeEnsure', 'runtimeRelease')) return () => {};
  await runtimeEnsure({ kind: 'agent-bridge' });
  return () => void runtimeRelease({ kind: 'agent-bridge' }).catch(() => {});
}

export const createPageTransport = (
  catalogProblem: TransportHost['catalogProblem'] = async () => undefined,
): AgentTransport =>
  createAgentTransport({
    fetch: bridgeFetch,
    holdServer,
    guardExit: registerExitGuard,
    ledger: pageLedger,
    catalogProblem,
  });
