// What came along with somebody's project, or was written on a phone that was lost, may stand in the field, wait in the line, or be asked
// once more: with one press its user would have said it himself.
import { draftOf } from '../../../config/contracts/agents/composer-tokens.ts';
import {
  isNonBlank,
  type JsonObject,
  listOf,
  objectOf,
  textOf,
} from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { putIntoMessage } from '../../chat/put-in.ts';
import { noteAdded, noteBrought } from '../../chat/user-writing.ts';
import { leftPhoneOf } from '../../settings/left-phones.ts';
import { retryPromptOf } from '../answers/retry-prompt.ts';
import type { AgentConversationStore } from './conversation-store.ts';
import { allQueue } from './message-queue.ts';
import { isBegunHere } from './runs/begun-here.ts';

/** Once it is read, and before anything is written in this window. */
export async function noteBroughtWords(
  { id, state }: Pick<AgentConversationStore, 'id' | 'state'>,
  projectId: string,
  backend: LocalBackend,
): Promise<void> {
  const { conversation } = state.getState();
  if (!conversation) return;
  const waiting = allQueue({ state });
  const again = retryPromptOf(conversation.messages);
  const texts = [textOf(conversation.draft), again ? draftOf(again.tokens) : ''].filter(isNonBlank);
  if (texts.length + waiting.length === 0) return;
  const onPhone = await writtenOnPhone(backend, projectId, [id]).catch(() => [{ changedOnPhoneAt: 1 }]);
  const isOfOthers =
    (await backend.projectHoldsWordsOfOthers({ projectId }).catch(() => true)) ||
    (await leftPhoneOf(backend, onPhone).catch(() => 0)) !== undefined;
  if (!isOfOthers) {
    // Pressed on the computer, and read on its phone. What a phone has written is read whole: it may turn out to be lost.
    const isShort = onPhone.length === 0 || backend.offers('remoteDesktopNodeAction');
    for (const { text } of isShort ? texts.flatMap(putIntoMessage) : []) noteAdded(text);
    return;
  }
  for (const item of waiting) {
    if (!(await isBegunHere(backend, projectId, id, item.id).catch(() => false))) texts.push(item.text);
  }
  texts.forEach(noteBrought);
}

/** Those of the conversations in which a phone has written. */
export async function writtenOnPhone(
  { projectAgentSessionIndex }: LocalBackend,
  projectId: string,
  ids: readonly unknown[],
): Promise<readonly JsonObject[]> {
  const { conversations } = objectOf(await projectAgentSessionIndex({ projectId }));
  return listOf(conversations)
    .map(objectOf)
    .filter(({ id, changedOnPhoneAt }) => ids.includes(id) && changedOnPhoneAt !== undefined);
}
