// A conversation is called after its first words until a provider has found a name for it.
import {
  CONVERSATION_TITLE_INSTRUCTION,
  cleanConversationTitle,
  conversationTitleRequestId,
  conversationTitleSource,
  fallbackConversationTitle,
  forbidsConversationTitle,
  isDefaultConversationTitle,
} from '../../../config/contracts/agents/conversation-title.ts';
import { readApplicationSettings } from '../../settings/stored-settings.ts';
import { holdsWordsOfOthers } from '../intent/own-words.ts';
import { shownWishOf } from '../skills/skill-words.ts';
import type { AgentTransport, ChosenProvider } from '../turns/agent-transport.ts';
import type { AgentConversationStore } from './conversation-store.ts';

export interface TitledConversation {
  readonly projectId: string;
  readonly conversation: AgentConversationStore;
  readonly transport: Pick<AgentTransport, 'background'>;
}

/** A conversation that has only its first words for a name. One that a person gives meanwhile stays. */
export interface OpenTitle {
  readonly source: string;
  take(answer: string): void;
}

/** Nothing where it has a name, or where its user wants none made. */
export function callByFirstWords(
  said: string,
  conversation: Pick<AgentConversationStore, 'state' | 'edit'>,
): OpenTitle | undefined {
  const prompt = shownWishOf(said);
  const titleNow = () => conversation.state.getState().conversation?.title;
  if (!isDefaultConversationTitle(titleNow()) || forbidsConversationTitle(prompt)) return undefined;
  const source = conversationTitleSource(prompt);
  const provisional = fallbackConversationTitle(source);
  // Agents of other conversations read it.
  conversation.edit({
    title: provisional,
    ...(holdsWordsOfOthers({ userText: said }) && { ofOthers: true }),
  });
  return {
    source,
    take(answer) {
      if (titleNow() === provisional) conversation.edit({ title: cleanConversationTitle(answer, source) });
    },
  };
}

export function askForTitle(
  { source, take }: OpenTitle,
  chosen: ChosenProvider,
  { projectId, conversation, transport }: TitledConversation,
): void {
  const { agentDispatchBudgetPolicy: policy } = readApplicationSettings({});
  if (policy?.auxiliaryProviderRequests === 0) return;
  const asked = {
    ...chosen,
    prompt: source,
    systemPrompt: CONVERSATION_TITLE_INSTRUCTION,
    projectId,
    threadKey: conversationTitleRequestId(conversation.id),
  };
  transport
    .background(asked)
    .then(take)
    .catch(() => {});
}
