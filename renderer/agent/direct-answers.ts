// Talk and reading are answered at once, by one turn that hears what is added to it while it is at work.
import { agentSteeringAuthoredText } from '../../config/contracts/agents/steering.ts';
import type { LocalBackend } from '../backend/local-backend.ts';
import { createDirectTurnSteering } from './controller/direct-turn-steering.ts';
import type { ControllerSteeringInput } from './controller/steering.ts';
import type { AgentConversationStore } from './conversations/conversation-store.ts';
import { mediaNamedIn } from './conversations/message-preparation.ts';
import type { AnsweredMessage } from './learning/learning.ts';
import type { RunningAnswer } from './one-at-a-time.ts';
import type { AgentSkillHost } from './skills/skill-host.ts';
import { type AddedContext, type PlainTurn, runPlainTurn } from './turns/plain-turn.ts';

/**
 * What stays the same for all answers of a conversation; what differs from one to the next comes
 * in `DirectMessage`.
 */
interface DirectAnswersHost extends Pick<PlainTurn, 'ledger'> {
  readonly conversation: AgentConversationStore;
  readonly at: PlainTurn['place'];
  readonly skills: Pick<AgentSkillHost, 'skillFor'>;
  backend(): LocalBackend;
  learn(message: AnsweredMessage): void;
}

/**
 * The parts left out are supplied below, so a caller can't pass a steering or a place that differs
 * from the conversation's.
 */
type DirectMessage = Omit<PlainTurn, 'place' | 'ledger' | 'steering' | 'belongingTo' | 'completion'> & {
  readonly userText: string;
};

export function createDirectAnswers({ conversation, at, ledger, backend, skills, learn }: DirectAnswersHost) {
  const saved = () => conversation.flush();

  /** The media that it names, and how its skill is used where that is another one. */
  async function belongingTo(
    added: readonly ControllerSteeringInput[],
    skillId: string | undefined,
    mayLook: boolean,
  ): Promise<AddedContext> {
    // To look at a medium takes a tool, too.
    const open = mayLook ? backend() : undefined;
    // Additions heard together are looked up as one text, and their media are filed under the id
    // of the first of them.
    const context = added.map(({ executionContext = '' }) => executionContext).join('\n\n');
    const place = { projectId: at.projectId, canvasId: at.canvasId };
    // The two don't depend on each other and run side by side. Without a backend the first is
    // undefined and gives an empty list of media below.
    const [media, skill] = await Promise.all([
      open && mediaNamedIn(context, `attachment:${added[0]?.id}`, { ...place, backend: open }),
      skills.skillFor(added.map(agentSteeringAuthoredText).join('\n\n')),
    ]);
    // For the same skill the instructions are left out. This also holds where neither message has
    // a skill: both ids are undefined, thus equal.
    return {
      instructions: skill.decision.skillId === skillId ? '' : skill.instructions,
      media: media?.results ?? [],
    };
  }

  return async (own: RunningAnswer, message: DirectMessage, skillId: string | undefined): Promise<void> => {
    const { userText, chosen, policy, shown } = message;
    const { answerId } = shown;
    // The answer's id serves as the request id, and it is also what a steering message must name
    // as its target.
    const turn = { ...at, requestId: answerId, provider: chosen.provider, userText };
    const steering = createDirectTurnSteering(
      { ...turn, ...(policy && { dispatchBudgetPolicy: policy }) },
      async ({ projectId, sequence }) => {
        // Saved before it is acknowledged: if the flush fails, no `ok` is returned for words that
        // might be lost.
        await saved();
        return { ok: true, projectId, sequence };
      },
    );
    // Must be set before the turn runs, since from here on others can steer the answer while the
    // call below is pending.
    own.target = { run: steering.snapshot, answerId, steer: steering.steer };
    // The message is spread first, so the place, ledger and steering given here win over its own.
    await runPlainTurn({
      ...message,
      place: at,
      ledger,
      steering,
      // `allowsTools` is read at each call and not once at the start, because added words can
      // withdraw the leave to use tools.
      belongingTo: (added) => belongingTo(added, skillId, message.tools.allowsTools),
      completion: {
        userText,
        // Here a failed save is swallowed, unlike in the steering above: the answer is already
        // there and should not fail for it.
        persist: () => saved().catch(() => {}),
        onComplete({ finalText, toolResults }) {
          // Just the names of tools that succeeded go on as evidence, for example `canvas.get:
          // succeeded`, without what they returned.
          const evidence = toolResults
            .filter(({ status }) => status === 'succeeded')
            .map(({ method }) => `${method}: succeeded`);
          learn({ chosen, userText, assistantText: finalText, evidence });
        },
      },
    });
  };
}
