// What a request is given to work with, for each kind of them: by itself nothing happens here.

import type { AgentControllerRun, GoalPauseReason } from '../../config/contracts/agents/controller-runs.ts';
import type { ProviderToolResult } from '../../config/contracts/agents/run-request.ts';
import { systemText } from '../../config/contracts/agents/system-text.ts';
import { readApplicationSettings } from '../settings/stored-settings.ts';
import { isUnchangedSince } from './actions/project-evidence.ts';
import type { AgentPlace } from './agent-place.ts';
import type { ControlledHost } from './controller/controlled-request.ts';
import { newControllerRun, newRequest } from './controller/new-request.ts';
import type { PlainHost } from './controller/plain-request.ts';
import { ROLE_TEXTS } from './controller/role-texts.ts';
import type { AgentConversationStore } from './conversations/conversation-store.ts';
import { mediaNamedIn } from './conversations/message-preparation.ts';
import { allQueue, headOfQueue } from './conversations/message-queue.ts';
import { watched } from './conversations/runs/live-activities.ts';
import { createTaskTools } from './intent/request-tools.ts';
import type { HeardMessage } from './message-lookup.ts';
import type { RunningAnswer } from './one-at-a-time.ts';
import { checkpointController, toolbox } from './page-tools.ts';
import type { RequestTurn } from './request-turns.ts';
import type { ChosenProvider } from './turns/agent-transport.ts';
import { pageLedger as ledger } from './turns/page-transport.ts';
import { showTurn } from './turns/shown-turn.ts';
import { systemPromptFor } from './turns/system-prompt.ts';
import type { Workroom } from './workroom.ts';

/**
 * The part of a verified answer's host that its caller must bring. verified() spreads it first, so
 * whatever the workroom supplies under the same name takes its place.
 */
export interface VerifiedTurn
  extends Pick<ControlledHost, 'shown' | 'receipts' | 'creativeSkill'>,
    RequestTurn {
  /** What there is to see of the styles that it follows. */
  readonly styles?: readonly ProviderToolResult[];
}

/** Work that the workspace itself has begun: it gets the tools that it names and no others, and isn't taken up again after a restart. */
export interface AgentTask {
  /** What the conversation shows of it. */
  readonly said: string;
  /** Data of the task: it instructs nobody. */
  readonly context: string;
  /**
   * Handed to systemText beside the general prompt for the chosen provider, not in place of it.
   */
  readonly systemPrompt: string;
  readonly methods: readonly string[];
  /**
   * Chosen by whoever begins the task: taskRun spreads it after the new record, so it replaces any
   * id that the record came with.
   */
  readonly requestId: string;
  onRun(run: AgentControllerRun): void;
}

export interface RequestValuesHost {
  readonly place: Pick<AgentPlace, 'projectId' | 'canvasId'>;
  readonly conversation: AgentConversationStore;
  readonly room: Workroom;
}

/**
 * Derived from the factory, so a method that is added or changed there needs no second declaration
 * here.
 */
export type RequestValues = ReturnType<typeof createRequestValues>;

/**
 * Binds the values to one place and one conversation. The members of the room are taken out once,
 * here, so a member that is put in its place later goes unnoticed; the backend is a function and
 * is asked again at each use.
 */
export function createRequestValues({ place, conversation, room }: RequestValuesHost) {
  const { projectId, canvasId } = place;
  const at = { projectId, canvasId, threadKey: conversation.id };
  const { state, setActivities, backend, transport, actions, learning, userQuestions, skills } = room;
  // A function and not a value: the settings are read again for each request, so a changed budget
  // policy holds from the next one on.
  const policyNow = () => readApplicationSettings({}).agentDispatchBudgetPolicy;
  const common = { texts: ROLE_TEXTS, questions: userQuestions, skills };

  /** Other messages go before the next round of a goal. */
  function goalPauseReason(): GoalPauseReason | undefined {
    // Read from the store at the moment of asking, since a goal can run for long after this object
    // was made. A conversation that isn't known yet counts as not paused.
    const { conversation: known } = conversation.state.getState();
    // Comes before the look at the queue: with a pause asked for and a message waiting, the reason
    // is 'requested', not 'queued'.
    if (known?.automaticPaused === true) return 'requested';
    return headOfQueue(allQueue(conversation)) ? 'queued' : undefined;
  }

  return Object.freeze({
    at,
    goalPauseReason,
    /** Of a message that is answered at once. */
    plain({ text, prompt, turn, shown, skill, styles, ...message }: HeardMessage): PlainHost {
      // Read once, so that the test and the value below agree. Without a policy the key is left
      // out altogether instead of being set to undefined.
      const policy = policyNow();
      return {
        ...turn,
        ...common,
        ...{ ledger, backend, prompt, place: at, userText: text, skillId: skill?.decision.skillId },
        ...(policy && { policy }),
        shown: watched(shown, setActivities),
        systemPrompt: [message.systemPrompt, turn.memory].filter(Boolean).join('\n\n'),
        // Media is fetched when this is called, not when the host is built. What the message
        // brings comes first, the styles after it.
        seen: async () => [...(await message.media()), ...styles],
        saved: conversation.flush,
        learn: learning.learnFrom,
      };
    },
    /** The record with which a message begins that is taken to a verified answer. */
    run({ text, prompt, turn, skill }: HeardMessage): AgentControllerRun {
      // The record names a skill only if isNamed is set, whereas plain() passes on the id of
      // whichever skill was decided on.
      const request = newRequest(at, text, prompt, skill?.isNamed ? skill.decision.skillId : undefined);
      return newControllerRun(request, turn.chosen.provider, ROLE_TEXTS, policyNow());
    },
    // Here the answer that is running and the turn are separate: the turn gives fixed values,
    // while own is kept by reference and read later.
    verified(own: RunningAnswer, turn: VerifiedTurn): ControlledHost {
      return {
        ...turn,
        ...common,
        ...{ setActivities, checkpointController, goalPauseReason },
        // Gives the media named in the context, then the styles of the turn. The receipts are for
        // the named media only, so there can be more results than receipts.
        async media(context, callIdPrefix) {
          const scope = { projectId, canvasId, backend: backend() };
          const { results, receipts } = await mediaNamedIn(context, callIdPrefix, scope);
          return { results: [...results, ...(turn.styles ?? [])], receipts };
        },
        isUnchangedSince: (ledgerId) => isUnchangedSince(backend(), projectId, ledgerId),
        // Wrapped in a function because own.told can change while the answer runs; a plain value
        // would stay as it was at the start.
        told: () => own.told,
        // Compared by identity, so a run that arrives with the same goal object sets no state. A
        // run without a goal clears the one that was shown.
        onRun: ({ goalLoop: goal }) => state.getState().goal !== goal && state.setState({ goal }),
      };
    },
    // The context stays in a field of its own beside the text, which keeps the task's data apart
    // from what the conversation shows.
    taskRun({ said: text, context, requestId }: AgentTask, { provider }: ChosenProvider): AgentControllerRun {
      return {
        ...newControllerRun({ place: at, text, context }, provider, ROLE_TEXTS, policyNow()),
        requestId,
      };
    },
    // A task has no turn of a message to draw on, so the transport and actions come from the room
    // and the stop signal from the running answer. What is said serves as both user text and
    // provider prompt of its actions.
    task(own: RunningAnswer, task: AgentTask, chosen: ChosenProvider): ControlledHost {
      const { said, methods, onRun } = task;
      return {
        ...{ chosen, transport, texts: ROLE_TEXTS, questions: userQuestions, checkpointController, onRun },
        systemPrompt: systemText(systemPromptFor(chosen, ROLE_TEXTS.roles), task.systemPrompt),
        actions: actions.begin(undefined, { userText: said, providerPrompt: said }),
        tools: createTaskTools(() => toolbox.catalog(projectId), chosen.provider, methods),
        shown: showTurn(conversation, { text: said }),
        signal: own.stop.signal,
        // Neither a waiting message nor a requested pause holds up a task.
        goalPauseReason: () => undefined,
        // Says no without asking the backend, so a task can't count anything from the ledger as
        // still unchanged.
        isUnchangedSince: async () => false,
        // Written into the shared running answer, where whoever else holds it can read the id.
        onRequestId(id) {
          own.requestId = id;
        },
      };
    },
  });
}
