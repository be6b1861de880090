// A Codex tool that stays open for one conversation: it holds one thread, answers one turn at a time on it, and calls tools of
// ours meanwhile. A turn settles once, whatever the tool does.
import { setTimeout as sleep } from 'node:timers/promises';
import type { AgentContextUsage } from '../../../config/contracts/agents/turn-events.ts';
import { failure, messageOf } from '../../../config/contracts/failure.ts';
import {
  isNonEmptyText,
  isObject,
  isText,
  type JsonObject,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { buildNativeToolCatalog } from '../drivers/native-tools.ts';
import type { ProviderStreamEvent } from '../drivers/provider-driver.ts';
import { type ParsedArguments, parseArguments } from '../drivers/tool-call-arguments.ts';
import { type CliModelCatalog, readCodexModelCatalog } from '../providers/codex-models.ts';
import { CONVERSATION_FLAGS, withoutServers } from '../providers/codex-powers.ts';
import { type CodexTool, openCodexSession } from '../providers/codex-session.ts';
import { createMediaTransportDiagnostic, type MediaTransportDiagnostic } from './media-journal.ts';
import { type CarriedMedia, codexTurnMediaInput, wordsOf } from './turn-media.ts';
import {
  CODEX_HOST_TOOL_NAMESPACE,
  type CodexAssistantProjection,
  codexContextUsage,
  codexDeveloperInstructions,
  codexDynamicToolSpecs,
  codexReasoningDelta,
  completedReasoning,
  createCodexAssistantProjection,
  type HostToolDeclaration,
  hasDeferredTools,
  REASONING_SOURCE,
} from './turn-projections.ts';

export interface CodexSessionOptions extends CodexTool {
  cwd: string;
  model: string;
  reasoningEffort?: string;
  reasoningSummary?: unknown;
  /** The thread to go on with. */
  conversationId?: string;
  /**
   * For turns that bring no rules of their own. The rules of the last turn that the tool accepted
   * take its place.
   */
  systemPrompt?: string;
  /** Without a list they are bound later. */
  dynamicTools?: readonly HostToolDeclaration[];
  onConversation?(threadId: string): void;
  /** Told once, when the tool has ended by itself. */
  onExit?(error: Error): void;
  clientVersion?: string;
  mediaDiagnostic?: Pick<MediaTransportDiagnostic, 'record'>;
}

export interface CodexDynamicToolCall extends ParsedArguments {
  readonly callId: string;
  readonly method: string;
  readonly argsDelta: string;
}

export interface HostToolOutcome {
  readonly success: boolean;
  readonly text: string;
  readonly contentItems?: readonly JsonObject[];
}

export interface CodexTurnRequest {
  prompt: string;
  systemPrompt?: string;
  /**
   * Bounds only the wait for the answer to `turn/start`, not the turn itself.
   */
  timeoutMs?: number;
  toolResults?: unknown;
  /**
   * Left out, the session's effort holds; null asks for none, even if the session has one.
   */
  reasoningEffort?: string | null;
  reasoningSummary?: unknown;
  outputSchema?: unknown;
  /** What was said before, for a thread that knows nothing of it. */
  recall?(): Promise<string>;
  /** Before anything is asked of the model. */
  admitDispatch?(): Promise<unknown>;
  onEvent(event: ProviderStreamEvent): void;
  /** `isLog` is what the tool writes for its makers. */
  onDiagnostic?(text: string, isLog: boolean): void;
  onToolCall?(call: CodexDynamicToolCall): Promise<HostToolOutcome>;
}

export interface CodexTurnResult {
  readonly text: string;
  readonly conversationId: string;
}

export interface CodexAppServerSession {
  /** Settles when the tool answers. */
  readonly ready: Promise<void>;
  readonly isOpen: boolean;
  readonly busy: boolean;
  readonly threadId: string;
  readonly requestedThreadId: string | undefined;
  /** Takes the thread up without a turn, and never begins another one. */
  prepareExistingThread(): Promise<string | undefined>;
  bindDynamicTools(tools: readonly HostToolDeclaration[]): void;
  startTurn(request: CodexTurnRequest): Promise<CodexTurnResult>;
  readContextUsage(): Promise<AgentContextUsage | undefined>;
  readModelCatalog(): Promise<CliModelCatalog>;
  /** Whether there was a turn. It has ended then. */
  interrupt(): Promise<boolean>;
  /** Afterwards nothing of the tool is left. */
  close(): Promise<void>;
}

interface AskOptions {
  within?: number;
  read?(answer: JsonObject): void;
  whenSent?(): void;
}

/**
 * `id` is empty until the tool has answered `turn/start`; `isOfTurn` and `interrupt` both go by
 * that.
 */
interface Turn {
  id: string;
  isCancelled: boolean;
  reasoningSegment: string;
  readonly request: CodexTurnRequest;
  readonly answer: CodexAssistantProjection;
  readonly outcome: PromiseWithResolvers<CodexTurnResult>;
}

const INITIALIZE_TIMEOUT_MS = 30_000;
const INTERRUPT_TIMEOUT_MS = 10_000;
const USAGE_TIMEOUT_MS = 30_000;
const TURN_START_MS = { usual: 120_000, shortest: 5000, longest: 600_000 };
const MAX_LINE_BYTES = 64 * 1024 ** 2;
const CANCELLED = 'AGENT_PROVIDER_CANCELLED';
/** Of a thread that the tool has forgotten, or never had. */
const UNKNOWN_THREAD = /no rollout found|thread not found|unknown thread/i;
const READ_ONLY = { approvalPolicy: 'never', sandbox: 'read-only' };

export function createCodexAppServerSession(options: CodexSessionOptions): CodexAppServerSession {
  const { command, cwd, env, model, reasoningEffort, conversationId: requestedThreadId } = options;
  const journal = options.mediaDiagnostic ?? createMediaTransportDiagnostic({ projectRoot: cwd });
  // An empty list counts as bound, too: only undefined leaves room for `bindDynamicTools`.
  let tools = options.dynamicTools;
  let surface = surfaceOf(tools);
  let systemPrompt = options.systemPrompt?.trim() ?? '';
  let threadId = '';
  let isResumed = false;
  /** Nobody has said anything in the thread. */
  let isBlank = false;
  let preparation: Promise<string> | undefined;
  // The one turn that may still settle. Whatever waits in between compares its own turn with this
  // one afterwards, since `interrupt` or a lost tool may have ended it meanwhile.
  let active: Turn | undefined;
  let usage: AgentContextUsage | undefined;
  let awaitUsage: ((usage: AgentContextUsage) => void) | undefined;
  let isOpen = true;

  const dialogue = openCodexSession(
    { command, cwd, ...(env && { env }) },
    {
      args: [
        ...['app-server', '--stdio', ...CONVERSATION_FLAGS, '-c', `model=${JSON.stringify(model)}`],
        ...(reasoningEffort ? ['-c', `model_reasoning_effort=${JSON.stringify(reasoningEffort)}`] : []),
      ],
      maxLineBytes: MAX_LINE_BYTES,
      codes: {
        unavailable: 'CODEX_APP_SERVER_UNAVAILABLE',
        lost: 'CODEX_APP_SERVER_EXIT',
        closed: 'CODEX_APP_SERVER_CLOSED',
        tooLarge: 'CODEX_APP_SERVER_LINE_TOO_LARGE',
      },
      refusal: refusedRequest,
      // Without an id it is news and gets no answer. With one the tool waits for a reply, so a
      // method that isn't served here gets the JSON-RPC error for an unknown method instead of
      // silence.
      receive: ({ id, method, params }) => {
        if (!isNonEmptyText(method)) return;
        if (id === undefined) hear(method, objectOf(params));
        else if (method === 'item/tool/call') void serveToolCall(id, objectOf(params));
        else {
          const error = { code: -32601, message: `Unsupported server request: ${method}` };
          dialogue.send({ id, error });
        }
      },
      overhear: (text) => active?.request.onDiagnostic?.(text, true),
    },
  );
  // `isOpen` is read before it is cleared: `close` clears it beforehand, and that alone tells an
  // end that was asked for from one that wasn't. A running turn fails either way, but `onExit`
  // hears only of the latter.
  dialogue.failed.catch((error: Error) => {
    const isOwnEnd = !isOpen;
    isOpen = false;
    if (active) endTurn(active, error);
    if (isOwnEnd) return;
    void dialogue.close();
    options.onExit?.(error);
  });

  /** Fails the question alone. A late answer is nobody's. */
  async function ask(
    method: string,
    params: object,
    { within = INITIALIZE_TIMEOUT_MS, read, whenSent }: AskOptions = {},
  ): Promise<JsonObject> {
    // Rejected by nothing but the timer. The timer is cleared however the race ends, so an
    // answered question leaves none running.
    const late = Promise.withResolvers<never>();
    const timer = setTimeout(
      () => late.reject(failure('CODEX_APP_SERVER_REQUEST_TIMEOUT', { method })),
      within,
    );
    try {
      return await Promise.race([dialogue.request(method, params, read, whenSent), late.promise]);
    } finally {
      clearTimeout(timer);
    }
  }

  const ready = (async () => {
    const clientInfo = { name: 'fabrio', title: 'Fabrio', version: options.clientVersion ?? '0.1.0' };
    const capabilities = { experimentalApi: true, requestAttestation: false };
    // The handshake has an order: `initialize` has to be answered before `initialized` goes out.
    // `prepareThread` and the readers wait for `ready`, so they ask nothing earlier.
    await ask('initialize', { clientInfo, capabilities });
    dialogue.send({ method: 'initialized' });
  })();
  // One that never answered won't later: the next message gets another one.
  ready.catch(dialogue.fail);

  /** What the tool tells of the thread may follow its answer at once. */
  async function openThread(method: string, params: object): Promise<string> {
    // While it is empty, `hear` drops news that names a thread. `read` fills it in as the answer
    // is taken, not after the awaited promise, or news right behind the answer would be lost.
    threadId = '';
    const read = ({ thread }: JsonObject) => {
      threadId = textOf(objectOf(thread).id);
    };
    // The settings in force are read first, because the thread is opened with a copy of them that
    // has been through `withoutServers`.
    const { config } = await ask('config/read', { includeLayers: false });
    const powers = { ...READ_ONLY, config: withoutServers(objectOf(config)) };
    await ask(method, { model, cwd, ...powers, ...params }, { read });
    if (threadId === '') throw failure('CODEX_APP_SERVER_THREAD_MISSING');
    return threadId;
  }

  const begin = () =>
    openThread('thread/start', {
      dynamicTools: codexDynamicToolSpecs(tools ?? []),
      ephemeral: false,
      serviceName: 'Fabrio',
      threadSource: 'subAgentOther',
    });

  // With `mayBegin`, a requested thread that the tool doesn't know is replaced by a new one.
  // Without it that error goes to the caller, and so does an answer with another thread's id.
  async function prepareThread(mayBegin: boolean): Promise<string> {
    await ready;
    const resumed =
      requestedThreadId &&
      (await openThread('thread/resume', { threadId: requestedThreadId }).catch((error: unknown) => {
        // Whatever else went wrong, the thread is still there, and the next message finds it.
        if (mayBegin && UNKNOWN_THREAD.test(messageOf(error))) return undefined;
        throw error;
      }));
    if (resumed && !mayBegin && resumed !== requestedThreadId) {
      throw failure('CODEX_APP_SERVER_THREAD_CHANGED');
    }
    // True only if the tool came back with the very thread that was asked for. `serveToolCall`
    // then lets calls without a namespace pass.
    isResumed = resumed !== undefined && resumed === requestedThreadId;
    if (!resumed) await begin();
    isBlank = !resumed;
    options.onConversation?.(threadId);
    return threadId;
  }

  function prepare(mayBegin: boolean): Promise<string> {
    // Those who ask at the same time share one attempt, and a success is kept for the life of the
    // session. A failure is forgotten, so that the next caller tries again, perhaps with another
    // `mayBegin`.
    preparation ??= prepareThread(mayBegin).catch((error: unknown) => {
      preparation = undefined;
      throw error;
    });
    return preparation;
  }

  const prepareExistingThread = async () => (requestedThreadId ? prepare(false) : undefined);

  // The only place where a turn settles. Once it is no longer the active one, later calls for it
  // do nothing, so a late completion can't touch its successor. `active` is freed before the
  // promise settles, so whoever waited for it finds the session free.
  function endTurn(turn: Turn, outcome: Error | CodexTurnResult): void {
    if (active !== turn) return;
    active = undefined;
    if (outcome instanceof Error) turn.outcome.reject(outcome);
    else turn.outcome.resolve(outcome);
  }

  // Gets the thread ready, collects what belongs to the turn and asks the tool to start. Success
  // settles nothing here: the result comes later through `hear`. A failure is handed to `endTurn`
  // by `startTurn`.
  async function beginTurn(turn: Turn, input: readonly JsonObject[], media: readonly CarriedMedia[]) {
    const { request } = turn;
    // Whoever only looked may have found nothing, where a message begins anew.
    await preparation?.catch(() => {});
    await prepare(true);
    // The turn may have been called off while the thread was prepared; nothing is recalled or
    // admitted for it then.
    if (active !== turn) return;
    const rules = request.systemPrompt?.trim() ?? systemPrompt;
    // With a session effort of "high", undefined gives "high" and null stays null. An empty
    // session effort becomes null.
    const effort = request.reasoningEffort === undefined ? reasoningEffort || null : request.reasoningEffort;
    const summary = request.reasoningSummary ?? options.reasoningSummary;
    // False for a thread that already has messages, so the past isn't told twice. An empty
    // recollection adds no item to the input.
    const earlier = isBlank && (await request.recall?.());
    await request.admitDispatch?.();
    // Asked again because `recall` and `admitDispatch` may take time. It is the last point at
    // which a turn that was called off costs the model nothing.
    if (active !== turn) return;
    const settings = {
      model,
      reasoning_effort: effort,
      developer_instructions: codexDeveloperInstructions(rules),
    };
    await ask(
      'turn/start',
      {
        threadId,
        input: earlier ? [wordsOf(earlier), ...input] : input,
        ...(request.outputSchema !== undefined && { outputSchema: request.outputSchema }),
        effort,
        ...(summary !== undefined && { summary }),
        collaborationMode: { mode: 'default', settings },
      },
      {
        within: turnStartTime(request.timeoutMs),
        // Takes the id while the answer is read, so that news right behind it is already compared
        // with the right turn.
        read: (started) => {
          turn.id = textOf(objectOf(started.turn).id);
        },
        // The journal notes media only when the request has gone out; a turn that ends before that
        // leaves no entry as sent.
        whenSent: () => {
          for (const carried of media) journal.record('sent', carried);
        },
      },
    );
    // Kept only after the tool has accepted the turn. If `turn/start` fails, the old rules stay
    // and the thread still counts as blank, so the next attempt recalls the past again.
    systemPrompt = rules;
    isBlank = false;
    // Called off while the tool was beginning it.
    if (turn.isCancelled && active !== turn && turn.id) await askToInterrupt(turn.id);
    if (!turn.id) throw failure('CODEX_APP_SERVER_TURN_MISSING');
  }

  const askToInterrupt = (turnId: string) =>
    ask('turn/interrupt', { threadId, turnId }, { within: INTERRUPT_TIMEOUT_MS }).catch(() => {});

  // Until the turn has its id, everything on the thread is taken for its own; afterwards only an
  // exact match is.
  const isOfTurn = (turn: Turn, turnId: unknown) => turn.id === '' || turnId === turn.id;

  function hear(method: string, params: JsonObject): void {
    const turn = active;
    // Comes before the thread is compared, so an error that names no thread is told as well. It is
    // only a diagnostic: the turn goes on until it completes or the tool is lost.
    if (method === 'error') {
      const { message, error } = params;
      const told = textOf(message) || textOf(error) || textOf(objectOf(error).message);
      turn?.request.onDiagnostic?.(told || 'Codex app-server error', false);
      return;
    }
    if (params.threadId !== threadId) return;
    if (method === 'thread/tokenUsage/updated') hearUsage(params, turn);
    else if (turn && method === 'turn/completed') {
      const ended = objectOf(params.turn);
      if (isOfTurn(turn, ended.id)) completeTurn(turn, ended);
    } else if (turn && isOfTurn(turn, params.turnId)) {
      // What `onEvent` or the projection throws ends this turn with that error, instead of
      // reaching the reader of the tool's messages.
      try {
        hearOfTurn(turn, method, params);
      } catch (error) {
        endTurn(turn, error as Error);
      }
    }
  }

  // Usage is kept without a turn as well: `readContextUsage` counts on hearing it after a thread
  // was taken up. During a turn, news of another turn is left out, but news without a turn id is
  // taken.
  function hearUsage({ turnId, tokenUsage }: JsonObject, turn: Turn | undefined): void {
    if (turn && turnId !== undefined && !isOfTurn(turn, turnId)) return;
    usage = codexContextUsage(tokenUsage);
    if (usage) awaitUsage?.(usage);
    const { last, modelContextWindow } = objectOf(tokenUsage);
    if (turn && isObject(last)) {
      const window = modelContextWindow as number;
      turn.request.onEvent({ type: 'context.usage', usage: last, modelContextWindow: window });
    }
  }

  function hearOfTurn(turn: Turn, method: string, params: JsonObject): void {
    const { onEvent } = turn.request;
    const delta = codexReasoningDelta({ method, params }, threadId, turn.id);
    const item = objectOf(params.item);
    if (delta) {
      const { segmentKey, itemId } = delta;
      // A new segment starts on a new line, except for the first one. Deltas "a" and "b" of one
      // segment and "c" of the next come out as "a", "b" and "\nc".
      const isNext = turn.reasoningSegment !== '' && turn.reasoningSegment !== segmentKey;
      turn.reasoningSegment = segmentKey;
      const text = isNext ? `\n${delta.text}` : delta.text;
      onEvent({ type: 'assistant.reasoning.delta', text, itemId, source: REASONING_SOURCE });
    } else if (method === 'item/completed' && item.type === 'reasoning') {
      const about = { itemId: textOf(item.id), source: REASONING_SOURCE };
      onEvent({ type: 'assistant.reasoning.completed', text: completedReasoning(item), ...about });
    } else turn.answer.accept(method, params);
  }

  function completeTurn(turn: Turn, { status, error }: JsonObject): void {
    // Asked before the status: a turn that was called off is reported as cancelled even if the
    // tool still managed to complete it.
    if (turn.isCancelled) endTurn(turn, failure(CANCELLED));
    else if (status === 'completed') endTurn(turn, { text: turn.answer.finish(), conversationId: threadId });
    else {
      const reason = textOf(objectOf(error).message);
      // The status becomes part of the code: "interrupted" gives
      // `CODEX_APP_SERVER_TURN_INTERRUPTED`, and a missing one ends in `FAILED`.
      const code = `CODEX_APP_SERVER_TURN_${textOf(status).toUpperCase() || 'FAILED'}`;
      endTurn(turn, failure(code, reason ? { text: reason } : {}));
    }
  }

  /** Whatever goes wrong, the model hears of it as the result of its call, and the turn goes on. */
  async function serveToolCall(id: unknown, params: JsonObject): Promise<void> {
    // Held on to before anything is awaited, so that the events of this call go to the turn it
    // came from, even if that has ended when the host's tool is done.
    const turn = active;
    const callId = textOf(params.callId);
    const method = surface.methods.get(textOf(params.tool));
    const answer = (success: boolean, contentItems: readonly JsonObject[], text: string) => {
      // Only answers that carry a picture, or belong to `media.inspect`, are journalled, and only
      // once they are sent.
      const isCarried = method === 'media.inspect' || contentItems.some(({ type }) => type === 'inputImage');
      const whenSent = () => journal.record('sent', { callId, text, contentItems });
      dialogue.send({ id, result: { success, contentItems } }, isCarried ? whenSent : undefined);
    };
    const words = (text: string) => [{ type: 'inputText', text }];
    const refuse = (text: string) => answer(false, words(text), '');
    if (!turn || params.threadId !== threadId || !isOfTurn(turn, params.turnId)) {
      return refuse('Tool call does not belong to the active Fabrio turn.');
    }
    const { onToolCall, onEvent } = turn.request;
    if (!onToolCall) return refuse('The host tool executor is not attached for this turn.');
    const namespace = textOf(params.namespace);
    // A thread that was taken up keeps the tools as they were declared to it.
    if (namespace !== surface.namespace && !(namespace === '' && isResumed)) {
      return refuse('Dynamic tool namespace does not belong to the current host registry.');
    }
    if (method === undefined) return refuse(`Unknown dynamic tool: ${textOf(params.tool)}`);
    // Calls refused above this point send neither event. From here on a failed call sends both,
    // since the error is turned into an answer first.
    onEvent({ type: 'host.tool.started' });
    try {
      // Arguments that were left out become null and so the text "null"; an object such as {a: 1}
      // becomes '{"a":1}', and text goes on as it is. `argsDelta` is therefore text in every case.
      const { arguments: given = null } = params;
      const argsDelta = isText(given) ? given : JSON.stringify(given);
      const schema = surface.schemas.get(textOf(params.tool));
      const call = { callId, method, argsDelta, ...parseArguments(argsDelta, schema) };
      // Only an explicit false counts as failure. Content items win over the text, which is sent
      // as a single item when there are none.
      const { success, text = '', contentItems = [] } = await onToolCall(call);
      answer(success !== false, contentItems.length ? contentItems : words(text), text);
    } catch (error) {
      refuse(messageOf(error));
    }
    onEvent({ type: 'host.tool.finished' });
  }

  // Frozen, but the getters below still read the session's variables, so they follow its state. A
  // copy made by spreading would keep the values of that moment.
  return Object.freeze({
    ready,
    requestedThreadId,
    get isOpen() {
      return isOpen;
    },
    get busy() {
      return active !== undefined;
    },
    get threadId() {
      return threadId;
    },
    prepareExistingThread,
    // Only changes how calls are looked up here; nothing is sent. The tool itself hears of the
    // list when `begin` declares it, so it has to be bound before a new thread starts.
    bindDynamicTools(given: readonly HostToolDeclaration[]) {
      if (tools || active) throw failure('CODEX_APP_SERVER_TOOL_BINDING_ALREADY_SET');
      tools = given;
      surface = surfaceOf(given);
    },
    // Nothing is awaited between the check of `active` and taking the place, so two calls can't
    // both get through. If the media input throws, the place was never taken and the session stays
    // free.
    async startTurn(request: CodexTurnRequest) {
      if (active) throw failure('CODEX_APP_SERVER_TURN_BUSY');
      if (!isOpen) throw failure('CODEX_APP_SERVER_CLOSED');
      const { input, diagnostics } = codexTurnMediaInput(request.prompt, request.toolResults);
      const turn: Turn = {
        id: '',
        isCancelled: false,
        reasoningSegment: '',
        request,
        answer: createCodexAssistantProjection(request.onEvent),
        outcome: Promise.withResolvers(),
      };
      active = turn;
      beginTurn(turn, input, diagnostics).catch((error: Error) => endTurn(turn, error));
      return turn.outcome.promise;
    },
    async readContextUsage() {
      await ready;
      // A session that wasn't given a thread, or that has a turn running, isn't made to open
      // anything: it gives the usage heard last, which may be none.
      if (!requestedThreadId || active) return usage;
      const told = Promise.withResolvers<AgentContextUsage>();
      // Set before the thread is taken up, because the usage may be told while that is still going
      // on.
      awaitUsage = told.resolve;
      const stop = new AbortController();
      try {
        await prepareExistingThread();
        const late = sleep(USAGE_TIMEOUT_MS, undefined, { signal: stop.signal }).catch(() => undefined);
        // It may have been heard during the preparation already. Otherwise the wait ends with
        // nothing after 30 seconds.
        return usage ?? (await Promise.race([told.promise, late]));
      } finally {
        stop.abort();
        awaitUsage = undefined;
      }
    },
    async readModelCatalog() {
      await ready;
      return readCodexModelCatalog((method, params, within) => ask(method, params ?? {}, { within }));
    },
    // With an id, the tool is asked to stop and gets up to 10 seconds to end the turn itself.
    // Without one there is nothing to name yet: the turn ends here at once, and `beginTurn` sends
    // the interruption when the id arrives. The last `endTurn` does nothing if the turn has
    // already ended.
    async interrupt() {
      const turn = active;
      if (!turn) return false;
      turn.isCancelled = true;
      if (turn.id) {
        const stop = new AbortController();
        const late = sleep(INTERRUPT_TIMEOUT_MS, undefined, { signal: stop.signal }).catch(() => {});
        void askToInterrupt(turn.id);
        await Promise.race([turn.outcome.promise.catch(() => {}), late]);
        stop.abort();
      }
      endTurn(turn, failure(CANCELLED));
      return true;
    },
    async close() {
      // Before the dialogue is closed, so that its failure is taken for our own end and `onExit`
      // stays silent.
      isOpen = false;
      await dialogue.close();
    },
  } satisfies CodexAppServerSession);
}

/** The tools as the model names them. */
function surfaceOf(tools: readonly HostToolDeclaration[] = []) {
  // Both maps go by the name that the model uses for a tool. The namespace stays empty unless some
  // tool is deferred, and `serveToolCall` compares each call with it.
  const { byProviderName, schemaByProviderName } = buildNativeToolCatalog(tools);
  const namespace = hasDeferredTools(tools) ? CODEX_HOST_TOOL_NAMESPACE : '';
  return { methods: byProviderName, schemas: schemaByProviderName, namespace };
}

function refusedRequest(error: unknown, method: string): Error {
  const message = textOf(objectOf(error).message) || JSON.stringify(error);
  return failure('CODEX_APP_SERVER_REQUEST_REFUSED', { text: `${method}:${message}` });
}

/**
 * Undefined, 0 and anything that is no number give the usual 120000; 1000 is raised to 5000, and
 * 900000 is cut to 600000.
 */
function turnStartTime(given: unknown): number {
  const wished = Number(given) || TURN_START_MS.usual;
  return Math.min(TURN_START_MS.longest, Math.max(TURN_START_MS.shortest, wished));
}
