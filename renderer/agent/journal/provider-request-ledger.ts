// What the agent asks of providers and does on the canvas is written to the project before it happens, and again when it is
// over: a crash leaves nothing that nobody knows of.
import { type AgentControllerRun, LIVE_STATUSES } from '../../../config/contracts/agents/controller-runs.ts';
import { recordedToolResult } from '../../../config/contracts/agents/provider-feedback.ts';
import { safeAgentFailureReason } from '../../../config/contracts/agents/public-failure-text.ts';
import {
  ACTION_IDENTITY,
  type ActionStatus,
  type AgentAction,
  type AgentActionRecord,
  type AgentRunRecord,
  isSettledRun,
  isTerminal,
  type ProviderRequestRecord,
  type ProviderRequestStatus,
} from '../../../config/contracts/agents/run-records.ts';
import type { ProviderDispatchRoot } from '../../../config/contracts/agents/run-request.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import {
  isBoolean,
  isFiniteNumber,
  isNonBlank,
  isNonEmptyText,
  isObject,
  isPositiveWhole,
  isSameText,
  isText,
  isTextUpTo,
  isWholeNumber,
  type JsonObject,
  listOf,
  objectOf,
  pick,
} from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { createQueue } from '../../plugins/editing/queue.ts';
import { publicAgentFailure } from '../answers/public-failure.ts';
import { type Written, writeRun } from './run-writer.ts';

/**
 * Keeps a record in the project for each request to a provider and each action of the agent. A
 * request is written as running by start; what follows goes through updateProvider, which reads
 * the stored record, lays a patch over it and writes it back whole. An action of a provider is
 * first checked against the stored record of its request, then written under its own id. On the
 * way back, actionIn turns a stored run into an action and marks it if its success is proved. Only
 * two things live in memory alone: the inline calls under way and the write queues of the
 * requests.
 */
export interface RequestStart {
  requestId: string;
  provider: string;
  prompt: string;
  conversationId?: string;
  threadKey: string;
  projectId?: string;
  dispatchRoot?: ProviderDispatchRoot;
  model?: string;
  ofOthers?: true;
  hasSeen?: true;
}

/**
 * With changed false, somebody else had ended the request, and status is what was found there.
 */
export interface Settled {
  status: ProviderRequestStatus;
  changed: boolean;
}

/** A call that a provider waits for while its request still runs. */
export type InlineCall = Record<
  'projectId' | 'requestId' | 'callId' | 'threadKey' | 'provider' | 'method',
  string
>;

/**
 * As much of a controller run as is needed to decide whether loading it whole is worth it.
 */
export type RunSummary = Pick<AgentControllerRun, 'requestId' | 'status'>;

export type ProviderRequestLedger = ReturnType<typeof createProviderRequestLedger>;

/**
 * Reading and writing fall back on the same project, so a request started without one is found
 * again without one.
 */
const DEFAULT = 'default';
const MAX_PROMPT = 2000;
const MAX_PREVIEW = 1200;
const MAX_MODEL = 160;

/**
 * Asked of the backend before heard filters by status, so heard may return fewer actions than
 * this.
 */
const MOST_RUNS = 500;
const HEARD: readonly ActionStatus[] = ['succeeded', 'failed', 'outcome-unknown'];
/** Only the last can be at work. */
const NEWEST_CONTROLLERS = 3;

/**
 * Checks the shape of a stored action before anybody relies on it. Fields not listed here, such as
 * result, canonicalState or requestId, are unchecked and may be missing.
 */
const isWellFormed = (value: unknown): value is AgentAction =>
  isObject(value) &&
  [value.actionId, value.callId, value.method, value.pluginId, value.status].every(isText) &&
  (value.source === 'provider' || value.source === 'local') &&
  isObject(value.params) &&
  isBoolean(value.mutates) &&
  isWholeNumber(value.runtimeGeneration) &&
  isFiniteNumber(value.createdAt) &&
  isFiniteNumber(value.updatedAt);

/**
 * The backend is asked for anew at each use and not kept, so a ledger that lives long works with
 * the one that is there at the time.
 */
export function createProviderRequestLedger(backend: () => LocalBackend) {
  const inlineCalls = new Map<string, InlineCall>();
  // Written as JSON so that the parts stay apart: project p with request r1 and call 2, and
  // project p with request r and call 12, would both be "pr12" if they were just joined.
  const inlineKey = ({
    projectId,
    requestId,
    callId,
  }: Pick<InlineCall, 'projectId' | 'requestId' | 'callId'>) =>
    JSON.stringify([projectId, requestId, callId]);

  // Actions are stored with their actionId as requestId, so this reads them as well as requests.
  async function read(requestId: string, projectId: string): Promise<unknown> {
    return backend().projectAgentRun({ projectId, requestId });
  }

  /** Whose it is, and how far: its steps may be many, and this is asked at each call. */
  async function summaryOf(requestId: string, projectId: string): Promise<JsonObject> {
    const query = { projectId, requestId, summary: 'identity' };
    // An empty answer leaves found undefined, and so leads to the whole record too.
    const [found] = listOf(await backend().projectAgentRuns(query)).map(objectOf);
    // Records of earlier versions don't name their provider beside their steps.
    return found?.provider === undefined ? objectOf(await read(requestId, projectId)) : found;
  }

  // Throws for a missing record, for one of another kind and for one of another project. Updates
  // start here, so the id of an action can't be patched as if it were a request.
  async function readProvider(requestId: string, projectId = DEFAULT): Promise<ProviderRequestRecord> {
    const stored = (await read(requestId, projectId)) as ProviderRequestRecord | null;
    const isMeant =
      stored?.kind === 'provider-request' && stored.requestId === requestId && stored.projectId === projectId;
    if (!isMeant) throw failure('PROVIDER_REQUEST_IDENTITY_MISMATCH');
    return stored;
  }

  // For a request, having no project to write to is an error; recordAction passes the same answer
  // on to its caller instead.
  async function writeRequest(record: ProviderRequestRecord): Promise<Written> {
    const written = await writeRun(backend(), record);
    if (!written.authoritative) throw failure('PROVIDER_LEDGER_AUTHORITY_UNAVAILABLE');
    return written;
  }

  const writers = new Map<string, ReturnType<typeof createQueue>>();
  /** One after the other: each keeps what the one before has written. */
  async function updateProvider(requestId: string, projectId: string, patch: object): Promise<Written> {
    // No await stands between looking up the queue and storing it, so two callers at the same
    // moment share one.
    const queue = writers.get(requestId) ?? createQueue();
    writers.set(requestId, queue);
    // The queue is dropped only when idle. If another update has lined up meanwhile, it stays, or
    // the next caller would get a fresh queue and overtake that update.
    return queue
      .enqueue(() => updateNow(requestId, projectId, patch))
      .finally(() => queue.isIdle() && writers.delete(requestId));
  }

  // Reads, merges and writes the whole record, so it may run only inside the queue. If complete
  // and bindConversation ran at once, both would read the same record, and the later write would
  // drop what the earlier one had added.
  async function updateNow(requestId: string, projectId: string, patch: object): Promise<Written> {
    const stored = await readProvider(requestId, projectId);
    const { kind, threadKey, provider } = stored;
    if (!isText(threadKey) || !isText(provider)) throw failure('PROVIDER_REQUEST_IDENTITY_MISMATCH');
    // The order matters: the patch wins over what is stored, and the identity wins over the patch.
    // So no patch can move a record to another request, project, thread or provider.
    return writeRequest({ ...stored, ...patch, kind, requestId, projectId, threadKey, provider });
  }

  // The part that fail and unknown have in common. The public failure is made from the error if
  // there is one, otherwise from the reason. Only fail adds finishedAt.
  const failed = (status: ProviderRequestStatus, reason: string, requestId: string, error?: unknown) => ({
    status,
    error: safeAgentFailureReason(reason),
    failure: { ...publicAgentFailure(error ?? reason, 'AGENT_PROVIDER_HTTP_ERROR', requestId) },
  });

  const complete = (requestId: string, text: string, projectId = DEFAULT) =>
    updateProvider(requestId, projectId, {
      status: 'completed',
      finishedAt: Date.now(),
      outputPreview: text.slice(0, MAX_PREVIEW),
    });
  const cancel = (requestId: string, projectId = DEFAULT) =>
    updateProvider(requestId, projectId, { status: 'cancelled', finishedAt: Date.now() });
  const unknown = (requestId: string, reason: string, projectId = DEFAULT, error?: unknown) =>
    updateProvider(requestId, projectId, failed('outcome-unknown', reason, requestId, error));

  /** Whoever comes second finds it settled, and that is no failure. */
  async function settleIfRunning(
    requestId: string,
    projectId: string,
    settle: () => Promise<unknown>,
  ): Promise<Settled> {
    // Spares the write if the request has already ended. It can still end between this look and
    // the write, which the catch below deals with.
    const { status } = await readProvider(requestId, projectId);
    if (status !== 'running') return { status, changed: false };
    try {
      await settle();
      return { status: (await readProvider(requestId, projectId)).status, changed: true };
    } catch (error) {
      // The race was lost: the record had ended before this write came. writeRun doesn't repeat
      // it, as the code begins with provider_request_. Other errors go on to the caller.
      if (failureOf(error).code !== 'provider_request_terminal_immutable') throw error;
      const now = await readProvider(requestId, projectId);
      // If the request still runs, nobody else has settled it, so the refusal can't be passed off
      // as a race.
      if (now.status === 'running') throw error;
      return { status: now.status, changed: false };
    }
  }

  /** An action of a provider belongs to a request that the project knows, and that may still act. */
  async function requireAudited(action: AgentAction): Promise<void> {
    const { requestId, threadKey, callId, projectId = DEFAULT, provider, method, actionId } = action;
    // Without these ids, or a backend that can read runs, there is nothing to check the action
    // against, so it is refused.
    if (!requestId || !threadKey || !callId || !backend().offers('projectAgentRun')) {
      throw failure('PROVIDER_ACTION_IDENTITY_INVALID');
    }
    const run = await summaryOf(requestId, projectId);
    const inline = inlineCalls.get(inlineKey({ projectId, requestId, callId }));
    // The key holds only project, request and call, so thread, provider and method are compared as
    // well. Where no call is registered, threadKey is compared with undefined and fails, since it
    // was found to be non-empty above.
    const isInline =
      inline?.threadKey === threadKey && inline.provider === provider && inline.method === method;
    // A completed request may act; a running one only through a call registered with
    // beginNativeInlineAction. A failed or cancelled one gets no further than maySettle, for which
    // the stored action is read only when the cases before it don't hold.
    const mayAct =
      (run.kind === 'provider-request' &&
        (run.status === 'completed' || (run.status === 'running' && isInline))) ||
      (run.kind === 'agent-controller' && LIVE_STATUSES.includes(String(run.status))) ||
      // What was under way when its request ended may always say how it ended itself.
      maySettle(await read(actionId, projectId), action);
    // Being allowed to act isn't enough: the record must also belong to the same thread, project
    // and provider. The test for a blank provider keeps two missing ones from passing as equal.
    const isOwn =
      run.requestId === requestId &&
      run.threadKey === threadKey &&
      run.projectId === projectId &&
      isNonBlank(provider) &&
      run.provider === provider;
    if (!mayAct || !isOwn) throw failure('PROVIDER_REQUEST_NOT_AUDITED');
  }

  // Gives undefined for a backend that can't read runs, for a record that isn't an action and for
  // one that is malformed; callers can't tell these apart.
  async function readAction(actionId: string, projectId = DEFAULT): Promise<AgentAction | undefined> {
    if (!backend().offers('projectAgentRun')) return undefined;
    return actionIn(await read(actionId, projectId));
  }

  return Object.freeze({
    async start(request: RequestStart): Promise<Written> {
      const { requestId, provider, prompt, conversationId, threadKey, projectId = DEFAULT } = request;
      const { dispatchRoot, model, ofOthers, hasSeen } = request;
      if (!isNonBlank(threadKey)) throw failure('PROVIDER_THREAD_IDENTITY_REQUIRED');
      const isPlain = isNonBlank(model) && isTextUpTo(model, MAX_MODEL);
      // A model name that the filter would change, or that is blank or too long, is left out
      // altogether. The request starts all the same.
      const isPublic = isPlain && safeAgentFailureReason(model, MAX_MODEL) === model;
      // Only the root itself carries the budget policy as a field of its own: with root a, request
      // a gets dispatchBudgetPolicy, while request b gets just the reference to a.
      const isRoot = dispatchRoot?.requestId === requestId;
      // Written without the queue, as there is nothing stored to merge with. It must be awaited
      // before complete, fail or the like, which throw if they find no record.
      return writeRequest({
        kind: 'provider-request',
        requestId,
        provider,
        ...(isPublic && { model }),
        prompt: prompt.slice(0, MAX_PROMPT),
        ...(conversationId && { conversationId }),
        threadKey,
        projectId,
        status: 'running',
        startedAt: Date.now(),
        ...(ofOthers && { ofOthers }),
        ...(hasSeen && { hasSeen }),
        ...(dispatchRoot && { dispatchRoot }),
        ...(isRoot && { dispatchBudgetPolicy: dispatchRoot.policy }),
      });
    },
    complete,
    fail: (requestId: string, reason: string, projectId = DEFAULT, error?: unknown) =>
      updateProvider(requestId, projectId, {
        ...failed('failed', reason, requestId, error),
        finishedAt: Date.now(),
      }),
    cancel,
    unknown,
    // Leaves the status as it is, so it can be called while the request runs.
    bindConversation: (requestId: string, conversationId: string, projectId = DEFAULT) =>
      updateProvider(requestId, projectId, { conversationId }),
    settleCancelledIfRunning: (requestId: string, projectId = DEFAULT) =>
      settleIfRunning(requestId, projectId, () => cancel(requestId, projectId)),
    markUnknownIfUnsettled: (requestId: string, reason: string, projectId = DEFAULT) =>
      settleIfRunning(requestId, projectId, () => unknown(requestId, reason, projectId)),

    async recordAction(given: AgentAction): Promise<Written> {
      // Comes before the write, so a refused action leaves no record. Local actions have no
      // provider request behind them and skip this.
      if (given.source === 'provider') await requireAudited(given);
      const { result, mutates } = given;
      // Puts the reduced result into a copy; the action that the caller holds keeps its full one.
      const action = result === undefined ? given : { ...given, result: recordedToolResult(result, mutates) };
      const { actionId, projectId = DEFAULT, status, canonicalState, settlement } = action;
      // The actionId takes the place of requestId here, which is how readAction finds it. The id
      // of the provider request stays within the action.
      const record: AgentActionRecord = {
        kind: 'agent-action',
        requestId: actionId,
        projectId,
        status,
        canonicalState,
        identity: pick(action, ACTION_IDENTITY) as AgentActionRecord['identity'],
        ...(settlement && { settlement }),
        action,
      };
      return writeRun(backend(), record as AgentRunRecord);
    },
    readAction,
    /** What a conversation has heard from its tools, the oldest first: also what fails has told something. */
    async heard(projectId: string, threadKey: string): Promise<AgentAction[]> {
      const query = { projectId, kind: 'agent-action', actionThreadKey: threadKey, limit: MOST_RUNS };
      return listOf(await backend().projectAgentRuns(query))
        .flatMap((run) => actionIn(run) ?? [])
        .filter(({ status }) => HEARD.includes(status))
        .reverse();
    },
    /** What a conversation has asked its models. */
    async requests(projectId: string, threadKey: string): Promise<ProviderRequestRecord[]> {
      const query = { projectId, kind: 'provider-request', threadKey, limit: MOST_RUNS };
      return listOf(await backend().projectAgentRuns(query)) as ProviderRequestRecord[];
    },
    /** What a conversation has begun and not ended, as far as the project knows, and what of it has ended untold. */
    async underWay(
      projectId: string,
      threadKey: string,
      isUntold: (run: RunSummary) => boolean = () => true,
    ) {
      const runs = async (query: object) =>
        listOf(await backend().projectAgentRuns({ projectId, ...query })).map(objectOf);
      const requests = await runs({ kind: 'provider-request', threadKey, summary: 'identity' });
      const actions = await runs({ kind: 'agent-action', actionThreadKey: threadKey, summary: 'identity' });
      // The summaries are enough to pick the open actions; only these are then read whole.
      const open = actions.filter(({ status }) => !isSettledRun(status));
      const query = { kind: 'agent-controller', threadKey, limit: NEWEST_CONTROLLERS };
      const newest = await runs({ ...query, summary: 'identity' });
      const isLive = ({ status }: RunSummary) => LIVE_STATUSES.includes(status);
      // Their steps may be many: usually nobody needs them.
      const isWanted = (newest as unknown as RunSummary[]).some((run) => isLive(run) || isUntold(run));
      // If the three newest have all ended and isUntold is false for each, the second query is
      // spared, and controllers and ended are both empty. With the default isUntold, a single
      // controller is enough to load them.
      const controllers = (isWanted ? await runs(query) : []) as unknown as AgentControllerRun[];
      // The queries run one after another, so this is no snapshot of one moment. completedIds
      // draws on the summaries and is filled even if no controller was loaded. An action that
      // can't be read is dropped and doesn't fail the rest.
      return {
        requestIds: requests
          .filter(({ status }) => status === 'running')
          .map(({ requestId }) => String(requestId)),
        completedIds: [...requests, ...newest]
          .filter(({ status }) => status === 'completed')
          .map(({ requestId }) => String(requestId)),
        actions: (
          await Promise.all(
            open.map(({ requestId }) => readAction(String(requestId), projectId).catch(() => undefined)),
          )
        ).filter((action) => action !== undefined),
        /** Taken to a verified answer, and not there yet. */
        controllers: controllers.filter(isLive),
        /** The newest of those that have ended, the last one first. */
        ended: controllers.filter((run) => !isLive(run)),
      };
    },
    async reconcileCommittedModelAction(actionId: string, projectId = DEFAULT): Promise<boolean> {
      const { offers, projectDiagnostics: look, projectUpsertAgentRun: write } = backend();
      if (!offers('projectDiagnostics', 'projectUpsertAgentRun')) return false;
      const { projectId: found, revision } = objectOf(await look({ projectId }));
      // Another project may be the one that answers; its revision would mean nothing for this
      // action.
      if (found !== projectId || !Number.isSafeInteger(revision)) return false;
      // The revision just read goes along as the one expected. An answer without ok gives false,
      // while an error that is thrown reaches the caller.
      const answer = await write({ projectId, reconcileActionId: actionId, expectedRevision: revision });
      return objectOf(answer).ok === true;
    },
    /** Answers how to let go of it. */
    beginNativeInlineAction(call: InlineCall): () => void {
      if (!Object.values(call).every(isNonEmptyText)) throw failure('PROVIDER_ACTION_IDENTITY_INVALID');
      const key = inlineKey(call);
      // Replacing the entry would let the second call act under the first one's key, so it throws.
      if (inlineCalls.has(key)) throw failure('PROVIDER_NATIVE_CALL_DUPLICATE');
      inlineCalls.set(key, call);
      return () => {
        // Compares the object and not just the key: letting go twice, or late, doesn't remove a
        // newer call that has taken the same key.
        if (inlineCalls.get(key) === call) inlineCalls.delete(key);
      };
    },
  });
}

/** The same action, not settled yet, and nothing is begun with it. */
function maySettle(stored: unknown, action: AgentAction): boolean {
  const known = actionIn(stored);
  // The stored action must still be open, and the new one must bring its end or say that its
  // outcome is unknown. So nobody can use this to carry on under an ended request, to end an
  // action twice, or to swap its method or params.
  return (
    known !== undefined &&
    !isTerminal(known.canonicalState) &&
    (isTerminal(action.canonicalState) || action.canonicalState === 'unknown-after-dispatch') &&
    known.method === action.method &&
    isSameText(known.params, action.params) &&
    ACTION_IDENTITY.every((name) => known[name] === action[name])
  );
}

/** As the project has it; a change that it has no proof of stays without its word. */
export function actionIn(run: unknown): AgentAction | undefined {
  const { kind, action, settlement } = objectOf(run);
  // A malformed action counts as none, so callers need to handle only undefined.
  if (kind !== 'agent-action' || !isWellFormed(action)) return undefined;
  return isProven(action, objectOf(settlement)) ? { ...action, ledgerAuthority: 'project' } : action;
}

function isProven(action: AgentAction, settlement: JsonObject): boolean {
  // Both fields must agree on success; an action that failed is returned, but without the mark.
  if (action.status !== 'succeeded' || action.canonicalState !== 'completed') return false;
  // An action that changed nothing has no change to prove, so its success is enough.
  if (!action.mutates) return true;
  const { surfaceHistoryRef, actionId } = action;
  // The first proof: the settlement stored beside the action names a ledger entry, a revision and
  // the same history reference as the action. The reference must not be blank, or two missing ones
  // would match.
  const isSettled =
    isPositiveWhole(settlement.ledgerId) &&
    isPositiveWhole(settlement.canonicalRevision) &&
    isNonBlank(surfaceHistoryRef) &&
    settlement.historyRef === surfaceHistoryRef;
  const receipt = objectOf(action.registrySettlement);
  const { id } = objectOf(receipt.definition);
  // The second proof, for saving a custom node only: the receipt must name this very action, and
  // the reference must be built from both ids. Node n1 saved by action a7 needs
  // "custom-node-registry:n1:a7".
  const isRegistered =
    action.method === 'custom_node.save' &&
    action.pluginId === 'core-canvas' &&
    receipt.type === 'custom-node-registry' &&
    receipt.acknowledged === true &&
    receipt.actionId === actionId &&
    receipt.method === action.method &&
    receipt.pluginId === action.pluginId &&
    isNonBlank(id) &&
    surfaceHistoryRef === `custom-node-registry:${id}:${actionId}`;
  return isSettled || isRegistered;
}
