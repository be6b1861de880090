// What a conversation shows of one message of the user while it is answered: his words, the answer as it comes, and each thing
// that is done for it.
import type { AgentChatMessage, ChatMessageStatus } from '../../../config/contracts/agents/chat-message.ts';
import type { ActionDescription } from '../../../config/contracts/agents/turn-events.ts';
import { isText, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { finalAnswerDisplayText, publicActionDescription } from '../answers/answer-text.ts';
import { publicAgentFailure, toldValues } from '../answers/public-failure.ts';
import type { QuestionChain } from '../answers/question-chain.ts';
import type { AgentConversationStore } from '../conversations/conversation-store.ts';
import { settleFinalAnswer } from '../conversations/runs/final-answers.ts';
import { messageStatus } from '../conversations/runs/forsaken-messages.ts';
import { withCallOutcome } from '../conversations/runs/message-call.ts';
import { safeId } from '../conversations/runs/protocol-messages.ts';
import { MESSAGE_SCHEMA } from '../conversations/stored-message.ts';
import type { AgentTransportEvent } from './agent-transport.ts';
import type { NormalizedToolCall } from './tool-calls.ts';

/**
 * Whatever else is given goes into the user's message, except id, role and createdAt, which
 * showTurn sets itself.
 */
export interface SaidMessage extends Partial<AgentChatMessage> {
  readonly text: string;
}

/**
 * Changes the one message that call() has added. A receipt comes last, since it also takes back
 * the notice of a wait.
 */
export interface ShownCall {
  readonly status: (status: ChatMessageStatus) => void;
  readonly receipt: (receipt: ToolReceipt) => void;
}

/**
 * Comes in two forms: unseenTurn, which does nothing, and the one of showAnswer, which writes to
 * the conversation.
 */
export interface ShownTurn {
  /** Of the message that is answered. */
  readonly messageId: string;
  /**
   * Also the parentId of each message that is added beside the answer, and the beginning of its
   * id.
   */
  readonly answerId: string;
  readonly mutateMessages: AgentConversationStore['mutateMessages'];
  change(members: Partial<AgentChatMessage>): void;
  /** Pieces of the answer, and what is told beside it. */
  onEvent(event: AgentTransportEvent): void;
  /** What the model has said since it was asked last. */
  words(): string;
  /** It is asked again, or its words were none for the user. */
  forgetWords(): void;
  /** Words before an action stay where they were said. */
  keepWords(): void;
  /** The answer, once: it may have been said on the way. */
  settle(text: string): void;
  /** What the model can call for it. */
  offer(tools: OfferedTools): void;
  /** What the user has added, and the model knows now. */
  heard(inputIds: readonly string[]): void;
  /** Nobody hears it any more: it can be sent again. */
  unheard(inputIds: readonly string[]): void;
  /** What the user was asked, and what he said to it. */
  question(callId: string, text: string, status: ChatMessageStatus, chain: QuestionChain): void;
  call(call: NormalizedToolCall & ActionDescription, requestId: string): ShownCall;
  fail(error: unknown, requestId?: string): void;
}

/**
 * Is kept whole in the answer's data, as nativeToolSelection.
 */
export interface OfferedTools {
  readonly provider: string;
  readonly model?: string;
  readonly methods: readonly string[];
}

/** For whoever works unseen. */
export const unseenTurn = (id: string): ShownTurn => ({
  messageId: id,
  answerId: id,
  mutateMessages() {},
  change() {},
  onEvent() {},
  words: () => '',
  forgetWords() {},
  keepWords() {},
  settle() {},
  offer() {},
  heard() {},
  unheard() {},
  question() {},
  call: () => ({ status() {}, receipt() {} }),
  fail() {},
});

/**
 * The random end keeps two ids apart that are made in the same millisecond, as showTurn does.
 */
const newId = () => `msg_${Date.now()}_${Math.random().toString(36).slice(2, 7)}`;
export function showTurn(conversation: AgentConversationStore, said: SaidMessage): ShownTurn {
  const createdAt = Date.now();
  const [messageId, answerId] = [newId(), newId()];
  // The answer is one millisecond younger than the question, so an order by time agrees with the
  // order of the list.
  conversation.appendMessage(
    { ...said, id: messageId, role: 'user', createdAt },
    { id: answerId, role: 'assistant', text: '', status: 'running', createdAt: createdAt + 1 },
  );
  return showAnswer(conversation, messageId, answerId);
}

/** An answer that goes on where it stands; what was lost of it is written anew. */
export function showAgain(conversation: AgentConversationStore, requestId: string, said: string): ShownTurn {
  const { messages = [] } = conversation.state.getState().conversation ?? {};
  // Actions carry the requestId as well, but they have a parentId; without that check one of them
  // could be taken for the answer.
  const at = messages.findIndex((message) => message.requestId === requestId && !message.parentId);
  // Where nothing was found, at is -1 and the slice is empty, so no question is found either and
  // the turn is begun anew. A question that is found proves that messages[at] exists.
  const asked = messages.slice(0, Math.max(at, 0)).findLast(({ role }) => role === 'user');
  return asked
    ? showAnswer(conversation, asked.id, messages[at]!.id)
    : showTurn(conversation, { text: said });
}

/**
 * Holds two things between calls: the raw words since the model was last asked, and the tools it
 * was offered. Everything else is read from the conversation when it is needed.
 */
function showAnswer(conversation: AgentConversationStore, messageId: string, answerId: string): ShownTurn {
  let words = '';
  let offered: OfferedTools | undefined;
  const change = (members: Partial<AgentChatMessage>) => {
    // A change that names data replaces all of it, so the offered tools are put in again. That
    // holds for data: undefined too: it clears a notice and leaves nativeToolSelection. A change
    // that doesn't name data leaves it as it is.
    const data = offered && 'data' in members && { data: { ...members.data, nativeToolSelection: offered } };
    conversation.change(answerId, (message) => ({ ...message, ...members, ...data }));
  };
  // What is in part comes last and wins over these defaults. The id begins with the answer's, so a
  // later change can build it again without a search.
  const add = (id: string, part: Partial<AgentChatMessage>) =>
    conversation.appendMessage({
      id: `${answerId}:${id}`,
      role: 'assistant',
      text: '',
      createdAt: Date.now(),
      parentId: answerId,
      ...part,
    });

  // An addition is known by data.inputId, not by its message id. A message without one is compared
  // as the text 'undefined', which matches no ordinary input id.
  function changeAdditions(inputIds: readonly string[], status: ChatMessageStatus): void {
    const { messages = [] } = conversation.state.getState().conversation ?? {};
    for (const { id, data } of messages) {
      if (inputIds.includes(String(data?.inputId)))
        conversation.change(id, (message) => ({ ...message, status }));
    }
  }

  // No member uses this, so each can be taken out of the object and called alone.
  return Object.freeze({
    messageId,
    answerId,
    mutateMessages: conversation.mutateMessages,
    change,
    onEvent(event: AgentTransportEvent) {
      if (event.type === 'notice') change({ data: { notice: event.text } });
      if (event.type !== 'assistant.delta' && event.type !== 'assistant.replaced') return;
      // The raw text is kept and the display text made from the whole each time, not piece by
      // piece. 'Hel' and then 'lo' give 'Hello'; a replacement 'Hi' leaves 'Hi' alone.
      words = event.type === 'assistant.delta' ? words + event.text : event.text;
      // The first words of an answer take the place of a notice, which is why data is cleared with
      // each piece.
      change({ text: finalAnswerDisplayText(words), data: undefined });
    },
    words: () => finalAnswerDisplayText(words),
    forgetWords() {
      // With no words in this turn the stored text isn't touched, so an answer taken up by
      // showAgain keeps what it had.
      if (words !== '') change({ text: '' });
      words = '';
    },
    // Moves the words from the answer into a completed message of their own and leaves the answer
    // empty for what follows. Blank words are dropped without a message.
    keepWords() {
      const text = finalAnswerDisplayText(words).trim();
      words = '';
      if (text === '') return;
      const { messages = [] } = conversation.state.getState().conversation ?? {};
      const { requestId } = messages.find(({ id }) => id === answerId) ?? {};
      // The requestId is left out altogether when the answer has none, so that no undefined member
      // is stored.
      const own = requestId !== undefined && { requestId };
      add(`event:${newId()}`, { ...own, text, status: 'completed', data: { streamedAnswer: true } });
      change({ text: '' });
    },
    // Works on the whole list, since the text may already stand in a message beside the answer.
    // The words stay, so words() and fail() still see them.
    settle: (text: string) =>
      conversation.mutateMessages((messages) => settleFinalAnswer(messages, answerId, text)),
    offer(tools: OfferedTools) {
      offered = tools;
      const { messages = [] } = conversation.state.getState().conversation ?? {};
      // Writes the same data back: change() adds the selection only when data is named, and
      // offered must be set before.
      change({ data: messages.find(({ id }) => id === answerId)?.data });
    },
    heard: (inputIds: readonly string[]) => changeAdditions(inputIds, 'applied'),
    unheard: (inputIds: readonly string[]) => changeAdditions(inputIds, 'failed'),
    // Called again for the same callId, it changes the question where it stands: first it waits,
    // later it holds the reply. The notice is set only while it waits; the next piece of the
    // answer clears it.
    question(callId: string, text: string, status: ChatMessageStatus, questionChain: QuestionChain) {
      const id = `question:${safeId(callId)}`;
      const members = { text, status, data: { questionChain } };
      if (status === 'waiting-question') change({ data: { notice: '等待回答' } });
      const { messages = [] } = conversation.state.getState().conversation ?? {};
      const isThere = messages.some((message) => message.id === `${answerId}:${id}`);
      if (isThere) conversation.change(`${answerId}:${id}`, (message) => ({ ...message, ...members }));
      else add(id, { kind: 'question', ...members });
    },
    // The message id is made from callId, so callId has to differ between the calls of one answer.
    call(call: NormalizedToolCall & ActionDescription, requestId: string) {
      const { callId, method, argsDelta: args } = call;
      const id = `tool:${safeId(callId)}`;
      const status = 'running';
      const record = { callId, method, status, args, ...publicActionDescription(call) };
      const changeCall = (now: ChatMessageStatus, outcome?: JsonObject) =>
        conversation.change(`${answerId}:${id}`, (message) => withCallOutcome(message, now, outcome));
      const data = { schema: MESSAGE_SCHEMA, toolCalls: [record] };
      // Is added as running before the caller gets its handle, so status() and receipt() find a
      // message to change.
      add(id, { kind: 'tool', status, stageId: 'executor', requestId, data });
      let waits = false;
      return {
        status(now: ChatMessageStatus) {
          changeCall(now);
          if (now === 'waiting-approval') change({ data: { notice: '等待确认' } });
          // Once true it stays true: after 'waiting-approval' and then 'running', the receipt
          // still knows that there is a notice to clear. Without a wait the answer's data is left
          // alone.
          waits ||= now === 'waiting-approval';
        },
        receipt({ status: ended, error, data }: ToolReceipt) {
          // The word that it waited for was said.
          if (waits) change({ data: undefined });
          // A failure shows its message, as 'It is gone.', or the bare status where there is no
          // error.
          const result = ended === 'succeeded' ? '工具结果已返回给 Agent' : (error?.message ?? ended);
          // Of the data only keptAt goes into the conversation, and only if it is text.
          const { keptAt } = objectOf(data);
          changeCall(messageStatus(ended), {
            result,
            status: ended,
            ...(error && { error: { ...error } }),
            ...(isText(keptAt) && { resultData: { keptAt } }),
          });
        },
      };
    },
    fail(error: unknown, given?: string) {
      const text = finalAnswerDisplayText(words);
      const { messages = [] } = conversation.state.getState().conversation ?? {};
      // The id that was given comes first, then the one on the answer; an answer that has none
      // yields an empty one.
      const requestId = given ?? messages.find(({ id }) => id === answerId)?.requestId ?? '';
      const { reason, code } = publicAgentFailure(error, 'AGENT_SEND_FAILED', requestId);
      // What was said stays; whether there was more, nobody knows.
      const isCutOff = text.trim() !== '';
      // Words that were already shown make the end unknown instead of failed: 'I have mov' stays
      // with 'outcome-unknown', while an answer without words becomes a 'failure'.
      change({
        text,
        kind: isCutOff ? 'unknown-outcome' : 'failure',
        status: isCutOff ? 'outcome-unknown' : 'failed',
        error: true,
        data: { failure: { code, reason, ...toldValues(error) } },
      });
    },
  });
}
