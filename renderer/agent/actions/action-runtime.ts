// Every call of a tool takes this way: refused or allowed, put to the user where he decides, written down, done, and proved.
// What is refused anyway is never put to him.
import { agentTool } from '../../../config/contracts/agents/agent-tools.ts';
import { productApprovalRequired } from '../../../config/contracts/agents/product-approval.ts';
import type { AgentAction } from '../../../config/contracts/agents/run-records.ts';
import { failureOf, messageOf } from '../../../config/contracts/failure.ts';
import { isText, type JsonObject, listOf, objectOf } from '../../../config/contracts/json-values.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { describeGenerationFailure } from '../../media-generation/failures/generation-failures.ts';
import type { ChildExecutor } from '../delegation/child-agents.ts';
import type { ProviderRequestLedger } from '../journal/provider-request-ledger.ts';
import { type AgentMethod, isOutcomeUnknown, type MethodCall, type Place } from '../methods/agent-method.ts';
import { openCanvas } from '../methods/canvas/canvas-write.ts';
import type { SaidByUser } from '../methods/media/media-source.ts';
import type { MediaWork } from '../methods/media/media-work.ts';
import type { NormalizedToolCall } from '../turns/tool-calls.ts';
import { ADJUSTED, type ApprovalHost, askUser } from './action-approval.ts';
import { type ActionRecord, type ActionStep, createActionRecord } from './action-record.ts';
import { createApprovalGrants } from './approval-grants.ts';
import { type ApprovalQuestions, createApprovalQuestions } from './approval-questions.ts';
import { correctableToolFailure } from './correctable-failures.ts';
import { type Approval, type JudgedCall, type JudgedRequest, throughGates } from './gates.ts';
import { type AskedOrder, createPaidOrders } from './paid-orders.ts';
import { evidenceOf, newestEntries } from './project-evidence.ts';
import { createSentAddresses, type SentAddresses } from './sent-addresses.ts';
import { readSurfaceEvidence } from './surface-evidence.ts';
import { createToolLoopGuard, type ToolLoopGuard } from './tool-loop-guard.ts';
import { type ReceiptError, refusalOf as refusal, type ToolReceipt } from './tool-receipt.ts';

export interface DispatchHost {
  /** What the page hasn't saved yet comes first. */
  savePage(projectId: string): Promise<void>;
  /** Answers how to let the window close again. */
  guardExit(message: string): () => void;
}

/** What the user has to decide about, as he sees it. */
export interface AskedAction {
  readonly actionId: string;
  readonly preview: JsonObject;
}

/** One call on its way. */
export interface ActionWork {
  readonly method: AgentMethod;
  readonly record: ActionRecord;
  readonly call: MethodCall;
  /** For a provider that gives up some time. */
  readonly askWithinMs?: number;
  /** What the user has agreed to already, by its digest. */
  readonly agreedTo?: string;
  /** He was asked about this very call. */
  readonly wasAsked?: boolean;
  /** What it would have made for money, where its user is asked about that. */
  readonly order?: AskedOrder;
  /** What it would carry out of the project. */
  readonly sends?: string;
  /** The user is asked. */
  onQuestion?(asked: AskedAction): void;
  /** It has ended after all, and nobody waited any more. */
  onLateReceipt?(receipt: ToolReceipt): void;
}

export interface ActionHost extends DispatchHost, ApprovalHost {
  ledger: Pick<ProviderRequestLedger, 'recordAction'>;
  methods: ReadonlyMap<string, AgentMethod>;
  backend(place: Place): LocalBackend;
  media?: MediaWork;
}

export interface CallOptions extends Pick<ActionWork, 'askWithinMs' | 'onQuestion' | 'onLateReceipt'> {
  /** Ends with whoever waits for the result. */
  readonly signal: AbortSignal;
  /** Within which the same call may be made so often; the whole request where nothing is said. */
  readonly loopScope?: string;
  /** By which it is judged besides. */
  readonly request?: JudgedRequest;
  /** It will be made, unless the user says no. */
  onBegun?(call: Pick<JudgedCall, 'call' | 'fingerprint'>, paidTo?: string): Promise<void>;
}

/** The calls of one request: what the user allowed for it, and what was asked too often, ends with it. */
export interface RequestActions {
  invoke(place: Place, call: NormalizedToolCall, options: CallOptions): Promise<ToolReceipt>;
  /** What was called so far, for a request that goes on after a reload. */
  readonly calls: Pick<ToolLoopGuard, 'snapshot' | 'restore'>;
  /** The cards that it has added or changed. */
  changedNodeIds(): readonly string[];
  /** Why no further call is carried out. */
  stopped(): 'approval' | 'repetition' | undefined;
}

export interface ActionRuntime {
  /** What waits for the user, and his word. */
  readonly questions: Pick<ApprovalQuestions, 'state' | 'decide' | 'withdraw'>;
  /** With what the request itself forbids. */
  begin(
    refusalOf?: (method: string) => ReceiptError | undefined,
    said?: SaidByUser,
    helper?: ChildExecutor,
    addresses?: SentAddresses,
  ): RequestActions;
}

const APPROVAL_STOPPED = {
  code: 'AGENT_APPROVAL_STOPPED',
  message: '前一项审批操作未完成，本次执行已停止。',
};
const UNDER_WAY = { code: 'DUPLICATE_PROVIDER_CALL', message: 'The same call is already in progress.' };
const ASKING = {
  code: 'AGENT_APPROVAL_ALREADY_PENDING',
  message: 'Another action waits for the user. Call again when it is decided.',
};

const FILES = ['workspace', 'file'];
const COMMANDS = ['workspace.run_command', 'workspace.shell', 'repl.node_eval'];
/** Shorter ones would only get around the limit of repeated calls. */
const LEAST_WAIT_MS = 1000;
const EXIT_MESSAGE = '对话任务仍在进行，请完成后重试退出。';
/** How long a stopped tool may take to tell how it ended. */
const STOP_GRACE_MS = 3000;
const AUDIT_AGAIN_MS = [2000, 10_000, 60_000];

const UNCONFIRMED: ActionStep = {
  status: 'outcome-unknown',
  canonicalState: 'unknown-after-dispatch',
  error: {
    code: 'CANCEL_ACK_REQUIRED',
    message: 'dispatch was already sent; cancellation requires an exact surface abort acknowledgement',
  },
};
const STOPPED: ActionStep = {
  status: 'cancelled',
  canonicalState: 'cancelled',
  error: { code: 'SURFACE_ABORT_ACK', message: 'The tool was stopped before it changed anything.' },
};

export function createActionRuntime(host: ActionHost): ActionRuntime {
  const questions = createApprovalQuestions();
  const underWay = new Set<string>();
  /** The action that its user thinks about, or that is being done since he has agreed. One at a time in a conversation. */
  let askedAbout: string | undefined;

  /** What a change may have made out of date: also what a command finds, once its files are others. */
  function readsAfter(changed: string): string[] {
    const families = [familyOf(changed), 'canvas'];
    const isOfFiles = FILES.includes(familyOf(changed)) && !COMMANDS.includes(changed);
    return [...host.methods.values()]
      .filter(({ mutates, declaration: { method } }) =>
        mutates ? isOfFiles && COMMANDS.includes(method) : families.includes(familyOf(method)),
      )
      .map(({ declaration }) => declaration.method);
  }

  const allReads = () =>
    [...host.methods.values()].flatMap(({ mutates, declaration }) => (mutates ? [] : declaration.method));

  function begin(
    refusalOf?: (method: string) => ReceiptError | undefined,
    said?: SaidByUser,
    helper?: ChildExecutor,
    addresses = createSentAddresses(said),
  ): RequestActions {
    const guard = createToolLoopGuard();
    const grants = createApprovalGrants();
    const orders = createPaidOrders();
    const repeated = new Set<string>();
    const changed = new Set<string>();
    let stopped: ReturnType<RequestActions['stopped']>;

    function count({ method, params, argsDelta }: NormalizedToolCall, loopScope?: string) {
      const verdict = guard.check(method, params ?? argsDelta, loopScope);
      if (!verdict.ok) {
        if (repeated.has(verdict.scopedFingerprint)) stopped = 'repetition';
        repeated.add(verdict.scopedFingerprint);
      }
      return verdict;
    }

    async function workFor(
      place: Place,
      { call: asked, agreedTo }: JudgedCall,
      { signal, ...options }: CallOptions,
    ): Promise<ActionWork> {
      const method = host.methods.get(asked.method)!;
      const params = asked.params!;
      const backend = host.backend(place);
      const nodeId = await method.nodeOf?.(params, place, backend);
      const record = createActionRecord(host.ledger, newAction(place, method, asked.callId, params, nodeId));
      const { media } = host;
      const more = { ...(media && { media }), ...(said && { said }), ...(helper && { helper }) };
      const call = { place, actionId: record.now().actionId, signal, backend, ...more };
      return { method, record, call, ...options, ...(agreedTo !== undefined && { agreedTo }) };
    }

    /** His word, where he decides about such a call; and whether the canvas is still the one that he was asked about. */
    async function approved(work: ActionWork, order: AskedOrder | undefined): Promise<Approval> {
      const { actionId, method, params } = work.record.now();
      const readCanvas = async () => (await openCanvas(work.call)).document;
      // What changes something elsewhere is put to its user with all that it is given.
      const isTold = work.method.mutates && !agentTool(method);
      const sends = isTold ? undefined : await addresses.carrying(method, params, readCanvas);
      const isAsked =
        work.method.isAlwaysAsked ||
        sends ||
        productApprovalRequired(method, params) ||
        (await work.method.isAskedHere?.(params, work.call));
      if (!order && (!isAsked || grants.allows(method, params))) return { work };
      if (askedAbout) return { refused: ASKING };
      askedAbout = actionId;
      let wasAsked = false;
      const onQuestion: ActionWork['onQuestion'] = (asked) => {
        wasAsked = true;
        work.onQuestion?.(asked);
      };
      const asked = { ...work, ...(sends && { sends }), ...(order && { order }), onQuestion };
      const word = await askUser(host, questions, asked, order ? orders.grants : grants);
      if ('refused' in word) return word;
      const { isAllowed, documentHash, edits } = word;
      if (!isAllowed) return { known: settled(work, work.record.receipt(), wasAsked) };
      const call = { ...work.call, ...(documentHash && { documentHash }), ...(edits && { edits }) };
      return { work: { ...work, call, wasAsked } };
    }

    /** What follows from its end for the calls that come after it. */
    function settled({ method, record }: ActionWork, ended: ToolReceipt, wasAsked = false): ToolReceipt {
      const { method: name, params } = record.now();
      const { status } = ended;
      grants.settle(name, params, status);
      // Against the user's word nothing more is tried.
      const mayGoOn = ended.error?.code === ADJUSTED.code || correctableToolFailure(ended);
      if (wasAsked && status !== 'succeeded' && !mayGoOn) stopped = 'approval';
      if (status === 'succeeded') addresses.hear(name, params, ended.data, method.mutates);
      // Films, downloads and helpers go on meanwhile.
      if (status === 'succeeded' && hasWaited(name, ended.data)) guard.noteStateChange(allReads());
      if (method.mutates && status === 'succeeded') {
        guard.noteStateChange(readsAfter(name));
        const { addedNodeIds, updatedNodeIds, changedNodeIds, nodeId } = objectOf(ended.data);
        // What was made lies on one card.
        const made = isText(nodeId) ? [nodeId] : [];
        for (const ids of [changedNodeIds, updatedNodeIds, addedNodeIds, made]) {
          for (const id of listOf(ids)) changed.add(String(id));
        }
      }
      return ended;
    }

    return Object.freeze({
      async invoke(place: Place, call: NormalizedToolCall, options: CallOptions) {
        const { signal, loopScope, request, onBegun } = options;
        const key = JSON.stringify([place.projectId, place.threadKey, place.requestId, call.callId]);
        if (underWay.has(key)) return refusal(call, UNDER_WAY);
        underWay.add(key);
        let actionId: string | undefined;
        try {
          const passed = await throughGates({
            ...{ call, signal, request },
            method: host.methods.get(call.method),
            stopped: () => stopped && APPROVAL_STOPPED,
            count: (asked) => count(asked, loopScope),
            forbidden: (method) => refusalOf?.(method),
            async approved(asked) {
              const work = await workFor(place, asked, options);
              ({ actionId } = work.call);
              const order = await work.method.orderOf?.(asked.call.params!, work.call).catch(() => undefined);
              await onBegun?.(asked, order?.service);
              const call = { ...work.call, ...(order && { paidTo: order.service }) };
              return approved({ ...work, call }, orders.toAsk(order, request?.run()));
            },
          });
          if ('refused' in passed) return refusal(call, passed.refused, passed.status);
          if ('known' in passed) return { ...passed.known, callId: call.callId } as ToolReceipt;
          const work = passed.work!;
          return settled(work, await dispatchAction(host, work), work.wasAsked);
        } finally {
          underWay.delete(key);
          if (actionId && askedAbout === actionId) {
            askedAbout = undefined;
            questions.close(actionId);
          }
        }
      },
      calls: guard,
      changedNodeIds: () => [...changed],
      stopped: () => stopped,
    });
  }

  return Object.freeze({ questions, begin });
}

const familyOf = (method: string) => method.split('.')[0]!;

function hasWaited(method: string, data: unknown): boolean {
  const { sleptMs, settled } = objectOf(data);
  return method === 'wait.sleep'
    ? Number(sleptMs) >= LEAST_WAIT_MS
    : method === 'agent.wait' && settled === false;
}

function newAction(
  place: Place,
  { declaration, pluginId, mutates }: AgentMethod,
  callId: string,
  params: JsonObject,
  nodeId: string | undefined,
): AgentAction {
  const now = Date.now();
  return {
    actionId: `action_${randomUUID()}`,
    ...place,
    callId,
    source: 'provider',
    method: declaration.method,
    pluginId,
    // What no card is named for belongs to the canvas as a whole.
    ...(pluginId === 'core-canvas' && { nodeId: '$canvas' }),
    ...(nodeId && { nodeId }),
    params,
    mutates,
    status: 'running',
    canonicalState: 'created',
    runtimeGeneration: 1,
    createdAt: now,
    updatedAt: now,
  };
}

/** Once the project knows of it. What can't be confirmed stays unknown; nobody repeats it by himself. */
async function dispatchAction(host: DispatchHost, work: ActionWork): Promise<ToolReceipt> {
  const { record, call } = work;
  if (!(await record.advance({ status: 'running', canonicalState: 'dispatched' }))) return record.receipt();
  let seen: Pick<ToolReceipt, 'contentItems'> = {};
  const ended = execute(host, work, (contentItems) => {
    seen = { contentItems };
  });
  const stop = stoppedFor(call.signal, STOP_GRACE_MS);
  const isLate = await Promise.race([ended.then(() => false), stop.promise]);
  stop.forget();
  if (isLate) {
    await record.advance(UNCONFIRMED);
    void ended.then(() => work.onLateReceipt?.(record.receipt()));
  }
  return { ...record.receipt(), ...seen };
}

/** Ends with its record, however it went. */
async function execute(
  host: DispatchHost,
  { method, record, call, onLateReceipt }: ActionWork,
  show: (contentItems: NonNullable<ToolReceipt['contentItems']>) => void,
): Promise<void> {
  const { params, projectId } = record.now();
  const { mutates } = method;
  let release: (() => void) | undefined;
  try {
    release = host.guardExit(EXIT_MESSAGE);
    if (mutates) await host.savePage(projectId);
    call.signal.throwIfAborted();
    const result = await method.execute(params, call);
    const { data, contentItems } = result;
    if (contentItems) show(contentItems);
    const evidence = mutates ? readSurfaceEvidence(data, record.now()) : undefined;
    const { historyRef, canonicalRevision, registrySettlement } = evidence ?? {};
    const end: ActionStep = {
      status: 'succeeded',
      canonicalState: 'completed',
      // A dry run has changed nothing, and needs no proof.
      mutates: evidence !== undefined,
      result: data,
      ...(historyRef && { surfaceHistoryRef: historyRef }),
      ...(canonicalRevision && { surfaceCanonicalRevision: canonicalRevision }),
      ...(registrySettlement && { registrySettlement }),
      error: undefined,
    };
    if (!(await record.advance(end))) void auditLater(record, end, onLateReceipt);
  } catch (thrown) {
    await record.advance((mutates && (await provenStep(record, call))) || endOf(thrown, call.signal));
  } finally {
    release?.();
  }
}

/** It is done, and only the project couldn't be written: that is tried again, and nothing else. */
async function auditLater(
  record: ActionRecord,
  end: ActionStep,
  onLateReceipt: ActionWork['onLateReceipt'],
): Promise<void> {
  for (const wait of AUDIT_AGAIN_MS) {
    const { promise, resolve } = Promise.withResolvers<void>();
    const timer: { unref?(): void } | number = setTimeout(resolve, wait);
    // It keeps no program from ending.
    if (typeof timer === 'object') timer.unref?.();
    await promise;
    if (await record.advance(end)) return onLateReceipt?.(record.receipt());
  }
}

/** The change may be there, and only the answer was lost. */
async function provenStep(record: ActionRecord, { backend }: MethodCall): Promise<ActionStep | undefined> {
  const action = record.now();
  const entries = await newestEntries(backend, action.projectId).catch(() => []);
  return evidenceOf(action, entries);
}

function endOf(thrown: unknown, signal: AbortSignal): ActionStep {
  if (signal.aborted && (thrown as Error).name === 'AbortError') return STOPPED;
  const error = { code: failureOf(thrown).code, message: messageOf(thrown) };
  if (isOutcomeUnknown(thrown)) return { ...UNCONFIRMED, error };
  // How far it had come decides whether it may be tried again.
  const result = describeGenerationFailure(thrown);
  return { status: 'failed', canonicalState: 'failed', error, ...(result && { result }) };
}

/** Completes once a signal has been aborted for this long. */
function stoppedFor(signal: AbortSignal, ms: number) {
  const { promise, resolve } = Promise.withResolvers<true>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const wait = () => {
    timer = setTimeout(resolve, ms, true);
  };
  if (signal.aborted) wait();
  else signal.addEventListener('abort', wait, { once: true });
  const forget = () => {
    clearTimeout(timer);
    signal.removeEventListener('abort', wait);
  };
  return { promise, forget };
}
