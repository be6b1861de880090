// What the Codex tool can do by itself is switched off: its shell reads the whole disk, its web search sends words to anybody, and
// the servers that its user has set up do what they like, all without a question. Files, pages and connectors come through our tools.
import { failure } from '../../../config/contracts/failure.ts';
import { isObject, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';

const OFF = ['shell_tool', 'multi_agent', 'apps', 'plugins', 'browser_use', 'computer_use', 'goals', 'hooks'];

export const POWERLESS_FLAGS: readonly string[] = [
  ...OFF.flatMap((name) => ['-c', `features.${name}=false`]),
  ...['-c', 'web_search="disabled"', '-c', 'project_doc_max_bytes=0'],
];

/** In conversations it would show any picture of the disk to the model. */
export const CONVERSATION_FLAGS: readonly string[] = [...POWERLESS_FLAGS, '-c', 'features.view_image=false'];

export function isPowerless({ features, web_search }: JsonObject): boolean {
  const { shell_tool, multi_agent } = objectOf(features);
  return shell_tool === false && multi_agent === false && web_search === 'disabled';
}

/** What a thread is begun with, once the tool has said how it is set up. */
export function withoutServers(config: JsonObject): JsonObject {
  if (!isPowerless(config)) throw failure('CODEX_POWERS_UNCONFIRMED');
  const { mcp_servers: servers } = config;
  const names = isObject(servers) ? Object.keys(servers) : [];
  return { mcp_servers: Object.fromEntries(names.map((name) => [name, { enabled: false }])) };
}
