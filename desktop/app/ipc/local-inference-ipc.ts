// What models on this machine are at work on, in the host and in its server, as one list for the pages.
import { CHANNELS } from '../../../config/contracts/ipc-channels.ts';
import type { LocalInferenceSnapshot } from '../../../config/contracts/models/inference-activity.ts';
import { OPERATIONS } from '../../../config/contracts/operations/index.ts';
import {
  openInferenceJournal,
  readLocalInferenceJournal,
} from '../../../local-backend/inference/inference-journal.ts';
import { localInferenceActivity } from '../../../local-backend/inference/local-inference.ts';
import type { IpcRegistry } from '../../runtime/desktop-runtime.ts';
import { askServer } from '../server-process/ask-server.ts';
import type { AgentBridgeRequestAuthority } from '../server-process/server-requests.ts';
import { answerOperation } from './answer-operation.ts';

/**
 * Stands in until the server has answered or written a journal once.
 */
const NOTHING_KNOWN: LocalInferenceSnapshot = { instanceId: 'bridge-unavailable', observedAt: 0, tasks: [] };

export function installLocalInferenceActivityIpc(
  ipc: Pick<IpcRegistry, 'handle'>,
  invoke: AgentBridgeRequestAuthority['invoke'],
  projectRoot: string,
  activity = localInferenceActivity,
): void {
  // Comes before the channels, so that what an ended host left at work is in the activity by the
  // first question.
  openInferenceJournal(activity, projectRoot, 'desktop');
  let lastAnswer: LocalInferenceSnapshot | undefined;

  async function serversTasks(payload: unknown): Promise<LocalInferenceSnapshot> {
    try {
      // Set only once the answer is there: a failed call leaves the earlier one for `lastKnown`.
      lastAnswer = (await askServer(
        { invoke },
        OPERATIONS.localInferenceActivity,
        payload,
      )) as LocalInferenceSnapshot;
      return lastAnswer;
    } catch {
      return outOfSight(lastKnown());
    }
  }

  /** A server that can't be asked may have written more since its last answer. */
  function lastKnown(): LocalInferenceSnapshot {
    const written = readLocalInferenceJournal(projectRoot, 'bridge');
    // On a tie the journal wins. With a last answer observed at 100, a journal of 100 or 120 is
    // used and one of 90 is not; without an answer any journal will do.
    const isLater = written && !(lastAnswer && written.observedAt < lastAnswer.observedAt);
    return isLater ? written : (lastAnswer ?? NOTHING_KNOWN);
  }

  ipc.handle(CHANNELS.localInferenceActivity, async (_sender, payload) => {
    await activity.reconcile();
    const servers = await serversTasks(payload);
    // Taken after the server's answer, so the wait for it doesn't make the host's own part stale.
    const own = activity.snapshot();
    return {
      instanceId: `${own.instanceId}:${servers.instanceId}`,
      observedAt: own.observedAt,
      tasks: [...own.tasks, ...servers.tasks],
    } satisfies LocalInferenceSnapshot;
  });

  answerOperation(ipc, OPERATIONS.localInferenceCancel, (request) => {
    const { taskId } = request;
    // The host's tasks are looked through first. An id that it doesn't know goes to the server,
    // which has to judge whether it exists.
    const isOwn = activity.snapshot().tasks.some((task) => task.taskId === taskId);
    return isOwn ? activity.cancel(taskId) : askServer({ invoke }, OPERATIONS.localInferenceCancel, request);
  });
}

/**
 * Works on copies, so `lastAnswer` keeps what the server really said. Cancelling is switched off
 * because it would need the server that just failed to answer.
 */
const outOfSight = (view: LocalInferenceSnapshot): LocalInferenceSnapshot => ({
  ...view,
  tasks: view.tasks.map((task) => ({ ...task, observationLost: true, canCancel: false })),
});
