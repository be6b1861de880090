import { useEffect } from 'react';
import { getLocalBackend } from '../backend/local-backend.ts';
import type { LoadConversations } from '../persistence/conversation-port.ts';
import { connectPersistenceHandshake } from '../persistence/persistence-handshake.ts';

/** Once for each window, in its root. Keep the loader the same function. */
export function useWorkspacePersistenceHandshake(loadConversations?: LoadConversations): void {
  useEffect(() => connectPersistenceHandshake(getLocalBackend(), { loadConversations }), [loadConversations]);
}
