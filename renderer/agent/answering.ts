// What happens to a message, in order: it is sent, or waits, or belongs to the request at work; it is looked up with all that it names,
// shown, and answered at once or taken to a verified answer.
import { draftOf } from '../../config/contracts/agents/composer-tokens.ts';
import type { AgentControllerRun, GoalPauseReason } from '../../config/contracts/agents/controller-runs.ts';
import { failure, finding } from '../../config/contracts/failure.ts';
import { readApplicationSettings } from '../settings/stored-settings.ts';
import { isUnchangedSince } from './actions/project-evidence.ts';
import type { AgentPlace } from './agent-place.ts';
import { isGenerationQuestion } from './controller/confirmed-films.ts';
import { controlRequest } from './controller/controlled-request.ts';
import { parseGoalCommand } from './controller/goal-loop.ts';
import { newControllerRun, newRequest } from './controller/new-request.ts';
import { answerAtOnce } from './controller/plain-request.ts';
import { isAnswerTo } from './controller/questions.ts';
import { createRequestControls } from './controller/request-controls.ts';
import { ROLE_TEXTS } from './controller/role-texts.ts';
import { startConversationTitle } from './conversations/automatic-title.ts';
import type { ComposerSession } from './conversations/composer-session.ts';
import type { AgentConversationStore } from './conversations/conversation-store.ts';
import { goOnAfterOthers } from './conversations/goal-after-others.ts';
import {
  mediaNamedIn,
  type PreparedMessage,
  saidWith,
  type WrittenMessage,
} from './conversations/message-preparation.ts';
import { allQueue, headOfQueue, queued } from './conversations/message-queue.ts';
import { settingsNow } from './conversations/message-settings.ts';
import type { QueueOwners } from './conversations/queue-owners.ts';
import { waitingMessage } from './conversations/queued-request.ts';
import { assetRecommendationRequest } from './conversations/references/asset-recommendation.ts';
import { isBegunHere } from './conversations/runs/begun-here.ts';
import { watched } from './conversations/runs/live-activities.ts';
import { createWaitingMessages } from './conversations/waiting-messages.ts';
import { createGoingOn, type VerifiedTurn } from './going-on.ts';
import { needsVerifiedAnswer } from './intent/request-engine.ts';
import { createTaskTools } from './intent/request-tools.ts';
import { newestAnswer } from './learning/answered-message.ts';
import {
  linkedStyleExamples,
  prepareAgentVexloVideoInput,
  vexloVideoTurnInputs,
} from './methods/media/agentVexloVideoInput.ts';
import type { RunningAnswer } from './one-at-a-time.ts';
import { checkpointController, children, toolbox, trackRequestSurfaceOwnership } from './page-tools.ts';
import type { RequestTurn } from './request-turns.ts';
import { type SettledSkill, settleSkill } from './skills/unclear-skill.ts';
import { createSteerSender } from './steer-sender.ts';
import type { ChosenProvider } from './turns/agent-transport.ts';
import { pageLedger as ledger } from './turns/page-transport.ts';
import { type ShownTurn, showTurn } from './turns/shown-turn.ts';
import { systemPromptFor } from './turns/system-prompt.ts';
import { createWorkroom } from './workroom.ts';

export interface AnsweringHost {
  readonly place: AgentPlace;
  readonly conversation: AgentConversationStore;
  readonly composer: ComposerSession;
  readonly owners: QueueOwners;
  /** With all that it names. */
  prepared(message: WrittenMessage, ignoreStaleSelection: boolean): Promise<PreparedMessage>;
}

/** Work that the workspace itself has begun: it gets the tools that it names and no others, and isn't taken up again after a restart. */
export interface AgentTask {
  /** What the conversation shows of it. */
  readonly said: string;
  /** Data of the task: it instructs nobody. */
  readonly context: string;
  readonly systemPrompt: string;
  readonly methods: readonly string[];
  readonly requestId: string;
  onRun(run: AgentControllerRun): void;
}

interface SendOptions {
  /** It has waited in the line. */
  readonly queueItemId?: string;
  onTaken?(): void;
}

/** A message with all that is known of it before its model hears it. */
interface TakenMessage extends Pick<PreparedMessage, 'providerPrompt' | 'media'> {
  readonly text: string;
  readonly references: WrittenMessage['references'];
  readonly turn: RequestTurn;
  readonly shown: ShownTurn;
  skill(): Promise<SettledSkill | undefined>;
}

export function createAnswering({ place, conversation, composer, owners, prepared }: AnsweringHost) {
  const { projectId, canvasId } = place;
  const at = { projectId, canvasId, threadKey: conversation.id };
  const room = createWorkroom(place, conversation);
  const { state, setActivities, backend, transport, actions, forsaken, stoppedRequests } = room;
  const { learning, userQuestions, skills, turnOf } = room;
  const { atWork, now, settle, isFree } = room.turns;
  const isRunning = () => now() !== undefined;
  const messagesNow = () => conversation.state.getState().conversation?.messages ?? [];
  const policyNow = () => readApplicationSettings({}).agentDispatchBudgetPolicy;

  const isHeard = createSteerSender({
    conversation,
    prepared,
    /** What is said at once belongs to the request at work. One that has just ended leaves it for the next. */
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
  const waiting = createWaitingMessages({
    ...{ place, conversation, composer, owners },
    async isOwn({ id }) {
      // The project may not have heard of it yet.
      await conversation.flush();
      return isBegunHere(backend(), projectId, conversation.id, id);
    },
    answering: { state, isRunning, isFree, answer, isHeard },
  });
  const { resume, goOn, giveUp } = createGoingOn({ room, conversation, at, verify, goalPauseReason });
  const controls = createRequestControls({ conversation, answering: { state, goOn, giveUp, end } });
  goOnAfterOthers({ place, conversation, state, isRunning, goOn: controls.goOn });

  /** What is being written. It stays in its field where it can't be taken; while an answer runs it waits, or comes next. */
  async function submit(chosen: ChosenProvider, isNext = false): Promise<boolean> {
    if (composer.isBlank() || state.getState().isPreparing) return false;
    if (composer.state.getState().importing > 0) {
      composer.report(finding('ATTACHMENT_COMMIT_PENDING'));
      return false;
    }
    const { unattached } = composer.state.getState();
    if (unattached.length > 0 && !(await composer.attachForSending())) return false;
    const selection = { projectId, canvasId, nodeIds: place.selectedNodes() };
    const message = { ...composer.content(), selection };
    const said = draftOf(message.tokens).trim();
    const command = parseGoalCommand(said);
    if (command && 'control' in command) {
      composer.clear();
      await controls.control(command.control, chosen).catch(composer.report);
      return true;
    }
    const recommended = assetRecommendationRequest(draftOf(message.tokens), message.references);
    if (recommended.kind === 'invalid') {
      composer.report(finding(recommended.code));
      return false;
    }
    try {
      if (await isTakenAtWork(message, said, chosen, isNext)) {
        composer.clear();
        return true;
      }
      return await sendNow(message, chosen);
    } catch (error) {
      composer.reportUnsent(error);
      return false;
    }
  }

  /** Whether it belongs to what is under way, or waits for its end. */
  async function isTakenAtWork(
    message: WrittenMessage,
    said: string,
    chosen: ChosenProvider,
    isNext: boolean,
  ): Promise<boolean> {
    const asked = userQuestions.state.getState().waiting;
    if (asked && said !== '' && message.references.length === 0) {
      const isOne = asked.questions.length === 1 && isAnswerTo(asked, said);
      // Said in place of a yes or a choice, it is about what was asked.
      if (!isOne && !isGenerationQuestion(asked)) throw failure('AGENT_QUESTION_WANTS_CHOICE');
      userQuestions.answer(asked.callId, said);
      return true;
    }
    const settings = settingsNow(chosen);
    if (!isRunning()) {
      // A goal that pauses isn't over: at once means with its next round.
      const isOfGoal = isNext && state.getState().stopped?.way === 'goal';
      return isOfGoal && heardAtOnce({ ...message, settings });
    }
    const approval = actions.questions.state.getState().waiting;
    const isAnswer = approval !== undefined && !approval.isDecided;
    const isTaken = (isNext || isAnswer) && (await heardAtOnce({ ...message, settings }));
    if (isTaken && isAnswer) actions.questions.withdraw();
    if (!isTaken) waiting.saveQueue((queue) => queued(queue, waitingMessage(message, settings), isNext));
    return true;
  }

  /** What is written from here on belongs to the next message. */
  function heardAtOnce(message: WrittenMessage): Promise<boolean> {
    state.setState({ isPreparing: true });
    return isHeard(message).finally(() => state.setState({ isPreparing: false }));
  }

  /** Settles as soon as the message is taken. */
  function sendNow(message: WrittenMessage, chosen: ChosenProvider): Promise<boolean> {
    const { promise: taken, resolve } = Promise.withResolvers<boolean>();
    const onTaken = () => {
      composer.clear();
      resolve(true);
    };
    state.setState({ isPreparing: true });
    answer(message, chosen, { onTaken }).catch((error) => {
      state.setState({ isPreparing: false });
      composer.reportUnsent(error);
      resolve(false);
    });
    return taken;
  }

  /** Settles when the answer has ended, however it did. Fails when the message was not taken. */
  function answer(message: WrittenMessage, chosen: ChosenProvider, options: SendOptions = {}): Promise<void> {
    return atWork(async (own) => {
      await Promise.all([forsaken.settleRest(), toolbox.ready()]);
      await forsaken.giveUpUnfinished();
      const taken = await take(own, message, chosen, options.queueItemId);
      const ended = respond(own, taken);
      options.onTaken?.();
      state.setState({ isPreparing: false });
      await ended;
      if (!own.stop.signal.aborted) place.showNodes(taken.turn.actions.changedNodeIds());
    });
  }

  /** From here on it stands in the conversation. */
  async function take(
    own: RunningAnswer,
    message: WrittenMessage,
    chosen: ChosenProvider,
    queueItemId: string | undefined,
  ): Promise<TakenMessage> {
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
    const skill = () => settleSkill(skills, found, text);
    return { text, providerPrompt, media, references: message.references, turn, shown, skill };
  }

  /** At once, or with a check of what was done. */
  async function respond(own: RunningAnswer, message: TakenMessage): Promise<void> {
    const { text, providerPrompt, references, turn, shown, media } = message;
    const { signal } = own.stop;
    const skill = await message.skill();
    const examples = [...vexloVideoTurnInputs(text, projectId, references), ...linkedStyleExamples(text)];
    const style = { projectId, backend: backend(), signal, shown };
    const styles = await prepareAgentVexloVideoInput(examples, text, style);
    if (signal.aborted) return shown.change({ status: 'cancelled', data: undefined });
    const prompt = [providerPrompt, styles.context].filter(Boolean).join('\n\n');
    const systemPrompt = turn.systemPrompt + (skill?.instructions ?? '');
    const policy = policyNow();
    if (!needsVerifiedAnswer(text, skill?.isNamed)) {
      const plain = answerAtOnce({
        ...turn,
        ...{ ledger, prompt, texts: ROLE_TEXTS, questions: userQuestions, place: at, userText: text },
        ...{ backend, skills, skillId: skill?.decision.skillId },
        ...(policy && { policy }),
        shown: watched(shown, setActivities),
        systemPrompt: [systemPrompt, turn.memory].filter(Boolean).join('\n\n'),
        seen: async () => [...(await media()), ...styles.media],
        saved: conversation.flush,
        learn: learning.learnFrom,
      });
      own.target = plain;
      return plain.ended;
    }
    const request = newRequest(at, text, prompt, skill?.isNamed ? skill.decision.skillId : undefined);
    const run = newControllerRun(request, turn.chosen.provider, ROLE_TEXTS, policy);
    const more = { styles: styles.media, ...(skill && { creativeSkill: skill.decision }) };
    await verify(own, run, { ...turn, shown, systemPrompt, ...more });
    const answered = newestAnswer(messagesNow());
    if (answered) learning.learnFrom({ chosen: turn.chosen, userText: text, ...answered });
  }

  async function verify(own: RunningAnswer, run: AgentControllerRun, turn: VerifiedTurn): Promise<void> {
    const controlled = controlRequest(run, {
      ...turn,
      ...{ texts: ROLE_TEXTS, questions: userQuestions, skills, setActivities, checkpointController },
      goalPauseReason,
      async media(context, callIdPrefix) {
        const scope = { projectId, canvasId, backend: backend() };
        const { results, receipts } = await mediaNamedIn(context, callIdPrefix, scope);
        return { results: [...results, ...(turn.styles ?? [])], receipts };
      },
      isUnchangedSince: (ledgerId) => isUnchangedSince(backend(), projectId, ledgerId),
      told: () => own.told,
      onRun: ({ goalLoop: goal }) => state.getState().goal !== goal && state.setState({ goal }),
    });
    own.target = controlled;
    const nodeIds = place.nodes().map(({ id }) => id);
    const letGo = trackRequestSurfaceOwnership({ projectId, canvasId, requestId: run.requestId }, nodeIds);
    stoppedRequests.hold(await controlled.ended.finally(letGo));
  }

  /** Other messages go before the next round of a goal. */
  function goalPauseReason(): GoalPauseReason | undefined {
    const { conversation: known } = conversation.state.getState();
    if (known?.automaticPaused === true) return 'requested';
    return headOfQueue(allQueue(conversation)) ? 'queued' : undefined;
  }

  function carryOut(task: AgentTask, chosen: ChosenProvider): Promise<void> {
    const { said, context, methods, requestId, onRun } = task;
    return atWork(async (own) => {
      await toolbox.ready();
      state.setState({ isPreparing: false });
      const request = { place: at, text: said, context };
      const begun = newControllerRun(request, chosen.provider, ROLE_TEXTS, policyNow());
      const { ended } = controlRequest(
        { ...begun, requestId },
        {
          ...{ chosen, transport, texts: ROLE_TEXTS, questions: userQuestions, checkpointController, onRun },
          systemPrompt: `${systemPromptFor(chosen)}\n\n${task.systemPrompt}`,
          actions: actions.begin(undefined, { userText: said, providerPrompt: said }),
          tools: createTaskTools(() => toolbox.catalog(projectId), chosen.provider, methods),
          shown: showTurn(conversation, { text: said }),
          signal: own.stop.signal,
          goalPauseReason: () => undefined,
          isUnchangedSince: async () => false,
          onRequestId(id) {
            own.requestId = id;
          },
        },
      );
      await ended;
    });
  }

  /** The user has stopped the request at work. */
  async function end(): Promise<void> {
    const stopped = now();
    if (!stopped) return;
    stopped.stop.abort();
    children.cancelAll({ projectId, threadKey: conversation.id });
    if (stopped.requestId) stopped.told = transport.cancel(stopped.requestId, projectId);
    await stopped.told;
  }

  return Object.freeze({
    ...{ state, transport, userQuestions, questions: actions.questions, waiting, controls },
    ...{ submit, answer, carryOut, resume, settle, isRunning, end },
  });
}
