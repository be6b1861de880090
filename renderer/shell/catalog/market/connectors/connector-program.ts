// A connector may start a program that agents have written, or changed while it was off: whoever lets it run reads it first.
import type { ConnectorSummary } from '../../../../../config/contracts/agents/connector-answers.ts';
import { type JsonObject, listOf, objectOf } from '../../../../../config/contracts/json-values.ts';
import { getLocalBackend } from '../../../../backend/local-backend.ts';
import { filesStartedWith } from '../../../../backend/workspace-files.ts';
import { confirmAction } from '../../../../ui/notices/alerts.ts';

/** Nobody is asked where there is nothing that he may not have read. */
export async function agreesToProgram(
  { transport, command, args }: JsonObject,
  isChanged = false,
): Promise<boolean> {
  if (transport !== 'stdio') return true;
  const files = await filesStartedWith(undefined, { command, args }, !isChanged);
  const quoted = files.join('\n\n');
  return (
    files.length === 0 ||
    confirmAction({
      title: '运行这个程序？',
      text: '以下内容由 Agent 或其他人写入，启用后会在这台电脑上运行。',
      quoted,
      confirmLabel: '启用',
    })
  );
}

export async function switchConnector({
  id,
  enabled,
  isUnread,
}: Pick<ConnectorSummary, 'id' | 'enabled' | 'isUnread'>): Promise<void> {
  const backend = getLocalBackend();
  const { value } = objectOf(await backend.configurationRead({ resource: 'mcp', context: {} }));
  const record = listOf(objectOf(value).connectors)
    .map(objectOf)
    .find((connector) => connector.id === id);
  if (!enabled && record && !(await agreesToProgram(record, isUnread))) return;
  await backend.connectorToggle({ id, enabled: !enabled });
}
