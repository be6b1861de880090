/*
 * Draws one message of the agent according to its kind. Progress, reasoning, to-do lists,
 * questions and helpers leave early for components of their own; the rest share one layout of
 * name, text, waiting note, parts and ending. The current activity is weighed against the
 * message's status to tell whether work goes on or the user is being asked. AtWork measures the
 * silence between words, while Failure picks the wording of a trouble and FailureNote draws it,
 * for stopped requests as well.
 */
import { memo, useEffect, useState } from 'react';
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { type FailureValues, finding } from '../../../config/contracts/failure.ts';
import {
  isObject,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import { hasMessage } from '../../../config/contracts/messages/message-for.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import { type AgentActivity, activityPhrase, activityValues } from '../../agent/answers/activities.ts';
import { tellsOfStop } from '../../agent/answers/chat-turns.ts';
import { failureTitle } from '../../agent/answers/failure-title.ts';
import { toldReason, toldRefusal } from '../../agent/answers/provider-refusal.ts';
import type { QuestionChain } from '../../agent/answers/question-chain.ts';
import { isRunReason, WITHOUT_MODEL } from '../../agent/conversations/runs/run-card.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { readApplicationSettings } from '../../settings/stored-settings.ts';
import { Spinner } from '../../ui/controls/spinner.tsx';
import { SaidText } from '../../ui/text/said-text.tsx';
import { CommentaryProgressMessage } from '../parts/commentary-message.tsx';
import { QuestionHistoryCard, type QuestionHistoryEntry } from '../questions/question-history.tsx';
import { QuestionToolCard } from '../questions/question-tool-card.tsx';
import { ChatMessageBody } from '../text/chat-message-body.tsx';
import { HelperTurn, MessageName, MessageParts, Reasoning } from './message-parts.tsx';

export interface AssistantTurnProps {
  message: AgentChatMessage;
  projectId: string;
  /** What the agent does right now. */
  activity?: AgentActivity | undefined;
}

/** One thing that the agent said, and how it ended. */
export const AssistantTurn = memo(function AssistantTurn({
  message,
  projectId,
  activity,
}: AssistantTurnProps) {
  // Has to stand above the early returns by kind, since hooks must run in the same order on each
  // render.
  const t = useTranslate();
  const { text, status, kind } = message;
  const data = objectOf(message.data);
  // Its user has decided: what he has allowed is being done.
  const isAllowed = status === 'waiting-approval' && activity?.status !== 'waiting';
  // An approval that is no longer waited for counts as running, although the message still says
  // 'waiting-approval'. A missing activity counts as decided, too.
  const isRunning = status === 'running' || isAllowed;
  if (kind === 'progress') return <CommentaryProgressMessage message={message} />;
  if (kind === 'thinking')
    return <Reasoning text={text} isOpen={readApplicationSettings({}).expandReasoningByDefault === true} />;
  // The card counts them itself.
  if (kind === 'todo') return <MessageParts data={data} projectId={projectId} />;
  // Asked before the chain below, so a question that has both shows its history. One with neither
  // goes on to the common layout.
  if (kind === 'question' && data.questionHistory !== undefined) {
    const entries = listOf(data.questionHistory) as QuestionHistoryEntry[];
    return <QuestionHistoryCard entries={entries} />;
  }
  if (kind === 'question' && isObject(data.questionChain)) {
    return <QuestionToolCard chain={data.questionChain as QuestionChain} />;
  }
  if (kind === 'child-agent') return <HelperTurn message={message} projectId={projectId} />;
  return (
    <>
      {/* What is asked stands below, with all that there is to say about it. */}
      {!isAllowed && activity?.status !== 'waiting' && <MessageName message={message} />}
      {text.trim() !== '' && <ChatMessageBody text={t(text)} projectId={projectId} isGrowing={isRunning} />}
      {isRunning && !message.parentId && activity?.status !== 'waiting' && (
        <AtWork text={text} notice={textOf(data.notice)} activity={activity} />
      )}
      {message.data && <MessageParts data={message.data} projectId={projectId} />}
      {tellsOfStop(message) && <FailureNote code="AGENT_REQUEST_CANCELLED" />}
      {(kind === 'failure' || kind === 'unknown-outcome') && <Failure data={data} kind={kind} />}
    </>
  );
});

const QUIET_MS = 2000;

/** Seen while nothing is said: from the beginning, and whenever the words rest. */
function AtWork({
  text,
  notice,
  activity,
}: Pick<AssistantTurnProps, 'activity'> & { text: string; notice: string }) {
  const t = useTranslate();
  // Holds the last text that stayed unchanged for QUIET_MS. If 'Hel' has rested, the note shows;
  // once 'Hello' comes, the two differ and the note is gone in that very render, with no state to
  // reset.
  const [rested, setRested] = useState('');
  useEffect(() => {
    const timer = setTimeout(() => setRested(text), QUIET_MS);
    // Each new piece of text cancels the timer of the one before, so only a real pause gets to the
    // end of it.
    return () => clearTimeout(timer);
  }, [text]);
  // Blank text passes at once: before the first word there is no pause to wait for.
  if (text.trim() !== '' && rested !== text) return null;
  // A call has its own line above, and says there how far it is.
  if (!notice && activity?.method && activity.status === 'running') return null;
  // An activity with a method lends no phrase to this note, which then falls back to the general
  // sentence. A notice outranks both.
  const now = activity?.method ? undefined : activity;
  return (
    <p className="chat-note" role="status">
      <Spinner />
      {notice || !now ? toldRefusal(notice || '正在回复…', t) : t(activityPhrase(now), activityValues(now))}
    </p>
  );
}

function Failure({ data, kind }: { data: JsonObject; kind: 'failure' | 'unknown-outcome' }) {
  // The details stand under either of two names; errorReceipt is read only where failure is null
  // or undefined.
  const { code: given, reason, values } = objectOf(data.failure ?? data.errorReceipt);
  // An unknown outcome always ends up with a code, so the return below can only silence a plain
  // failure that has neither code nor reason.
  const code = textOf(given) || (kind === 'unknown-outcome' ? 'AGENT_CONNECTION_INTERRUPTED' : '');
  if (!code && !reason) return null;
  // A reason that belongs to a run is shown as it came; our own wording for the code would
  // otherwise replace it.
  const own = isRunReason(reason) ? undefined : ownReason(code, objectOf(values) as FailureValues);
  const told = own ?? textOf(reason);
  // A reason that merely repeats the code tells nothing, so the title then stands alone.
  const said =
    told === code ? '' : told || (kind === 'unknown-outcome' ? '连接中断，本次回复的结果未知。' : '');
  return <FailureNote code={code} reason={said} />;
}

function FailureNote({ code, reason }: { code: string; reason?: Said }) {
  const t = useTranslate();
  // Compared by title, so each code that shares its title with 'CANCEL' counts as stopped. Such a
  // note is a 'status' for screen readers, not an 'alert' that interrupts.
  const isStopped = failureTitle(code) === failureTitle('CANCEL');
  // Whatever the check says of it: nothing could be made.
  const lacksModel = Object.values(WITHOUT_MODEL).some((told) => told === reason);
  return (
    <div className="chat-failure" data-stopped={isStopped || undefined} role={isStopped ? 'status' : 'alert'}>
      <strong>{t(failureTitle(lacksModel ? 'MEDIA_ROUTE_REQUIRED' : code))}</strong>
      {reason && (
        <p>
          <SaidText said={toldReason(reason, t)} section="agentModels" />
        </p>
      )}
    </div>
  );
}

/** What went wrong in our own words, where there are some: a service tells it in its own. */
function ownReason(code: string, values: FailureValues): Said | undefined {
  const failed = finding(code, values);
  return hasMessage(failed) ? failed : undefined;
}
