/*
 * Draws a conversation as a virtualized list. TurnList groups messages into turns, gives the
 * virtualizer a key and an estimated height for each, and leaves the scroll position to
 * useFollowedList. The turns in or near the window are mounted as TurnItem, which has itself
 * measured and lets Turn pick the view for its kind. Much rests on stable identities: memoized
 * items skip a redraw only if their props stay the same objects, and the set of entering turns is
 * one object changed in place. The newest turn alone gets the retry and the current activity.
 */
import { useVirtualizer } from '@tanstack/react-virtual';
import { ArrowDown, RotateCw } from 'lucide-react';
import {
  memo,
  type ReactNode,
  type RefObject,
  useCallback,
  useDeferredValue,
  useEffect,
  useMemo,
  useRef,
} from 'react';
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { readableText } from '../../../config/contracts/values/shown-text.ts';
import type { AgentActivity } from '../../agent/answers/activities.ts';
import {
  type ChatTurn,
  chatTurns,
  type HistorySignal,
  historySignals,
  isFinalReply,
  questionAt,
} from '../../agent/answers/chat-turns.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Button } from '../../ui/controls/button.tsx';
import { IconButton } from '../../ui/controls/icon-button.tsx';
import { PartBoundary } from '../../ui/surfaces/part-boundary.tsx';
import { AgentActivityGroup, AgentActivityRow } from './activity-views.tsx';
import { AssistantTurn } from './assistant-turn.tsx';
import { ChatHistoryRail } from './history-rail.tsx';
import { ChatMessageActions } from './message-actions.tsx';
import { turnHeight } from './turn-height.ts';
import './turn-list.css';
import { type ReadingPlace, useFollowedList } from './use-followed-list.ts';
import { UserTurn } from './user-turn.tsx';

export interface TurnListProps {
  messages: readonly AgentChatMessage[];
  projectId: string;
  /** Of the conversation: heights are remembered under it. */
  threadId: string;
  /**
   * Taken up when the list mounts; a later value doesn't move it.
   */
  place?: ReadingPlace;
  /**
   * Called once scrolling has paused, with null in both fields while the list is pinned to its
   * end.
   */
  onPlace?: (place: ReadingPlace) => void;
  /** With the last message that goes along. */
  onFork?: (messageId: string) => void;
  /** Words are on their way. */
  isAnswering?: boolean;
  /** Puts the last question back into the field, as long as its answer has failed. */
  onRetry?: () => void;
  /** What came along with the user's words. */
  attached?: ReactNode;
  /** What the agent does right now. */
  activity?: AgentActivity | undefined;
}

/**
 * The default place: the list opens at its newest turn and is pinned there.
 */
const AT_END: ReadingPlace = { scrollTop: null, scrollIndex: null };
const OVERSCAN = 4;
const ROOM_BELOW_PX = 16;
/** Beyond the end of every list. */
const END_PX = 1e9;

/** What was said and done, the newest at the end. Only what is near the window is on the page. */
export function TurnList({
  messages,
  projectId,
  threadId,
  place = AT_END,
  onPlace = () => {},
  onFork,
  isAnswering = false,
  onRetry,
  attached,
  activity,
}: TurnListProps) {
  const t = useTranslate();
  const list = useRef<HTMLDivElement>(null);
  // Only the method of a waiting activity goes into the turns, so other changes of activity don't
  // have them built anew.
  const waiting = activity?.status === 'waiting' ? activity.method : undefined;
  const turns = useMemo(() => chatTurns(messages, waiting), [messages, waiting]);
  const signals = useHistorySignals(turns);
  const entering = useEnteringTurns(turns);
  // New ones would have all heights added up again.
  const getItemKey = useCallback(
    (index: number) => `${threadId}:${turns[index]?.id ?? `turn:${index}`}`,
    [threadId, turns],
  );
  const estimateSize = useCallback(
    (index: number) => {
      const turn = turns[index];
      // A turn that is no message gives undefined, for which turnHeight answers its least height
      // of 72 px. A user's single line of 30 characters counts as 3 rows: 3 × 22 + 32 = 98 px.
      return turnHeight(turn?.kind === 'message' ? turn.message : undefined);
    },
    [turns],
  );
  // Without an earlier place the first offset lies far beyond the end, so the first range is taken
  // from the last turns and not from the top of the conversation.
  const virtualizer = useVirtualizer<HTMLDivElement, HTMLElement>({
    count: turns.length,
    getScrollElement: () => list.current,
    getItemKey,
    estimateSize,
    overscan: OVERSCAN,
    paddingEnd: ROOM_BELOW_PX,
    initialOffset: place.scrollIndex === null ? END_PX : 0,
    useFlushSync: false,
    directDomUpdates: true,
    useAnimationFrameWithResizeObserver: true,
  });
  const followed = useFollowedList({ list, virtualizer, place, onPlace });
  // Until the virtualizer has worked out a range, the first turn is assumed.
  const first = virtualizer.range?.startIndex ?? 0;
  // One reads at the end there, however much of an earlier answer is in sight.
  const isAtEnd = virtualizer.range?.endIndex === turns.length - 1;
  // With the last turn in range the newest signal is marked; otherwise the first turn in range
  // decides which question is current.
  const current = isAtEnd ? signals.length - 1 : questionAt(signals, first);
  // Answers and activities leave this id as it is, so a growing answer doesn't pin the list again;
  // a new message of the user does.
  const newestSaid = messages.findLast(({ role }) => role === 'user')?.id;
  const { pin } = followed;
  useFollowOwnWords(newestSaid, pin);
  // React would write data-fade as "false" for a false value, and the attribute would still be
  // there for a style sheet to match. Undefined leaves it out.
  return (
    <div className="chat-list" data-fade={followed.view.isTall || undefined}>
      <div
        ref={list}
        className="chat-messages"
        role="log"
        aria-label={t('与 Agent 的对话')}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: a long conversation is scrolled by keys, too
        tabIndex={0}
        onScroll={followed.onScroll}
      >
        <div ref={virtualizer.containerRef} className="chat-turn-virtual-space">
          {virtualizer.getVirtualItems().map(({ index, key }) => {
            const turn = turns[index];
            // An index without a turn draws nothing, as TurnItem reads the turn's id without a
            // check.
            if (!turn) return null;
            // Turns before the last get undefined for retry and activity, so a change of either
            // doesn't redraw them.
            return (
              <TurnItem
                key={key}
                turn={turn}
                index={index}
                measure={virtualizer.measureElement}
                entering={entering.current}
                projectId={projectId}
                onFork={onFork}
                isAnswering={isAnswering}
                onRetry={index === turns.length - 1 ? onRetry : undefined}
                activity={index === turns.length - 1 ? activity : undefined}
                attached={attached}
              />
            );
          })}
        </div>
      </div>
      {signals.length > 1 && followed.view.isTall && (
        <ChatHistoryRail signals={signals} current={current} onSelect={followed.goToTurn} />
      )}
      {followed.view.isFar && (
        <IconButton
          icon={ArrowDown}
          label="回到底部"
          size="m"
          className="chat-to-end"
          actionId="chat.to-end"
          onClick={followed.goToEnd}
        />
      )}
    </div>
  );
}

interface TurnProps
  extends Pick<TurnListProps, 'projectId' | 'onFork' | 'isAnswering' | 'onRetry' | 'attached' | 'activity'> {
  turn: ChatTurn;
}

interface TurnItemProps extends TurnProps {
  index: number;
  measure(element: HTMLElement | null): void;
  /** Ids of those that came while one looked. */
  entering: Set<string>;
}

/** Drawn when there is time for it: those beyond the window come before anybody sees them, and scrolling never waits. */
const TurnItem = memo(function TurnItem({ index, measure, entering, ...shown }: TurnItemProps) {
  // False in the first render, then true in a deferred one that React may interrupt. Until that
  // one is done no element is there to measure, so the estimated height stands.
  const isDue = useDeferredValue(true, false);
  if (!isDue) return null;
  const { id } = shown.turn;
  // The virtualizer reads data-index to know which item a measured element is, and scrollTurnToTop
  // searches for data-chat-turn-id. When an animation ends the id leaves the shared set, so a turn
  // that is scrolled away and mounted again doesn't enter a second time.
  return (
    <article
      ref={measure}
      className="chat-turn-virtual-item"
      data-index={index}
      data-chat-turn-id={id}
      data-entering={entering.has(id) || undefined}
      onAnimationEnd={() => entering.delete(id)}
    >
      <PartBoundary shown={shown.turn}>
        <Turn {...shown} />
      </PartBoundary>
    </article>
  );
});

function Turn({ turn, attached, ...rest }: TurnProps) {
  if (turn.kind === 'activity') return <AgentActivityRow activity={turn.activity} />;
  if (turn.kind === 'activity-group') {
    const { activities, failures, requestId } = turn;
    return <AgentActivityGroup {...{ activities, failures, requestId }} projectId={rest.projectId} />;
  }
  const message = readable(turn.message);
  if (message.role === 'user') return <UserTurn message={message} attached={attached} />;
  // Whether a reply is final is judged from the turn as it came, not from the copy with readable
  // text.
  return <MessageTurn message={message} isFinal={isFinalReply(turn)} {...rest} />;
}

function readable(message: AgentChatMessage): AgentChatMessage {
  const text = readableText(message.text);
  // Gives back the same object if the text needs no change. A fresh copy in each render would
  // defeat the memo of UserTurn and MessageTurn.
  return text === message.text ? message : { ...message, text };
}

interface MessageTurnProps
  extends Pick<TurnListProps, 'projectId' | 'onFork' | 'isAnswering' | 'onRetry' | 'activity'> {
  message: AgentChatMessage;
  isFinal: boolean;
}

const MessageTurn = memo(function MessageTurn(props: MessageTurnProps) {
  const { message, projectId, isFinal, onFork, isAnswering, onRetry, activity } = props;
  const t = useTranslate();
  const { id, parentId, text, createdAt, error } = message;
  // Retry needs both an error and the callback, which TurnList hands to the last turn alone. A
  // fork is asked for with parentId where there is one, otherwise with the message's own id, and
  // is barred while an answer is on its way.
  return (
    <div
      className={`assistant-message${error ? ' assistant-error agent-terminal-error-message' : ''}`}
      data-response-annotation-target-id={id}
      data-agent-message-id={id}
      data-agent-message-role="assistant"
      data-agent-final-reply={isFinal}
    >
      <AssistantTurn message={message} projectId={projectId} activity={activity} />
      {error && onRetry && (
        <Button size="s" icon={RotateCw} className="chat-retry" actionId="chat.retry" onClick={onRetry}>
          {t('重试')}
        </Button>
      )}
      {isFinal && (
        <ChatMessageActions
          text={text}
          createdAt={createdAt}
          canFork={!isAnswering}
          {...(onFork && { onFork: () => onFork(parentId ?? id) })}
        />
      )}
    </div>
  );
});

function useHistorySignals(turns: readonly ChatTurn[]) {
  const known = useRef<readonly HistorySignal[]>([]);
  return useMemo(() => {
    // What historySignals returned last is passed in again with the new turns, and the ref keeps
    // the result for the next change.
    known.current = historySignals(turns, known.current);
    return known.current;
  }, [turns]);
}

/** Those that came while one looked. */
function useEnteringTurns(turns: readonly ChatTurn[]): RefObject<Set<string>> {
  const entering = useRef(new Set<string>());
  // Turns that are there at the first render count as known, so opening a conversation marks none
  // of them.
  const known = useRef(turns.length);
  // Growing from 5 to 7 turns adds those at index 5 and 6. It happens during render and not in an
  // effect, so a new turn finds its id in the set when it is first drawn.
  for (const { id } of turns.slice(known.current)) entering.current.add(id);
  // Follows a shrinking list as well: after a drop to 4 turns, the next one at index 4 counts as
  // new.
  known.current = turns.length;
  return entering;
}

function useFollowOwnWords(newest: string | undefined, pin: () => void): void {
  // Starts with the id of the first render, so mounting doesn't pin the list and an earlier
  // reading place is kept.
  const known = useRef(newest);
  useEffect(() => {
    if (newest !== known.current) pin();
    known.current = newest;
  }, [newest, pin]);
}
