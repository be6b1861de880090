// What happens to a message, in order: it is sent, or waits, or belongs to the request at work; it is looked up with all that it names,
// shown, and answered at once or taken to a verified answer.

import { draftOf } from '../../config/contracts/agents/composer-tokens.ts';
import type { AgentControllerRun } from '../../config/contracts/agents/controller-runs.ts';
import { failure, failureOf, finding } from '../../config/contracts/failure.ts';
import { mediaRouteChoicesStored } from '../settings/chosen-media-routes.ts';
import type { AgentPlace } from './agent-place.ts';
import { isGenerationQuestion } from './controller/confirmed-films.ts';
import { controlRequest } from './controller/controlled-request.ts';
import { parseGoalCommand } from './controller/goal-loop.ts';
import { begunAsAnswer } from './controller/new-request.ts';
import { answerAtOnce } from './controller/plain-request.ts';
import { isAnswerTo, soundsLikeYes } from './controller/questions.ts';
import { createRequestControls } from './controller/request-controls.ts';
import type { ComposerSession } from './conversations/composer-session.ts';
import { AT_WORK_ALREADY } from './conversations/conversation-lock.ts';
import type { AgentConversationStore } from './conversations/conversation-store.ts';
import { goOnAfterOthers } from './conversations/goal-after-others.ts';
import type { PreparedMessage, WrittenMessage } from './conversations/message-preparation.ts';
import { queued } from './conversations/message-queue.ts';
import { settingsNow } from './conversations/message-settings.ts';
import type { QueueOwners } from './conversations/queue-owners.ts';
import { waitingMessage } from './conversations/queued-request.ts';
import { assetRecommendationRequest } from './conversations/references/asset-recommendation.ts';
import { isBegunHere } from './conversations/runs/begun-here.ts';
import { createWaitingMessages } from './conversations/waiting-messages.ts';
import { createGoingOn } from './going-on.ts';
import { agreesTo } from './intent/generation-wishes.ts';
import { needsVerifiedAnswer } from './intent/request-engine.ts';
import { newestAnswer } from './learning/answered-message.ts';
import { createMessageLookup, type HeardMessage, type TakenMessage } from './message-lookup.ts';
import type { AgentServiceState, RunningAnswer } from './one-at-a-time.ts';
import { checkpointController, children, toolbox, trackRequestSurfaceOwnership } from './page-tools.ts';
import { type AgentTask, createRequestValues, type VerifiedTurn } from './request-values.ts';
import { createSteerSender } from './steer-sender.ts';
import type { ChosenProvider } from './turns/agent-transport.ts';
import { createWorkroom } from './workroom.ts';

/**
 * What one conversation on one canvas lends to answering. `prepared` serves both ways in: the
 * lookup of a message that starts a request, and the sender that adds words to one at work.
 */
export interface AnsweringHost {
  readonly place: AgentPlace;
  readonly conversation: AgentConversationStore;
  readonly composer: ComposerSession;
  readonly owners: QueueOwners;
  /** With all that it names. */
  prepared(message: WrittenMessage, ignoreStaleSelection: boolean): Promise<PreparedMessage>;
}

interface SendOptions {
  /** It has waited in the line. */
  readonly queueItemId?: string;
  /**
   * Called after the lookup has succeeded and while the answer is still running; a message that
   * fails its lookup never gets here.
   */
  onTaken?(): void;
}

/**
 * Ties the parts of one conversation together around the `state` and `now()` of its room. A
 * written message goes through `submit`, `isTaken`, then either `isTakenAtWork` or `sendNow`; the
 * latter ends in `answer`, which the waiting line also calls directly.
 */
export function createAnswering({ place, conversation, composer, owners, prepared }: AnsweringHost) {
  const { projectId, canvasId } = place;
  const room = createWorkroom(place, conversation);
  const { state, backend, transport, actions, forsaken, stoppedRequests, userQuestions, skills, learning } =
    room;
  const { atWork, now, settle, isFree } = room.turns;
  const isRunning = () => now() !== undefined;
  const messagesNow = () => conversation.state.getState().conversation?.messages ?? [];
  const lookup = createMessageLookup({ place, conversation, room, prepared });
  const values = createRequestValues({ place, conversation, room });

  const steer = createSteerSender({
    conversation,
    prepared,
    /** What is said at once belongs to the request at work. One that has just ended leaves it for the next. */
    async target() {
      const own = now();
      // A stopped request takes no more words, even before it has left `now()`. Its target is also
      // missing between a plain answer and the verified one that follows it.
      if (own) return own.stop.signal.aborted ? undefined : own.target;
      const { stopped } = state.getState();
      return stopped?.way === 'goal' ? stoppedRequests.pausedGoal(stopped, messagesNow()) : undefined;
    },
    async skillNamedIn(text, chosen) {
      // A skill counts here only if the text or choice commands it outright; one resolved for
      // another reason is left out.
      const { reason, skillId } = await skills.resolveCreative(text, chosen);
      return reason === 'explicit-command' ? skillId : undefined;
    },
    hear: actions.hearAdded,
  });
  const waiting = createWaitingMessages({
    ...{ place, conversation, composer, owners },
    async isOwn({ id }) {
      // The project may not have heard of it yet.
      await conversation.flush();
      return isBegunHere(backend(), projectId, conversation.id, id);
    },
    answering: { state, isRunning, isFree, answer, isHeard: steer },
  });
  const { resume, goOn, giveUp } = createGoingOn({ place, room, conversation, values, verify });
  const controls = createRequestControls({ conversation, answering: { state, goOn, giveUp, end } });
  goOnAfterOthers({
    ...{ place, conversation, state, isRunning, goOn: controls.goOn },
    isOwn: (requestId) => isBegunHere(backend(), projectId, requestId),
  });

  // The tail of a chain: each submitted message starts its work after the one before it has
  // settled, so two quick presses keep their order.
  let lastSubmitted: Promise<unknown> = Promise.resolve();

  /** What is being written. It comes back to its field where it can't be taken; while an answer runs it waits, or comes next. */
  async function submit(chosen: ChosenProvider, isNext = false): Promise<boolean> {
    if (composer.isBlank()) return false;
    if (composer.state.getState().importing > 0) {
      composer.report(finding('ATTACHMENT_COMMIT_PENDING'));
      return false;
    }
    const { unattached } = composer.state.getState();
    // Attaching has to finish before `content()` is read below, or the message would be composed
    // without what was still loose.
    if (unattached.length > 0 && !(await composer.attachForSending())) return false;
    const { tokens, references } = composer.content();
    const recommended = assetRecommendationRequest(draftOf(tokens), references);
    if (recommended.kind === 'invalid') {
      composer.report(finding(recommended.code));
      return false;
    }
    // Read at the press, before the wait for earlier messages, so the message keeps the selection
    // it was written with.
    const selection = { projectId, canvasId, nodeIds: place.selectedNodes() };
    // Within `submit`, `end` is the composer's settling of this text and hides the outer `end`
    // that stops a request. True means the text is gone, false that it comes back. It may be
    // called with true inside `isTaken` and once more below.
    const { content, settle: end } = composer.depart();
    const work = lastSubmitted.then(async () => {
      await mediaRouteChoicesStored();
      await untilPrepared();
      return isTaken({ ...content, selection }, chosen, isNext, end);
    });
    // The chain swallows the failure so that the next message still gets its turn; `await work`
    // below still sees it.
    lastSubmitted = work.catch(() => {});
    try {
      const isGone = await work;
      end(isGone);
      return isGone;
    } catch (error) {
      end(false);
      composer.reportUnsent(error);
      return false;
    }
  }

  /** The message before it is being looked up. */
  async function untilPrepared(): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>();
    const look = ({ isPreparing }: AgentServiceState) => !isPreparing && resolve();
    // Follows first and then looks once by hand, because a state that is already free may bring no
    // further change to wake this promise.
    const unfollow = state.subscribe(look);
    look(state.getState());
    await promise.finally(unfollow);
  }

  async function isTaken(
    message: WrittenMessage,
    chosen: ChosenProvider,
    isNext: boolean,
    end: (isTaken: boolean) => void,
  ): Promise<boolean> {
    const said = draftOf(message.tokens).trim();
    const command = parseGoalCommand(said);
    // Controls of a goal come before any question of queueing, so they act while a request is at
    // work. The text counts as gone at once, and a control that fails is reported without bringing
    // it back. Other goal commands go on as ordinary messages.
    if (command && 'control' in command) {
      end(true);
      await controls.control(command.control, chosen).catch(composer.report);
      return true;
    }
    if (await isTakenAtWork(message, said, chosen, isNext)) return true;
    // This waits until the message is taken, not until it is answered, so the next message in the
    // chain is not held up by a long answer.
    await sendNow(message, chosen, () => end(true)).catch((error) => {
      // Any other failure goes back to `submit`, which returns the text to its field and reports
      // it.
      if (!AT_WORK_ALREADY.includes(failureOf(error).code)) throw error;
      // Another window is at work here. Once it is done the message goes, from whichever of them is first.
      owners.sendWanted(conversation, wait(message, chosen, isNext));
    });
    return true;
  }

  /** Answers its id in the line. */
  function wait(message: WrittenMessage, chosen: ChosenProvider, isNext: boolean): string {
    let id = '';
    waiting.saveQueue((queue) => {
      const line = queued(queue, waitingMessage(message, settingsNow(chosen)), isNext);
      // Counts on `queued` placing an urgent message first and others last: with a and b in line,
      // c is found at 0 when it is next, at -1 otherwise. The id is set inside the callback, so
      // `saveQueue` has to run that before it returns.
      id = line.at(isNext ? 0 : -1)!.id;
      return line;
    });
    return id;
  }

  /** Whether it belongs to what is under way, or waits for its end. */
  async function isTakenAtWork(
    message: WrittenMessage,
    said: string,
    chosen: ChosenProvider,
    isNext: boolean,
  ): Promise<boolean> {
    const asked = userQuestions.state.getState().waiting;
    // Empty text or a message with references can't answer a question and falls through to the
    // rules for a request at work.
    if (asked && said !== '' && message.references.length === 0) {
      const isOne = asked.questions.length === 1 && isAnswerTo(asked, said);
      // Said in place of a yes or a choice, it is about what was asked.
      const isOfPress = asked.wantsPress && soundsLikeYes(asked, said);
      // Refused are a typed yes where a press is wanted, and words that don't answer a single
      // question, unless the question is about generation. With two questions `isOne` is false, so
      // text passes only for a generation question. The failure sends the text back to its field.
      if (isOfPress || (!isOne && !isGenerationQuestion(asked))) throw failure('AGENT_QUESTION_WANTS_CHOICE');
      // What he only presses the agent has written.
      actions.hearAdded(said);
      userQuestions.answer(asked.callId, said);
      return true;
    }
    const settings = settingsNow(chosen);
    if (!isRunning()) {
      // A goal that pauses isn't over: at once means with its next round.
      const isOfGoal = isNext && state.getState().stopped?.way === 'goal';
      // False lets `isTaken` send the message as a new request; that also happens when the paused
      // goal doesn't take it.
      return isOfGoal && heardAtOnce({ ...message, settings });
    }
    const approval = actions.questions.state.getState().waiting;
    const isAnswer = approval !== undefined && !approval.isDecided;
    const isYes = isAnswer && message.references.length === 0 && agreesTo(approval, said);
    // The order matters: a yes that `agree` accepts is used up here. If it doesn't accept and a
    // press is wanted, the message is refused; otherwise the yes goes on to the request as plain
    // words.
    if (isYes && actions.questions.agree()) return true;
    if (isYes && approval.wantsPress) throw failure('AGENT_QUESTION_WANTS_CHOICE');
    // Without haste and without an open approval the request isn't even asked, and the message
    // goes straight into the line.
    const isTaken = (isNext || isAnswer) && (await heardAtOnce({ ...message, settings }));
    // Withdrawn only once the request has heard the words; if it hasn't, the question stays open
    // and the message waits.
    if (isTaken && isAnswer) actions.questions.withdraw();
    if (!isTaken) wait(message, chosen, isNext);
    return true;
  }

  /** What is written from here on belongs to the next message. */
  function heardAtOnce(message: WrittenMessage): Promise<boolean> {
    // Holds later submits in `untilPrepared` while these words are delivered. The reset is in
    // `finally`, since a failed delivery would otherwise block them for good.
    state.setState({ isPreparing: true });
    return steer(message).finally(() => state.setState({ isPreparing: false }));
  }

  /** Settles as soon as the message is taken. */
  function sendNow(message: WrittenMessage, chosen: ChosenProvider, onTaken: () => void): Promise<void> {
    return new Promise((resolve, reject) => {
      // Once `onTaken` has resolved the promise, a rejection would go unnoticed. The flag sends
      // such late failures to the composer instead.
      let isTaken = false;
      answer(message, chosen, {
        onTaken() {
          isTaken = true;
          onTaken();
          resolve();
        },
      }).catch((error) => {
        // `answer` clears this only after a successful lookup, so a failure before that has to
        // clear it here.
        state.setState({ isPreparing: false });
        if (isTaken) composer.reportUnsent(error);
        else reject(error);
      });
    });
  }

  /** Settles when the answer has ended, however it did. Fails when the message was not taken. */
  function answer(message: WrittenMessage, chosen: ChosenProvider, options: SendOptions = {}): Promise<void> {
    return atWork(async (own) => {
      // What earlier requests left behind is settled, and the tools are ready, before unfinished
      // work is given up and the new message is looked up.
      await Promise.all([forsaken.settleRest(), toolbox.ready()]);
      await forsaken.giveUpUnfinished();
      const taken = await lookup.take(own, message, chosen, options.queueItemId);
      // Not awaited yet: the sender is told and `isPreparing` falls while the answer is still
      // under way. `atWork` stays occupied until `ended` settles.
      const ended = respond(own, taken);
      options.onTaken?.();
      state.setState({ isPreparing: false });
      await ended;
      if (!own.stop.signal.aborted) place.showNodes(taken.turn.actions.changedNodeIds());
    });
  }

  /** At once, or with a check of what was done. */
  async function respond(own: RunningAnswer, taken: TakenMessage): Promise<void> {
    const message = await lookup.hear(taken);
    const { text, skill, shown } = message;
    // Looked at after `hear`, because the user may have stopped the request during that wait.
    if (own.stop.signal.aborted) shown.change({ status: 'cancelled', data: undefined });
    else if (needsVerifiedAnswer(text, skill?.isNamed)) await answerVerified(own, message);
    else await answerNow(own, message);
  }

  async function answerNow(own: RunningAnswer, message: HeardMessage): Promise<void> {
    const host = values.plain(message);
    if (host.policy) own.budget = { policy: host.policy };
    const plain = answerAtOnce(host);
    own.target = plain;
    const work = await plain.ended;
    // No work means the plain answer was all that was needed. Otherwise its work is carried over
    // into a verified run.
    if (!work) return;
    // The plain request can't take words any more; until `verify` sets the next target, new ones
    // find none and wait.
    delete own.target;
    const begun = begunAsAnswer(values.run(message), work, checkpointController);
    // A run that can't begin is shown as a failure on the message itself instead of rejecting the
    // whole answer.
    const run = await begun.catch((error) => message.shown.fail(error));
    if (run) await answerVerified(own, message, run);
  }

  // Without a given run a new one is made; `answerNow` hands in the one it has begun, so its work
  // goes on there.
  async function answerVerified(
    own: RunningAnswer,
    message: HeardMessage,
    run = values.run(message),
  ): Promise<void> {
    const { text, turn, shown, systemPrompt, styles, skill } = message;
    const more = { styles, ...(skill && { creativeSkill: skill.decision }) };
    await verify(own, run, { ...turn, shown, systemPrompt, ...more });
    // Read after `verify` has ended, so that the newest answer is the one just given.
    const answered = newestAnswer(messagesNow());
    if (answered) learning.learnFrom({ chosen: turn.chosen, userText: text, ...answered });
  }

  /** A new request, or one that goes on. */
  async function verify(own: RunningAnswer, run: AgentControllerRun, turn: VerifiedTurn): Promise<void> {
    const { dispatchBudgetPolicy: policy, requestId } = run;
    if (policy) own.budget = { policy, rootRequestId: requestId };
    const controlled = controlRequest(run, values.verified(own, turn));
    own.target = controlled;
    const nodeIds = place.nodes().map(({ id }) => id);
    const letGo = trackRequestSurfaceOwnership({ projectId, canvasId, requestId }, nodeIds);
    // Ownership of the nodes is let go even when the request fails; the outcome is held only when
    // there is one.
    stoppedRequests.hold(await controlled.ended.finally(letGo));
  }

  /** What the workspace itself has begun. */
  function carryOut(task: AgentTask, chosen: ChosenProvider): Promise<void> {
    // Takes the same single place at work as a message, but there is no lookup, so `isPreparing`
    // is cleared by hand.
    return atWork(async (own) => {
      await toolbox.ready();
      state.setState({ isPreparing: false });
      await controlRequest(values.taskRun(task, chosen), values.task(own, task, chosen)).ended;
    });
  }

  /** The user has stopped the request at work. */
  async function end(): Promise<void> {
    const stopped = now();
    if (!stopped) return;
    // Aborted first, so that code checking the signal sees the stop before children and transport
    // are told. A request without an id yet has nothing to cancel remotely. The promise is kept in
    // `told` for others to await.
    stopped.stop.abort();
    children.cancelAll({ projectId, threadKey: conversation.id });
    if (stopped.requestId) stopped.told = transport.cancel(stopped.requestId, projectId);
    await stopped.told;
  }

  return Object.freeze({
    ...{ state, transport, userQuestions, questions: actions.questions, waiting, controls },
    isTelling: room.isTelling,
    ...{ submit, answer, carryOut, resume, settle, isRunning, end },
  });
}
