/*
 * Draws the title of the open conversation, which can be edited in place, and a menu that creates,
 * pauses, archives, renames and switches conversations. What it shows comes from two stores: the
 * list, the open conversation and the running work from threads.state, and the pause flag from the
 * open conversation's own state. Actions go back through threads or the open conversation, and the
 * stores then bring the change into view. Both ways of renaming end in renamed, which turns a
 * refusal into an error.
 */
import { Archive, ChevronDown, Pause, Pencil, Play, Plus, Target } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { useStore } from 'zustand';
import { failure, failureOf } from '../../config/contracts/failure.ts';
import type { AgentThreads } from '../agent/agentService.ts';
import type { ThreadEntry } from '../agent/conversations/conversation-index.ts';
import { useTranslate } from '../i18n/language.tsx';
import { EditableTitle } from '../ui/controls/editable-title.tsx';
import { editedTitle, MAX_TITLE } from '../ui/controls/title-text.ts';
import { askText, showAlert } from '../ui/notices/alerts.ts';
import { MenuButton, type MenuItem } from '../ui/surfaces/menu.tsx';

const WORK = { answering: '正在回复…', asking: '等待确认' } as const;
/**
 * Stands in for subscribe while no conversation is open. It is one constant because React
 * subscribes anew whenever it is given another function, which an inline one would be on every
 * render.
 */
const NOT_SUBSCRIBED = () => () => undefined;

/** The name of the conversation in sight, and the way to the others. */
export function ThreadMenu({ threads }: { threads: AgentThreads }) {
  const t = useTranslate();
  const { entries, active, work } = useStore(threads.state);
  // The snapshot is a plain boolean, so other changes within the conversation cause no new render
  // here. With no conversation open it is false.
  const isPaused = useSyncExternalStore(
    active?.conversation.state.subscribe ?? NOT_SUBSCRIBED,
    () => active?.conversation.state.getState().conversation?.automaticPaused === true,
  );
  const shown = active?.conversation.id;
  // A conversation that is not in the list gives an empty title and no canvas, so entries that do
  // have a canvas then count as being elsewhere.
  const { title = '', canvasId: ownCanvas } = entries.find(({ id }) => id === shown) ?? {};
  const isAtWork = shown !== undefined && work.has(shown);
  // Running work takes the place of the given detail: an entry on another canvas that is being
  // answered reads '正在回复…', not '在另一个画布上'. Rename and archive are offered beside entries of the
  // same canvas except the open one, which has its own controls above.
  const rows = (isMeant: (entry: ThreadEntry) => boolean, detail?: string): MenuItem[] =>
    inOrderOfAge(entries.filter(isMeant)).map((entry) => ({
      id: entry.id,
      label: entry.title,
      detail: work.has(entry.id) ? t(WORK[work.get(entry.id)!]) : detail,
      checked: entry.id === shown,
      onSelect: () => void threads.select(entry.id),
      also:
        entry.id === shown || entry.canvasId !== ownCanvas
          ? []
          : [
              {
                icon: Pencil,
                label: '重命名',
                disabled: work.has(entry.id),
                onSelect: () => void renameFromList(threads, entry),
              },
              {
                icon: Archive,
                label: '归档',
                disabled: work.has(entry.id),
                onSelect: () => void threads.archive(entry.id),
              },
            ],
    }));
  const elsewhere = rows(({ canvasId }) => canvasId !== ownCanvas, t('在另一个画布上'));
  return (
    <>
      <h2>
        {/* A name that is being written, or could not be saved, is not for the next conversation. */}
        <EditableTitle
          key={shown}
          title={t(title)}
          onTitleChange={(next) => renamed(threads, next, shown)}
          editLabel="对话名称"
          renameLabel="重命名对话"
          actionId="chat.rename"
        />
      </h2>
      <MenuButton
        label="对话"
        icon={ChevronDown}
        iconOnly
        look="quiet"
        size="s"
        align="end"
        actionId="chat.threads"
        entries={[
          {
            id: 'new',
            label: '新建对话',
            icon: Plus,
            actionId: 'chat.new',
            onSelect: () => void threads.create(),
          },
          {
            id: 'goal',
            label: '开始目标任务',
            icon: Target,
            disabled: !active || isPaused || isAtWork,
            onSelect: () => active?.composer.beginGoal(),
          },
          {
            id: 'automatic',
            label: isPaused ? '继续自动发送' : '暂停自动发送',
            icon: isPaused ? Play : Pause,
            disabled: !active,
            // Asks for the opposite of the present state, the same value from which the label and
            // icon are chosen.
            onSelect: () => active?.pauseQueue(!isPaused),
          },
          {
            id: 'put-away',
            label: '归档当前对话',
            icon: Archive,
            actionId: 'chat.put-away',
            disabled: !active || isAtWork,
            onSelect: () => void threads.archive(),
          },
          '-',
          ...rows(({ canvasId }) => canvasId === ownCanvas),
          ...(elsewhere.length > 0 ? ['-' as const, ...elsewhere] : []),
        ]}
      />
    </>
  );
}

/** Fails where it keeps its name. */
async function renamed(threads: AgentThreads, title: string, id?: string): Promise<void> {
  // The thrown failure rejects the promise that the title field receives; renameFromList catches
  // it and shows an alert instead.
  if (!(await threads.rename(title, id))) throw failure('AGENT_CHAT_BUSY');
}

async function renameFromList(threads: AgentThreads, { id, title: before }: ThreadEntry): Promise<void> {
  const label = '对话名称';
  const written = await askText({ title: '重命名对话', text: before, label, value: before });
  // No answer from the prompt is passed on as empty text, and without a resulting title nothing is
  // renamed.
  const title = editedTitle(written ?? '', { before, current: before, maxLength: MAX_TITLE });
  if (title) await renamed(threads, title, id).catch((error) => showAlert(failureOf(error)));
}

/** The newest first, whichever was used last: each stays where one has learned to find it. */
const inOrderOfAge = (entries: readonly ThreadEntry[]): ThreadEntry[] =>
  entries.toSorted((one, other) => other.createdAt - one.createdAt);
