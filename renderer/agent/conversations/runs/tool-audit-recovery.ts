// A scene that an agent has made may count as unknown, because its editor did not answer in time. The project can prove later that
// it was made after all; its message in the conversation then says so, for as long as the proof stands.
import type {
  AgentChatMessage,
  AgentConversation,
} from '../../../../config/contracts/agents/chat-message.ts';
import { ACTION_IDENTITY, type AgentAction } from '../../../../config/contracts/agents/run-records.ts';
import {
  isDigest,
  isNonEmptyText,
  isObject,
  isSameText,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../../config/contracts/json-values.ts';
import { messageCall } from './message-call.ts';

/**
 * Only the texts have types here; the revisions and ledger ids stay plain JSON values, so
 * messageToolAuditRecovery checks them before it hands a record out.
 */
export interface ToolAuditRecovery extends JsonObject {
  readonly schema: typeof SCHEMA;
  readonly projectId: string;
  readonly threadKey: string;
  readonly requestId: string;
  readonly callId: string;
}

/**
 * The answer is unknown on purpose: actionsOf and actionOf check its shape before anything of it
 * is used.
 */
export type ListRuns = (wanted: JsonObject) => Promise<unknown>;

/**
 * Written into each record and asked for again on reading, so a message whose record has another
 * schema counts as having none.
 */
const SCHEMA = 'agent-tool-audit-recovery.v1';
const METHOD = 'model.generate';
/**
 * A name added here is both required of the action and copied into its record.
 */
const TEXTS = ['actionId', 'projectId', 'threadKey', 'requestId', 'callId'] as const;
/**
 * Limits both the calls that are asked about and the runs that are taken from the answer.
 */
const MAX_CALLS = 50;

const isSafe = (value: unknown): value is number => Number.isSafeInteger(value);
const historyOf = (ledgerId: unknown) => `project-ledger:${ledgerId}`;

/** Nothing for an action that was settled in another way. */
export function toolAuditRecoveryRecord(action: JsonObject): ToolAuditRecovery | undefined {
  const recovery = objectOf(action.recovery);
  const settlement = objectOf(action.settlement);
  const prior = objectOf(recovery.priorCheckpoint);
  const { commitLedgerId, commitRevision } = recovery;
  const { authorityRevision, authorityLedgerId, surfaceHistoryRef: historyRef, actionId } = action;
  // The action itself has to have ended well, in the project's own ledger.
  const isSettled =
    action.method === METHOD &&
    action.ledgerAuthority === 'project' &&
    action.mutates === true &&
    action.status === 'succeeded' &&
    action.canonicalState === 'completed';
  const isNamed =
    TEXTS.every((name) => isNonEmptyText(action[name])) &&
    action.pluginId === 'plugin:3d-director-stage' &&
    isNonEmptyText(action.nodeId) &&
    isNonEmptyText(action.surfaceId) &&
    [action.connectionGeneration, authorityRevision, authorityLedgerId].every(isSafe);
  // The recovery has to name this very action and the one error that it can make up for. Of the
  // hashes only the form is checked here.
  const isProved =
    recovery.kind === 'committed-code-model-audit.v1' &&
    recovery.actionId === actionId &&
    objectOf(recovery.originalError).code === 'SURFACE_SETTLEMENT_UNVERIFIED' &&
    prior.format === 'fabrio-file-payload.v1' &&
    [recovery.payloadHash, recovery.commitSnapshotHash, prior.sha256].every(isDigest) &&
    isSafe(commitLedgerId) &&
    isSafe(commitRevision);
  // Two pairs have to agree: the commit (ledger 7, revision 5) with what the surface reports, and
  // the authority (ledger 12, revision 9) with the settlement.
  const isSame =
    historyRef === historyOf(commitLedgerId) &&
    action.surfaceCanonicalRevision === commitRevision &&
    settlement.historyRef === historyRef &&
    settlement.actionId === actionId &&
    settlement.canonicalRevision === authorityRevision &&
    settlement.ledgerId === authorityLedgerId;
  // The authority has to have moved on past the commit: 9 over 5 passes, 5 over 5 doesn't.
  // Number() is there for the types, as isProved and isNamed already require safe integers.
  if (
    !isSettled ||
    !isNamed ||
    !isProved ||
    !isSame ||
    !(Number(authorityRevision) > Number(commitRevision))
  ) {
    return undefined;
  }
  // Everything in it comes from the action, with no time of its own, so the same action gives an
  // equal record and applyToolAuditRecoveries can tell that nothing is new.
  return {
    schema: SCHEMA,
    ...(Object.fromEntries(TEXTS.map((name) => [name, action[name]])) as Record<
      (typeof TEXTS)[number],
      string
    >),
    method: METHOD,
    status: 'succeeded',
    canonicalState: 'completed',
    historyRef,
    commitLedgerId,
    commitRevision,
    authorityRevision,
    authorityLedgerId,
    priorCheckpointHash: prior.sha256,
  };
}

/** The call that a message of an action stands for. */
function toolCallOf(message: AgentChatMessage): { callId: string; method: string } | undefined {
  const { callId, method } = objectOf(messageCall(message));
  return isNonEmptyText(callId) ? { callId, method: textOf(method) } : undefined;
}

/**
 * The record is checked again at each reading, against the message that carries it: one that names
 * another call, method or request counts as none.
 */
export function messageToolAuditRecovery(message: AgentChatMessage): ToolAuditRecovery | undefined {
  const call = toolCallOf(message);
  const record = message.data?.toolAuditRecovery;
  if (!call || !isObject(record)) return undefined;
  const { commitLedgerId, commitRevision, authorityRevision, authorityLedgerId } = record;
  const isSound =
    record.schema === SCHEMA &&
    record.method === call.method &&
    record.callId === call.callId &&
    record.requestId === message.requestId &&
    record.status === 'succeeded' &&
    record.canonicalState === 'completed' &&
    [record.actionId, record.projectId, record.threadKey].every(isNonEmptyText) &&
    [commitLedgerId, commitRevision, authorityRevision, authorityLedgerId].every(isSafe) &&
    Number(authorityRevision) > Number(commitRevision) &&
    record.historyRef === historyOf(commitLedgerId) &&
    isDigest(record.priorCheckpointHash);
  return isSound ? (record as ToolAuditRecovery) : undefined;
}

/** With `isWhole`, the actions are all that there are: a record without one goes. */
export function applyToolAuditRecoveries<
  Conversation extends Pick<AgentConversation, 'id' | 'projectId' | 'messages'>,
>(conversation: Conversation, actions: readonly JsonObject[], isWhole: boolean): Conversation {
  // Actions that prove nothing drop out here, and so do those of another project or conversation.
  const records = actions
    .flatMap((action) => toolAuditRecoveryRecord(action) ?? [])
    .filter(
      ({ projectId, threadKey }) => projectId === conversation.projectId && threadKey === conversation.id,
    );
  let isChanged = false;
  const messages = conversation.messages.map((message) => {
    // A message that stands for no call is left as it is, even when the actions are whole.
    const call = toolCallOf(message);
    if (!call) return message;
    const own = records.filter(
      ({ callId, requestId }) => callId === call.callId && requestId === message.requestId,
    );
    // Only a single record counts. Two for the same call don't settle which is right, so they are
    // treated like none.
    const match = own.length === 1 ? own[0] : undefined;
    // The old record is taken out of the data, so that it is gone unless a match puts a new one in
    // its place.
    const { toolAuditRecovery, ...data } = objectOf(message.data);
    // Without a match, a record goes only when the actions are whole; when they are just some of
    // them, its absence says nothing.
    if (!match && (!isWhole || toolAuditRecovery === undefined)) return message;
    if (match && isSameText(toolAuditRecovery, match)) return message;
    isChanged = true;
    return { ...message, data: { ...data, ...(match && { toolAuditRecovery: match }) } };
  });
  // Callers compare by identity to see whether there is anything to write, so an unchanged
  // conversation has to be the same object.
  return isChanged ? { ...conversation, messages } : conversation;
}

/** Into the conversation that the action belongs to. */
export function projectToolAuditRecovery(
  {
    state,
    edit,
  }: {
    state: { getState(): { conversation: AgentConversation | undefined } };
    edit(members: JsonObject): void;
  },
  action: JsonObject,
): void {
  // One action says nothing about the other calls, hence `false`: this can add or replace a record
  // but doesn't remove one.
  const { conversation } = state.getState();
  const next = conversation && applyToolAuditRecoveries(conversation, [action], false);
  if (next && next !== conversation) edit({ messages: next.messages });
}

/** A conversation as it was read, with what the project can prove by now. */
export async function recoverToolAuditOnRead(
  conversation: AgentConversation,
  listRuns: ListRuns | undefined,
): Promise<AgentConversation> {
  // Undefined and an empty list differ here: undefined means there was nothing to ask, while an
  // empty list means that no proof was found, and records that are there go.
  const actions = await actionsOf(conversation, listRuns);
  return actions ? applyToolAuditRecoveries(conversation, actions, true) : conversation;
}

/** Once a request has read back how its calls ended. */
export async function projectToolAuditRecoveries(
  store: Parameters<typeof projectToolAuditRecovery>[0],
  listRuns: ListRuns | undefined,
): Promise<void> {
  // The conversation is read again for each action after the wait. If another one is open by then,
  // its id doesn't match the threadKey and nothing is written into it.
  const { conversation } = store.state.getState();
  const actions = conversation && (await actionsOf(conversation, listRuns));
  for (const action of actions ?? []) projectToolAuditRecovery(store, action);
}

/** Nothing where no call of a conversation could be proved that way. */
async function actionsOf(
  { id, projectId, messages }: AgentConversation,
  listRuns: ListRuns | undefined,
): Promise<AgentAction[] | undefined> {
  // A message that already has a record is asked about whatever its method, so that the record can
  // be confirmed or removed.
  const isConcerned = (message: AgentChatMessage) =>
    toolCallOf(message)?.method === METHOD || message.data?.toolAuditRecovery !== undefined;
  const calls = messages.filter(isConcerned).flatMap((message) => toolCallOf(message)?.callId ?? []);
  // Each call is asked about once, and the latest ones win: of 60 different calls the first 10 are
  // left out.
  const callIds = [...new Set(calls)].slice(-MAX_CALLS);
  if (callIds.length === 0) return undefined;
  const wanted = { projectId, kind: 'agent-action', actionThreadKey: id, callIds, limit: MAX_CALLS };
  // A lister that rejects counts as one that found nothing, so reading a conversation doesn't fail
  // with it.
  const runs = await listRuns?.(wanted).catch(() => []);
  return listOf(runs)
    .slice(0, MAX_CALLS)
    .filter(isObject)
    .flatMap((run) => actionOf(run) ?? []);
}

/** Only when the record and its action say the same of it. */
function actionOf(run: JsonObject): AgentAction | undefined {
  // The run repeats its action's id, states, identity and settlement. If one of them differs, the
  // two may come from different moments, and neither is used.
  const action = isObject(run.action) ? (run.action as AgentAction) : undefined;
  const identity = objectOf(run.identity);
  const settlement = objectOf(run.settlement);
  const isSame =
    action !== undefined &&
    run.kind === 'agent-action' &&
    run.requestId === action.actionId &&
    run.canonicalState === action.canonicalState &&
    run.status === action.status &&
    ACTION_IDENTITY.every((name) => identity[name] === action[name]) &&
    settlement.actionId === action.actionId &&
    settlement.historyRef === action.surfaceHistoryRef;
  return isSame ? action : undefined;
}
