// The channels of the user's language models. A key comes in here and goes no further than the system's keyring and the
// environment of the server.
import { failureOf } from '../../../config/contracts/failure.ts';
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import type { ApplicationMemoryService } from '../../../local-backend/agents/memory/application-memory.ts';
import type { AgentProviderSettings } from '../../../local-backend/agents/settings/agent-provider-settings.ts';
import type { IpcRegistry } from '../../runtime/desktop-runtime.ts';
import type { AgentBridgeRefreshAuthority } from '../server-process/server-refresh.ts';

export interface AgentProviderIpcCollaborators {
  ipc: Pick<IpcRegistry, 'handle'>;
  agentProviderSettings: AgentProviderSettings;
  agentBridgeRefresh: Pick<AgentBridgeRefreshAuthority, 'schedule'>;
  memory: Pick<ApplicationMemoryService, 'read'>;
}

export function registerDesktopProviderIpc(collaborators: AgentProviderIpcCollaborators): void {
  const { ipc, agentProviderSettings: settings, agentBridgeRefresh, memory } = collaborators;
  /** The server knows the keys from its start. Where it can't start anew, its next call tries again: what is saved stays so. */
  const renewServer = () =>
    agentBridgeRefresh.schedule().catch((error) => {
      console.error('[desktop] the server did not start anew:', failureOf(error).code);
    });
  ipc.handle(CHANNELS.agentProviderSettings, (_sender, options) => settings.read(objectOf(options)));
  ipc.handle(CHANNELS.saveAgentProviderSettings, async (_sender, payload) => {
    const saved = settings.save(objectOf(payload));
    if (saved.restartRequired) await renewServer();
    return { ...saved, restartRequired: false };
  });
  ipc.handle(CHANNELS.removeAgentProviderSettings, async (_sender, payload) => {
    const state = settings.remove(objectOf(payload).providerId);
    await renewServer();
    return state;
  });
  ipc.handle(CHANNELS.probeAgentProvider, (_sender, payload) => settings.probe(objectOf(payload)));
  ipc.handle(CHANNELS.probeAgentProviderModel, (_sender, payload) => settings.probeModel(objectOf(payload)));
  ipc.handle(CHANNELS.agentUserMemoryGet, () => memory.read());
}
