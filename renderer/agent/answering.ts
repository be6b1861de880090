// One conversation at work: what is said goes to a provider, whose answer and actions come back into it. One request at a time.
import { createStore } from 'zustand/vanilla';
import { draftOf } from '../../config/contracts/agents/composer-tokens.ts';
import type { AgentControllerRun, GoalPauseReason } from '../../config/contracts/agents/controller-runs.ts';
import type { ProviderToolResult } from '../../config/contracts/agents/run-request.ts';
import { failure } from '../../config/contracts/failure.ts';
import { isText, objectOf } from '../../config/contracts/json-values.ts';
import { getLocalBackend } from '../backend/local-backend.ts';
import { pause } from '../persistence/pause.ts';
import { isPersistencePreparing, registerExitGuard } from '../persistence/persistence-registry.ts';
import { readApplicationSettings } from '../settings/stored-settings.ts';
import { createActionRuntime } from './actions/action-runtime.ts';
import { isUnchangedSince } from './actions/project-evidence.ts';
import type { AgentPlace } from './agent-place.ts';
import { type AgentTask, runAgentTask } from './controller/agent-task.ts';
import { type ControlledHost, controlRequest } from './controller/controlled-request.ts';
import { newControllerRun, newRequest } from './controller/new-request.ts';
import { continuedWith } from './controller/other-provider.ts';
import { answerAtOnce } from './controller/plain-request.ts';
import { ROLE_TEXTS } from './controller/role-texts.ts';
import { createStoppedRequests } from './controller/stopped-requests.ts';
import { createUserQuestions } from './controller/user-questions.ts';
import { startConversationTitle } from './conversations/automatic-title.ts';
import { createContextMemory } from './conversations/context-memory.ts';
import { lockOfConversation } from './conversations/conversation-lock.ts';
import type { AgentConversationStore } from './conversations/conversation-store.ts';
import {
  mediaNamedIn,
  type PreparedMessage,
  saidWith,
  type WrittenMessage,
} from './conversations/message-preparation.ts';
import { allQueue, headOfQueue } from './conversations/message-queue.ts';
import { awaitOrders } from './conversations/runs/awaited-orders.ts';
import { givenUp } from './conversations/runs/forsaken-messages.ts';
import { createForsakenWork, type UnfinishedRequest } from './conversations/runs/forsaken-work.ts';
import { type SetActivities, watched } from './conversations/runs/live-activities.ts';
import { projectToolAuditRecoveries } from './conversations/runs/tool-audit-recovery.ts';
import { showChild } from './delegation/shown-children.ts';
import { needsVerifiedAnswer } from './intent/request-engine.ts';
import { newestAnswer } from './learning/answered-message.ts';
import { createLearning } from './learning/learning.ts';
import { createLearningNotices } from './learning/learning-notices.ts';
import {
  linkedStyleExamples,
  prepareAgentVexloVideoInput,
  vexloVideoTurnInputs,
} from './methods/media/agentVexloVideoInput.ts';
import { type AgentServiceState, createOneAtATime, type RunningAnswer } from './one-at-a-time.ts';
import {
  bindApproval,
  checkpointController,
  children,
  toolbox,
  trackRequestSurfaceOwnership,
} from './page-tools.ts';
import { createRequestTurns, type RequestTurn } from './request-turns.ts';
import { createAgentSkillHost } from './skills/skill-host.ts';
import { settleSkill } from './skills/unclear-skill.ts';
import { createSteerSender } from './steer-sender.ts';
import type { ChosenProvider } from './turns/agent-transport.ts';
import { createPageTransport, pageLedger as ledger } from './turns/page-transport.ts';
import { showAgain, showTurn } from './turns/shown-turn.ts';

export interface AnsweringHost {
  readonly place: AgentPlace;
  readonly conversation: AgentConversationStore;
  /** With all that it names. */
  prepared(message: WrittenMessage, ignoreStaleSelection: boolean): Promise<PreparedMessage>;
}

const QUIET_MS = 1500;
const GOING_ON = '对话恢复仍在进行，请完成后重试退出。';

export function createAnswering(host: AnsweringHost) {
  const { place, conversation, prepared } = host;
  const { projectId, canvasId } = place;
  const state = createStore<AgentServiceState>(() => ({
    isAnswering: false,
    isPreparing: false,
    isElsewhere: false,
    hasUnfinished: false,
    activities: [],
  }));
  const setActivities: SetActivities = (change) =>
    state.setState(({ activities }) => ({ activities: change(activities) }));
  const lock = lockOfConversation(projectId, conversation.id);
  const transport = createPageTransport(place.catalogProblem);
  const actions = createActionRuntime({
    ledger,
    methods: toolbox.methods,
    backend: ({ canvasId: scope }) => getLocalBackend({ projectId, canvasId: scope }),
    ...(place.media && { media: place.media }),
    savePage: place.savePage,
    guardExit: registerExitGuard,
    isClosing: isPersistencePreparing,
    bindApproval,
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
      while (now());
    },
    tell: createLearningNotices(),
  });
  const skills = createAgentSkillHost(backend);
  const catalog = () => toolbox.catalog(projectId);
  const turnOf = createRequestTurns({
    place,
    conversation,
    transport,
    actions,
    backend,
    recall: learning.recall,
  });
  const records = { projectId, ledger, backend, checkpointController };
  const forsaken = createForsakenWork({
    ...records,
    conversation,
    lock,
    cancelProvider: transport.cancel,
  });
  const stoppedRequests = createStoppedRequests({ ...records, threadKey: conversation.id });
  const turns = createOneAtATime({ state, conversation, lock, forsaken, stoppedRequests });
  const { atWork, now, settle } = turns;

  const messagesNow = () => conversation.state.getState().conversation?.messages ?? [];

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
        skills.resolveCreative(text, message.skillId),
      ]);
      // One that has waited keeps waiting.
      if (queueItemId && own.stop.signal.aborted) throw failure('AGENT_REQUEST_CANCELLED');
      const name = text || references.map(({ label }) => label).join(' ');
      startConversationTitle(name, chosen, { projectId, conversation, transport });
      const shown = showTurn(conversation, {
        ...saidWith(text, message, references),
        ...(queueItemId && { data: { queueItemId } }),
      });
      const ended = (async () => {
        const { signal } = own.stop;
        const skill = await settleSkill(skills, found, text);
        const attached = vexloVideoTurnInputs(text, projectId, message.references);
        const examples = [...attached, ...linkedStyleExamples(text)];
        const styles = await prepareAgentVexloVideoInput(examples, text, {
          projectId,
          backend: backend(),
          signal,
          shown,
        });
        if (signal.aborted) return shown.change({ status: 'cancelled', data: undefined });
        const prompt = [providerPrompt, styles.context].filter(Boolean).join('\n\n');
        const at = { projectId, canvasId, threadKey: conversation.id };
        const request =
          needsVerifiedAnswer(text, skill?.isNamed) &&
          newRequest(at, text, prompt, skill?.isNamed ? skill.decision.skillId : undefined);
        const systemPrompt = turn.systemPrompt + (skill?.instructions ?? '');
        const { agentDispatchBudgetPolicy: policy } = readApplicationSettings({});
        const whole = { ...turn, shown, systemPrompt };
        if (!request) {
          const plain = answerAtOnce({
            ...whole,
            ...{ ledger, prompt, texts: ROLE_TEXTS, questions: userQuestions, place: at, userText: text },
            ...(policy && { policy }),
            shown: watched(shown, setActivities),
            systemPrompt: [systemPrompt, turn.memory].filter(Boolean).join('\n\n'),
            seen: async () => [...(await media()), ...styles.media],
            ...{ backend, skills, skillId: skill?.decision.skillId },
            saved: conversation.flush,
            learn: learning.learnFrom,
          });
          own.target = plain;
          return plain.ended;
        }
        const run = newControllerRun(request, chosen.provider, ROLE_TEXTS, policy);
        await verify(own, run, {
          ...whole,
          styles: styles.media,
          ...(skill && { creativeSkill: skill.decision }),
        });
        const answered = newestAnswer(messagesNow());
        if (answered) learning.learnFrom({ chosen, userText: text, ...answered });
      })();
      onTaken?.();
      state.setState({ isPreparing: false });
      await ended;
      if (!own.stop.signal.aborted) place.showNodes(turn.actions.changedNodeIds());
    });

  /** Other messages go before the next round of a goal. */
  function goalPauseReason(): GoalPauseReason | undefined {
    const { conversation: known } = conversation.state.getState();
    if (known?.automaticPaused === true) return 'requested';
    return headOfQueue(allQueue(conversation)) ? 'queued' : undefined;
  }

  async function verify(
    own: RunningAnswer,
    run: AgentControllerRun,
    turn: Pick<ControlledHost, 'shown' | 'receipts' | 'creativeSkill'> & {
      /** What there is to see of the styles that it follows. */
      readonly styles?: readonly ProviderToolResult[];
    } & RequestTurn,
  ): Promise<void> {
    const controlled = controlRequest(run, {
      ...turn,
      texts: ROLE_TEXTS,
      questions: userQuestions,
      setActivities,
      checkpointController,
      goalPauseReason,
      async media(context, callIdPrefix) {
        const { results, receipts } = await mediaNamedIn(context, callIdPrefix, {
          projectId,
          canvasId,
          backend: backend(),
        });
        return { results: [...results, ...(turn.styles ?? [])], receipts };
      },
      skills,
      isUnchangedSince: (ledgerId) => isUnchangedSince(backend(), projectId, ledgerId),
      told: () => own.told,
      onRun: ({ goalLoop: goal }) => state.getState().goal !== goal && state.setState({ goal }),
    });
    own.target = controlled;
    const at = { projectId, canvasId, requestId: run.requestId };
    const letGo = trackRequestSurfaceOwnership(
      at,
      place.nodes().map(({ id }) => id),
    );
    stoppedRequests.hold(await controlled.ended.finally(letGo));
  }

  /** What is said at once belongs to the request at work. One that has just ended leaves it for the next. */
  const isHeard = createSteerSender({
    conversation,
    prepared,
    async target() {
      const own = now();
      if (own) return own.stop.signal.aborted ? undefined : own.target;
      const { stopped } = state.getState();
      return stopped?.way === 'goal' ? stoppedRequests.pausedGoal(stopped, messagesNow()) : undefined;
    },
    async skillNamedIn(text, chosen) {
      const { reason, skillId } = await skills.resolveCreative(text, chosen);
      return reason === 'explicit-command' ? skillId : undefined;
    },
  });

  /** Of the workspace's own: it gets the tools that it names and no others. */
  const carryOut = (task: AgentTask, chosen: ChosenProvider): Promise<void> =>
    atWork(async (own) => {
      await toolbox.ready();
      state.setState({ isPreparing: false });
      await runAgentTask(task, {
        chosen,
        policy: readApplicationSettings({}).agentDispatchBudgetPolicy,
        place: { projectId, canvasId, threadKey: conversation.id },
        conversation,
        catalog,
        transport,
        actions,
        questions: userQuestions,
        checkpointController,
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
    const run = await continuedWith(chosen.provider, left, backend(), checkpointController);
    const own = chosen.provider === run.provider ? chosen : { provider: run.provider };
    const heard = await awaitOrders(
      { projectId, conversation, ledger, backend },
      receipts,
      shown,
      work.stop.signal,
    );
    const turn = await turnOf(work, said, own);
    const { skillId } = run.creativeSkill ?? objectOf(run.route?.creativeSkill);
    const skill = isText(skillId) ? await skills.instructions(skillId, userText) : '';
    const whole = { ...turn, systemPrompt: turn.systemPrompt + skill, shown, receipts: heard };
    await verify(work, run, whole).catch((error: unknown) => shown.fail(error, requestId));
    await projectToolAuditRecoveries(conversation, backend().projectAgentRuns);
  }

  /** What was left when a window closed. */
  async function resume(chosen: ChosenProvider): Promise<void> {
    const left = now() ? undefined : forsaken.takeUnfinished();
    if (left) await atWork((work) => workOn(work, left, chosen));
  }

  /** What has stopped, since the user says so. */
  async function goOn(chosen: ChosenProvider): Promise<void> {
    const { stopped } = state.getState();
    // Whatever comes before its next round comes before this one, too.
    if (!stopped || now() || (stopped.way === 'goal' && goalPauseReason())) return;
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
    for (const { id } of left) conversation.change(id, givenUp);
  }

  async function endAnswer(): Promise<void> {
    const stopped = now();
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
    isRunning: () => now() !== undefined,
    isFree: turns.isFree,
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
