// Windows on a real project, each with a conversation, a model that has work to do, and a user who agrees to everything. A window
// closes before or after anything that it writes.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { createStore } from 'zustand/vanilla';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import type { ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import { type JsonObject, objectOf, parsedJson } from '../../../config/contracts/json-values.ts';
import { canvas, textNode } from '../../../local-backend/repositories/database/test-project.ts';
import { createProjectStoreManager } from '../../../local-backend/repositories/manager/manager.ts';
import { testBackend } from '../../backend/test-backend.ts';
import { createActionRuntime } from '../actions/action-runtime.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { createWordsOfOthers } from '../actions/words-of-others.ts';
import type { AgentConversationStore } from '../conversations/conversation-store.ts';
import { createForsakenWork } from '../conversations/runs/forsaken-work.ts';
import { type ChildWork, childExecutor } from '../delegation/child-executor.ts';
import { createRequestTools } from '../intent/request-tools.ts';
import { createCheckpointController } from '../journal/controller-checkpoints.ts';
import { createProviderRequestLedger } from '../journal/provider-request-ledger.ts';
import { CANVAS_METHODS } from '../methods/canvas/canvas-methods.ts';
import { createToolbox } from '../methods/toolbox.ts';
import type { TurnAnswer, TurnRequest } from '../turns/agent-transport.ts';
import { type ShownTurn, showAgain, showTurn } from '../turns/shown-turn.ts';
import { controlRequest } from './controlled-request.ts';
import { newControllerRun } from './new-request.ts';
import type { RoleTexts } from './roles.ts';
import { createUserQuestions } from './user-questions.ts';

const named = (...names: string[]) => Object.fromEntries(names.map((name) => [name, name]));
const TEXTS = {
  roles: named('router', 'planner', 'executor', 'verifier', 'comfyui-agent', 'media-agent'),
  contracts: named('semantic-judgement', 'media-evidence'),
  knowledge: named('media-evidence'),
  documents: named('media-evidence'),
} as unknown as RoleTexts;
const SAID = 'Add a card, delete b, and change the title of a';

/** Before or after the window has written something: a step of the request by its number, or anything else by its way. */
export type Death = readonly ['before' | 'after', written: string | number];
type Manager = ReturnType<typeof createProjectStoreManager>;
/**
 * The shapes in which a written run may carry its step number; `way` looks in `state` first.
 */
type Written = { run?: { sequence?: number; state?: { sequence: number } } };
export type Think = (request: TurnRequest) => Promise<Pick<TurnAnswer, 'text' | 'toolCalls'>>;

/**
 * The name in front of the first hyphen is how the model later recognises its own call, so a name
 * must not contain a hyphen itself.
 */
const call = (name: string, method: string, params: JsonObject) => ({
  callId: `${name}-${crypto.randomUUID()}`,
  method,
  params,
  argsDelta: JSON.stringify(params),
  validation: { ok: true },
});
const edit = (name: string, operation: object) => call(name, 'canvas.edit', { operations: [operation] });

/**
 * Adds a card, deletes another one where it is to, asks its user, and names a card by what he has said. What it was told stays with
 * it, whichever window it talks to.
 */
export function createModel(
  manager: Manager,
  requestId: string,
  cards: { readonly named: string; readonly deleted?: string },
): Think {
  // Names of what is known to be done. With no card to delete, 'remove' counts as done from the
  // start, so that call is never made.
  const told = new Set<string>(cards.deleted ? [] : ['remove']);
  const node = () => ({
    id: crypto.randomUUID(),
    type: 'text',
    position: { x: 0, y: 0 },
    data: { title: 'New' },
  });

  // Works in rounds, each waiting for the one before: add and remove together, then the question,
  // then the new title, then nothing. A step that isn't known to have succeeded is called for
  // again under a fresh id, so a lost result that nobody reports would show as a second card.
  function nextCalls(): object[] {
    const first = [
      ...(told.has('add') ? [] : [edit('add', { op: 'addNode', node: node() })]),
      ...(told.has('remove') ? [] : [edit('remove', { op: 'deleteNode', nodeId: cards.deleted })]),
    ];
    if (first.length > 0) return first;
    if (!told.has('Ink')) return [call('style', 'agent.question', { question: 'Which?', options: ['Ink'] })];
    const title = { op: 'updateNode', nodeId: cards.named, data: { title: 'Ink' } };
    return told.has('rename') ? [] : [edit('rename', title)];
  }

  return async ({ prompt, toolResults = [], outputSchema }: TurnRequest) => {
    // A request with an output schema is taken as the check. The run is read from the manager
    // itself, not through the window's backend, so the closing of a window doesn't hold up this
    // read.
    if (outputSchema) {
      const run = (await manager.getAgentRun('film', requestId)) as AgentControllerRun;
      // Positions in the full list of results, not in the filtered one: succeeded, failed,
      // succeeded gives 0 and 2.
      const evidenceIndexes = (run.toolResults ?? []).flatMap(({ status }, at) =>
        status === 'succeeded' ? [at] : [],
      );
      const verdict = { kind: 'final', outcome: 'completed', verified: true, text: 'All done.' };
      return {
        text: JSON.stringify({ ...verdict, evidenceIndexes, acknowledgedFailureIndexes: [] }),
        toolCalls: [],
      };
    }
    for (const { callId, content } of toolResults) {
      // Only a result that says `ok: true` counts; `add-1f` then marks 'add'.
      if (objectOf(parsedJson(String(content))).ok === true) told.add(callId.split('-')[0]!);
    }
    // After a restart the results come as receipts inside the prompt. The pattern relies on
    // `status` standing directly before `callId` in that JSON; with another order of keys the
    // model would take finished work for undone and repeat it.
    for (const [, name] of prompt.matchAll(/"status":"succeeded","callId":"(\w+)-/g)) told.add(name!);
    // Either the question's own result or the word in the prompt shows that the user has answered.
    // It stays known from then on, also when later prompts leave it out.
    if (told.has('style') || prompt.includes('Ink')) told.add('Ink');
    const toolCalls = nextCalls() as ProviderToolCall[];
    return { text: toolCalls.length > 0 ? '' : 'It is done.', toolCalls };
  };
}

/** Answers what came of the work, and the titles of the cards that are there then. */
export async function inProject<Answer>(
  nodeIds: readonly string[],
  work: (manager: Manager) => Promise<Answer>,
) {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-closing-'));
  const manager = createProjectStoreManager(root);
  try {
    await manager.createProject('film', canvas(...nodeIds.map((id) => textNode(id))));
    const answer = await work(manager);
    const { document } = await manager.openProject('film');
    // Sorted, so that a comparison doesn't hang on the order of the cards in the document.
    return { answer, titles: document.nodes.map(({ data }) => objectOf(data).title).sort() };
  } finally {
    // Closed before its directory is removed, and also where the work has thrown.
    manager.close();
    rmSync(root, { recursive: true, force: true });
  }
}

/**
 * Closing tears nothing down: the backend calls that go through `way` simply stop answering, so
 * whatever awaits them stays where it is. Several windows can share one manager, and what an
 * earlier one wrote is there for the next, while ledger, checkpoints and questions are made anew
 * for each.
 */
export function openWindow(
  manager: Manager,
  conversation: AgentConversationStore,
  think: Think,
  {
    texts = TEXTS,
    systemPrompt = '',
    text = SAID,
    budget,
    signal = new AbortController().signal,
  }: {
    texts?: RoleTexts;
    systemPrompt?: string;
    text?: string;
    signal?: AbortSignal;
  } & Pick<ChildWork, 'budget'> = {},
) {
  // The conversation's id serves as thread key, so a second window on the same conversation looks
  // for runs under the same key as the first.
  const place = { projectId: 'film', canvasId: 'film', threadKey: conversation.id };
  const closed = Promise.withResolvers<'closed'>();
  let death: Death | undefined;
  let isClosed = false;
  // Never settles. A rejection would let the caller run its error handling and write more, which a
  // closed window can't do.
  const nothing = () => new Promise<never>(() => {});
  const close = () => {
    isClosed = true;
    closed.resolve('closed');
  };
  // Wraps one backend call so that the window can close right before or right after it. With
  // ['before', 'edit'] the edit never reaches the manager; with ['after', 3] step 3 is written,
  // but its caller never hears of it.
  const way =
    <Given>(name: string, real: (given: Given) => unknown) =>
    async (given: Given) => {
      // The project is another process: others may write on the way.
      await setImmediate();
      // Asked after the pause, since another call may have closed the window meanwhile.
      if (isClosed) return nothing();
      const { run } = given as Written;
      const step = run?.state?.sequence ?? run?.sequence;
      // Matches either the name of the call or the step number that it carries. A call without a
      // number can match by name only.
      const isLast = death !== undefined && (death[1] === name || death[1] === step);
      if (isLast && death?.[0] === 'before') close();
      if (isClosed) return nothing();
      const answer = await real(given);
      // Reached only when the real call has succeeded; if it throws, the error goes to the caller
      // and the window stays open.
      if (isLast) close();
      // A call that was under way when another one closed the window has done its work, but its
      // answer is lost too.
      return isClosed ? nothing() : answer;
    };
  const backend = testBackend({
    projectOpen: way('open', (scope) => manager.openProject('film', scope as never)),
    projectCanonicalPatch: way('edit', (request) => manager.canonicalPatch('film', request as never)),
    projectDiagnostics: way('diagnostics', () => manager.diagnostics('film')),
    projectLedger: way('ledger', ({ limit }: { limit: number }) => manager.listLedger('film', limit)),
    projectAgentRun: way('run', ({ requestId }: { requestId: string }) =>
      manager.getAgentRun('film', requestId),
    ),
    projectAgentRuns: way('runs', (query) => manager.listAgentRuns('film', query as never)),
    // Not wrapped, so it can't be the point at which a window closes, and it still answers
    // afterwards.
    projectAgentWorkIsOwn: async (query: object) => manager.isOwnAgentWork('film', query as never),
    projectUpsertAgentRun: way('record', (request) => manager.upsertAgentRun('film', request as never)),
    projectCheckpointAgentController: way('step', (request) =>
      manager.checkpointAgentController('film', request as never),
    ),
  });
  const ledger = createProviderRequestLedger(() => backend);
  const checkpointController = createCheckpointController(() => backend);
  const toolbox = createToolbox(() => CANVAS_METHODS);
  const actions = createActionRuntime({
    ledger,
    methods: toolbox.methods,
    backend: () => backend,
    savePage: async () => {},
    guardExit: () => () => {},
    isClosing: () => false,
    wordsOfOthers: createWordsOfOthers({
      isOfOthers: async () => false,
      nodes: () => [],
      earlier: async () => [],
    }),
  });
  const questions = createUserQuestions();
  // The yes is given on a later turn of the event loop, not from inside the state change that
  // announced the question.
  actions.questions.state.subscribe(({ waiting }) => {
    if (waiting) void setImmediate().then(() => actions.questions.decide(waiting.actionId, 'once'));
  });
  // The answer is the one option that the model offers, and the title that it then sets.
  questions.state.subscribe(({ waiting }) => {
    if (waiting) void setImmediate().then(() => questions.answer(waiting.callId, 'Ink'));
  });

  // The ledger entry is begun before the model thinks and completed only after it has answered; if
  // `think` rejects, the entry isn't completed here.
  async function stream(request: TurnRequest): Promise<TurnAnswer> {
    const requestId = crypto.randomUUID();
    const { threadKey, projectId } = request;
    request.onRequestId?.(requestId);
    await ledger.start({ requestId, provider: 'local', prompt: 'Go', threadKey, projectId });
    const answer = await think(request);
    await ledger.complete(requestId, '', projectId);
    return { requestId, cancelled: false, ...answer };
  }

  // Shared by new and resumed requests. Only a resumed one brings receipts, which are the outcomes
  // found for calls that its earlier window had left open.
  function work(run: AgentControllerRun, shown: ShownTurn, receipts: readonly ToolReceipt[] = []) {
    const said = { userText: text, providerPrompt: text };
    const tools = createRequestTools(toolbox.catalog)({ ...said, provider: 'local' });
    return controlRequest(run, {
      chosen: { provider: 'local' },
      transport: { stream },
      actions: actions.begin(tools.refusalOf, said),
      tools,
      systemPrompt,
      texts,
      questions,
      shown,
      signal,
      receipts,
      checkpointController,
      goalPauseReason: () => undefined,
      isUnchangedSince: async () => false,
      onRequestId() {},
    }).ended;
  }

  /** By an earlier window. */
  async function left() {
    // The lock is granted at once, so these tests don't cover two windows competing for a
    // conversation.
    const forsaken = createForsakenWork({
      projectId: 'film',
      conversation,
      lock: { take: async () => async () => {} },
      ledger,
      backend: () => backend,
      checkpointController,
      cancelProvider: async () => {},
    });
    await forsaken.settle();
    return forsaken;
  }

  return {
    closed: closed.promise,
    checkpointController,
    /** How a helper of its agent works. */
    helper: childExecutor({
      ...{ ledger, texts, place, chosen: { provider: 'local' } },
      transport: { stream, cancel: async () => {} },
      catalog: toolbox.catalog,
      actions: actions.begin,
      ...(budget && { budget }),
    }),
    /** Settles when the request has ended; never where the window closes before. */
    answer(requestId: string, dies?: Death) {
      // Set before the request begins, so that even its first write can be the one at which the
      // window closes.
      death = dies;
      const run = newControllerRun({ place, text, context: '' }, 'local', texts);
      // The caller's id replaces the generated one, because the model looks its run up in the
      // project by that id.
      return work({ ...run, requestId }, showTurn(conversation, { text }));
    },
    left,
    async goOn() {
      // Settles first and then takes the request over. Where nothing unfinished is left, taking it
      // apart throws.
      const { run, receipts } = (await left()).takeUnfinished()!;
      return work(run, showAgain(conversation, run.requestId, text), receipts);
    },
  };
}

/**
 * Holds the messages in memory, outside any window, so a later window can be given the same
 * conversation. Only the members below exist; the cast hides that the rest of the store is absent,
 * and code that begins to use another one will find undefined.
 */
export function createConversation(id: string): AgentConversationStore {
  const state = createStore(() => ({ conversation: { messages: [] as unknown } }));
  type Change = AgentConversationStore['mutateMessages'];
  const mutateMessages: Change = (change) =>
    state.setState(({ conversation }) => ({
      conversation: { messages: change(conversation.messages as never) },
    }));
  return {
    id,
    state,
    mutateMessages,
    appendMessage: (...added) => mutateMessages((messages) => [...messages, ...added]),
    // An unknown id changes no message, though the list itself is still replaced by a new one.
    change: (messageId, change) =>
      mutateMessages((messages) =>
        messages.map((message) => (message.id === messageId ? change(message) : message)),
      ),
  } as Partial<AgentConversationStore> as AgentConversationStore;
}
