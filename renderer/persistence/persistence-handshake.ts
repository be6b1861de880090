// Answers the host when it wants to close the window: everything is saved first, and nobody starts new work meanwhile.

import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import type {
  WorkspacePersistenceComplete,
  WorkspacePersistencePrepare,
} from '../../config/contracts/window-persistence.ts';
import { type LoadConversations, withoutConversations } from './conversation-port.ts';
import { installPersistenceInputBlock } from './input-block.ts';
import { createWorkspacePersistenceCoordinator } from './persistence-coordinator.ts';
import { takeInWrittenField } from './written-field.ts';

export interface PersistenceHandshakeOptions {
  /**
   * Asked at each flush, not at connecting, so the module is not loaded before something has to be
   * saved.
   */
  loadConversations?: LoadConversations;
  page?: Window;
  notify?(message: string): void;
}

/** Answers the end of it. A backend that closes no windows has no part in this. */
export function connectPersistenceHandshake(
  bridge: LocalBackend,
  {
    loadConversations = withoutConversations,
    page = window,
    notify = () => {},
  }: PersistenceHandshakeOptions = {},
): () => void {
  // Without the method to answer, nothing is subscribed and no input is blocked; the caller still
  // gets a function to call at the end.
  if (!bridge.offers('completeWorkspacePersistencePreparation')) return () => {};

  const answer = bridge.completeWorkspacePersistencePreparation;
  // May be absent. The property is then left out below, not set to undefined by a wrapper, since
  // the coordinator chooses between one and two saves by its presence.
  const drain = bridge.workspacePersistenceDrainAccepted;
  const coordinator = createWorkspacePersistenceCoordinator({
    async flush() {
      const conversations = await loadConversations();
      // Each step waits for the one before, and the index is written at the end. A rejection fails
      // the preparation.
      await conversations.flushAllAgentConversationPersistence();
      await conversations.flushAgentUserMemoryPersistence();
      conversations.flushAgentConversationBrowserCache();
    },
    reply: answer,
    progress: answer,
    notify,
    hostHandlesFailure: true,
    pendingInvocations: bridge.workspacePersistencePendingCount,
    ...(drain && { drainAcceptedInvocations: (token: string) => drain({ token }) }),
    cancelAcceptedInvocations: (token) => bridge.workspacePersistenceCancelDrain?.({ token }),
  });
  // Installed before the host can ask, so the block follows the first token at once.
  const removeInputBlock = installPersistenceInputBlock(page);
  const unsubscribe = [
    bridge.onWorkspacePersistencePrepare((message: WorkspacePersistencePrepare) => {
      // Has to come before `prepare`, which sets the token synchronously: from then on the root is
      // inert and events such as `input` and `change` are swallowed before they reach an editor.
      takeInWrittenField(page.document);
      coordinator
        .prepare(message)
        .catch((error) => console.error('[workspace-persistence] reply failed', error));
    }),
    bridge.onWorkspacePersistenceComplete((message: WorkspacePersistenceComplete) =>
      coordinator.complete(message),
    ),
  ];
  return () => {
    // New messages are cut off first; then the page takes input again, and disposing ends a
    // preparation that is still open and cancels its participants.
    for (const end of unsubscribe) end();
    removeInputBlock();
    coordinator.dispose();
  };
}
