// A task that still waits can be taken out of the queue; one that runs is stopped where it runs.
import { failure, thrown } from '../../config/contracts/failure.ts';
import { isFiniteNumber, type JsonObject } from '../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import { withExitGuard } from '../persistence/persistence-registry.ts';

/** What a node says of itself is no task of its own. */
export const canCancelQueuedGenerationTask = ({ lifecycle, status }: JsonObject): boolean =>
  lifecycle === 'independent' && status === 'queued';

export const handleCancelGenerationTask = withExitGuard(
  async (
    authority: Pick<LocalBackend, 'offers' | 'projectOpen' | 'projectGenerationTransition'>,
    projectId: string,
    taskId: string,
    task: JsonObject | undefined,
  ): Promise<void> => {
    const { offers, projectOpen, projectGenerationTransition } = authority;
    if (!offers('projectOpen', 'projectGenerationTransition')) throw failure('generation_queue_unavailable');
    if (!task || !canCancelQueuedGenerationTask(task)) throw failure('generation_task_not_waiting');
    const { revision: expectedRevision } = await projectOpen({ projectId });
    const state = { progress: isFiniteNumber(task.progress) ? task.progress : 0 };
    const asked = { projectId, taskId, status: 'cancelled', state, expectedRevision };
    const answer = await projectGenerationTransition(asked);
    if (!answer.ok) throw thrown(answer);
  },
  'window_work_under_way',
);
