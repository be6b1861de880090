// The last request of a conversation, where it has stopped and can go on: what is offered for it, and how it is taken up once
// the user says so.

import type { AgentChatMessage } from '../../../config/contracts/agents/chat-message.ts';
import type {
  AgentControllerRun,
  ControllerRunStatus,
  GoalLoopState,
} from '../../../config/contracts/agents/controller-runs.ts';
import { canContinueWithProvider } from '../../../config/contracts/agents/provider-threads.ts';
import { failure } from '../../../config/contracts/failure.ts';
import { listOf, objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { lostOutcomes } from '../actions/lost-outcomes.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import type { ConversationLock } from '../conversations/conversation-lock.ts';
import { findAnswerMessageId } from '../conversations/runs/run-messages.ts';
import type { CheckpointController } from '../journal/controller-checkpoints.ts';
import type { ProviderRequestLedger } from '../journal/provider-request-ledger.ts';
import type { ChosenProvider } from '../turns/agent-transport.ts';
import { withLeave } from './leave-to-check.ts';
import { createRunLog, type RunLog } from './run-log.ts';
import { createControllerSteering, type SteeringTarget } from './steering.ts';
import { isRestorableControllerRun, needsLeave, type WayOn, wayOn } from './ways-on.ts';

export interface StoppedRequest {
  readonly requestId: string;
  readonly status: ControllerRunStatus;
  readonly way: WayOn;
  /** Without which it can't go on. */
  readonly provider?: string;
  readonly goal?: GoalLoopState;
}

export interface StoppedRequestsHost {
  readonly projectId: string;
  readonly threadKey: string;
  readonly ledger: ProviderRequestLedger;
  readonly checkpointController: CheckpointController;
  readonly lock: ConversationLock;
  backend(): LocalBackend;
}

const LATELY = 20;

export function createStoppedRequests(host: StoppedRequestsHost) {
  const { projectId, threadKey, ledger, checkpointController, lock, backend } = host;
  /** With a step that the project hasn't taken yet. */
  let held: RunLog | undefined;

  const read = async (requestId: string) =>
    ((await backend().projectAgentRun({ projectId, requestId })) ?? undefined) as
      | AgentControllerRun
      | undefined;

  async function newest(): Promise<AgentControllerRun | undefined> {
    const query = { projectId, kind: 'agent-controller', threadKey, limit: LATELY, summary: true };
    const runs = listOf(await backend().projectAgentRuns(query)).map(objectOf);
    // Whoever has asked for something else since has left a failed one behind, but not his goal.
    const found = runs.find(
      (run, at) =>
        (at === 0 || run.status === 'waiting-question') && isRestorableControllerRun(run, threadKey),
    );
    return found && read(String(found.requestId));
  }

  /** Answers of which nobody knows the end, and for which nobody waits any more: the project gives no leave beside them. */
  async function settleSilent(): Promise<void> {
    const query = { projectId, kind: 'provider-request', threadKey, summary: 'identity' };
    for (const { requestId, status } of listOf(await backend().projectAgentRuns(query)).map(objectOf)) {
      if (status === 'outcome-unknown') await ledger.cancel(String(requestId), projectId);
    }
  }

  /** Whatever waited is written before the next step is made. */
  async function withHeldStep(log: RunLog): Promise<AgentControllerRun> {
    await log.retry();
    held = undefined;
    return log.run();
  }

  return Object.freeze({
    /** Its last step waits to be written. */
    hold(log: RunLog | undefined) {
      held = log;
    },
    async offer(): Promise<StoppedRequest | undefined> {
      const run = held?.run() ?? (await newest());
      const way = wayOn(run);
      const canAsk = backend().offers('projectAuthorizeAgentVerifierSupplement');
      if (!run || !way || way === 'at-once' || (needsLeave(way) && !canAsk)) return undefined;
      const { requestId, status, provider, goalLoop } = run;
      return {
        ...{ requestId, status, way },
        ...(!canContinueWithProvider(run) && { provider }),
        ...(way === 'goal' && goalLoop && { goal: goalLoop }),
      };
    },
    /** Its next round hears what is added until then. */
    async pausedGoal(
      { requestId }: StoppedRequest,
      messages: readonly AgentChatMessage[],
    ): Promise<SteeringTarget | undefined> {
      const run = await read(requestId);
      if (!run || wayOn(run) !== 'goal') return undefined;
      const log = createRunLog(run, checkpointController);
      const { accept } = createControllerSteering(log);
      const steer: SteeringTarget['steer'] = async (...said) => {
        const release = await lock.take();
        if (!release) throw failure('AGENT_CONVERSATION_ELSEWHERE');
        return accept(...said).finally(release);
      };
      return { run: log.run, answerId: findAnswerMessageId(messages, requestId), steer };
    },
    /** A goal that pauses has no further round. */
    async giveUp({ requestId }: StoppedRequest): Promise<void> {
      const run = await read(requestId);
      if (!run || wayOn(run) !== 'goal') return;
      const end = { status: 'cancelled', pending: undefined } as const;
      await createRunLog(run, checkpointController).event('run.cancelled', undefined, end);
    },
    /** Nothing where it has gone on meanwhile. */
    async take(
      { requestId }: StoppedRequest,
      chosen: ChosenProvider,
    ): Promise<{ run: AgentControllerRun; receipts: readonly ToolReceipt[] } | undefined> {
      const wasHeld = held !== undefined;
      const run = held ? await withHeldStep(held) : await read(requestId);
      const way = wayOn(run);
      // That was its end, and only its word was missing.
      if (run && !way && wasHeld) return { run, receipts: [] };
      if (!run || !way || way === 'at-once') return undefined;
      if (needsLeave(way)) {
        await settleSilent();
        return {
          run: await withLeave(backend(), run, way, chosen.model, () => read(requestId)),
          receipts: [],
        };
      }
      const mayHear = way === 'outcome' || way === 'goal';
      return { run, receipts: mayHear ? await lostOutcomes(ledger, backend(), run) : [] };
    },
  });
}
