// The servers of tools that the user has connected. One that starts a program is asked about with everything that would run.
import {
  CATALOG_ADAPTER_ID_PATTERN,
  CONNECTOR_LIMITS,
  CONNECTOR_TRANSPORTS,
  connectorResourceUri,
  isCatalogAdapterId,
} from '../../../config/contracts/agents/connector-contract.ts';
import { isNonBlank, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { flag, list, object, oneOf, optional, textLike, textUpTo } from '../../../config/contracts/schema.ts';
import type { AgentMethod } from './agent-method.ts';
import { invalidParam } from './agent-method.ts';
import { CONNECTORS_CHANGED } from './connector-tools.ts';
import { changing, reading } from './method-rows.ts';

const ID = textLike(new RegExp(CATALOG_ADAPTER_ID_PATTERN));
const PAGE = { id: ID, cursor: optional(textUpTo(CONNECTOR_LIMITS.cursor)) };

/**
 * Gives the trimmed id or throws. A missing id is tested as empty text, and a number as its
 * digits, so callers get a string in either case.
 */
function idOf({ id }: JsonObject): string {
  const given = String(id ?? '').trim();
  if (!isCatalogAdapterId(given)) throw invalidParam('id');
  return given;
}

/**
 * The methods made by one call share one set of cursors, which lives as long as they do. Each
 * change goes through told, so that the tools are read again before the agent gets its answer.
 */
export function createConnectorMethods(refreshTools: () => Promise<void>): readonly AgentMethod[] {
  /** The change stands, also when its tools can't be read yet: nobody is to repeat it. */
  async function told(answer: unknown): Promise<JsonObject> {
    const code = 'CONNECTOR_TOOL_REGISTRY_REFRESH_FAILED';
    // A failed refresh becomes a value here instead of a rejection. Otherwise a change that did
    // succeed would look like a failed one and invite a second attempt.
    const catalogRefresh = await refreshTools().then(
      () => undefined,
      () => ({ ok: false, code, retryMutation: false }),
    );
    // Sent once the refresh has settled, whether it worked or not, because the change itself has
    // been made in both cases.
    window.dispatchEvent(new Event(CONNECTORS_CHANGED));
    return { ...objectOf(answer), ...(catalogRefresh && { catalogRefresh }) };
  }

  /** Only what a server has said itself is told it again, until it answers: whatever else stands there would be words for it. */
  const cursors = new Set<string>();
  // Fetches one page and keeps the cursor for the next. If 'notes' answers with nextCursor
  // 'page-2', the set holds 'notes page-2'; a call with that id and cursor takes it out and goes
  // through, while the same cursor with 'mails' is refused before the backend is called.
  async function listed(
    params: JsonObject,
    list: (page: { id: string; cursor?: string }) => Promise<unknown>,
  ) {
    const id = idOf(params);
    const { cursor } = params;
    // A blank cursor counts as none: the listing starts from the beginning and no cursor is passed
    // on.
    const isNext = isNonBlank(cursor);
    const said = (place: string) => `${id} ${place}`;
    // Looking up and using up are one step, with no await between them, so two calls at the same
    // time can't both go on from the same cursor.
    if (isNext && !cursors.delete(said(cursor))) throw invalidParam('cursor');
    try {
      const answer = await list({ id, ...(isNext && { cursor }) });
      const { nextCursor } = objectOf(answer);
      // A null or blank nextCursor adds nothing, which ends the listing.
      if (isNonBlank(nextCursor)) cursors.add(said(nextCursor));
      return answer;
    } catch (error) {
      // The server gave no page for it, so the cursor is valid again and the agent can repeat the
      // same call.
      if (isNext) cursors.add(said(cursor));
      throw error;
    }
  }

  return [
    reading({
      method: 'connector.catalog',
      description: 'List the connectors of this application with their tools, and whether they are in use.',
      read: (_, { backend }) => backend.connectorList(),
    }),
    reading({
      method: 'connector.resources_list',
      description: 'List what a connector offers to read. Go on with the cursor of the last answer.',
      parameters: PAGE,
      read: (params, { backend }) => listed(params, backend.connectorResourcesList),
    }),
    reading({
      method: 'connector.resource_templates_list',
      description: 'List the forms of address by which a connector can be read.',
      parameters: PAGE,
      read: (params, { backend }) => listed(params, backend.connectorResourceTemplatesList),
    }),
    reading({
      method: 'connector.resources_read',
      description: 'Read something that a connector offers, by its uri.',
      parameters: { id: ID, uri: textUpTo(CONNECTOR_LIMITS.resourceUri, 1) },
      // Both values are checked while the request is built, the id first, so a bad one never
      // reaches the backend.
      read: (params, { backend }) =>
        backend.connectorResourcesRead({
          id: idOf(params),
          uri: connectorResourceUri(params.uri, 'INVALID_PARAMS:uri'),
        }),
    }),
    changing({
      method: 'connector.register',
      description:
        'Connect a server of tools: a program of this machine (stdio, with command and args), or an address (http, sse). The user confirms it. Its tools can be used from the next turn on. Keys are entered in the settings, never here.',
      parameters: {
        id: ID,
        label: textUpTo(CONNECTOR_LIMITS.label, 1),
        transport: oneOf(...CONNECTOR_TRANSPORTS),
        command: optional(textUpTo(CONNECTOR_LIMITS.command)),
        args: optional(list(textUpTo(CONNECTOR_LIMITS.argument), 0, CONNECTOR_LIMITS.args)),
        url: optional(textUpTo(CONNECTOR_LIMITS.url)),
        headers: optional(object),
        note: optional(textUpTo(CONNECTOR_LIMITS.note)),
      },
      check(params) {
        // A label of nothing but blanks is refused here. The error names the method, not the
        // field.
        if (!isNonBlank(params.label)) throw invalidParam('connector.register');
        // The trimmed id has to stand after the spread, or the one given would win.
        return { ...params, id: idOf(params) };
      },
      // The cast turns off the type check for this argument, so the parameters above have to be
      // kept in step by hand with what the backend takes.
      change: async (connector, { backend }) => told(await backend.connectorCreate(connector as never)),
    }),
    changing({
      method: 'connector.toggle',
      description:
        'Use a connector or leave it aside. One whose program was changed pauses, and its tools are gone, until it is switched on again.',
      parameters: { id: ID, enabled: flag },
      check: ({ id, enabled }) => ({ id: idOf({ id }), enabled }),
      /** It may have come along with somebody's projects, and starts a program. */
      async shown({ id, enabled }, { backend }) {
        // Switching off starts no program, so there is nothing to show and the configuration isn't
        // read.
        if (!enabled) return {};
        const { value } = objectOf(await backend.configurationRead({ resource: 'mcp', context: {} }));
        // Looks for the stored entry with exactly this id. A connector without one is previewed
        // without a program.
        const program = listOf(objectOf(value).connectors)
          .map(objectOf)
          .find((connector) => connector.id === id);
        return program ? { program } : {};
      },
      change: async (change, { backend }) => told(await backend.connectorToggle(change)),
    }),
    changing({
      method: 'connector.remove',
      description: 'Remove a connector that the user has added.',
      parameters: { id: ID },
      check: (params) => ({ id: idOf(params) }),
      // Like the other changes, it refreshes the tools afterwards, so those of the removed
      // connector don't linger until some later reading.
      change: async (one, { backend }) => told(await backend.connectorRemove(one)),
    }),
  ];
}
