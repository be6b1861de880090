// A message that is taken to a verified answer, in the sight of the user: how it begins, how it is taken up again after its window
// has closed, and how its end reads.
import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import type { ProviderToolResult } from '../../../config/contracts/agents/run-request.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { JsonObject } from '../../../config/contracts/json-values.ts';
import { randomUUID } from '../../../config/contracts/values/random-uuid.ts';
import type { RequestActions } from '../actions/action-runtime.ts';
import type { ToolReceipt } from '../actions/tool-receipt.ts';
import { appendMediaResultLinks, mediaResultLinks } from '../answers/media-result-links.ts';
import { publicAgentFailure } from '../answers/public-failure.ts';
import type { RequestTools } from '../intent/request-tools.ts';
import type { WriteCheckpoint } from '../journal/controller-checkpoints.ts';
import type { Place } from '../methods/agent-method.ts';
import type { AgentTransport, ChosenProvider } from '../turns/agent-transport.ts';
import { STOPPED_TEXTS } from '../turns/plain-turn.ts';
import type { ShownTurn } from '../turns/shown-turn.ts';
import { createTurnCalls } from '../turns/turn-calls.ts';
import { createAgentController } from './controller.ts';
import { agentControllerConfig, type RoleTexts } from './roles.ts';
import { createRunLog } from './run-log.ts';
import type { UserQuestions } from './user-questions.ts';

export interface ControlledHost {
  readonly chosen: ChosenProvider;
  readonly transport: Pick<AgentTransport, 'stream'>;
  readonly actions: RequestActions;
  readonly tools: RequestTools;
  readonly systemPrompt: string;
  readonly texts: RoleTexts;
  readonly questions: UserQuestions;
  readonly shown: ShownTurn;
  readonly signal: AbortSignal;
  /** How actions ended that were under way when its window closed. */
  readonly receipts?: readonly ToolReceipt[];
  write: WriteCheckpoint;
  media?(): Promise<readonly ProviderToolResult[]>;
  onRequestId(requestId: string): void;
}

export interface NewRequest {
  readonly place: Omit<Place, 'requestId' | 'provider'>;
  /** The user's own words. */
  readonly text: string;
  /** What the workspace adds to them. */
  readonly context: string;
  readonly route?: JsonObject;
  /** Rounds at most; none for a request without a goal. */
  readonly goal?: { readonly maxRounds?: number };
}

const CHINESE = /[\u3400-\u9fff]/;

export function newControllerRun(
  { place, text, context, route, goal }: NewRequest,
  provider: string,
  texts: RoleTexts,
): AgentControllerRun {
  return {
    kind: 'agent-controller',
    requestId: `controller_${Date.now()}_${randomUUID().replaceAll('-', '')}`,
    ...place,
    provider,
    userText: text,
    ...(context && { executionContext: context }),
    workingLanguage: CHINESE.test(text) ? 'zh-CN' : 'en',
    configuration: agentControllerConfig(texts, Date.now()),
    ...(route && { route }),
    ...(goal && { goalLoop: { round: 1, roundStartSequence: 0, ...goal } }),
    status: 'running',
    stage: 'router',
    sequence: 0,
    providerTurnCount: 0,
    roleStepCounts: {},
    loopFingerprints: [],
    toolResults: [],
    events: [],
  };
}

export interface ControlledRequest {
  /** Fails when the request hears nothing more. */
  steer(text: string, context: string): Promise<void>;
  /** Settles when it has ended, and reads so. */
  readonly ended: Promise<void>;
}

export function controlRequest(first: AgentControllerRun, host: ControlledHost): ControlledRequest {
  const { shown, signal, actions, tools } = host;
  const { projectId, threadKey, requestId, provider, canvasId = projectId } = first;
  const log = createRunLog(first, host.write);
  const calls = createTurnCalls({
    shown,
    actions,
    tools,
    place: () => ({ projectId, canvasId, threadKey, requestId, provider }),
    onQuestion({ callId, method, params }) {
      const pending = { callId, method, params };
      void log
        .event('tool.awaiting-approval', pending, { status: 'waiting-approval', pending })
        .catch(() => {});
    },
  });
  shown.change({ requestId });
  const controller = createAgentController({ ...host, log, calls, onHeard: shown.heard });

  async function work(): Promise<void> {
    try {
      const run = await controller.work();
      if (signal.aborted) throw signal.reason;
      showEnd(run);
    } catch (error) {
      if (signal.aborted) {
        await controller.stop().catch(() => {});
        shown.change({ text: shown.words(), status: 'cancelled', data: undefined });
      } else if (log.run().status === 'outcome-unknown') {
        const data = { failure: { code: 'AGENT_CONTROLLER_CHECKPOINT_FAILED' } };
        shown.change({ kind: 'unknown-outcome', status: 'outcome-unknown', error: true, data });
      } else {
        const { code, reason } = publicAgentFailure(error, 'AGENT_SEND_FAILED', requestId);
        const detail = { code: code ?? failureOf(error).code, message: reason };
        await log.event('run.failed', detail, { status: 'failed' }).catch(() => {});
        shown.fail(error, requestId);
      }
    }
  }

  function showEnd({ status, finalText = '', events, toolResults = [] }: AgentControllerRun): void {
    const code = String(events.at(-1)?.detail?.code ?? '');
    const stopped = actions.stopped();
    if (status === 'completed') {
      const text = appendMediaResultLinks(finalText, toolResults.flatMap(mediaResultLinks), projectId);
      shown.change({ text, status: 'completed', data: undefined });
    } else if (stopped) shown.change({ text: STOPPED_TEXTS[stopped], status: 'completed', data: undefined });
    else {
      const failure = { failure: { code } };
      shown.change({ text: finalText, kind: 'failure', status: 'failed', error: true, data: failure });
    }
  }

  async function steer(text: string, context: string): Promise<void> {
    const id = `steer_${Date.now()}_${Math.random().toString(36).slice(2, 7)}`;
    await controller.steer({ id, text, ...(context && { executionContext: context }) });
    shown.addition(`${requestId}:steering:${id}`, text, id);
  }

  return { steer, ended: work() };
}
