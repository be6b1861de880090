// Programs and services of others that agents may call as tools.
import { join, resolve } from 'node:path';
import type {
  ConnectorInvocation,
  ConnectorInvocationResult,
  ConnectorMethodDeclaration,
  ConnectorRecord,
  ConnectorSummary,
  ConnectorSwitch,
  OneConnector,
  ResourceListing,
  ResourceReading,
  ToolPermission,
} from '../../../../config/contracts/agents/connector-answers.ts';
import {
  CONNECTOR_LIMITS,
  connectorCredentialEnvironmentName,
  connectorCursor,
  connectorResourceUri,
} from '../../../../config/contracts/agents/connector-contract.ts';
import { productApprovalRequired } from '../../../../config/contracts/agents/product-approval.ts';
import { validateToolArguments } from '../../../../config/contracts/agents/tool-arguments.ts';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  pick,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { namesServiceFarAway } from '../../../../config/contracts/values/loopback-url.ts';
import { withoutSecrets } from '../../../network/without-secrets.ts';
import { boundedWork } from '../../../processes/bounded-work.ts';
import { environmentWithKeys } from '../../../processes/own-keys.ts';
import { workingFolder } from '../../../processes/working-folder.ts';
import { keepingReplaced } from '../../../workspace-access/replaced-files.ts';
import {
  type CallBounds,
  type ConnectorHost,
  discoverMethods,
  requireResult,
  requireToolResult,
  resourceContent,
  withChannel,
} from './connector-calls.ts';
import {
  createConnectorConfiguration,
  expanded,
  type LoadedConnector,
  refuseMovedKey,
  type StoredConfiguration,
  withStoredSecrets,
} from './connector-configuration.ts';
import { requireReferences, secretsOf, validateRecord } from './connector-record.ts';
import type { McpChannel } from './mcp/mcp-channel.ts';
import { compatibleVisionReviewArgs, type ReviewedProjects } from './vision-review.ts';

const HOST_APPLICATIONS = ['after-effects', 'premiere-pro', 'photoshop', 'blender'];
const USUAL_TIMEOUT_MS = 120_000;
const ARGUMENT_CHECK_MS = 300;
const MAX_LISTED = 200;
const MAX_CONTENTS = 50;

export interface ConnectorServiceOptions {
  bundledConfigPath: string;
  connectorRoot: string;
  /** Keeps credentials within their origin. */
  send: typeof fetch | undefined;
  resourceTimeoutMs?: number;
  projects?: ReviewedProjects;
}

/**
 * Holds no list of connectors itself: operations go back to files for it, so a change written by
 * one can be seen by the next. What stays in memory is askedAnew, the ids whose servers were
 * already asked.
 */
export function createMcpConnectorService(projectRoot: string, options: ConnectorServiceOptions) {
  const dataRoot = resolve(projectRoot);
  const { connectorRoot, send, resourceTimeoutMs = 15_000, projects } = options;
  const bundledConfigPath = resolve(options.bundledConfigPath);
  const configPath = join(dataRoot, '.quillion', 'connectors.json');
  const places: Record<string, string> = {
    PROJECT_ROOT: dataRoot,
    CONNECTOR_ROOT: resolve(connectorRoot),
    NODE_EXECUTABLE: process.execPath,
  };
  // The pattern lists the same three names as places, so the lookup can't miss. Other
  // placeholders, such as a header's ${ENV:KEY}, pass through untouched.
  const expand = (text: string) =>
    text.replace(/\$\{(PROJECT_ROOT|CONNECTOR_ROOT|NODE_EXECUTABLE)\}/g, (_, name: string) => places[name]!);
  const files = createConnectorConfiguration({ dataRoot, configPath, bundledConfigPath }, expand);
  const host: ConnectorHost = { dataRoot, send, environment: environmentFor };

  function enabled(id: string): LoadedConnector {
    const connector = files.load().find((known) => known.id === id);
    if (!connector) throw new Error('connector_not_found');
    if (!connector.enabled) throw new Error('connector_disabled');
    return connector;
  }

  const summaryOf = (id: string) => summary(files.load().find((connector) => connector.id === id)!);

  // Stores a new connector in the user's own file. If the record brings no methods, its server is
  // asked for them first, and if that fails nothing is written.
  async function create(record: JsonObject) {
    const { enabled: isEnabled = true } = record;
    if (typeof isEnabled !== 'boolean') throw new Error('connector_config_invalid');
    requireReferences(record.headers);
    const valid = validateRecord(record, expand, false);
    const requireNew = () => {
      if (files.load().some(({ id }) => id === valid.id)) throw new Error('connector_conflict');
    };
    requireNew();
    const methods = valid.methods.length ? valid.methods : await discover(valid);
    // Discovery takes time, and another create may have stored the same id meanwhile, so the check
    // runs again. The own file is read only now for the same reason: an earlier copy would undo
    // changes made during the wait.
    requireNew();
    const own = files.readOwn();
    const disabled = isEnabled ? own.disabled : [...own.disabled, valid.id];
    files.write({ ...own, connectors: [...own.connectors, { ...valid, methods }], disabled });
    return { ok: true as const, connector: summaryOf(valid.id) };
  }

  const discover = (record: ConnectorRecord) => discoverMethods(host, expanded(record, expand));

  // Asks a server for its tools without saving them. The user's own record is preferred over a
  // shipped one with the same id. refuseMovedKey has to run before withStoredSecrets, while the
  // record still holds only what was given.
  async function discoverConfiguration(payload: JsonObject) {
    const record = isObject(payload.connector) ? payload.connector : payload;
    const known = ({ connectors }: StoredConfiguration) => connectors.find(({ id }) => id === record.id);
    const stored = known(files.readOwn()) ?? known(files.readShipped());
    refuseMovedKey(record, stored);
    const valid = validateRecord(withStoredSecrets(record, stored), expand, false);
    return { ok: true as const, methods: await discover(valid) };
  }

  function toggle({ id, enabled: isEnabled }: ConnectorSwitch) {
    if (!files.load().some((connector) => connector.id === id)) throw new Error('connector_not_found');
    const own = files.readOwn();
    // The id is taken out before it may be added again, so switching off twice leaves one entry.
    // Shipped connectors can be switched too, as only the user's list of disabled ids changes.
    const others = own.disabled.filter((other) => other !== id);
    if (isEnabled) files.write({ ...own, disabled: others });
    else files.write({ ...own, disabled: [...others, id] }, id);
    return { id, enabled: isEnabled };
  }

  function remove({ id }: OneConnector) {
    const own = files.readOwn();
    const connectors = own.connectors.filter((record) => record.id !== id);
    // Equal lengths mean that nothing was filtered out, so the id is either shipped, and can't be
    // deleted, or unknown.
    if (connectors.length === own.connectors.length) {
      const isShipped = files.readShipped().connectors.some((record) => record.id === id);
      throw new Error(isShipped ? 'bundled_connector_read_only' : 'connector_not_found');
    }
    // The id also leaves the disabled list, or a connector created later under the same id would
    // inherit the entry.
    files.write({ ...own, connectors, disabled: own.disabled.filter((other) => other !== id) });
    return { id, deleted: true as const };
  }

  /** Changes what stands in the user's own file of a connector's tools. */
  function changeTools(id: string, change: (tool: JsonObject) => JsonObject): void {
    const own = files.readOwn();
    // Other records and the order of the tools stay as they are. change gets each tool of the one
    // connector and must return the whole tool, not just the changed fields.
    const connectors = own.connectors.map((record) =>
      record.id === id ? { ...record, methods: listOf(record.methods).map(objectOf).map(change) } : record,
    );
    files.write({ ...own, connectors });
  }

  function allowTool({ id, method, isAllowed }: ToolPermission) {
    const connector = files.load().find((known) => known.id === id);
    if (connector?.source !== 'user') throw new Error('connector_not_found');
    if (!connector.methods.some(({ name }) => name === method)) {
      throw new Error('connector_method_not_declared');
    }
    changeTools(id, (tool) => (tool.name === method ? { ...tool, isAllowed } : tool));
    return { ok: true as const, connector: summaryOf(id) };
  }

  // false is an answer, undefined is none. methodOf leaves the field out when no boolean was
  // given, so the difference survives.
  const isUnheard = ({ isReadOnly, asksOthers }: ConnectorMethodDeclaration) =>
    isReadOnly === undefined || asksOthers === undefined;
  const askedAnew = new Set<string>();
  /** Of tools that were written down by name, or by an earlier version, not all is known. Their servers are asked once. */
  async function askOfUnknownTools(connectors: readonly LoadedConnector[]): Promise<void> {
    const unknown = connectors
      .filter(({ id, source, enabled: isEnabled }) => source === 'user' && isEnabled && !askedAnew.has(id))
      .filter(({ methods }) => methods.some(isUnheard));
    // Marked before the first await, so a list() that comes in meanwhile doesn't ask the same
    // servers again. A server that fails stays marked, and its error doesn't stop the ones after
    // it.
    for (const { id } of unknown) askedAnew.add(id);
    for (const connector of unknown) await askOfTools(connector).catch(() => {});
  }

  /** What its server doesn't name any more counts as changing something. */
  async function askOfTools(connector: LoadedConnector): Promise<void> {
    const found = await discoverMethods(host, connector);
    const said = new Map(
      found.map((tool) => [tool.name, pick(tool, ['mutates', 'isReadOnly', 'asksOthers', 'tellsNobody'])]),
    );
    // The most careful answer to each question. Since isReadOnly and asksOthers are set, the tool
    // no longer counts as unheard.
    const gone = { mutates: true, isReadOnly: false, asksOthers: true, tellsNobody: false };
    // Spread last, the answers overwrite only those four fields; isAllowed, the description and
    // the schema stay as stored.
    changeTools(connector.id, (tool) => ({ ...tool, ...(said.get(textOf(tool.name)) ?? gone) }));
  }

  // Runs one tool. Before it is called the checks come in order: connector enabled, program
  // available, tool declared, approval given, arguments valid. The first that fails throws, so the
  // tool itself has not run by then.
  async function invoke(request: ConnectorInvocation): Promise<ConnectorInvocationResult> {
    const { connectorId, method, approved, projectId, isTrial } = request;
    let connector = enabled(connectorId);
    if (connector.transport === 'stdio' && !connector.executable) {
      throw new Error('connector_executable_unavailable');
    }
    // A trial depends on isReadOnly, so missing answers are fetched now. askOfTools writes them to
    // the file, which is why the connector is loaded again. Unlike in list(), a failure here ends
    // the call.
    if (isTrial && connector.source === 'user' && connector.methods.some(isUnheard)) {
      await askOfTools(connector);
      connector = enabled(connectorId);
    }
    const declared = connector.methods.find(({ name }) => name === method);
    if (!declared) throw new Error('connector_method_not_declared');
    const given = objectOf(request.arguments);
    // A bundled connector is judged by its own mutates, a user's one only by an explicit
    // isReadOnly, so a tool that gave no answer counts as not harmless.
    const isHarmless = connector.source === 'bundled' ? !declared.mutates : declared.isReadOnly === true;
    // approved settles only the first half. In a trial, a tool that isn't harmless is refused even
    // with approval.
    if ((productApprovalRequired(method, given) && approved !== true) || (isTrial && !isHarmless)) {
      throw new Error('connector_approval_required');
    }
    // Arguments may be adapted for a program, so they are checked afterwards: the schema is held
    // against the values that are really sent.
    const values =
      connector.transport === 'stdio'
        ? await compatibleVisionReviewArgs(
            { method, args: connector.args, values: given },
            projectId,
            projects,
          )
        : given;
    requireArguments(declared.inputSchema, values);
    const bounds = {
      timeoutMs: timeoutOf(request.timeoutMs),
      timeoutCode: 'connector_timeout',
      exitCode: 'connector_exited',
    };
    const call = () => withChannel(host, connector, bounds, told);
    const isProgram = connector.transport === 'stdio' && connector.source === 'user';
    // Only a user's program whose tool isn't known to be harmless, called for a project, goes
    // through keepingReplaced; the rest is called directly.
    if (!isProgram || isHarmless || !projects || !projectId) return call();
    const root = projects.projectDirectory(projectId);
    const { args: words } = connector;
    const folder = workingFolder(dataRoot, words, 'connectors', connectorId);
    const { answer, keptAt } = await keepingReplaced(root, { values, words, folder }, call);
    return { ...answer, ...(keptAt && { keptAt }) };

    async function told(channel: McpChannel): Promise<ConnectorInvocationResult> {
      const answer = await channel.request('tools/call', { name: method, arguments: values });
      const result = requireToolResult(answer);
      // Secrets are removed before the cut. The other way round, a secret split at the border of
      // the last 2000 characters would no longer match, and its tail would remain.
      const diagnostic = withoutSecrets(
        channel.diagnostic(),
        secretsOf(connector, environmentFor(connectorId)),
      ).slice(-2000);
      return { ok: true, connectorId, method, result, diagnostic };
    }
  }

  async function readResources(connectorId: string, method: string, params: JsonObject): Promise<JsonObject> {
    const connector = enabled(connectorId);
    const bounds: CallBounds = {
      timeoutMs: resourceTimeoutMs,
      timeoutCode: 'connector_timeout',
      exitCode: 'connector_transport_exited',
    };
    return withChannel(host, connector, bounds, async (channel, opened) => {
      // A server that answered initialize with an error is not asked for resources.
      if (opened.error) throw new Error('connector_rpc_error:initialize');
      return requireResult(await channel.request(method, params));
    });
  }

  return Object.freeze({
    configPath,
    bundledConfigPath,
    list({ fromPhone: isFromPhone }: { fromPhone?: boolean } = {}) {
      const loaded = files.load();
      // Not awaited, so listing doesn't wait for servers. The answer shows what was stored before;
      // what they say can appear only in a later list.
      void askOfUnknownTools(loaded).catch(() => {});
      const connectors = loaded.map(summary);
      // With some services the address is the key, and what a phone is told can be read by others.
      return { connectors: isFromPhone ? connectors.map(({ url: _, ...told }) => told) : connectors };
    },
    programFiles: files.programFiles,
    configuration: files.view,
    configure: files.configure,
    create,
    toggle,
    allowTool,
    remove,
    discover,
    discoverConfiguration,
    invoke,
    async resourcesList({ id, cursor: given }: ResourceListing) {
      // The cursor is checked before a channel is opened. Without one the key is left out of the
      // request, which in MCP asks for the first page.
      const cursor = connectorCursor(given);
      const page = await readResources(id, 'resources/list', cursor ? { cursor } : {});
      const resources = entriesOf(page.resources, 'uri').map((entry) => ({
        uri: textOf(entry.uri),
        ...described(entry),
      }));
      return { ok: true as const, connectorId: id, resources, nextCursor: connectorCursor(page.nextCursor) };
    },
    async resourceTemplatesList({ id, cursor: given }: ResourceListing) {
      const cursor = connectorCursor(given);
      const page = await readResources(id, 'resources/templates/list', cursor ? { cursor } : {});
      const templates = entriesOf(page.resourceTemplates, 'uriTemplate').map((entry) => ({
        uriTemplate: textOf(entry.uriTemplate).slice(0, CONNECTOR_LIMITS.resourceUri),
        ...described(entry),
      }));
      return { ok: true as const, connectorId: id, templates, nextCursor: connectorCursor(page.nextCursor) };
    },
    async resourcesRead({ id, uri: given }: ResourceReading) {
      const uri = connectorResourceUri(given);
      const { contents } = await readResources(id, 'resources/read', { uri });
      return {
        ok: true as const,
        connectorId: id,
        contents: listOf(contents).slice(0, MAX_CONTENTS).map(resourceContent),
      };
    },
  });
}

/** What any program gets, and the connector's own key: none that was saved for somebody else. */
function environmentFor(connectorId: string): NodeJS.ProcessEnv {
  const own = connectorCredentialEnvironmentName(connectorId);
  // The key stands after the spread, so it replaces a variable of the same name from process.env.
  return { ...process.env, [own]: environmentWithKeys()[own] };
}

/** The schema is the connector's own: some patterns take years. */
function requireArguments(schema: unknown, values: JsonObject): void {
  const prefix = 'connector_tool_arguments_invalid';
  boundedWork(
    () => validateToolArguments(schema, values, 'arguments', prefix),
    ARGUMENT_CHECK_MS,
    () => new Error(`${prefix}:arguments: the schema takes too long to check`),
  );
}

function timeoutOf(value: unknown): number {
  // A missing, zero or unreadable value gives the usual 120000. Any other number is clamped, so a
  // negative one rises to the minimum.
  const { timeoutMinimumMs, timeoutMaximumMs } = CONNECTOR_LIMITS;
  return Math.min(timeoutMaximumMs, Math.max(timeoutMinimumMs, Number(value) || USUAL_TIMEOUT_MS));
}

/**
 * Picks what may be shown. Of the headers it tells only that there are some, not their names or
 * values, and of a program's arguments only whether they name a service far away.
 */
function summary(connector: LoadedConnector): ConnectorSummary {
  const { id, label, iconUrl, transport, url, headers, executable, runAsNode, methods, source } = connector;
  const { enabled, isUnread } = connector;
  const isProgram = transport === 'stdio';
  return {
    id,
    label,
    ...(iconUrl && { iconUrl }),
    transport,
    ...(url && { url }),
    ...(headers && { requiresAuthentication: true }),
    scope: !isProgram
      ? 'remote-service'
      : HOST_APPLICATIONS.includes(id)
        ? 'local-application'
        : 'local-tool',
    ...(isProgram && connector.args.some(namesServiceFarAway) && { isBridge: true }),
    executable,
    runAsNode,
    methods,
    source,
    enabled,
    ...(isUnread && { isUnread }),
  };
}

function entriesOf(list: unknown, name: string): JsonObject[] {
  // Filtered before the cut, so entries without the required text don't use up the 200 places.
  return listOf(list)
    .map(objectOf)
    .filter((entry) => typeof entry[name] === 'string')
    .slice(0, MAX_LISTED);
}

function described({ name, mimeType, description }: JsonObject) {
  return {
    name: textOf(name).slice(0, 200),
    mimeType: textOf(mimeType),
    description: textOf(description).slice(0, 500),
  };
}
