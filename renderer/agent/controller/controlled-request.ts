// A message that is taken to a verified answer, in the sight of the user: how it begins, how it is taken up again after its window
// has closed, and how its end reads.

import type { AgentControllerRun } from '../../../config/contracts/agents/controller-runs.ts';
import { failureOf } from '../../../config/contracts/failure.ts';
import { markAgentRequestDispatched } from '../../media-generation/progress/generation-progress.ts';
import { publicAgentFailure, toldValues } from '../answers/public-failure.ts';
import type { SetActivities } from '../conversations/runs/live-activities.ts';
import { showRun } from '../conversations/runs/shown-run.ts';
import type { CheckpointController } from '../journal/controller-checkpoints.ts';
import { isOutcomeUnknown } from '../methods/agent-method.ts';
import { isServerLost, outliveServer } from '../turns/lost-server.ts';
import { createAgentController } from './controller.ts';
import type { ControllerHost } from './controller-host.ts';
import { restoredRun } from './restoring.ts';
import type { AgentControllerConfig } from './roles.ts';
import { createRunLog, type RunLog } from './run-log.ts';
import { hasOpenCall } from './settled-results.ts';
import { openEnd, shownEnd } from './shown-end.ts';
import type { SteeringTarget } from './steering.ts';
import { isEnded, STOPPING } from './ways-on.ts';

type OfEngine = 'log' | 'atOnce' | 'restoredContracts' | 'onHeard';

export interface ControlledHost extends Omit<ControllerHost, OfEngine> {
  readonly checkpointController: CheckpointController;
  /** What it does right now. */
  readonly setActivities?: SetActivities;
  /** With each step. */
  onRun?(run: AgentControllerRun): void;
  /** Once it is stopped: what comes of the word to its provider. */
  told?(): Promise<unknown> | undefined;
}

export interface ControlledRequest extends SteeringTarget {
  /** Settles when it has ended, and reads so; with its record where the project hasn't taken the last step. */
  readonly ended: Promise<RunLog | undefined>;
}

/** Whoever takes it up again counts no more of them. */
const MAX_FINGERPRINTS = 50;
/** A request that takes its server down each time doesn't go on for ever. */
const MAX_SERVERS = 3;

/** Fails for a stored one that nobody can go on counting from. */
export function controlRequest(given: AgentControllerRun, host: ControlledHost): ControlledRequest {
  const isRestored = given.sequence > 0;
  const first = isRestored ? restoredRun(given, host.texts) : given;
  const { signal, actions, tools } = host;
  const { projectId, requestId } = first;
  const shown = showRun(host.shown, requestId, host.setActivities ?? (() => {}));
  function onRun(run: AgentControllerRun): void {
    host.onRun?.(run);
    shown.project(run);
  }
  const log = createRunLog(first, host.checkpointController, {
    onChange: onRun,
    loopFingerprints: () => actions.calls.snapshot().slice(-MAX_FINGERPRINTS),
  });
  actions.calls.restore(first.loopFingerprints ?? []);
  markAgentRequestDispatched(projectId, requestId, first.events[0]?.at);
  // It may have read as failed before it was taken up again.
  shown.change({ requestId, status: 'running', kind: 'message', error: false, data: undefined });
  const controller = createAgentController({
    ...host,
    ...(isRestored && {
      restoredContracts: (given.configuration ?? first.configuration) as AgentControllerConfig,
    }),
    shown,
    log,
    onHeard: shown.heard,
  });

  // The word of its user is written before anything else ends: no later start of the application goes on against it.
  const noteStop = () => {
    if (!isEnded(log.run())) void log.event(STOPPING).catch(() => {});
  };
  signal.addEventListener('abort', noteStop, { once: true });

  /** Its record tells the next server where it was, and the next start of the application. */
  async function worked(server = 1): Promise<AgentControllerRun> {
    try {
      return await controller.work();
    } catch (error) {
      if (signal.aborted || !isServerLost(error)) throw error;
      await outliveServer();
      const isStuck = log.hasPending() || hasOpenCall(log.run(), tools.isRead);
      if (signal.aborted || isStuck || server === MAX_SERVERS) throw error;
      return worked(server + 1);
    }
  }

  async function work(): Promise<RunLog | undefined> {
    try {
      const run = await worked();
      if (signal.aborted) throw signal.reason;
      showEnd(run);
    } catch (error) {
      if (signal.aborted) {
        const stopped = await controller.stop(host.told?.()).catch(() => undefined);
        if (stopped?.status === 'outcome-unknown') shown.change(openEnd('AGENT_CANCEL_UNCONFIRMED'));
        else if (!stopped) shown.change({ status: 'cancelled' });
      } else await endWith(error);
    }
    signal.removeEventListener('abort', noteStop);
    const last = log.run();
    if (isEnded(last)) shown.unheard((last.steering?.pending ?? []).map(({ id }) => id));
    return log.hasPending() ? log : undefined;
  }

  async function endWith(error: unknown): Promise<void> {
    if (log.hasPending()) return;
    // Nothing was under way with its provider: then it went wrong here.
    const isSent = log.run().events.at(-1)?.type === 'provider.context.prepared';
    const usual = isSent ? 'AGENT_SEND_FAILED' : 'AGENT_HOST_PROCESSING_FAILED';
    const { code, reason, httpStatus } = publicAgentFailure(error, usual, requestId);
    const told = toldValues(error);
    const detail = { code: code ?? failureOf(error).code, message: reason, ...told };
    const isOpen = isOutcomeUnknown(error) || hasOpenCall(log.run(), tools.isRead);
    await (isOpen
      ? log.event('run.outcome-unknown', detail, { status: 'outcome-unknown' })
      : controller.fail(detail.code, reason, { httpStatus, ...told })
    ).catch(() => {});
  }

  /** What its record alone doesn't tell. */
  function showEnd(run: AgentControllerRun): void {
    const { status, finalText: text } = run;
    const usual = { kind: 'message', error: false, data: undefined } as const;
    // A goal between two rounds: below the conversation it says how it can go on.
    if (status === 'waiting-question') shown.change({ ...usual, status: 'pending' });
    else if (status === 'cancelled' && text) shown.change({ ...usual, text, status: 'completed' });
    else shown.change(shownEnd(run, actions) ?? {});
  }

  return { run: log.run, answerId: shown.answerId, steer: controller.steer, ended: work() };
}
