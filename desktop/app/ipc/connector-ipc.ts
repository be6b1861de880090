// A connector is the server's, its key the host's: whoever removes the one means the other too.
import { CONNECTORS } from '../../../config/contracts/operations/connectors.ts';
import type { ConnectorCredentialSettings } from '../../configuration/connector-credentials.ts';
import type { IpcRegistry } from '../../runtime/desktop-runtime.ts';
import { askServer } from '../server-process/ask-server.ts';
import type { AgentBridgeRequestAuthority } from '../server-process/server-requests.ts';
import { answerOperation } from './answer-operation.ts';

export interface ConnectorIpcCollaborators {
  ipc: Pick<IpcRegistry, 'handle'>;
  requests: Pick<AgentBridgeRequestAuthority, 'invoke'>;
  connectorCredentialSettings: Pick<ConnectorCredentialSettings, 'forget'>;
}

export function registerConnectorIpc({
  ipc,
  requests,
  connectorCredentialSettings,
}: ConnectorIpcCollaborators): void {
  const { connectorRemove } = CONNECTORS;
  answerOperation(ipc, connectorRemove, async (connector) => {
    const answer = await askServer(requests, connectorRemove, connector);
    connectorCredentialSettings.forget(connector.id);
    return answer;
  });
}
