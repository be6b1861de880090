// A request whose window closes at any moment goes on in the next one where it was: nothing is done or asked twice.
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { createStore } from 'zustand/vanilla';
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import type { ProviderToolCall } from '../../../config/contracts/agents/turn-events.ts';
import { type JsonObject, objectOf, parsedJson } from '../../../config/contracts/json-values.ts';
import { canvas, textNode } from '../../../local-backend/repositories/database/test-project.ts';
import { createProjectStoreManager } from '../../../local-backend/repositories/manager/manager.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { createActionRuntime } from '../actions/action-runtime.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import type { AgentConversationStore } from '../conversations/conversation-store.ts';
import { createForsakenWork } from '../conversations/runs/forsaken-work.ts';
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
  contracts: named('internal-protocol', 'semantic-judgement', 'media-evidence'),
  knowledge: {},
  documents: {},
} as unknown as RoleTexts;
const PLACE = { projectId: 'film', canvasId: 'film', threadKey: 'chat' };
const RUN = 'the_run';
const SAID = 'Add a card, delete b, and change the title of a';

/** Before or after the window has written something: a step of the request by its type, or anything else by its way. */
type Death = readonly ['before' | 'after', written: string];
type Manager = ReturnType<typeof createProjectStoreManager>;
type Written = { run?: { events?: readonly { type: string }[]; event?: { type: string } } };

/** What it was told stays with the model, whichever window it talks to. */
function createModel(manager: Manager) {
  const told = new Set<string>();
  const call = (name: string, method: string, params: JsonObject) => ({
    callId: `${name}-${crypto.randomUUID()}`,
    method,
    params,
    argsDelta: JSON.stringify(params),
    validation: { ok: true },
  });
  const edit = (name: string, operation: object) => call(name, 'canvas.edit', { operations: [operation] });
  const node = () => ({
    id: crypto.randomUUID(),
    type: 'text',
    position: { x: 0, y: 0 },
    data: { title: 'New' },
  });

  function nextCalls(): object[] {
    const first = [
      ...(told.has('add') ? [] : [edit('add', { op: 'addNode', node: node() })]),
      ...(told.has('remove') ? [] : [edit('remove', { op: 'deleteNode', nodeId: 'b' })]),
    ];
    if (first.length > 0) return first;
    if (!told.has('Ink')) return [call('style', 'agent.question', { question: 'Which?', options: ['Ink'] })];
    const title = { op: 'updateNode', nodeId: 'a', data: { title: 'Ink' } };
    return told.has('rename') ? [] : [edit('rename', title)];
  }

  return async ({ prompt, toolResults = [], outputSchema }: TurnRequest) => {
    if (outputSchema) {
      const { toolResults: receipts = [] } = (await manager.getAgentRun('film', RUN)) as AgentControllerRun;
      const evidenceIndexes = receipts.flatMap(({ status }, at) => (status === 'succeeded' ? [at] : []));
      const verdict = { kind: 'final', outcome: 'completed', verified: true, text: 'All done.' };
      return {
        text: JSON.stringify({ ...verdict, evidenceIndexes, acknowledgedFailureIndexes: [] }),
        toolCalls: [],
      };
    }
    for (const { callId, content } of toolResults) {
      if (objectOf(parsedJson(String(content))).ok === true) told.add(callId.split('-')[0]!);
    }
    for (const [, name] of prompt.matchAll(/"status":"succeeded","callId":"(\w+)-/g)) told.add(name!);
    if (told.has('style') || prompt.includes('Ink')) told.add('Ink');
    const toolCalls = nextCalls() as ProviderToolCall[];
    return { text: toolCalls.length > 0 ? '' : 'It is done.', toolCalls };
  };
}

/** One window on the project, with a user who agrees to everything. */
function openWindow(
  manager: Manager,
  conversation: AgentConversationStore,
  think: ReturnType<typeof createModel>,
) {
  const closed = Promise.withResolvers<'closed'>();
  let death: Death | undefined;
  let isClosed = false;
  const nothing = () => new Promise<never>(() => {});
  const close = () => {
    isClosed = true;
    closed.resolve('closed');
  };
  const way =
    <Given>(name: string, real: (given: Given) => unknown) =>
    async (given: Given) => {
      if (isClosed) return nothing();
      const { run } = given as Written;
      const step = (run?.event ?? run?.events?.at(-1))?.type;
      const isLast = death !== undefined && [name, step].includes(death[1]);
      if (isLast && death?.[0] === 'before') close();
      if (isClosed) return nothing();
      const answer = await real(given);
      if (isLast) close();
      return isClosed ? nothing() : answer;
    };
  const backend = {
    projectOpen: way('open', (scope) => manager.openProject('film', scope as never)),
    projectCanonicalPatch: way('edit', (request) => manager.canonicalPatch('film', request as never)),
    projectDiagnostics: way('diagnostics', () => manager.diagnostics('film')),
    projectLedger: way('ledger', ({ limit }: { limit: number }) => manager.listLedger('film', limit)),
    projectAgentRun: way('run', ({ requestId }: { requestId: string }) =>
      manager.getAgentRun('film', requestId),
    ),
    projectAgentRuns: way('runs', (query) => manager.listAgentRuns('film', query as never)),
    projectUpsertAgentRun: way('record', (request) => manager.upsertAgentRun('film', request as never)),
    projectCheckpointAgentController: way('step', (request) =>
      manager.checkpointAgentController('film', request as never),
    ),
  } as unknown as LocalBackend;
  const ledger = createProviderRequestLedger({
    backend: () => backend,
    recall: () => null,
    remember: () => {},
  });
  const checkpointController = createCheckpointController(() => backend);
  const toolbox = createToolbox(() => CANVAS_METHODS);
  const actions = createActionRuntime({
    ledger,
    methods: toolbox.methods,
    backend: () => backend,
    savePage: async () => {},
    guardExit: () => () => {},
    isClosing: () => false,
  });
  const questions = createUserQuestions();
  actions.questions.state.subscribe(({ waiting }) => {
    if (waiting) setImmediate(() => actions.questions.decide(waiting.actionId, 'once'));
  });
  questions.state.subscribe(({ waiting }) => {
    if (waiting) setImmediate(() => questions.answer(waiting.callId, 'Ink'));
  });

  async function stream(request: TurnRequest): Promise<TurnAnswer> {
    const requestId = crypto.randomUUID();
    const { threadKey, projectId } = PLACE;
    await ledger.start({ requestId, provider: 'local', prompt: 'Go', threadKey, projectId });
    const answer = await think(request);
    await ledger.complete(requestId, '', projectId);
    return { requestId, cancelled: false, ...answer };
  }

  return {
    closed: closed.promise,
    forsaken: createForsakenWork({
      projectId: 'film',
      conversation,
      lock: { take: async () => async () => {} },
      ledger,
      backend: () => backend,
      checkpointController,
      cancelProvider: async () => {},
    }),
    work(run: AgentControllerRun, shown: ShownTurn, receipts: readonly ToolReceipt[] = [], dies?: Death) {
      death = dies;
      const said = { userText: SAID, providerPrompt: SAID };
      const tools = createRequestTools(toolbox.catalog)({ ...said, provider: 'local' });
      return controlRequest(run, {
        chosen: { provider: 'local' },
        transport: { stream },
        actions: actions.begin(tools.refusalOf, said),
        tools,
        systemPrompt: '',
        texts: TEXTS,
        questions,
        shown,
        signal: new AbortController().signal,
        receipts,
        checkpointController,
        goalPauseReason: () => undefined,
        isUnchangedSince: async () => false,
        onRequestId() {},
      }).ended;
    },
  };
}

function createConversation(): AgentConversationStore {
  const state = createStore(() => ({ conversation: { messages: [] as unknown } }));
  type Change = AgentConversationStore['mutateMessages'];
  const mutateMessages: Change = (change) =>
    state.setState(({ conversation }) => ({
      conversation: { messages: change(conversation.messages as never) },
    }));
  return {
    id: PLACE.threadKey,
    state,
    mutateMessages,
    appendMessage: (...added) => mutateMessages((messages) => [...messages, ...added]),
    change: (id, change) =>
      mutateMessages((messages) =>
        messages.map((message) => (message.id === id ? change(message) : message)),
      ),
  } as Partial<AgentConversationStore> as AgentConversationStore;
}

async function afterClosing(death: Death) {
  const root = mkdtempSync(join(tmpdir(), 'fabrio-closing-'));
  const manager = createProjectStoreManager(root);
  try {
    await manager.createProject('film', canvas(textNode('a'), textNode('b')));
    const conversation = createConversation();
    const think = createModel(manager);
    const first = openWindow(manager, conversation, think);
    const run = {
      ...newControllerRun({ place: PLACE, text: SAID, context: '' }, 'local', TEXTS),
      requestId: RUN,
    };
    const ended = first.work(run, showTurn(conversation, { text: SAID }), [], death);
    assert.equal(await Promise.race([ended, first.closed]), 'closed', death.join(' '));

    const next = openWindow(manager, conversation, think);
    await next.forsaken.settle();
    const left = next.forsaken.takeUnfinished()!;
    await next.work(left.run, showAgain(conversation, RUN, SAID), left.receipts);
    const { status, events } = (await manager.getAgentRun('film', RUN)) as AgentControllerRun;
    const { document } = await manager.openProject('film');
    const titles = document.nodes.map(({ data }) => objectOf(data).title).sort();
    const asked = events.filter(({ type }) => type === 'question.requested').length;
    return { status, titles, asked };
  } finally {
    manager.close();
    rmSync(root, { recursive: true, force: true });
  }
}

test('wherever its window closes, a request goes on, and nothing is done or asked twice', {
  timeout: 120_000,
}, async () => {
  const deaths: Death[] = [
    ['after', 'run.started'],
    ['after', 'media-agent.route.resolved'],
    ['before', 'provider.turn.completed'],
    ['after', 'tool.started'],
    ['before', 'edit'],
    ['after', 'edit'],
    ['before', 'tool.result'],
    ['after', 'tool.awaiting-approval'],
    ['before', 'tool.approval.resolved'],
    ['after', 'question.requested'],
    ['after', 'question.answered'],
    ['after', 'executor.completion.prose-normalized'],
    ['before', 'run.completed'],
  ];
  const expected = { status: 'completed', titles: ['Ink', 'New'], asked: 1 };
  const found = await Promise.all(deaths.map(afterClosing));
  for (const [at, death] of deaths.entries()) assert.deepEqual(found[at], expected, death.join(' '));
});
