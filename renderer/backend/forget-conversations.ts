import { bridgeFetch } from './bridge-session.ts';

/** What models were told is kept beside the projects, and goes with the conversation, or with all those of a project. */
export async function forgetConversations(
  deleted: { threadKey: string } | { projectId: string },
): Promise<void> {
  await bridgeFetch('/agent/forget', { method: 'POST', body: JSON.stringify(deleted) }).catch(() => {});
}
