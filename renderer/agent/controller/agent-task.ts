// Work that the workspace itself has begun, and not a message: it gets the tools that it names and no others, and isn't taken up
// again after a restart.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import type { DispatchBudgetPolicy } from '../../../config/contracts/agents/run-request.ts';
import type { ActionRuntime } from '../actions/action-runtime.ts';
import type { AgentConversationStore } from '../conversations/conversation-store.ts';
import { createTaskTools } from '../intent/request-tools.ts';
import type { CatalogTool } from '../intent/tool-selection.ts';
import { showTurn } from '../turns/shown-turn.ts';
import { systemPromptFor } from '../turns/system-prompt.ts';
import { type ControlledHost, controlRequest } from './controlled-request.ts';
import { type NewRequest, newControllerRun } from './new-request.ts';
import { ROLE_TEXTS } from './role-texts.ts';

export interface AgentTask {
  /** What the conversation shows of it. */
  readonly said: string;
  /** Data of the task: it instructs nobody. */
  readonly context: string;
  readonly systemPrompt: string;
  readonly methods: readonly string[];
  readonly requestId: string;
  onRun(run: AgentControllerRun): void;
}

interface TaskHost
  extends Pick<
    ControlledHost,
    'chosen' | 'transport' | 'questions' | 'checkpointController' | 'signal' | 'onRequestId'
  > {
  readonly place: NewRequest['place'];
  readonly policy?: DispatchBudgetPolicy | undefined;
  readonly conversation: AgentConversationStore;
  readonly actions: ActionRuntime;
  catalog(): readonly CatalogTool[];
}

/** Fails where the user's budget is for his own messages only. */
export async function runAgentTask(task: AgentTask, host: TaskHost): Promise<void> {
  const { said, context, systemPrompt, methods, requestId, onRun } = task;
  const { place, conversation, catalog, chosen, actions, policy } = host;
  const tools = createTaskTools(catalog, chosen.provider, methods);
  const begun = newControllerRun({ place, text: said, context }, chosen.provider, ROLE_TEXTS, policy);
  const shown = showTurn(conversation, { text: said });
  const { ended } = controlRequest(
    { ...begun, requestId },
    {
      ...host,
      systemPrompt: `${systemPromptFor(chosen)}\n\n${systemPrompt}`,
      actions: actions.begin(undefined, { userText: said, providerPrompt: said }),
      tools,
      shown,
      onRun,
      texts: ROLE_TEXTS,
      goalPauseReason: () => undefined,
      isUnchangedSince: async () => false,
    },
  );
  await ended;
}
