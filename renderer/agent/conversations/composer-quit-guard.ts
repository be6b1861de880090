// What a window is asked before it closes: whether something that is written beside the canvas is in no project yet, and whether a
// conversation is in the middle of something.
import type { StoreApi } from 'zustand/vanilla';
import { registerExitGuard, registerPersistenceParticipant } from '../../persistence/persistence-registry.ts';
import type { AgentConversationStore } from './conversation-store.ts';

export const SENDING = '对话任务或附件导入仍在进行，请完成后重试退出。';
const LOADING = '对话正在载入，请稍后重试退出。';

export interface QuitGuardHost {
  readonly projectId: string;
  readonly conversation: AgentConversationStore;
  readonly state: Pick<StoreApi<{ isPreparing: boolean }>, 'getState' | 'subscribe'>;
}

/** Until its conversation is gone. */
export function registerComposerQuitGuard({ projectId, conversation, state }: QuitGuardHost): void {
  let letClose: (() => void) | undefined;
  const leave = registerPersistenceParticipant({
    scope: { projectId, resource: 'agent-composer' },
    label: '对话草稿',
    dirty: () => !conversation.isDraftSaved(),
    async flush() {
      // Whoever saves everything hears from the conversations themselves what keeps them.
      if (!conversation.isDraftSaved()) await conversation.flush().catch(() => {});
    },
  });
  state.subscribe(({ isPreparing }) => {
    if (isPreparing) letClose ??= guard(SENDING);
    else {
      letClose?.();
      letClose = undefined;
    }
  });
  conversation.state.subscribe(({ status }) => status === 'gone' && leave());
}

export async function whileLoading(work: () => Promise<void>): Promise<void> {
  const letClose = guard(LOADING);
  try {
    await work();
  } finally {
    letClose();
  }
}

/** A window that is closing already keeps nobody from reading, or from what he has begun. */
function guard(message: string): () => void {
  try {
    return registerExitGuard(message);
  } catch {
    return () => {};
  }
}
