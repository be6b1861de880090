// The channels of the user's language models. A key comes in here and goes no further than the system's keyring and the
// environment of the server.
import { failureOf } from '../../../config/contracts/failure.ts';
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { ApplicationMemoryService } from '../../../local-backend/agents/memory/application-memory.ts';
import type { AgentProviderSettings } from '../../../local-backend/agents/settings/agent-provider-settings.ts';
import type { MediaProviderSettings } from '../../media/providers/provider-settings.ts';
import type { IpcRegistry } from '../../runtime/desktop-runtime.ts';
import type { AgentBridgeRefreshAuthority } from '../server-process/server-refresh.ts';

export interface AgentProviderIpcCollaborators {
  ipc: Pick<IpcRegistry, 'handle'>;
  agentProviderSettings: AgentProviderSettings;
  agentBridgeRefresh: Pick<AgentBridgeRefreshAuthority, 'schedule'>;
  memory: Pick<ApplicationMemoryService, 'read'>;
  /** Of the services that make media. */
  mediaProviderSettings: Pick<MediaProviderSettings, 'keyFor'>;
}

export function registerDesktopProviderIpc(collaborators: AgentProviderIpcCollaborators): void {
  const { ipc, agentProviderSettings: settings, agentBridgeRefresh, memory } = collaborators;
  /** Whoever gave the key of a service for pictures isn't asked for it again. */
  const withKnownKey = (given: unknown): JsonObject => {
    const payload = objectOf(given);
    const { id = payload.providerId, baseUrl, apiKey, kind, clearCredential } = payload;
    if (apiKey || id || kind !== 'cloud-api' || clearCredential) return payload;
    const known = collaborators.mediaProviderSettings.keyFor(baseUrl);
    return known ? { ...payload, apiKey: known } : payload;
  };
  /** The server knows the keys from its start. Where it can't start anew, its next call tries again: what is saved stays so. */
  const renewServer = () =>
    agentBridgeRefresh.schedule().catch((error) => {
      console.error('[desktop] the server did not start anew:', failureOf(error).code);
    });
  ipc.handle(CHANNELS.agentProviderSettings, (_sender, options) => settings.read(objectOf(options)));
  ipc.handle(CHANNELS.saveAgentProviderSettings, async (_sender, payload) => {
    const saved = settings.save(withKnownKey(payload));
    if (saved.restartRequired) await renewServer();
    return { ...saved, restartRequired: false };
  });
  ipc.handle(CHANNELS.removeAgentProviderSettings, async (_sender, payload) => {
    const state = settings.remove(objectOf(payload).providerId);
    await renewServer();
    return state;
  });
  ipc.handle(CHANNELS.probeAgentProvider, (_sender, payload) => settings.probe(withKnownKey(payload)));
  ipc.handle(CHANNELS.probeAgentProviderModel, (_sender, payload) =>
    settings.probeModel(withKnownKey(payload)),
  );
  ipc.handle(CHANNELS.agentUserMemoryGet, () => memory.read());
}
