/*
 * Switches a connector on or off through the backend. Before switching on, it looks up the stored
 * record and has the user agree to the program.
 */
import type { ConnectorSummary } from '../../../../../config/contracts/agents/connector-answers.ts';
import { listOf, objectOf } from '../../../../../config/contracts/json-values.ts';
import { getLocalBackend } from '../../../../backend/local-backend.ts';
import { agreesToProgram } from '../agreed-program.ts';

/** Off where it was on, unless its user thinks better of what it runs. */
export async function switchConnector({
  id,
  enabled,
  isUnread,
}: Pick<ConnectorSummary, 'id' | 'enabled' | 'isUnread'>): Promise<void> {
  const backend = getLocalBackend();
  // Switching off runs nothing, so it needs neither the record nor an answer.
  if (!enabled) {
    const { value } = objectOf(await backend.configurationRead({ resource: 'mcp', context: {} }));
    const record = listOf(objectOf(value).connectors)
      .map(objectOf)
      .find((connector) => connector.id === id);
    // A no ends here, before the toggle, and the connector stays off.
    if (record && !(await agreesToProgram(record, isUnread))) return;
  }
  await backend.connectorToggle({ id, enabled: !enabled });
}
