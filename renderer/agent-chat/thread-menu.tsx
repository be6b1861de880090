import { Archive, ChevronDown, Plus } from 'lucide-react';
import { useStore } from 'zustand';
import type { AgentThreads } from '../agent/agentService.ts';
import { useTranslate } from '../i18n/language.tsx';
import { EditableTitle } from '../ui/controls/editable-title.tsx';
import { MenuButton } from '../ui/surfaces/menu.tsx';

/** The name of the conversation in sight, and the way to the others. */
export function ThreadMenu({ threads }: { threads: AgentThreads }) {
  const t = useTranslate();
  const { entries, active } = useStore(threads.state);
  const shown = active?.conversation.id;
  const title = entries.find(({ id }) => id === shown)?.title ?? '';
  return (
    <>
      <h2>
        <EditableTitle
          title={t(title)}
          onTitleChange={(next) => threads.rename(next)}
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
            id: 'put-away',
            label: '归档当前对话',
            icon: Archive,
            actionId: 'chat.put-away',
            onSelect: () => void threads.putAway(),
          },
          '-',
          ...entries.map(({ id, title: label }) => ({
            id,
            label,
            checked: id === shown,
            onSelect: () => void threads.select(id),
          })),
        ]}
      />
    </>
  );
}
