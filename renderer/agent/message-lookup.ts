// All that is looked up of a message before its model hears it: what it names, the tools and rules for it, its skill, and the styles
// that it follows.
import { draftOf } from '../../config/contracts/agents/composer-tokens.ts';
import type { ProviderToolResult } from '../../config/contracts/agents/run-request.ts';
import { failure } from '../../config/contracts/failure.ts';
import type { AgentPlace } from './agent-place.ts';
import { askForTitle, callByFirstWords } from './conversations/automatic-title.ts';
import type { AgentConversationStore } from './conversations/conversation-store.ts';
import { type PreparedMessage, saidWith, type WrittenMessage } from './conversations/message-preparation.ts';
import {
  linkedStyleExamples,
  prepareAgentVexloVideoInput,
  vexloVideoTurnInputs,
} from './methods/media/agentVexloVideoInput.ts';
import type { RunningAnswer } from './one-at-a-time.ts';
import type { RequestTurn } from './request-turns.ts';
import { type SettledSkill, settleSkill } from './skills/unclear-skill.ts';
import type { ChosenProvider } from './turns/agent-transport.ts';
import { type ShownTurn, showTurn } from './turns/shown-turn.ts';
import type { Workroom } from './workroom.ts';

export interface LookupHost {
  readonly place: Pick<AgentPlace, 'projectId'>;
  readonly conversation: AgentConversationStore;
  readonly room: Pick<Workroom, 'backend' | 'transport' | 'skills' | 'turnOf' | 'learning'>;
  prepared(message: WrittenMessage, ignoreStaleSelection: boolean): Promise<PreparedMessage>;
}

/** It stands in the conversation. */
export interface TakenMessage extends Pick<PreparedMessage, 'providerPrompt' | 'media'> {
  readonly text: string;
  readonly references: WrittenMessage['references'];
  readonly turn: RequestTurn;
  readonly shown: ShownTurn;
  /** Its user is asked where it could be one of several. */
  skill(): Promise<SettledSkill | undefined>;
}

/** As its model hears it. */
export interface HeardMessage extends Pick<TakenMessage, 'text' | 'turn' | 'shown' | 'media'> {
  readonly prompt: string;
  readonly systemPrompt: string;
  readonly skill: SettledSkill | undefined;
  /** What there is to see of the styles that it follows. */
  readonly styles: readonly ProviderToolResult[];
}

/**
 * Each message goes through two steps: take puts it into the conversation, and hear turns what
 * take returned into the prompts. hear works with the turn and the shown entry that take made, so
 * it can't come first.
 */
export function createMessageLookup({ place: { projectId }, conversation, room, prepared }: LookupHost) {
  const { backend, transport, skills, turnOf, learning } = room;

  return Object.freeze({
    /** Fails where it names what isn't there: then it was not said. */
    async take(
      own: RunningAnswer,
      message: WrittenMessage,
      chosen: ChosenProvider,
      queueItemId: string | undefined,
    ): Promise<TakenMessage> {
      // Awaited before all else: if it rejects, no turn is prepared, no title is set and nothing
      // is shown. Only a message with a queue item id passes true for ignoreStaleSelection.
      const { providerPrompt, references, media } = await prepared(message, queueItemId !== undefined);
      const text = draftOf(message.tokens).trim();
      // Neither needs the other's result, so they run side by side. If either fails, take rejects
      // before the message is shown.
      const [turn, found] = await Promise.all([
        turnOf(own, { userText: text, providerPrompt }, chosen),
        skills.resolveCreative(text, message.skillId),
      ]);
      // One that has waited keeps waiting.
      if (queueItemId && own.stop.signal.aborted) throw failure('AGENT_REQUEST_CANCELLED');
      // A message of references alone is named after them: the labels Cat and Dog give "Cat Dog".
      const name = text || references.map(({ label }) => label).join(' ');
      // A better title is asked for only where the first words gave one and learning won't name
      // it. Nothing here waits for the answer.
      const title = callByFirstWords(name, conversation);
      if (title && !learning.willName(title, text, chosen))
        askForTitle(title, chosen, { projectId, conversation, transport });
      // Nothing is awaited between the stop check above and this call, so a queued message that
      // was stopped while its turn was being prepared isn't shown.
      const shown = showTurn(conversation, {
        ...saidWith(text, message, references),
        ...(queueItemId && { data: { queueItemId } }),
      });
      // The search for the skill is done by now; settling it waits until hear calls this, when the
      // message already stands in the conversation.
      const skill = () => settleSkill(skills, found, text);
      return { text, providerPrompt, media, references: message.references, turn, shown, skill };
    },

    async hear({
      text,
      providerPrompt,
      references,
      turn,
      shown,
      ...taken
    }: TakenMessage): Promise<HeardMessage> {
      // The user may be asked here, so the styles are prepared only once that is settled.
      const skill = await taken.skill();
      const examples = [...vexloVideoTurnInputs(text, projectId, references), ...linkedStyleExamples(text)];
      // The backend is fetched for each message, not once when the lookup is made.
      const style = { projectId, backend: backend(), signal: turn.signal, shown };
      const styles = await prepareAgentVexloVideoInput(examples, text, style);
      // Empty parts are dropped before joining, so without style context the prompt is
      // providerPrompt alone, with no blank lines after it. The skill's instructions follow the
      // system prompt directly; no separator is put between them here.
      return {
        ...{ text, turn, shown, skill, media: taken.media, styles: styles.media },
        prompt: [providerPrompt, styles.context].filter(Boolean).join('\n\n'),
        systemPrompt: turn.systemPrompt + (skill?.instructions ?? ''),
      };
    },
  });
}
