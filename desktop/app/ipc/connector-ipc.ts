// A connector is the server's, its key the host's: whoever removes the one means the other too.
import { setTimeout as sleep } from 'node:timers/promises';
import { failure } from '../../../config/contracts/failure.ts';
import { textOf } from '../../../config/contracts/json-values.ts';
import { CONNECTORS } from '../../../config/contracts/operations/connectors.ts';
import type { ConnectorCredentialSettings } from '../../configuration/connector-credentials.ts';
import type { DesktopConfigurationResources } from '../../configuration/desktop-resources.ts';
import type { IpcRegistry } from '../../runtime/desktop-runtime.ts';
import { askServer } from '../server-process/ask-server.ts';
import type { AgentBridgeRefreshAuthority } from '../server-process/server-refresh.ts';
import type { AgentBridgeRequestAuthority } from '../server-process/server-requests.ts';
import { answerOperation } from './answer-operation.ts';

export interface ConnectorIpcCollaborators {
  ipc: Pick<IpcRegistry, 'handle'>;
  requests: Pick<AgentBridgeRequestAuthority, 'invoke'>;
  connectorCredentialSettings: Pick<ConnectorCredentialSettings, 'forget'>;
  resources: Pick<DesktopConfigurationResources, 'read' | 'update'>;
  agentBridgeRefresh: Pick<AgentBridgeRefreshAuthority, 'refreshWhenIdle'>;
}

const KEYS = 'mcp-credentials';
/**
 * With 40 looks and a pause of 250 ms after each that finds the refresh pending, a caller waits
 * about 10 seconds, plus the time that the looks themselves take.
 */
const LOOK_MS = 250;
const MOST_LOOKS = 40;

export function registerConnectorIpc({
  ipc,
  requests,
  connectorCredentialSettings,
  resources,
  agentBridgeRefresh,
}: ConnectorIpcCollaborators): void {
  const { connectorRemove, connectorSaveKey } = CONNECTORS;
  answerOperation(ipc, connectorRemove, async (connector) => {
    // The server goes first: if it refuses, the call rejects here and the key stays with the
    // connector that is still there.
    const answer = await askServer(requests, connectorRemove, connector);
    connectorCredentialSettings.forget(connector.id);
    return answer;
  });
  answerOperation(ipc, connectorSaveKey, async ({ id, key }) => {
    // A key of nothing but blanks clears the stored one. Any other is passed on as it was typed: "
    // k " keeps its blanks, as `trim` serves the test alone.
    const value = key.trim() ? { id, apiKey: key } : { id, clearCredential: true };
    // The digest just read goes along with the update, to tell it which state this change was
    // based on.
    const { digest: expectedDigest } = resources.read(KEYS);
    const { ok, error } = await resources.update(KEYS, { value, expectedDigest });
    if (ok !== true) throw failure(textOf(error));
    // By now the key is saved. This failure says that the server hasn't taken it up yet, and
    // nothing is rolled back.
    if (!(await isTaken(agentBridgeRefresh))) throw failure('connector_key_waits');
  });
}

/** The server gets the keys when it starts anew. A request that is just being answered holds that up for a moment, other work for long. */
async function isTaken(refresh: ConnectorIpcCollaborators['agentBridgeRefresh']): Promise<boolean> {
  // The first look comes at once, so an idle server costs no pause. Each look asks for the refresh
  // again, and a rejected one ends the wait with its error.
  for (let look = 0; look < MOST_LOOKS; look += 1) {
    if (!(await refresh.refreshWhenIdle()).pending) return true;
    await sleep(LOOK_MS);
  }
  return false;
}
