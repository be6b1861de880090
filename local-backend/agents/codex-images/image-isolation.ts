// The Codex tool makes pictures without any other power: no shell, no helpers, no servers of tools, no web. What it was told
// is checked against what it then says of itself.
import { failure } from '../../../config/contracts/failure.ts';
import { isObject, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import { isPowerless, POWERLESS_FLAGS } from '../providers/codex-powers.ts';
import { type CodexTool, openCodexSession } from '../providers/codex-session.ts';

export const IMAGE_CLI_FLAGS: readonly string[] = [...['--enable', 'image_generation'], ...POWERLESS_FLAGS];
export const MAX_MESSAGE_BYTES = 2 * 1024 ** 2;

const TIMEOUT_MS = 30_000;
/** Its option splits names at dots. */
const SERVER_NAME = /^[A-Za-z0-9_-]{1,200}$/;

export function disabledMcpFlags({ mcp_servers: servers }: JsonObject): string[] {
  if (!isObject(servers)) throw failure('CODEX_IMAGE_CONFIG_INVALID');
  return Object.keys(servers).flatMap((name) => {
    if (!SERVER_NAME.test(name)) throw failure('CODEX_IMAGE_MCP_NAME_INVALID');
    return ['-c', `mcp_servers.${name}.enabled=false`];
  });
}

export function verifyImageIsolation(config: JsonObject): void {
  disabledMcpFlags(config);
  const isIsolated =
    Object.values(objectOf(config.mcp_servers)).every((server) => objectOf(server).enabled === false) &&
    isPowerless(config);
  if (!isIsolated) throw failure('CODEX_IMAGE_ISOLATION_UNCONFIRMED');
}

/** What the user has set up, under our switches. */
export async function readCodexImageConfig(
  tool: CodexTool & { signal?: AbortSignal | undefined },
): Promise<JsonObject> {
  const session = openCodexSession(tool, {
    args: ['app-server', '--stdio', ...IMAGE_CLI_FLAGS],
    maxLineBytes: MAX_MESSAGE_BYTES,
    codes: {
      unavailable: 'CODEX_IMAGE_CLI_UNAVAILABLE',
      lost: 'CODEX_IMAGE_CONFIG_SESSION_LOST',
      closed: 'CODEX_IMAGE_SESSION_CLOSED',
      tooLarge: 'CODEX_IMAGE_CONFIG_INVALID',
      invalid: 'CODEX_IMAGE_CONFIG_INVALID',
    },
    refusal: () => failure('CODEX_IMAGE_CONFIG_FAILED'),
    signal: tool.signal,
  });
  const callOff = session.failAfter(TIMEOUT_MS, 'CODEX_IMAGE_CONFIG_TIMEOUT');
  try {
    const clientInfo = { name: 'fbo-image-config', version: '1' };
    await session.request('initialize', { clientInfo, capabilities: { experimentalApi: true } });
    const config = objectOf((await session.request('config/read', { includeLayers: false })).config);
    disabledMcpFlags(config);
    return config;
  } finally {
    callOff();
    await session.close();
  }
}
