/*
 * Shows the conversations of one set of threads: the panel loads the project, tries again while it
 * is unavailable, and mounts the active conversation under its id, so that local state starts
 * afresh with another one. The open thread reads several stores of its service and hands what the
 * user does back to that service. The model chosen in the header goes along wherever work is
 * resumed, recovered or steered. Messages, recovery, goal, approvals, questions, queue and
 * composer stand below each other in that order.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import type { AgentChatMessage, AgentConversation } from '../../config/contracts/agents/chat-message.ts';
import { failureOf } from '../../config/contracts/failure.ts';
import { isWholeNumber, textOf } from '../../config/contracts/json-values.ts';
import { hasMessage } from '../../config/contracts/messages/message-for.ts';
import type { AgentService, AgentThreads } from '../agent/agentService.ts';
import { currentActivity } from '../agent/answers/activities.ts';
import { retryPromptOf } from '../agent/answers/retry-prompt.ts';
import { beforeWritten, normalizeQueuedMessages } from '../agent/conversations/message-queue.ts';
import { useTranslate } from '../i18n/language.tsx';
import { useAskedLinks } from '../media/resources/asked-links.ts';
import { openLanguageModels } from '../settings/open-model-settings.ts';
import { Button } from '../ui/controls/button.tsx';
import { EmptyState } from '../ui/controls/empty-state.tsx';
import { Spinner } from '../ui/controls/spinner.tsx';
import { AgentBrandMark } from './agent-brand-mark.tsx';
import './agent-chat-panel.css';
import { ApprovalCard } from './approval-card.tsx';
import { Composer } from './composer/composer.tsx';
import { ModelMenu } from './composer/composer-models.tsx';
import { CardsBeside } from './composer/composer-reference-chip.tsx';
import { GoalBar } from './goal-bar.tsx';
import { ControllerRecoveryBanner } from './parts/notices.tsx';
import { PreviewChatMinimizeButton } from './preview-chat-minimize.tsx';
import { nameOfProvider, type OfferedModel } from './provider-choice.ts';
import { QuestionCard } from './questions/question-card.tsx';
import { QueueList } from './queue-list.tsx';
import { ReconnectBanner } from './reconnect-banner.tsx';
import { ThreadMenu } from './thread-menu.tsx';
import { TurnList } from './turns/turn-list.tsx';
import type { ReadingPlace } from './turns/use-followed-list.ts';
import { useChosenProvider } from './use-chosen-provider.ts';

const RETRY_MS = 3000;

/** The conversations of the open canvas with the agent, one of them in sight. */
export function AgentChatPanel({
  threads,
  onMinimize,
}: {
  threads: AgentThreads;
  /**
   * Without it the header has no button to minimize.
   */
  onMinimize?: (() => void) | undefined;
}) {
  const t = useTranslate();
  const { status, active, isSwitching, problem } = useStore(threads.state);
  const { offered, isKnown, chosen, choose } = useChosenProvider();
  // Asks the store itself instead of the rendered status, so the effect depends on the threads
  // alone: it runs on mount and for other threads, and leaves a project that is ready as it is.
  useEffect(() => {
    if (threads.state.getState().status !== 'ready') void threads.hydrateProject();
  }, [threads]);
  // The timer lives only while the status is 'unavailable'; any other status clears it. The first
  // new attempt comes 3000 ms after the status turned, and the button in the note below calls the
  // same method for those who don't want to wait.
  useEffect(() => {
    if (status !== 'unavailable') return undefined;
    // A connection that broke comes back by itself.
    const timer = setInterval(() => void threads.hydrateProject(), RETRY_MS);
    return () => clearInterval(timer);
  }, [status, threads]);
  const panel = useRef<HTMLElement>(null);
  useAskedLinks(panel, active?.isTelling);
  return (
    <section ref={panel} className="agent-chat" aria-label={t('与 Agent 的对话')}>
      <header className="agent-chat-header">
        <ThreadMenu threads={threads} />
        {chosen && <ModelMenu offered={offered} chosen={chosen} onChoose={choose} />}
        {onMinimize && <PreviewChatMinimizeButton onMinimize={onMinimize} />}
      </header>
      <ReconnectBanner />
      {status === 'unavailable' && (
        <p className="chat-note" data-trouble="" role="alert">
          {t('对话暂时无法恢复，请重试加载。')}
          <Button
            look="quiet"
            size="s"
            actionId="chat.load-again"
            onClick={() => void threads.hydrateProject()}
          >
            {t('重试')}
          </Button>
        </p>
      )}
      {problem && (
        <p className="chat-note" data-trouble="" role="alert">
          {t(problem)}
        </p>
      )}
      {active && (
        <OpenThread
          key={active.conversation.id}
          service={active}
          chosen={chosen}
          nameOf={(provider) => nameOfProvider(offered, provider)}
          isKnown={isKnown}
          isLeft={isSwitching}
          onFork={(messageId) => void threads.fork(messageId).catch(active.composer.report)}
        />
      )}
    </section>
  );
}

interface OpenThreadProps {
  service: AgentService;
  /**
   * While it is undefined, unfinished work isn't resumed and the controls of the goal and of the
   * recovery banner do nothing.
   */
  chosen: OfferedModel | undefined;
  /** Of a service, as the user knows it. */
  nameOf(provider: string): string | undefined;
  /** Which models there are. */
  isKnown: boolean;
  /** Another one is about to take its place. */
  isLeft: boolean;
  /**
   * Takes the id of the message to fork from. The panel reports a failure in the composer of the
   * conversation from which the fork was asked for.
   */
  onFork(messageId: string): void;
}

function OpenThread({ service, chosen, nameOf, isKnown, isLeft, onFork }: OpenThreadProps) {
  const t = useTranslate();
  // What is being written changes with each key, and none of this with it.
  const { status, saveFailure, isPaused } = useStore(
    service.conversation.state,
    useShallow(({ conversation: known, ...rest }) => ({
      ...rest,
      said: known?.messages,
      waits: known?.queue,
      isPaused: known?.automaticPaused === true,
    })),
  );
  // Read past the subscription, which leaves the conversation itself out and compares the
  // remaining fields one level deep. Messages and queue must therefore be replaced, not changed in
  // place, to be drawn again. Other fields, such as the scroll place, are only as fresh as the
  // last render.
  const { conversation } = service.conversation.state.getState();
  const { isAnswering, isElsewhere, hasUnfinished, stopped, goal, activities } = useStore(service.state);
  // A question that has been decided may still stand in the store, but nobody is being asked any
  // more.
  const isAsked = useStore(
    service.questions.state,
    ({ waiting }) => waiting !== undefined && !waiting.isDecided,
  );
  // A missing conversation and an empty one look alike from here on. With no messages the cases
  // are tried in order: unreadable, loading, no model, and then the invitation to write. The lack
  // of a model is told only once the models are known, or it would flash up while they are still
  // being fetched.
  const messages = conversation?.messages ?? [];
  const queue = normalizeQueuedMessages(conversation?.queue);
  // Needs both a model and unfinished work, so a thread that opens before the models are known
  // goes on as soon as one is chosen. Another choice while work is still unfinished calls resume
  // again. The empty catch keeps a failed attempt from ending as an unhandled rejection.
  useEffect(() => {
    if (chosen && hasUnfinished) void service.resume(chosen).catch(() => {});
  }, [service, chosen, hasUnfinished]);
  const onPlace = useCallback(
    (place: ReadingPlace) => {
      // Compares with the store at the time of the call, not with the last render, so the callback
      // can stay the same for as long as the service does. A place that is reported twice edits
      // the conversation once.
      const known = placeOf(service.conversation.state.getState().conversation);
      if (known.scrollTop !== place.scrollTop) service.conversation.edit({ ...place });
    },
    [service],
  );
  // Recovery is offered only while the stopped request is still the one of the last answer. A
  // stopped goal is left out, because the goal bar below shows it with controls of its own.
  const isOffered =
    stopped !== undefined && stopped.way !== 'goal' && isLastAnswer(messages, stopped.requestId);
  // Recovery goes before retry: while the agent answers or the banner is due, there is no prompt
  // to retry, so the two offers never stand side by side.
  const retryPrompt = isAnswering || isOffered ? undefined : retryPromptOf(messages);
  // The message whose prompt was last put back. Its retry button stays hidden from then on, while
  // a later message has another id and gets its button.
  const [retried, setRetried] = useState<string>();
  // Puts the prompt back into the composer, together with what is already written there. The
  // messages are looked up again at the click, since those of the render may be older. The
  // annotations come from the prompt alone, because they are spread last.
  const retry = useCallback(() => {
    const prompt = retryPromptOf(service.conversation.state.getState().conversation?.messages ?? []);
    if (!prompt) return;
    const { composer } = service;
    try {
      composer.restore({ ...beforeWritten(prompt, composer.content()), annotations: prompt.annotations });
    } catch (error) {
      return composer.report(error);
    }
    // Comes after the restore on purpose: if that throws, the failure is reported and the retry
    // button stays for another attempt.
    setRetried(prompt.messageId);
  }, [service]);
  return (
    <CardsBeside value={service.cards}>
      {messages.length > 0 ? (
        <TurnList
          messages={messages}
          projectId={textOf(conversation?.projectId)}
          threadId={service.conversation.id}
          place={placeOf(conversation)}
          onPlace={onPlace}
          onFork={onFork}
          isAnswering={isAnswering}
          activity={currentActivity(activities, isAsked)}
          onRetry={retryPrompt && retryPrompt.messageId !== retried ? retry : undefined}
        />
      ) : (
        <div className="chat-messages chat-empty">
          {status === 'unavailable' ? (
            <p className="chat-note" data-trouble="" role="alert">
              {t(
                hasMessage(failureOf(saveFailure))
                  ? failureOf(saveFailure)
                  : '对话正文暂时无法读取，请重试。',
              )}
              <Button look="quiet" size="s" onClick={() => void service.open()}>
                {t('重试')}
              </Button>
            </p>
          ) : status === 'loading' ? (
            <Spinner />
          ) : isKnown && !chosen ? (
            <EmptyState
              compact
              title="还没有可用的语言模型"
              description="添加一个云端服务或本机模型后，就可以在这里与 Agent 对话。"
              action={
                <Button look="primary" onClick={() => openLanguageModels('cloud')}>
                  {t('添加语言模型')}
                </Button>
              }
            />
          ) : (
            <EmptyState
              compact
              icon={<AgentBrandMark />}
              title="说出你想做的"
              description="Agent 会看着画布回答，也能替你修改它。"
            />
          )}
        </div>
      )}
      {isOffered && !isAnswering && (
        <ControllerRecoveryBanner
          status={stopped.status}
          available
          sending={chosen === undefined}
          verifierSupplement={stopped.way === 'more-leave'}
          hasFailedStage={stopped.way === 'stage'}
          onRecover={() => chosen && void service.goOn(chosen, nameOf)}
        />
      )}
      <GoalBar
        goal={goal ?? stopped?.goal}
        isPaused={isPaused}
        isWorking={goal !== undefined}
        onControl={(control) =>
          chosen && void service.controlGoal(control, chosen).catch(service.composer.report)
        }
      />
      {isElsewhere && <p className="chat-note">{t('另一个窗口正在使用这段对话。')}</p>}
      {saveFailure !== undefined && status === 'ready' && (
        <p className="chat-note" data-trouble="">
          {t(
            failureOf(saveFailure).code === 'AGENT_CONVERSATION_BUSY'
              ? failureOf(saveFailure)
              : '对话尚未保存到工程，会继续重试。',
          )}
        </p>
      )}
      <ApprovalCard questions={service.questions} projectId={textOf(conversation?.projectId)} />
      <QuestionCard questions={service.userQuestions} projectId={textOf(conversation?.projectId)} />
      <QueueList
        queue={queue}
        chosen={chosen}
        onChange={service.saveQueue}
        onSendNow={service.sendNow}
        onTakeBack={service.takeBack}
        onRetry={service.retryQueued}
      />
      <Composer
        service={service}
        projectId={textOf(conversation?.projectId)}
        chosen={chosen}
        isLeft={isLeft}
      />
    </CardsBeside>
  );
}

/** Nothing else was said since. */
function isLastAnswer(messages: readonly AgentChatMessage[], requestId: string): boolean {
  // Searches from the end for an assistant message without a parent; user messages and answers
  // with a parent are passed over. If the answer of 'r1' is followed by one of 'r2' that has a
  // parentId, 'r1' still counts as last, unless it is running. With no answer at all the result is
  // false.
  const last = messages.findLast(({ role, parentId }) => role === 'assistant' && !parentId);
  return last?.requestId === requestId && last.status !== 'running';
}

/**
 * The index decides for both values. A scrollIndex of 12 with a scrollTop of 340 comes back as it
 * is, but without a whole scrollIndex both are null, even if a scrollTop was stored. A missing
 * conversation gives the same pair of nulls.
 */
function placeOf(conversation: AgentConversation | undefined): ReadingPlace {
  const scrollIndex = conversation?.scrollIndex;
  return isWholeNumber(scrollIndex)
    ? { scrollTop: Number(conversation?.scrollTop), scrollIndex }
    : { scrollTop: null, scrollIndex: null };
}
