/*
 * Shows the panel of archived chats over a small store in memory. Restoring or deleting a chat
 * drops its row, and later reads answer without it.
 */
import { useState } from 'react';
import {
  type ArchivedChat,
  type ArchivedChats,
  ArchivedChatsPanel,
} from '../shell/project-detail/archived-chats.tsx';
import { Section } from './section.tsx';

const TIME = 1_700_000_000_000;

export function Chats() {
  // Passed as a function so that it runs for the first render only; calling it on each render
  // would bring removed rows back.
  const [chats] = useState(sampleChats);
  return (
    <Section title="聊天记录">
      <ArchivedChatsPanel projectId="film" canvasId="film" chats={chats} />
    </Section>
  );
}

/** The untitled one can't be deleted. */
function sampleChats(): ArchivedChats {
  let rows = ['Storyboard', ''].map((title, index): ArchivedChat => {
    const place = { projectId: 'film', canvasId: 'film', status: 'closed' } as const;
    return { id: `${index}`, title, ...place, createdAt: TIME, updatedAt: TIME };
  });
  // Replaces the array instead of changing it, so a list handed out earlier stays as it was.
  const without = async ({ id }: ArchivedChat) => {
    rows = rows.filter((row) => row.id !== id);
  };
  return {
    archived: async () => rows,
    cover: async () => undefined,
    restore: without,
    async delete(chat) {
      // Thrown before the row is removed, so the chat is still listed after the failure.
      if (!chat.title) throw new Error('project_backup_disk_full');
      await without(chat);
    },
  };
}
