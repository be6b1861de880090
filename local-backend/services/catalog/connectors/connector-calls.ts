// What is asked of a server of tools: its tools, a call of one, and what it offers to read. Each has a dialogue of its own.
import type {
  ConnectorMethodDeclaration,
  ConnectorRecord,
  ConnectorResourceContent,
} from '../../../../config/contracts/agents/connector-answers.ts';
import { CONNECTOR_LIMITS } from '../../../../config/contracts/agents/connector-contract.ts';
import { failure } from '../../../../config/contracts/failure.ts';
import { type JsonObject, listOf, objectOf, textOf } from '../../../../config/contracts/json-values.ts';
import { withoutCopies } from '../../../files/programs-among.ts';
import { errorWithoutSecrets } from '../../../network/without-secrets.ts';
import { workingFolder } from '../../../processes/working-folder.ts';
import { isSmallSchema, METHOD_NAME, methodOf, secretsOf, withCredentials } from './connector-record.ts';
import { openHttpChannel } from './mcp/http-channel.ts';
import type { McpAnswer, McpChannel } from './mcp/mcp-channel.ts';
import { openSseChannel } from './mcp/sse-channel.ts';
import { openStdioChannel } from './mcp/stdio-channel.ts';

const OPENING: JsonObject = {
  protocolVersion: '2025-06-18',
  capabilities: {},
  clientInfo: { name: 'quillion', version: '0.1.0' },
};
/**
 * This limit and the two below count UTF-16 units, not bytes.
 */
const MAX_TEXT = 200_000;
const MAX_DIAGNOSTIC = 500;
const MAX_SAID = 4000;
/** Whole groups of Base64. */
const MAX_BLOB = 174_760;

export interface ConnectorHost {
  dataRoot: string;
  /** Absent where there is no way to the network. */
  send: typeof fetch | undefined;
  /** Of a connector's program; references in its headers are filled from it as well. */
  environment(connectorId: string): NodeJS.ProcessEnv;
}

/**
 * Both codes end up as error messages: `timeoutCode` when the time is over, `exitCode` when a
 * program ends too early. The network channels aren't given the latter.
 */
export interface CallBounds {
  timeoutMs: number;
  timeoutCode: string;
  exitCode: string;
}

/** The connector's command is the one that this machine runs. */
export type CallableConnector = ConnectorRecord & { executable: boolean };

/** Opens the dialogue, lets `work` use it, and leaves nothing running. */
export async function withChannel<Answer>(
  host: ConnectorHost,
  connector: CallableConnector,
  { timeoutMs, timeoutCode, exitCode }: CallBounds,
  work: (channel: McpChannel, opened: McpAnswer) => Promise<Answer>,
): Promise<Answer> {
  const abort = new AbortController();
  // It can only reject, so the race below ends with the work or with the timeout.
  const late = Promise.withResolvers<never>();
  const timer = setTimeout(() => {
    // Rejected before the abort: otherwise a request that fails by the abort could win the race
    // and hide the timeout's code.
    late.reject(new Error(timeoutCode));
    abort.abort();
  }, timeoutMs);
  let channel: McpChannel | undefined;
  const talk = async () => {
    // Kept outside of `talk`, so that `finally` can close it also when the opening request or
    // `work` fails.
    channel = await openChannel(host, connector, exitCode, abort.signal);
    const opened = await channel.request('initialize', OPENING);
    // A program's refusal is left to `work`, which gets it as `opened` and can give it a code of
    // its own.
    if (connector.transport !== 'stdio') requireResult(opened);
    // MCP wants this after the answer to `initialize` and before other requests.
    await channel.notify('notifications/initialized');
    return work(channel, opened);
  };
  const talking = talk();
  talking.catch(() => {});
  try {
    // The `await` matters: without it a rejection would pass by the `catch`, and the channel would
    // be closed while `work` still uses it.
    return await Promise.race([talking, late.promise]);
  } catch (error) {
    // An error may quote what the other side said, so it passes through here before a caller sees
    // it.
    throw errorWithoutSecrets(error, secretsOf(connector, host.environment(connector.id)));
  } finally {
    // A timer left behind would hold the process for the rest of `timeoutMs`.
    clearTimeout(timer);
    // Also after a success. The signal reaches only the network channels; for a program there is
    // `close`.
    abort.abort();
    await channel?.close();
  }
}

async function openChannel(
  { dataRoot, send, environment }: ConnectorHost,
  { id, transport, command, args, executable, url, headers = {} }: CallableConnector,
  exitCode: string,
  signal: AbortSignal,
): Promise<McpChannel> {
  if (transport === 'stdio') {
    if (!executable) throw new Error('connector_executable_unavailable');
    // Later entries win, so the connector's environment can't replace the project root.
    const env = { ...environment(id), ...withoutCopies(), QUILLION_PROJECT_ROOT: dataRoot };
    const codes = { exited: exitCode, outputLimit: 'connector_output_limit', tail: MAX_DIAGNOSTIC };
    return openStdioChannel({
      command,
      args,
      cwd: workingFolder(dataRoot, args, 'connectors', id),
      env,
      codes,
    });
  }
  // Asked only after the branch for programs, which therefore work without a `send`.
  if (!send) throw new Error('connector_transport_unavailable');
  // References are filled in a new object for this dialogue; the record keeps them unfilled.
  const filled = Object.entries(headers).map(([name, value]) => [
    name,
    withCredentials(value, environment(id)),
  ]);
  const target = { url: url!, headers: Object.fromEntries(filled) as Record<string, string>, send, signal };
  return transport === 'sse' ? openSseChannel(target) : openHttpChannel(target);
}

export function requireResult({ result, error }: McpAnswer): JsonObject {
  // An absent or empty message gives way to the code: `{ code: -32601 }` becomes
  // `connector_rpc_error:-32601`.
  if (error) throw new Error(`connector_rpc_error:${error.message || error.code}`);
  return objectOf(result);
}

export async function discoverMethods(
  host: ConnectorHost,
  connector: CallableConnector,
): Promise<ConnectorMethodDeclaration[]> {
  const isProgram = connector.transport === 'stdio';
  const bounds = {
    timeoutMs: 30_000,
    timeoutCode: 'connector_discovery_timeout',
    exitCode: 'connector_discovery_exited',
  };
  return withChannel(host, connector, bounds, async (channel, opened) => {
    // Only a program can get here with an error; for the other transports `withChannel` has
    // already thrown.
    if (isProgram && opened.error) throw new Error('connector_discovery_initialize_failed');
    const tools: unknown[] = [];
    const seen = new Set<string>();
    // An empty cursor stands for the first page, and again for no further page.
    for (let cursor = ''; ; ) {
      const answer = await channel.request('tools/list', cursor ? { cursor } : {});
      if (isProgram && answer.error) throw new Error('connector_discovery_tools_failed');
      const page = requireResult(answer);
      tools.push(...listOf(page.tools));
      cursor = page.nextCursor ? String(page.nextCursor) : '';
      // Three ways out: no next page, a cursor that was already followed, or enough tools. The
      // last page may go beyond the limit; `methodsFromTools` cuts it.
      if (!cursor || seen.has(cursor) || tools.length >= CONNECTOR_LIMITS.methods)
        return methodsFromTools(tools);
      seen.add(cursor);
    }
  });
}

/**
 * One unusable name fails the whole discovery, but what lies beyond the limit isn't looked at.
 */
function methodsFromTools(tools: readonly unknown[]): ConnectorMethodDeclaration[] {
  const methods = tools
    .slice(0, CONNECTOR_LIMITS.methods)
    .map(objectOf)
    .map((tool) => {
      const name = textOf(tool.name).trim();
      // `openWorldHint` has three states: true sets `asksOthers`, false sets `tellsNobody`, and
      // without it neither holds.
      const { readOnlyHint, destructiveHint, openWorldHint } = objectOf(tool.annotations);
      // A missing hint, or two that contradict each other, count as a tool that changes something.
      const isReadOnly = readOnlyHint === true && destructiveHint !== true;
      if (!METHOD_NAME.test(name)) throw new Error('connector_discovery_tool_invalid');
      return methodOf({
        name,
        description: textOf(tool.description) || name,
        mutates: !isReadOnly,
        isReadOnly,
        asksOthers: openWorldHint === true,
        tellsNobody: openWorldHint === false,
        inputSchema: isSmallSchema(tool.inputSchema)
          ? tool.inputSchema
          : { type: 'object', properties: {}, additionalProperties: true },
      });
    });
  // Names are compared after trimming, so `a` and ` a ` are duplicates.
  if (!methods.length || new Set(methods.map(({ name }) => name)).size !== methods.length) {
    throw new Error('connector_discovery_no_tools');
  }
  return methods;
}

/** Callers rely on the code; the tool's own words go beside it, since only they say what is wrong. */
export function requireToolResult(answer: McpAnswer): unknown {
  const result = requireResult(answer);
  // Only a literal `true` is a failure. A success is handed on as it came, not as `objectOf` made
  // it.
  if (result.isError !== true) return answer.result;
  const first = listOf(result.content)
    .map(objectOf)
    .find(({ type }) => type === 'text');
  const text = textOf(first?.text).trim();
  // `MISSING_FILE` is taken as the code. A sentence isn't: it goes into `said`, cut to its limit,
  // beside the general code.
  const code = /^[A-Z][A-Z0-9_]{0,99}$/.test(text) ? text : 'CONNECTOR_TOOL_FAILED';
  throw failure('connector_tool_error', {
    text: `connector_tool_error:${code}`,
    ...(text && text !== code && { said: text.slice(0, MAX_SAID) }),
  });
}

export function resourceContent(value: unknown): ConnectorResourceContent {
  const { uri, mimeType, text, blob } = objectOf(value);
  // `text` and `blob` are left out unless they are strings. The size is reckoned from the whole
  // blob, not from the part that is kept: `QQ==` has 4 characters and 2 of padding, so 3 - 2 = 1
  // byte. `Math.max` is for a blob like `=`, which would come to -1.
  return {
    uri: textOf(uri),
    mimeType: textOf(mimeType),
    ...(typeof text === 'string' && { text: text.slice(0, MAX_TEXT) }),
    ...(typeof blob === 'string' && {
      blobBase64: blob.slice(0, MAX_BLOB),
      blobBase64Chars: blob.length,
      blobBytes: Math.max(0, Math.floor(blob.length / 4) * 3 - paddingOf(blob)),
      blobTruncated: blob.length > MAX_BLOB,
    }),
  };
}

/** Counted from the end: a search for it would take hours on a blob that is made for that. */
function paddingOf(blob: string): number {
  let start = blob.length;
  // Before the first character the index gives `undefined`, which ends the loop for a blob of
  // nothing but padding.
  while (blob[start - 1] === '=') start -= 1;
  return blob.length - start;
}
