// The agent has a copy of its own of a service's key. Whoever withdraws the key is offered to have it removed there, too.
import type { AgentProviderPublic } from '../../../config/contracts/agents/agent-providers.ts';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { announceModelCatalogChanged } from '../../settings/agent-provider-settings.ts';
import { confirmAction } from '../../ui/notices/alerts.ts';
import { cloudProviderSavePayload, editorFor } from '../language-models/provider-editor.ts';

const originOf = (address: string) => URL.parse(address)?.origin;

/**
 * Asks once for all the agent's providers that have a key and share the origin of the address,
 * then clears the key of each. A backend that lacks either method ends it without a question.
 */
export async function offerToRemoveAgentKey(
  address: string,
  backend: LocalBackend,
  confirm: typeof confirmAction = confirmAction,
): Promise<void> {
  if (!backend.offers('agentProviderSettings', 'saveAgentProviderSettings')) return;
  const known = objectOf(await backend.agentProviderSettings({ discoverCli: false }));
  const holders = (listOf(known.providers) as AgentProviderPublic[]).filter(
    ({ baseUrl, credentialConfigured }) =>
      credentialConfigured && baseUrl && originOf(baseUrl) === originOf(address),
  );
  // Without a copy of the key there is nothing to ask about.
  if (holders.length === 0) return;
  const isMeant = await confirm({
    title: '也从 Agent 移除密钥？',
    text: 'Agent 也有这个服务的密钥。移除后，它不能再用这个服务的模型。',
    confirmLabel: '移除密钥',
    cancelLabel: '保留',
    danger: true,
  });
  if (!isMeant) return;
  for (const holder of holders) {
    const provider = cloudProviderSavePayload(
      editorFor(holder, listOf(known.fallbackReasoningEfforts) as string[]),
    );
    // The two flags come after the spread, so they win over what the payload says. Each save is
    // awaited before the next one starts.
    await backend.saveAgentProviderSettings({ ...provider, clearCredential: true, makeDefault: false });
  }
  // Told once, after the last save, so that whoever reads the catalogue anew finds all the keys
  // gone.
  announceModelCatalogChanged();
}
