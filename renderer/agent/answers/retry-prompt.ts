// A question whose answer failed can be asked once more without being written again.
import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import {
  type ComposerReference,
  composerReferencesOf,
} from '../../../config/contracts/agents/composer-references.ts';
import {
  type ComposerToken,
  reboundTokens,
  tokensOfText,
} from '../../../config/contracts/agents/composer-tokens.ts';
import {
  type ResponseAnnotation,
  responseAnnotations,
} from '../../../config/contracts/agents/response-annotation.ts';

export interface RetryPrompt {
  /** Of the question. */
  readonly messageId: string;
  readonly tokens: readonly ComposerToken[];
  readonly references: readonly ComposerReference[];
  readonly annotations: readonly ResponseAnnotation[];
}

/** Nothing unless the last thing that happened is a failure. */
export function retryPromptOf(messages: readonly AgentChatMessage[]): RetryPrompt | undefined {
  // What was added to a question asks for nothing by itself.
  const at = messages.findLastIndex(({ role, data }) => role === 'user' && data?.steering !== true);
  const question = messages[at];
  if (!question || !messages.slice(at).some(({ error, parentId }) => error && !parentId)) return undefined;
  const references = composerReferencesOf(question.references);
  const rebound = reboundTokens(question.promptTokens, references);
  return {
    messageId: question.id,
    tokens: rebound.length > 0 ? rebound : tokensOfText(question.text),
    references,
    annotations: responseAnnotations(question.annotations),
  };
}
