// Stored words are never the user's own: only what this installation has begun itself goes on by itself.
import type { LocalBackend } from '../../../backend/local-backend.ts';

/** A request, or a message that waits in a conversation. */
export const isBegunHere = (
  { projectAgentWorkIsOwn }: LocalBackend,
  projectId: string,
  of: string,
  id = of,
): Promise<boolean> => projectAgentWorkIsOwn({ projectId, of, id });
