// What agents leave in a project, which providers they use, and what they may do on this machine.
import { projectIdFrom } from '../identifiers.ts';
import { type JsonObject, objectOf, withoutAbsent } from '../json-values.ts';
import { loose, object } from '../schema.ts';
import { type InProject, inProject, nothing, perhapsInProject, projectAlone } from './inputs.ts';
import { answers, operation, serverOperation } from './operation.ts';

/**
 * The payload's shape when it is passed as an object. Out of an address `includeMetadata` is a
 * text in spite of its type, so it must not be tested for truth: 'false' would count as true.
 */
interface WantedConversation {
  conversationId: string;
  includeMetadata?: boolean;
}

/**
 * Each entry ties one channel and one route to a method of the store and a method of the service.
 * Where an entry has a `with`, that function makes the list of arguments, with the project first,
 * so a change in a method's parameters must be followed there. Most of these functions serve both
 * sides; the lists of runs and of conversations treat them differently, because the service's
 * values may come out of an address as texts and get a default limit there.
 */
export const AGENTS = {
  projectUpdateAgentConversationView: operation({
    channel: 'project:agent-conversation-view',
    route: 'POST /api/agent/conversations/view',
    input: inProject(object),
    tellsPhones: true,
    store: 'updateAgentConversationView',
    service: 'agentSessionService.updateConversationView',
  }),
  projectAgentSessionIndex: operation({
    channel: 'project:agent-session-index',
    route: 'GET /api/agent/session-index?projectId',
    input: perhapsInProject(object),
    store: { method: 'agentSessionIndex', with: projectAlone },
    service: { method: 'agentSessionService.sessionIndex', with: projectAlone },
  }),
  projectAgentConversation: operation({
    channel: 'project:agent-conversation',
    route: 'GET /api/agent/conversation?projectId&conversationId&includeMetadata',
    input: inProject(loose<WantedConversation>()),
    store: { method: 'getAgentConversation', with: wantedConversation },
    service: { method: 'agentSessionService.getConversation', with: wantedConversation },
  }),
  projectDeleteAgentConversation: operation({
    channel: 'project:agent-conversation-delete',
    route: 'POST /api/agent/conversations/delete',
    input: inProject(object),
    store: 'deleteAgentConversation',
    service: 'agentSessionService.deleteConversation',
  }),
  projectUpsertAgentConversation: operation({
    channel: 'project:agent-conversation-upsert',
    route: 'POST /api/agent/conversations/upsert',
    input: inProject(object),
    tellsPhones: true,
    store: 'upsertAgentConversation',
    service: 'agentSessionService.upsertConversation',
  }),
  projectUpsertAgentRun: operation({
    channel: 'project:agent-run-upsert',
    route: 'POST /api/agent/runs/upsert',
    input: inProject(object),
    store: 'upsertAgentRun',
    service: 'agentSessionService.upsertRun',
  }),
  projectCheckpointAgentController: operation({
    channel: 'project:agent-controller-checkpoint',
    route: 'POST /api/agent/sessions/checkpoint',
    input: inProject(object),
    tellsPhones: true,
    store: 'checkpointAgentController',
    service: 'agentSessionService.checkpoint',
  }),
  /** Whether a request, or a message that waits, was begun here. Any other goes on only when its user says so. */
  projectAgentWorkIsOwn: operation({
    channel: 'project:agent-work-is-own',
    route: 'GET /api/agent/own-work?projectId&of&id',
    input: inProject(loose<{ of: string; id: string }>()),
    tellsPhones: true,
    store: 'isOwnAgentWork',
    service: 'agentSessionService.isOwnWork',
    answer: answers<boolean>(),
  }),
  projectAgentRuns: operation({
    channel: 'project:agent-runs',
    route: 'GET /api/agent/runs?projectId&limit&kind&requestId&threadKey&actionThreadKey&callIds&summary',
    input: perhapsInProject(object),
    store: { method: 'listAgentRuns', with: wantedRuns },
    service: { method: 'agentSessionService.listRuns', with: queriedRuns },
  }),
  projectAgentRun: operation({
    channel: 'project:agent-run',
    route: 'GET /api/agent/runs/:requestId?projectId',
    input: inProject(loose<{ requestId: string }>()),
    store: { method: 'getAgentRun', with: wantedRun },
    service: { method: 'agentSessionService.getRun', with: wantedRun },
  }),
  projectAgentConversations: operation({
    channel: 'project:agent-conversations',
    route: 'GET /api/agent/conversations?projectId&limit',
    input: perhapsInProject(loose<{ limit?: number }>()),
    store: { method: 'listAgentConversations', with: newestConversations },
    service: {
      method: 'agentSessionService.listConversations',
      // Turns a limit such as '12' into 12. An absent limit or one that is no number becomes NaN,
      // and like 0 it falls back to 30. The store's side sets no such default: newestConversations
      // leaves an absent limit out.
      with: ({ projectId, limit }) => [projectId, Number(limit) || 30],
    },
  }),
};

/**
 * None of these names a store: an entry has either a channel alone or a channel with a route and a
 * service. Several share one path and differ by verb, as reading, saving and removing the provider
 * settings do. On each path just one entry carries `refusesOtherVerbs`, so whoever moves or
 * removes that entry has to take the flag along.
 */
export const AGENT_SETTINGS = {
  projectAuthorizeAgentVerifierSupplement: operation({
    channel: 'project:agent-verifier-supplement-authorize',
  }),
  getAgentBridgeSessionToken: operation({
    channel: 'agent-bridge:session-token',
    input: nothing,
    answer: answers<string>(),
  }),
  updateAgentWorkspaceAuthorization: operation({ channel: 'agent-bridge:workspace-authorization' }),
  replyAgentWorkspacePermission: operation({ channel: 'agent-bridge:workspace-permission-reply' }),
  selectAgentDirectory: operation({
    channel: 'agent:select-directory',
    input: nothing,
    answer: answers<string | null>(),
  }),
  selectAgentAttachmentFiles: operation({
    channel: 'agent:select-attachment-files',
    input: nothing,
    answer: answers<string[]>(),
  }),

  agentProviderSettings: operation({
    channel: 'agent-provider-settings:get',
    route: 'GET /api/agent/providers?discoverCli',
    tellsPhones: true,
    service: 'agentProviderSettingsService.read',
    refusesOtherVerbs: true,
  }),
  saveAgentProviderSettings: operation({
    channel: 'agent-provider-settings:save',
    route: 'POST /api/agent/providers',
    service: {
      method: 'agentProviderSettingsService.save',
      // The flag comes after the spread, so it is false even if what the service saved has a
      // member of that name.
      answer: (saved) => ({ ...objectOf(saved), restartRequired: false }),
    },
  }),
  removeAgentProviderSettings: operation({
    channel: 'agent-provider-settings:remove',
    route: 'DELETE /api/agent/providers',
    service: {
      method: 'agentProviderSettingsService.remove',
      // The service gets the bare id as its only argument; whatever else came with the request is
      // dropped here.
      with: (input) => [objectOf(input).providerId],
    },
  }),
  probeAgentProvider: operation({
    channel: 'agent-provider-settings:probe',
    route: 'POST /api/agent/providers/probe',
    service: 'agentProviderSettingsService.probe',
    refusesOtherVerbs: true,
  }),
  probeAgentProviderModel: operation({
    channel: 'agent-provider-settings:probe-model',
    route: 'POST /api/agent/providers/probe-model',
    service: 'agentProviderSettingsService.probeModel',
    refusesOtherVerbs: true,
  }),
  agentUserMemoryGet: operation({
    channel: 'agent-user-memory:get',
    route: 'GET /api/agent/user-memory',
    input: nothing,
    service: 'applicationMemoryService.read',
    refusesOtherVerbs: true,
  }),
  agentUserMemorySave: operation({
    channel: 'agent-user-memory:save',
    route: 'PUT /api/agent/user-memory',
    service: 'applicationMemoryService.save',
  }),
};

/**
 * These have a route but no channel, and they declare no input. What arrives is therefore of
 * unknown shape, and each `with` goes through objectOf before it picks members and puts them in
 * the order that the service's method takes.
 */
export const AGENT_SESSION_ROUTES = {
  agentSessions: serverOperation({
    route: 'GET /api/agent/sessions?projectId&limit',
    service: {
      method: 'agentSessionService.listSessions',
      // '25' becomes 25. Without a limit, with 0 or with a word in its place, 100 sessions are
      // asked for.
      with: (query) => [objectOf(query).projectId, Number(objectOf(query).limit) || 100],
    },
  }),
  agentSessionEvents: serverOperation({
    route: 'GET /api/agent/sessions/:requestId/events?projectId&after_seq&event_epoch',
    service: {
      method: 'agentSessionService.resume',
      // The four values go on by position and unconverted: `after_seq` keeps the form it had in
      // the query, and a member that is absent arrives as undefined instead of moving the others
      // up.
      with(query) {
        const { projectId, requestId, after_seq, event_epoch } = objectOf(query);
        return [projectId, requestId, after_seq, event_epoch];
      },
    },
  }),
  agentSession: serverOperation({
    route: 'GET /api/agent/sessions/:requestId?projectId',
    service: {
      method: 'agentSessionService.getSession',
      // The project comes first although the route names the request first.
      with: (query) => [objectOf(query).projectId, objectOf(query).requestId],
    },
  }),
};

/** For editors that write on what they have read, its digest comes along. */
function wantedConversation(payload: InProject & WantedConversation): unknown[] {
  // Comparing as text covers both ways in: true and 'true' ask for the metadata, while false,
  // 'false', '1' and an absent member do not.
  const { conversationId } = payload;
  // In an address it is a text.
  const withMetadata = String(payload.includeMetadata) === 'true';
  // The second argument has two forms. With metadata it is { conversationId: 'c1',
  // includeMetadata: true }, otherwise the bare 'c1', so the methods behind it must accept both.
  return withArgument(payload, withMetadata ? { conversationId, includeMetadata: true } : conversationId);
}

/**
 * Serves the store and the service alike, as the id of a request is a text on either way and needs
 * no conversion.
 */
function wantedRun(payload: InProject & { requestId: string }): unknown[] {
  return withArgument(payload, payload.requestId);
}

/**
 * For the store, whose payload keeps its own types: nothing is converted here and no default limit
 * is set. The service's counterpart is queriedRuns; a new filter has to be added to both.
 */
function wantedRuns(payload: InProject & JsonObject): unknown[] {
  return withArgument(payload, runQuery(payload));
}

/** The same out of an address, where everything is a text. */
function queriedRuns(payload: InProject & JsonObject): unknown[] {
  // Only the members named here reach the service. One that is added to the route but not to this
  // list is silently dropped.
  const { limit, summary, callIds, kind, requestId, threadKey, actionThreadKey } = payload;
  // A limit of '20' becomes 20, and an absent one 100. `summary` has three outcomes: 'identity'
  // stays a word, true or 'true' becomes true, and anything else, absent included, becomes false.
  // An empty `kind` counts as none. `callIds` is a list written as JSON in an address, so
  // '["a","b"]' becomes two ids, while a list that is already one passes as it is. A text that is
  // not JSON throws here, before the service is called.
  const query = {
    limit: Number(limit) || 100,
    summary: summary === 'identity' ? summary : String(summary) === 'true',
    kind: kind || undefined,
    requestId,
    threadKey,
    actionThreadKey,
    callIds: typeof callIds === 'string' ? JSON.parse(callIds) : callIds,
  };
  // The service is given a query object even when nothing was asked for, since `limit` and
  // `summary` have values by now. The store may get a bare number instead, or no second argument.
  return [projectIdFrom(payload), withoutAbsent(query)];
}

/**
 * Without a limit the list holds the project alone, which leaves the number to the store.
 */
function newestConversations(payload: InProject & { limit?: number }): unknown[] {
  return withArgument(payload, payload.limit);
}

/**
 * Builds the list for a method whose second argument may be left out. Only undefined counts as
 * left out: null, 0 and an empty text are passed on, so a limit of 0 still arrives as 0.
 */
function withArgument(payload: InProject, argument: unknown): unknown[] {
  return argument === undefined ? projectAlone(payload) : [projectIdFrom(payload), argument];
}

/**
 * These make a query by being present, whatever their value, and they are also the names that
 * runQuery copies. `kind` and `summary` are kept apart because there only a true value counts.
 */
const RUN_FILTERS = ['requestId', 'threadKey', 'actionThreadKey', 'callIds'];

/** Runs are listed by a query object as soon as the payload asks for more than a number of them. */
function runQuery(payload: JsonObject): unknown {
  // Null counts as given; only undefined is taken for absent.
  const has = (member: string) => payload[member] !== undefined;
  // `summary: false` or an empty `kind` does not make a query by itself, as it asks for nothing
  // beyond the plain list.
  const isFiltered = payload.kind || payload.summary || RUN_FILTERS.some(has);
  // { limit: 20 } gives the number 20, and a payload with neither limit nor filter gives
  // undefined, which withArgument turns into the project alone.
  if (!isFiltered) return payload.limit;
  // Once there is a query, presence decides for every member: { limit: 20, requestId: 'r1',
  // summary: false } keeps all three, the false one too. The project's id is not among the names,
  // since it travels as the first argument.
  const members = ['limit', 'kind', 'summary', ...RUN_FILTERS].filter(has);
  return Object.fromEntries(members.map((member) => [member, payload[member]]));
}
