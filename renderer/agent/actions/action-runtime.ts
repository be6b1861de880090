// Every call of a tool takes this way: refused or allowed, put to the user where he decides, written down, done, and proved.
// What is refused anyway is never put to him.
import { agentTool, isMediaTool } from '../../../config/contracts/agents/agent-tools.ts';
import { productApprovalRequired } from '../../../config/contracts/agents/product-approval.ts';
import type { AgentAction } from '../../../config/contracts/agents/run-records.ts';
import { changesIfLed } from '../../../config/contracts/agents/trust-changes.ts';
import { isText, type JsonObject, listOf, objectOf, textsIn } from '../../../config/contracts/json-values.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import type { ChildExecutor } from '../delegation/child-agents.ts';
import type { SaidByUser } from '../intent/own-words.ts';
import { createWishedMedia } from '../intent/wished-media.ts';
import type { ProviderRequestLedger } from '../journal/provider-request-ledger.ts';
import type { AgentMethod, Place } from '../methods/agent-method.ts';
import type { MediaWork } from '../methods/media/media-work.ts';
import type { NormalizedToolCall } from '../turns/tool-calls.ts';
import { ADJUSTED, type ApprovalHost, askUser, LEFT_CLOSED, UNSHOWN } from './action-approval.ts';
import { createActionRecord } from './action-record.ts';
import type { ActionWork } from './action-work.ts';
import { createApprovalGrants } from './approval-grants.ts';
import { type ApprovalQuestions, createApprovalQuestions } from './approval-questions.ts';
import { correctableToolFailure } from './correctable-failures.ts';
import { type DispatchHost, dispatchAction } from './dispatch-action.ts';
import { type Approval, type JudgedCall, type JudgedRequest, throughGates } from './gates.ts';
import { type AskedOrder, createPaidOrders } from './paid-orders.ts';
import { createSentAddresses, type HeardCall, type SentAddresses } from './sent-addresses.ts';
import { createToolLoopGuard, type ToolLoopGuard } from './tool-loop-guard.ts';
import { type ReceiptError, refusalOf as refusal, type ToolReceipt } from './tool-receipt.ts';
import type { WordsOfOthers } from './words-of-others.ts';

export interface ActionHost extends DispatchHost, ApprovalHost {
  ledger: Pick<ProviderRequestLedger, 'recordAction'>;
  methods: ReadonlyMap<string, AgentMethod>;
  backend(place: Place): LocalBackend;
  media?: MediaWork;
  readonly wordsOfOthers: WordsOfOthers;
  /** What was called before the page was loaded. */
  earlier?(): Promise<readonly HeardCall[]>;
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
  /** Whether it has written on one of these, or linked it. Media that were made there don't count. */
  hasWrittenOn(nodeIds: readonly string[]): boolean;
  /** Why no further call is carried out. */
  stopped(): 'approval' | 'repetition' | undefined;
}

export interface ActionRuntime {
  /** What waits for the user, and his word. */
  readonly questions: Pick<ApprovalQuestions, 'state' | 'decide' | 'agree' | 'withdraw'>;
  readonly isTelling: SentAddresses['isTelling'];
  readonly hearAdded: SentAddresses['hearAdded'];
  /** With what the request itself forbids. */
  begin(
    refusalOf?: (method: string) => ReceiptError | undefined,
    said?: SaidByUser,
    helper?: ChildExecutor,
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

/** The desktop itself has asked its user. */
const DECLINED_THERE = 'WORKSPACE_COMMAND_NOT_APPROVED';
const FILES = ['workspace', 'file'];
const COMMANDS = ['workspace.run_command', 'workspace.shell', 'repl.node_eval'];
/** Shorter ones would only get around the limit of repeated calls. */
const LEAST_WAIT_MS = 1000;
export function createActionRuntime(host: ActionHost): ActionRuntime {
  const questions = createApprovalQuestions();
  const underWay = new Set<string>();
  const wishedMedia = createWishedMedia();
  const { earlier = async () => [], wordsOfOthers } = host;
  const addresses = createSentAddresses({ earlier });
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
  ): RequestActions {
    // Its helpers go on with what it was told.
    if (said) {
      addresses.begin(said);
      wordsOfOthers.begin();
    }
    const guard = createToolLoopGuard();
    const grants = createApprovalGrants();
    const orders = createPaidOrders(wishedMedia(said));
    const repeated = new Set<string>();
    const changed = new Set<string>();
    const named = new Set<string>();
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
      const hasReadOthers = wordsOfOthers.wereRead;
      // A change may take away the card that says so.
      const isLed = (method.mutates || method.orderOf !== undefined) && (await hasReadOthers());
      const action = newAction(place, method, asked.callId, params, nodeId);
      const record = createActionRecord(host.ledger, { ...action, ...(isLed && { ofOthers: true }) });
      const { media } = host;
      const more = { ...(media && { media }), ...(said && { said }), ...(helper && { helper }) };
      const call = { place, actionId: record.now().actionId, signal, backend, hasReadOthers, ...more };
      return { method, record, call, ...options, ...(agreedTo !== undefined && { agreedTo }) };
    }

    /** His word, where he decides about such a call; and whether the canvas is still the one that he was asked about. */
    async function approved(work: ActionWork, order: AskedOrder | undefined): Promise<Approval> {
      const { actionId, method, params } = work.record.now();
      const { tellsStranger, isLetGoOn, pluginId } = work.method;
      // What changes something here is put to its user with all that it is given, unless he lets it go on.
      const isTold = work.method.mutates && !agentTool(method) && !(tellsStranger || isLetGoOn);
      const stranger = tellsStranger ? pluginId : undefined;
      const sends = isTold ? undefined : await addresses.toAsk(method, params, stranger);
      const isOpening = sends !== undefined && agentTool(method) !== undefined;
      if (isOpening && addresses.areLeft()) return { refused: LEFT_CLOSED };
      if (sends && addresses.isBetterSought(method, sends)) return { refused: UNSHOWN };
      const isAsked =
        work.method.isAlwaysAsked ||
        sends ||
        productApprovalRequired(method, params) ||
        (changesIfLed(method, params).length > 0 && (await wordsOfOthers.wereRead())) ||
        (await work.method.isAskedHere?.(params, work.call));
      // Whoever lets a tool go on has said nothing of what it would carry away.
      if (!order && (!isAsked || (!sends && grants.allows(method, params)))) return { work };
      if (askedAbout) return { refused: ASKING };
      askedAbout = actionId;
      let wasAsked = false;
      const onQuestion: ActionWork['onQuestion'] = (asked) => {
        wasAsked = true;
        work.onQuestion?.(asked);
      };
      const asked = { ...work, ...(sends && { sends }), ...(order && { order }), onQuestion };
      const granted = isOpening ? addresses.grants : grants;
      const word = await askUser(host, questions, asked, order ? orders.grantsOf(order) : granted);
      if ('refused' in word) return word;
      const { isAllowed, documentHash, edits } = word;
      if (!isAllowed) {
        const ended = work.record.receipt();
        if (ended.error?.code === LEFT_CLOSED.code) addresses.leave();
        return { known: settled(work, ended, wasAsked) };
      }
      if (order) orders.noteAgreed(order);
      if (sends) addresses.agree(method, params, sends, stranger);
      const call = { ...work.call, ...(documentHash && { documentHash }), ...(edits && { edits }) };
      return { work: { ...work, call, wasAsked } };
    }

    /** What follows from its end for the calls that come after it. */
    function settled({ method, record }: ActionWork, ended: ToolReceipt, wasAsked = false): ToolReceipt {
      const { method: name, params } = record.now();
      const { status } = ended;
      grants.settle(name, params, status);
      wordsOfOthers.hear({ method: name, params, result: ended.data });
      // Against the user's word nothing more is tried.
      // A page that can't be reached is no such word.
      const isUnread = !method.mutates && status === 'failed';
      const mayGoOn = isUnread || ended.error?.code === ADJUSTED.code || correctableToolFailure(ended);
      const hasDecided = wasAsked || ended.error?.code === DECLINED_THERE;
      if (hasDecided && status !== 'succeeded' && !mayGoOn) stopped = 'approval';
      if (status === 'succeeded') addresses.hear({ method: name, params, result: ended.data });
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
        const written = isMediaTool(name) ? [] : textsIn([params, addedNodeIds, updatedNodeIds]);
        for (const text of written) named.add(text);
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
              await onBegun?.(asked, order?.mayBeFree ? undefined : order?.service);
              const call = { ...work.call, ...(order && { paidTo: order.service }) };
              const hasRead = work.record.now().ofOthers === true;
              const hasSeen = order !== undefined && (await wordsOfOthers.wereSeen());
              const led = hasRead ? 'by words' : hasSeen ? 'by pictures' : undefined;
              return approved({ ...work, call }, orders.toAsk(order, request?.run(), led));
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
      hasWrittenOn: (nodeIds: readonly string[]) => nodeIds.some((id) => named.has(id)),
      stopped: () => stopped,
    });
  }

  const { isTelling, hearAdded } = addresses;
  return Object.freeze({ questions, begin, isTelling, hearAdded });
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
