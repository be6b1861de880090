import { bridgeFetch } from './bridge-session.ts';

/** What models were told is kept beside the projects, and goes with the conversation, or with all those of a project. */
export async function forgetConversations(
  deleted: { threadKey: string } | { projectId: string },
): Promise<void> {
  try {
    const { ok, status } = await bridgeFetch('/agent/forget', {
      method: 'POST',
      body: JSON.stringify(deleted),
    });
    if (!ok) throw new Error(String(status));
  } catch (error) {
    // The conversation is deleted all the same.
    console.warn('[conversations] what models were told is still kept', deleted, error);
  }
}
