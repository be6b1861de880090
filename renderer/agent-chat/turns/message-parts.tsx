import { ChevronRight } from 'lucide-react';
import { memo } from 'react';
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import { isObject, type JsonObject, listOf, textOf } from '../../../config/contracts/json-values.ts';
import { markdownExcerpt } from '../../agent/answers/markdown-excerpt.ts';
import type { MediaResultEntry } from '../../agent/answers/media-results.ts';
import { MESSAGE_KIND_LABELS, MESSAGE_STATUS_LABELS } from '../../agent/answers/message-labels.ts';
import { useTranslate } from '../../i18n/language.tsx';
import { Icon } from '../../ui/controls/icon.tsx';
import { MarkedText } from '../../ui/text/marked-text.tsx';
import { MediaResultCard } from '../media/media-result-card.tsx';
import { AgentDisclosure } from '../parts/agent-disclosure.tsx';
import { ArtifactFileCard } from '../parts/file-views.tsx';
import { TodoCard, type TodoItem } from '../parts/todo-card.tsx';
import { PROMPT_ELEMENTS } from '../text/chat-elements.tsx';
import { ChatMessageBody } from '../text/chat-message-body.tsx';
import { FileReferenceBlock } from '../text/file-reference-block.tsx';
import type { TimelineAgent, TimelineEntry } from '../timeline/timeline-entry.ts';
import { TimelineItem } from '../timeline/timeline-item.tsx';
import { SubAgentGroup } from '../timeline/timeline-parts.tsx';
import { ToolStates } from '../timeline/tool-states.tsx';

/**
 * Entries that fail isObject are dropped, so one bad entry doesn't keep the rest of a list from
 * showing. The cast to Value checks nothing: fields of an entry may still be missing or of another
 * type.
 */
const records = <Value,>(given: unknown): Value[] => listOf(given).filter(isObject) as Value[];

/** What a request has left beside its words: each part shows as soon as there is something in it. */
export const MessageParts = memo(function MessageParts({
  data,
  projectId,
}: {
  data: JsonObject;
  projectId: string;
}) {
  const agents = records<TimelineAgent>(data.childAgents);
  // Stays an empty string when no file was added, and the truthiness check below then draws no
  // card.
  const added = isObject(data.fileAddedMessage) ? textOf(data.fileAddedMessage.filename) : '';
  // Here the object alone decides: the block is drawn even if its path turns out empty.
  const source = isObject(data.fileReferenceCodeBlock) ? data.fileReferenceCodeBlock : undefined;
  return (
    <>
      {records<TimelineEntry>(data.timelineEntries).map((entry) => (
        <TimelineItem key={entry.id} entry={entry} />
      ))}
      {isObject(data.toolStates) && <ToolStates states={data.toolStates} />}
      {agents.length > 0 && <SubAgentGroup agents={agents} />}
      {data.todos !== undefined && <TodoCard items={records<TodoItem>(data.todos)} />}
      {records<MediaResultEntry>(data.mediaResults).map((entry, at) => (
        <MediaResultCard key={entry.id ?? at} entry={entry} projectId={projectId} />
      ))}
      {added && <ArtifactFileCard filename={added} kind="document" />}
      {source && <FileReferenceBlock code={textOf(source.path)} />}
    </>
  );
});

/** What a model thinks before it answers. Its first words stand for it. */
export function Reasoning({ text, isOpen = false }: { text: string; isOpen?: boolean }) {
  const t = useTranslate();
  // The same text goes in twice: as an excerpt in the summary, where elements other than em,
  // strong and code are unwrapped to their words, and in full as the body that opens.
  return (
    <AgentDisclosure
      lazy
      initiallyOpen={isOpen}
      className="agent-reasoning"
      summary={
        <>
          <strong>{t('处理中')}</strong>
          <span className="agent-reasoning-excerpt">
            <MarkedText
              remarkPlugins={[markdownExcerpt]}
              components={PROMPT_ELEMENTS}
              unwrapDisallowed
              allowedElements={['em', 'strong', 'code']}
            >
              {text}
            </MarkedText>
          </span>
          <span className="agent-thinking-toggle">
            <Icon icon={ChevronRight} size="menu" />
          </span>
        </>
      }
    >
      <ChatMessageBody text={text} />
    </AgentDisclosure>
  );
}

/** What a helper of the agent has found. One that was stopped has nothing to say. */
export function HelperTurn({ message, projectId }: { message: AgentChatMessage; projectId: string }) {
  const { text, status, data } = message;
  // White space alone counts as no text. Words of a cancelled helper are held back even if some
  // had arrived, but its parts still show, since they depend on `data` alone.
  const isTold = text.trim() !== '' && status !== 'cancelled';
  return (
    <>
      {data && <MessageParts data={data} projectId={projectId} />}
      {isTold && <ChatMessageBody text={text} projectId={projectId} isGrowing={status === 'running'} />}
    </>
  );
}

/** Kinds of which the words alone don't say what they are. */
const NAMED: readonly (string | undefined)[] = ['production-plan', 'question', 'approval', 'retry'];

export function MessageName({ message: { kind, status } }: { message: AgentChatMessage }) {
  const t = useTranslate();
  // A missing kind ends here too, as undefined isn't in NAMED. The lookup below relies on this
  // check, so a kind added to NAMED needs its label in MESSAGE_KIND_LABELS as well.
  if (!NAMED.includes(kind)) return null;
  const name = MESSAGE_KIND_LABELS[kind!]!;
  // The state is left out if it has no label or if its label equals the name, so the heading
  // doesn't say the same thing twice.
  const state = MESSAGE_STATUS_LABELS[status ?? ''];
  return (
    <p className="agent-message-name">
      <strong>{t(name)}</strong>
      {state && state !== name && <small>{t(state)}</small>}
    </p>
  );
}
