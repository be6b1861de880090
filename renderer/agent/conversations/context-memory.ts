// How much of a conversation the provider can still keep in mind. It is told with each answer, and can be made less.
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { AgentContextUsage } from '../../../config/contracts/agents/turn-events.ts';
import type { AgentTransport, ChosenProvider, Conversation } from '../turns/agent-transport.ts';

export interface ContextMemory {
  /** Nothing where the provider looks after it alone, or nothing was said yet. */
  readonly state: StoreApi<{ readonly usage?: AgentContextUsage | undefined }>;
  read(chosen: ChosenProvider): Promise<void>;
  /** Answers the length before and after, in tokens. */
  compact(chosen: ChosenProvider): Promise<{ before: number; after: number }>;
}

export function createContextMemory(
  { contextUsage, compactContext }: Pick<AgentTransport, 'contextUsage' | 'compactContext'>,
  conversation: Conversation,
): ContextMemory {
  const state = createStore<{ usage?: AgentContextUsage | undefined }>(() => ({}));
  let latest = 0;
  async function read(chosen: ChosenProvider): Promise<void> {
    latest += 1;
    const number = latest;
    const usage = await contextUsage(chosen, conversation).catch(() => undefined);
    if (number === latest)
      state.setState({ usage: usage && usage.total > 0 && usage.used > 0 ? usage : undefined });
  }
  return Object.freeze({
    state,
    read,
    async compact(chosen: ChosenProvider) {
      const { beforeTokens, afterTokens } = await compactContext(chosen, conversation);
      await read(chosen);
      return { before: Number(beforeTokens) || 0, after: Number(afterTokens) || 0 };
    },
  });
}
