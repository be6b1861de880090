// Asks the program of a plug-in for its tools, and has it carry out one of them. No program outlives its call.
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import {
  PLUGIN_PACKAGE_LIMITS as LIMITS,
  PLUGIN_RUNTIME_NAME_PATTERN,
  type PluginAgentTool,
} from '../../../config/contracts/plugins/plugin-packages.ts';
import { openLineDialogue } from '../../processes/json-lines.ts';
import type { McpAnswer, McpChannel } from '../catalog/connectors/mcp/mcp-channel.ts';
import { openStdioChannel } from '../catalog/connectors/mcp/stdio-channel.ts';
import type { ParsedPluginPackage } from './package-manifest.ts';
import {
  codesOf,
  GRACE_MS,
  type PluginProgram,
  type PluginRuntimeContext,
  pluginProgram,
  withinCall,
} from './tool-process.ts';

export interface PluginRuntimeResult {
  readonly ok: true;
  readonly pluginId: string;
  readonly method: string;
  readonly result: unknown;
  /** The end of what the program wrote to its error stream. */
  readonly diagnostic: string;
}

/**
 * Covers the whole discovery, all three exchanges together, not each request by itself.
 */
const DISCOVERY_MS = 30_000;
const CALL_MS = 120_000;
const MAX_DIAGNOSTIC = 2000;
const RUNTIME_NAME = new RegExp(PLUGIN_RUNTIME_NAME_PATTERN);
const OPENING: JsonObject = {
  protocolVersion: '2025-06-18',
  capabilities: {},
  clientInfo: { name: 'fabrio', version: '0.1.0' },
};

/**
 * Opens the server, completes the MCP handshake, then turns its list into tools that agents can
 * call. Either a full list comes back or an error: one tool with an invalid name fails the whole
 * discovery.
 */
export async function discoverMcpTools(
  plugin: PluginProgram,
  context: PluginRuntimeContext,
): Promise<PluginAgentTool[]> {
  return withServer(plugin, context, 'discovery', DISCOVERY_MS, async (channel) => {
    // An error in answer to the opening ends discovery here, whereas callMcpTool goes on after
    // one.
    requireResult(await channel.request('initialize', OPENING), 'discovery');
    await channel.notify('notifications/initialized');
    const { tools } = requireResult(await channel.request('tools/list', {}), 'discovery');
    // Shared by all tools of this list, so that two remote names that come out alike still get
    // different names. The order of the list decides which one gets the suffix.
    const taken = new Set<string>();
    // The cut comes first: tools beyond the limit are neither checked nor able to fail the
    // discovery.
    const found = listOf(tools)
      .slice(0, LIMITS.methods)
      .map((tool, index) => agentToolOf(plugin.id, objectOf(tool), index, taken));
    if (found.length === 0) throw new Error('plugin_discovery_no_tools');
    return found;
  });
}

export async function invokePluginRuntime(
  plugin: Pick<ParsedPluginPackage, 'kind'> & PluginProgram,
  tool: PluginAgentTool,
  values: JsonObject,
  context: PluginRuntimeContext,
): Promise<PluginRuntimeResult> {
  // Both callers return the same shape. A kind other than 'mcp' is spoken to as a command-line
  // program.
  const call = plugin.kind === 'mcp' ? callMcpTool : callCliTool;
  const { result, diagnostic } = await call(plugin, tool, values, context);
  return {
    ok: true,
    pluginId: plugin.id,
    method: tool.name,
    result,
    diagnostic: diagnostic.slice(-MAX_DIAGNOSTIC),
  };
}

interface Called {
  result: unknown;
  diagnostic: string;
}

/**
 * The server knows the tool by its runtimeName, while errors and results elsewhere use our own
 * name. A tool without a runtimeName is called by its name.
 */
function callMcpTool(
  plugin: PluginProgram,
  { name, runtimeName = name, timeoutMs = CALL_MS }: PluginAgentTool,
  values: JsonObject,
  context: PluginRuntimeContext,
): Promise<Called> {
  return withServer(plugin, context, 'tool', timeoutMs, async (channel) => {
    // A server that refuses the opening may still know the tool.
    await channel.request('initialize', OPENING);
    await channel.notify('notifications/initialized');
    const answer = await channel.request('tools/call', { name: runtimeName, arguments: values });
    // Called only for its throw on an RPC error. The result is passed on as the server gave it,
    // not in the form that requireResult returns.
    requireResult(answer, 'tool');
    return { result: answer.result, diagnostic: channel.diagnostic() };
  });
}

/**
 * Starts the server, hands its channel to the work and closes it afterwards, whether the work
 * answered, failed or ran out of time. The kind picks the error codes: 'discovery' gives
 * plugin_discovery_timeout, for example.
 */
async function withServer<Answer>(
  plugin: PluginProgram,
  context: PluginRuntimeContext,
  kind: 'discovery' | 'tool',
  timeoutMs: number,
  work: (channel: McpChannel) => Promise<Answer>,
): Promise<Answer> {
  // Throws before anything is started if the command isn't absolute or isn't a file.
  const program = pluginProgram(plugin, context);
  const channel = openStdioChannel({ ...program, codes: codesOf(kind), graceMs: GRACE_MS });
  return withinCall(timeoutMs, `plugin_${kind}_timeout`, () => work(channel), channel.close);
}

function requireResult({ result, error }: McpAnswer, kind: 'discovery' | 'tool'): JsonObject {
  if (error) throw new Error(`plugin_${kind}_rpc_error:${error.message || error.code}`);
  return objectOf(result);
}

/** One line in, one line out. */
async function callCliTool(
  plugin: PluginProgram,
  { name, timeoutMs = CALL_MS }: PluginAgentTool,
  values: JsonObject,
  context: PluginRuntimeContext,
): Promise<Called> {
  const { projectId, projectRoot } = context;
  const program = pluginProgram(plugin, context);
  const reply = Promise.withResolvers<unknown>();
  // The dialogue may fail before the work awaits the reply, or after the time limit has already
  // decided the call. Without this handler Node would treat that as an unhandled rejection.
  reply.promise.catch(() => {});
  const dialogue = openLineDialogue(program, codesOf('tool'), GRACE_MS, {
    // The first message that isn't null settles the reply. Later ones change nothing, as a promise
    // settles only once.
    receive: (message) => message !== null && reply.resolve(message),
    fail: reply.reject,
  });
  const work = async () => {
    const request = { tool: name, arguments: values, context: { projectId, projectRoot } };
    dialogue.send(JSON.stringify({ protocol: 'fabrio-plugin-tool-v1', ...request }));
    // A program that reads its input to the end would otherwise wait for more and never answer.
    dialogue.endInput();
    const answer = await reply.promise;
    // Only an explicit false is a failure; an answer without `ok` counts as a result.
    if (isObject(answer) && answer.ok === false) {
      throw new Error(`plugin_tool_error:${faultText(answer.error)}`);
    }
    // {"ok":true,"result":7} gives 7, while {"text":"x"} has no result field and is returned
    // whole. An answer that isn't an object, such as a list, is returned as it is.
    const result = isObject(answer) && 'result' in answer ? answer.result : answer;
    return { result, diagnostic: dialogue.diagnostic() };
  };
  return withinCall(timeoutMs, 'plugin_tool_timeout', work, dialogue.stop);
}

/**
 * Takes the message of an error object, or the error itself if it is text. Anything else that is
 * truthy is shown as JSON, and a missing error becomes 'unknown'.
 */
const faultText = (error: unknown): string =>
  textOf(isObject(error) ? error.message : error) || (error ? JSON.stringify(error) : 'unknown');

/**
 * Builds the tool as agents see it. It counts as mutating unless the server's readOnlyHint is
 * exactly true, so a missing annotation falls on the careful side.
 */
function agentToolOf(
  pluginId: string,
  { name, description, inputSchema, annotations }: JsonObject,
  index: number,
  taken: Set<string>,
): PluginAgentTool {
  const runtimeName = textOf(name).trim();
  // Tested on the trimmed name, which is also the one that is later sent back to the server.
  if (!RUNTIME_NAME.test(runtimeName)) throw new Error('plugin_discovery_tool_invalid');
  return {
    name: methodNameForMcp(pluginId, runtimeName, index, taken),
    runtimeName,
    description: (textOf(description) || `Call ${runtimeName} from ${pluginId}`)
      .trim()
      .slice(0, LIMITS.toolDescription),
    mutates: objectOf(annotations).readOnlyHint !== true,
    requiresApproval: false,
    inputSchema: isObject(inputSchema) ? inputSchema : { type: 'object' },
  };
}

/** The name by which agents call the tool: a program may give names that ours can't have. */
export function methodNameForMcp(
  pluginId: string,
  remoteName: string,
  index: number,
  taken: Set<string>,
): string {
  // Stands in for a remote name of which nothing usable is left; index 0 gives tool_1.
  const counted = `tool_${index + 1}`;
  const namespace = nameFrom(pluginId, /[^a-z0-9_-]+/g) || 'plugin';
  // Plug-in 'My Plug' with tool 'Read File' gives my_plug.read_file. A tool named '123' loses all
  // its characters and becomes my_plug.tool_1 if it is the first.
  const base = `${namespace}.${nameFrom(remoteName || counted, /[^a-z0-9_.-]+/g) || counted}`;
  let name = base;
  // The first holder keeps the plain name, the next get _2, _3 and so on. The loop ends because
  // `taken` is finite.
  for (let count = 2; taken.has(name); count += 1) name = `${base}_${count}`;
  taken.add(name);
  return name;
}

/**
 * Lower case comes first, or capitals would turn into underscores. The start is trimmed last,
 * which also removes underscores just put there: '42 Cut' becomes '42_cut' and then 'cut'. The
 * result may be empty, so callers supply a fallback.
 */
const nameFrom = (text: string, others: RegExp): string =>
  text
    .toLowerCase()
    .replaceAll(others, '_')
    .replace(/^[^a-z]+/, '');
