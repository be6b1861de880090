// One conversation at work: what is said goes to a provider, whose answer and actions come back into it. One request at a time.
import { createStore } from 'zustand/vanilla';
import { draftOf } from '../../config/contracts/agents/composer-tokens.ts';
import type {
  AgentControllerRun,
  GoalLoopState,
  GoalPauseReason,
} from '../../config/contracts/agents/controller-runs.ts';
import { failure } from '../../config/contracts/failure.ts';
import { isText, objectOf, textOf } from '../../config/contracts/json-values.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { readApplicationSettings } from '../model-routes/application-settings.ts';
import { pause } from '../persistence/pause.ts';
import { isPersistencePreparing, registerExitGuard } from '../persistence/persistence-registry.ts';
import { createActionRuntime } from './actions/action-runtime.ts';
import { isUnchangedSince } from './actions/project-evidence.ts';
import type { AgentPlace } from './agent-place.ts';
import { type AgentTask, runAgentTask } from './controller/agent-task.ts';
import {
  type ControlledHost,
  type ControlledRequest,
  controlRequest,
} from './controller/controlled-request.ts';
import { contextIn, newControllerRun, newRequest } from './controller/new-request.ts';
import { continuedWith } from './controller/other-provider.ts';
import { ROLE_TEXTS } from './controller/role-texts.ts';
import { createStoppedRequests, type StoppedRequest } from './controller/stopped-requests.ts';
import { createUserQuestions } from './controller/user-questions.ts';
import { createAutomaticTitle } from './conversations/automatic-title.ts';
import { createContextMemory } from './conversations/context-memory.ts';
import { lockOfConversation } from './conversations/conversation-lock.ts';
import type { ConversationStore } from './conversations/conversation-store.ts';
import {
  mediaNamedIn,
  type PreparedMessage,
  saidWith,
  type WrittenMessage,
} from './conversations/message-preparation.ts';
import { normalizeQueuedMessages, waitingIn } from './conversations/message-queue.ts';
import { awaitOrders } from './conversations/runs/awaited-orders.ts';
import { createForsakenWork, type UnfinishedRequest } from './conversations/runs/forsaken-work.ts';
import { childExecutor } from './delegation/child-executor.ts';
import { showChild } from './delegation/shown-children.ts';
import { needsVerifiedAnswer } from './intent/request-engine.ts';
import { createRequestTools } from './intent/request-tools.ts';
import { newestAnswer } from './learning/answered-message.ts';
import { createLearning } from './learning/learning.ts';
import { createLearningNotices } from './learning/learning-notices.ts';
import { canvasNote } from './methods/canvas/canvas-summary.ts';
import { resolveMediaSourceNode, type SaidByUser } from './methods/media/media-source.ts';
import { children, mediaPromptsOf, toolbox, writeCheckpoint } from './page-tools.ts';
import { createAgentSkillHost } from './skills/skill-host.ts';
import { prepareAgentVexloVideoInput, vexloVideoTurnInputs } from './skills/style-examples.ts';
import { settleSkill } from './skills/unclear-skill.ts';
import type { ChosenProvider } from './turns/agent-transport.ts';
import { createPageTransport, pageLedger as ledger } from './turns/page-transport.ts';
import { runPlainTurn } from './turns/plain-turn.ts';
import { showAgain, showTurn } from './turns/shown-turn.ts';
import { systemPromptFor } from './turns/system-prompt.ts';

export interface AgentServiceState {
  isAnswering: boolean;
  /** What is sent is being looked up. */
  isPreparing: boolean;
  /** Another window answers here. */
  isElsewhere: boolean;
  /** A request was left when its window closed, and can go on. */
  hasUnfinished: boolean;
  /** The last request has stopped, and can go on if the user wants it. */
  stopped?: StoppedRequest | undefined;
  /** That is worked on. */
  goal?: GoalLoopState | undefined;
}

interface RunningAnswer {
  stop: AbortController;
  /** As soon as the server knows of it. */
  requestId?: string;
  /** Has a request that is taken to a verified answer hear what is added meanwhile. */
  steer?: ControlledRequest['steer'];
  /** What comes of the word to stop. */
  told?: Promise<unknown>;
}

export interface AnsweringHost {
  readonly place: AgentPlace;
  readonly conversation: ConversationStore;
  /** With all that it names. */
  prepared(message: WrittenMessage, ignoreStaleSelection: boolean): Promise<PreparedMessage>;
}

const QUIET_MS = 1500;
const ELSEWHERE_MS = 4000;
const GOING_ON = '对话恢复仍在进行，请完成后重试退出。';

export function createAnswering(host: AnsweringHost) {
  const { place, conversation, prepared } = host;
  const { projectId, canvasId } = place;
  const state = createStore<AgentServiceState>(() => ({
    isAnswering: false,
    isPreparing: false,
    isElsewhere: false,
    hasUnfinished: false,
  }));
  const lock = lockOfConversation(projectId, conversation.id);
  const transport = createPageTransport(place.catalogProblem);
  const actions = createActionRuntime({
    ledger,
    methods: toolbox.methods,
    backend: ({ canvasId: scope }) => getLocalBackend({ projectId, canvasId: scope })!,
    ...(place.media && { media: place.media }),
    savePage: place.savePage,
    guardExit: registerExitGuard,
    isClosing: isPersistencePreparing,
  });
  const backend = () => getLocalBackend({ projectId, canvasId });
  const owner = { projectId, threadKey: conversation.id };
  children.subscribe((child) => {
    if (child.owner.projectId === projectId && child.owner.threadKey === conversation.id) {
      showChild(conversation, child);
    }
  });
  const userQuestions = createUserQuestions();
  const learning = createLearning({
    projectId,
    canvasId,
    backend,
    canvasSettings: place.canvasSettings,
    transport,
    settings: () => readApplicationSettings({}),
    async quiet() {
      do await pause(QUIET_MS);
      while (running);
    },
    tell: createLearningNotices(),
  });
  const skills = createAgentSkillHost(backend);
  const giveTitle = createAutomaticTitle(projectId, conversation, transport);
  const catalog = () => toolbox.catalog(projectId);
  const toolsFor = createRequestTools(catalog);
  let running: RunningAnswer | undefined;
  const records = { projectId, ledger, backend, write: writeCheckpoint };
  const forsaken = createForsakenWork({ ...records, conversation, lock });
  const stoppedRequests = createStoppedRequests({ ...records, threadKey: conversation.id });

  const messagesNow = () => conversation.state.getState().conversation?.messages ?? [];

  /** Whatever was left here by a window that has closed comes to its end, or can go on. */
  async function settle(): Promise<void> {
    const isOurs = await forsaken.settle();
    const stopped = isOurs ? await stoppedRequests.offer().catch(() => undefined) : undefined;
    state.setState({ hasUnfinished: forsaken.hasUnfinished(), stopped });
    if (isOurs) state.setState({ isElsewhere: false });
    else leaveToOthers();
  }

  let isLookingAgain = false;
  /** Until they are done, or gone. */
  function leaveToOthers(): void {
    state.setState({ isElsewhere: true });
    if (isLookingAgain) return;
    isLookingAgain = true;
    void pause(ELSEWHERE_MS).then(() => {
      isLookingAgain = false;
      if (state.getState().isElsewhere && !running) settle().catch(leaveToOthers);
    });
  }

  /** One request at a time, in one window. */
  async function atWork(work: (own: RunningAnswer) => Promise<void>): Promise<void> {
    if (running) throw failure('AGENT_PROVIDER_CONVERSATION_BUSY');
    const own: RunningAnswer = { stop: new AbortController() };
    running = own;
    const release = await lock.take();
    if (!release) {
      running = undefined;
      leaveToOthers();
      throw failure('AGENT_CONVERSATION_ELSEWHERE');
    }
    const isOurs = { isElsewhere: false, hasUnfinished: false, stopped: undefined };
    state.setState({ isAnswering: true, isPreparing: true, ...isOurs });
    try {
      await work(own);
      await conversation.flush().catch(() => {});
    } finally {
      const stopped = await stoppedRequests.offer().catch(() => undefined);
      release();
      running = undefined;
      state.setState({ isAnswering: false, isPreparing: false, stopped, goal: undefined });
      // Another window may have connected others.
      void toolbox.refresh().catch(() => {});
    }
  }

  const helperOf = (chosen: ChosenProvider) =>
    childExecutor({
      chosen,
      place: { projectId, canvasId, threadKey: conversation.id },
      transport,
      catalog,
      actions: (refusalOf) => actions.begin(refusalOf),
    });

  /** What every kind of answer needs. */
  async function turnOf(own: RunningAnswer, said: SaidByUser, chosen: ChosenProvider) {
    const text = said.userText;
    const [memory, canvas] = await Promise.all([
      learning.recall(text),
      canvasNote(backend(), { projectId, canvasId }),
    ]);
    const earlierText = messagesNow().findLast(({ role }) => role === 'user')?.text;
    const tools = toolsFor({ userText: text, earlierText, provider: chosen.provider });
    return {
      chosen,
      systemPrompt: systemPromptFor(chosen) + memory + canvas,
      transport,
      actions: actions.begin(tools.refusalOf, said, helperOf(chosen)),
      tools,
      mediaPrompts: mediaPromptsOf({ projectId, canvasId }),
      standsAlone: !earlierText && !memory,
      signal: own.stop.signal,
      async sourceNode(method: string) {
        const opened = await backend()?.projectOpen?.({ projectId, canvasId });
        const bound = opened && resolveMediaSourceNode(method, opened.document, {}, said, projectId);
        return textOf(bound?.sourceNodeId) || undefined;
      },
      onRequestId(requestId: string) {
        own.requestId = requestId;
      },
    };
  }

  const answer = (
    message: WrittenMessage,
    chosen: ChosenProvider,
    { queueItemId, onTaken }: { queueItemId?: string; onTaken?(): void } = {},
  ) =>
    atWork(async (own) => {
      await Promise.all([forsaken.settleRest(), toolbox.ready()]);
      await forsaken.giveUpUnfinished();
      const { providerPrompt, references, media } = await prepared(message, queueItemId !== undefined);
      const text = draftOf(message.tokens).trim();
      const [turn, found] = await Promise.all([
        turnOf(own, { userText: text, providerPrompt }, chosen),
        skills.resolveCreative(text),
      ]);
      giveTitle(text || references.map(({ label }) => label).join(' '), chosen);
      const shown = showTurn(conversation, {
        ...saidWith(text, message, references),
        ...(queueItemId && { data: { queueItemId } }),
      });
      const ended = (async () => {
        const { signal } = own.stop;
        const asking = { questions: userQuestions, shown, signal, backend: backend() };
        const skill = await settleSkill(skills, found, text, asking);
        const examples = vexloVideoTurnInputs(text, projectId, message.references);
        const styles = await prepareAgentVexloVideoInput(examples, text, { ...asking, projectId });
        if (signal.aborted) return shown.change({ status: 'cancelled', data: undefined });
        const prompt = [providerPrompt, styles].filter(Boolean).join('\n\n');
        const at = { projectId, canvasId, threadKey: conversation.id };
        const request =
          needsVerifiedAnswer(text, skill?.isNamed) && newRequest(at, text, prompt, skill?.decision);
        const systemPrompt = turn.systemPrompt + (skill?.instructions ?? '');
        const { agentDispatchBudgetPolicy: policy } = readApplicationSettings({});
        const whole = { ...turn, shown, systemPrompt };
        if (!request) {
          const plain = { prompt, place: at, ledger, media, ...(policy && { policy }) };
          return runPlainTurn({ ...whole, ...plain });
        }
        const run = newControllerRun(request, chosen.provider, ROLE_TEXTS, policy);
        return verify(own, run, { ...whole, ...(skill && { creativeSkill: skill.decision }) });
      })();
      onTaken?.();
      state.setState({ isPreparing: false });
      await ended;
      if (!own.stop.signal.aborted) place.showNodes(turn.actions.changedNodeIds());
      const answered = newestAnswer(messagesNow());
      if (answered) learning.learnFrom({ chosen, userText: text, ...answered });
    });

  /** Other messages go before the next round of a goal. */
  function goalPauseReason(): GoalPauseReason | undefined {
    const { conversation: known } = conversation.state.getState();
    if (known?.automaticPaused === true) return 'requested';
    const isQueued = waitingIn(normalizeQueuedMessages(known?.queue)).some(({ manualOnly }) => !manualOnly);
    return isQueued ? 'queued' : undefined;
  }

  async function verify(
    own: RunningAnswer,
    run: AgentControllerRun,
    turn: Pick<ControlledHost, 'shown' | 'receipts' | 'creativeSkill'> & Awaited<ReturnType<typeof turnOf>>,
  ): Promise<void> {
    const { steer, ended } = controlRequest(run, {
      ...turn,
      texts: ROLE_TEXTS,
      questions: userQuestions,
      write: writeCheckpoint,
      goalPauseReason,
      async media(context) {
        const open = backend();
        return open ? mediaNamedIn(context, { projectId, canvasId, backend: open }) : [];
      },
      skillFor: skills.skillFor,
      isUnchangedSince: (ledgerId) => isUnchangedSince(backend(), projectId, ledgerId),
      told: () => own.told,
      onRun: ({ goalLoop: goal }) => state.getState().goal !== goal && state.setState({ goal }),
    });
    own.steer = steer;
    stoppedRequests.hold(await ended);
  }

  /** What is said at once belongs to the request at work. One that has just ended leaves it for the next. */
  async function isHeard(message: WrittenMessage, queueItemId?: string): Promise<boolean> {
    const steer = running?.steer;
    if (!steer) return false;
    const { providerPrompt, references } = await prepared(message, queueItemId !== undefined);
    const text = draftOf(message.tokens).trim();
    const said = { ...saidWith(text, message, references), ...(queueItemId && { queueItemId }) };
    return steer(said, contextIn(providerPrompt, text)).then(
      () => true,
      () => false,
    );
  }

  /** Of the workspace's own: it gets the tools that it names and no others. */
  const carryOut = (task: AgentTask, chosen: ChosenProvider): Promise<void> =>
    atWork(async (own) => {
      await toolbox.ready();
      state.setState({ isPreparing: false });
      await runAgentTask(task, {
        chosen,
        place: { projectId, canvasId, threadKey: conversation.id },
        conversation,
        catalog,
        transport,
        actions,
        questions: userQuestions,
        write: writeCheckpoint,
        signal: own.stop.signal,
        onRequestId(requestId) {
          own.requestId = requestId;
        },
      });
    });

  /** With all that it has done, from its last step on. */
  async function workOn(
    work: RunningAnswer,
    { run: left, receipts }: UnfinishedRequest,
    chosen: ChosenProvider,
  ): Promise<void> {
    const { userText, executionContext = '', requestId } = left;
    const said = { userText, providerPrompt: [userText, executionContext].filter(Boolean).join('\n\n') };
    const shown = showAgain(conversation, requestId, userText);
    state.setState({ isPreparing: false });
    const run = await continuedWith(chosen.provider, left, writeCheckpoint);
    const own = chosen.provider === run.provider ? chosen : { provider: run.provider };
    const heard = await awaitOrders(
      { projectId, conversation, ledger, backend },
      receipts,
      shown,
      work.stop.signal,
    );
    const turn = await turnOf(work, said, own);
    const { skillId } = objectOf(run.route?.creativeSkill);
    const skill = isText(skillId) ? await skills.instructions(skillId, userText) : '';
    await verify(work, run, { ...turn, systemPrompt: turn.systemPrompt + skill, shown, receipts: heard });
  }

  /** What was left when a window closed. */
  async function resume(chosen: ChosenProvider): Promise<void> {
    const left = running ? undefined : forsaken.takeUnfinished();
    if (left) await atWork((work) => workOn(work, left, chosen));
  }

  /** What has stopped, since the user says so. */
  async function goOn(chosen: ChosenProvider): Promise<void> {
    const { stopped } = state.getState();
    if (!stopped || running) return;
    const release = registerExitGuard(GOING_ON);
    try {
      await atWork(async (work) => {
        const taken = await stoppedRequests.take(stopped, chosen);
        if (taken) await workOn(work, taken, chosen);
      });
    } finally {
      release();
    }
  }

  async function giveUp(): Promise<void> {
    const { stopped } = state.getState();
    if (!stopped) return;
    await atWork(() => stoppedRequests.giveUp(stopped));
    const left = messagesNow().filter((message) => message.requestId === stopped.requestId);
    for (const { id, status } of left) {
      if (status === 'pending') conversation.change(id, (message) => ({ ...message, status: 'cancelled' }));
    }
  }

  async function endAnswer(): Promise<void> {
    const stopped = running;
    if (!stopped) return;
    stopped.stop.abort();
    children.cancelAll(owner);
    if (stopped.requestId) stopped.told = transport.cancel(stopped.requestId, projectId);
    await stopped.told;
  }

  return Object.freeze({
    state,
    questions: actions.questions,
    userQuestions,
    context: createContextMemory(transport, conversation.id),
    isRunning: () => running !== undefined,
    async isFree(): Promise<boolean> {
      const release = running ? undefined : await lock.take();
      release?.();
      if (!release && !running) leaveToOthers();
      return release !== undefined;
    },
    settle,
    answer,
    carryOut,
    isHeard,
    resume,
    goOn,
    giveUp,
    end: endAnswer,
  });
}
