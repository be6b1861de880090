// What a provider says while a request is taken to a verified answer, as parts of its answer: words, thoughts, and what a program tells
// between its actions. Each turn has its own, so that none is lost when the next one begins.
import type { AgentChatMessage } from '../../../../config/contracts/agents/chat-message.ts';
import type { JsonObject } from '../../../../config/contracts/json-values.ts';
import type { ActivityEvent } from '../../answers/activities.ts';
import { finalAnswerDisplayText } from '../../answers/answer-text.ts';
import { payloadSummary } from '../../answers/structured-payload.ts';
import { safeId } from './protocol-messages.ts';

type Messages = readonly AgentChatMessage[];

export interface EventProjectorHost {
  writeMessages(change: (messages: Messages) => Messages): void;
  /** Of the request that is answered: its turns have requests of their own. Absent where a turn is all of it. */
  readonly requestId?: string;
}

/** Of what is only told beside the answer. */
const MAX_TEXT = 24_000;

export function createTransportEventProjector({
  writeMessages,
  requestId,
}: EventProjectorHost): (event: ActivityEvent, answerId: string) => void {
  /** As it came, by the message that shows it. */
  const raw = new Map<string, string>();

  function tell(
    answerId: string,
    name: string,
    event: ActivityEvent,
    members: Partial<AgentChatMessage> & { readonly data: JsonObject },
    shownOf: (text: string) => string,
  ): void {
    const { type, text = '', at } = event;
    const id = `${answerId}:event:${name}`;
    const whole = type.endsWith('.delta') ? (raw.get(id) ?? '') + text : text;
    raw.set(id, whole);
    const said = shownOf(whole);
    const isCut = members.kind !== undefined && said.length > MAX_TEXT;
    const shown = isCut ? said.slice(0, MAX_TEXT) : said;
    writeMessages((messages) => {
      const index = messages.findIndex((message) => message.id === id);
      if (index < 0 && shown.trim() === '') return messages;
      const own = {
        id,
        role: 'assistant',
        parentId: answerId,
        requestId,
        createdAt: at,
        ...members,
      } as const;
      const known = messages[index] ?? own;
      const data = { ...known.data, ...(isCut && { truncated: true }) };
      const message: AgentChatMessage = { ...known, text: shown, data };
      return index < 0 ? [...messages, message] : messages.with(index, message);
    });
  }

  return (event, answerId) => {
    const { type, itemId, requestId: providerTurnId } = event;
    const turn = safeId(providerTurnId);
    if (type === 'assistant.delta' || type === 'assistant.replaced') {
      const data = { streamedAnswer: true, providerTurnId };
      tell(answerId, turn, event, { status: 'running', data }, wordsIn);
    } else if (type === 'assistant.reasoning.delta') {
      // Nobody settles the thoughts of a turn that is answered at once.
      const status = requestId ? 'running' : 'completed';
      const members = { kind: 'thinking', status, data: { providerTurnId } } as const;
      tell(answerId, `reasoning:${turn}`, event, members, asSaid);
    } else if (type.startsWith('assistant.commentary.') && itemId) {
      const data = { phase: 'commentary', source: 'codex-app-server', providerTurnId, itemId };
      tell(answerId, `commentary:${safeId(itemId)}`, event, { kind: 'progress', data }, asSaid);
    }
  };
}

const asSaid = (text: string) => text;

/** What a program is to read is no word for the user. */
function wordsIn(text: string): string {
  const shown = finalAnswerDisplayText(text);
  return payloadSummary(shown, true) ? '' : shown;
}
