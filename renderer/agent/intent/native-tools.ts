// The tools that a turn of a controller declares: those that have served it, those of its route, and the best for what is next.
import { agentTool } from '../../../config/contracts/agents/agent-tools.ts';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { isText, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { servesTask } from './route-scope.ts';
import {
  type CatalogTool,
  completeToolSet,
  selectAgentTools,
  toolSearchResultMethods,
} from './tool-selection.ts';

export interface RegisteredTool {
  readonly name: string;
  readonly description?: string;
  readonly inputSchema?: unknown;
  readonly mutates: boolean;
  readonly connector?: { readonly connectorId: string };
}

/**
 * `requestText` is what the user asks for, if the caller knows it apart from the wider
 * `searchText`; otherwise the text of the run is used.
 */
export interface NativeToolRequest {
  readonly run: AgentControllerRun;
  readonly registered: readonly RegisteredTool[];
  readonly catalog: readonly CatalogTool[];
  readonly searchText: string;
  readonly requestText?: string;
}

/**
 * Serves twice: as the number of latest results that are looked at, and as the size up to which
 * tools are filled in.
 */
const LIMIT = 24;
const CONNECTOR = 'plugin:connector-';

export function nativeToolSelection(request: NativeToolRequest): Set<string> {
  const { run, registered, catalog, searchText } = request;
  // Cut first and filtered afterwards. Failed calls take up places among the last 24, so an older
  // success can drop out behind them.
  const receipts = listOf(run.toolResults)
    .slice(-LIMIT)
    .map(objectOf)
    .filter(({ status }) => status === 'succeeded');
  const succeeded = new Set(receipts.map(({ method }) => method));
  const connectors = new Set(receipts.flatMap((receipt) => connectorOf(run, receipt) ?? []));

  // Only the two configuration tasks bring in their tools by route; for any other artifact
  // `scoped` starts empty.
  const { artifact = '' } = run.route ?? {};
  const isOfTask = artifact === 'application.configuration' || artifact === 'model.configuration';
  const scoped = new Set(
    catalog.map(({ method }) => method).filter((method) => isOfTask && servesTask(method, artifact)),
  );
  // What a search has turned up counts as belonging to the task, so that it can be called in the
  // next turn.
  for (const { method, data, content } of receipts) {
    if (method !== 'tool.search') continue;
    for (const found of toolSearchResultMethods(data ?? content, catalog)) scoped.add(found);
  }

  // Once a connector has been registered, all its tools are wanted, also those that have not been
  // called yet.
  const ofConnectors = new Set(
    registered
      .filter(
        ({ name, connector }) =>
          succeeded.has(name) || (connector !== undefined && connectors.has(connector.connectorId)),
      )
      .map(({ name }) => name),
  );
  const isKept = ({ method, pluginId }: CatalogTool) =>
    scoped.has(method) ||
    succeeded.has(method) ||
    (pluginId.startsWith(CONNECTOR) && ofConnectors.has(method));
  const all = catalog.filter(isKept).map(({ method }) => method);
  // Scoped tools go first because the list may be cut: those that merely succeeded before are the
  // ones to fall off the end.
  const inOrder = [
    ...all.filter((method) => scoped.has(method)),
    ...all.filter((method) => !scoped.has(method)),
  ];
  // A configuration task keeps its whole set, even above the limit.
  const kept = isOfTask ? inOrder : inOrder.slice(0, LIMIT);

  const whitelist = stageWhitelist(run);
  const others = catalog.filter(({ method }) => !kept.includes(method));
  // With 30 tools kept the difference would be -6; then nothing more is searched for.
  const room = Math.max(0, LIMIT - kept.length);
  const text = request.requestText ?? (run.userText || searchText);
  // A whitelist takes the place of the search. An empty one is still a list and does so, too; only
  // undefined lets the search run.
  const searched = whitelist
    ? []
    : selectAgentTools(searchText, others, room, [], text).map(({ method }) => method);
  // Added on top and not counted in `room`, so the result may be larger than the limit.
  const standing = registered.map(({ name }) => name).filter((name) => agentTool(name)?.for === 'any');
  const names = new Set(registered.map(({ name }) => name));
  // 'agent.question' is removed only after the set is complete, because the standing tools or the
  // whitelist may have brought it in.
  const chosen = new Set(completeToolSet(whitelist ?? [], [...standing, ...kept, ...searched], names));
  chosen.delete('agent.question');
  return chosen;
}

/** Which connector a call has registered: its parameters stand in the event that began it. */
function connectorOf(run: AgentControllerRun, { method, callId }: JsonObject): unknown {
  if (method !== 'connector.register' || !isText(callId)) return undefined;
  const started = run.events.findLast(
    ({ type, detail }) => type === 'tool.started' && detail?.callId === callId,
  );
  return objectOf(started?.detail?.params).id;
}

/** Chosen for the present stage, and not before the user has said something new. */
function stageWhitelist({
  events,
  stage,
  toolSelectionResetAt,
}: NativeToolRequest['run']): string[] | undefined {
  const steered = events.findLastIndex(({ type }) => type === 'user.steering.applied');
  // Both values are the last index that no longer counts. Steering at 5 and a reset at 9 give
  // max(5, 8) = 8, so events from index 9 on are read. With neither, it is -1 and every event
  // counts.
  const reset = Math.max(steered, (toolSelectionResetAt ?? 0) - 1);
  const chosen = events.findLast(
    (event, index) =>
      index > reset &&
      event.type === 'stage.prompt.selected' &&
      (event.detail?.stage ?? event.stage) === stage,
  );
  const methods = chosen?.detail?.toolWhitelist;
  return Array.isArray(methods) ? methods.filter(isText) : undefined;
}

export interface DescriptorRequest {
  readonly provider: string;
  readonly registered: readonly RegisteredTool[];
  readonly extra?: readonly string[];
  readonly selected: ReadonlySet<string>;
  readonly withholdsTools?: boolean;
  readonly isReadOnly?: boolean;
}

/** Codex keeps the tools that it began with, so it gets all of them. */
export function providerToolDescriptors(request: DescriptorRequest) {
  const { provider, registered, extra = [], selected, withholdsTools = false, isReadOnly = false } = request;
  const isCodex = provider === 'codex-cli';
  // Reversed because a later entry overwrites an earlier one in a map: of two tools with one name,
  // the one registered first is kept.
  const byName = new Map(registered.toReversed().map((tool) => [tool.name, tool]));
  // For Codex neither the selection nor `withholdsTools` matters, and the read-only filter below
  // spares it as well.
  const named = isCodex ? registered.map(({ name }) => name) : withholdsTools ? [] : [...selected, ...extra];
  return [...new Set(named)].flatMap((name) => {
    const tool = byName.get(name);
    // A selected name that is not registered is left out silently.
    if (!tool || (isReadOnly && !isCodex && tool.mutates)) return [];
    const { description, inputSchema, mutates } = tool;
    const nature = mutates ? 'write' : 'read';
    // Spreading false adds no key, so a tool without a schema gets none, not an undefined one.
    const schema = inputSchema !== undefined && { inputSchema };
    return [{ method: name, description: description || name, ...schema, nature }];
  });
}
