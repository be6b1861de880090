// What models on this machine are at work on, as clients ask for it.
import { DEFAULT_PROJECT_ID } from '../../config/contracts/identifiers.ts';
import type { ActivityReading, InferenceTask } from '../../config/contracts/operations/runtimes.ts';
import type { LocalInferenceActivity } from './local-inference.ts';

export function createInferenceRequests(
  activity: LocalInferenceActivity,
  /** Has the runs of a project on ComfyUI looked at again. */
  observeRuns: (projectId: string) => Promise<unknown> = async () => {},
) {
  return Object.freeze({
    async read({ projectId }: ActivityReading) {
      await activity.reconcile();
      await observeRuns(projectId ?? DEFAULT_PROJECT_ID);
      return activity.snapshot();
    },
    cancel: ({ taskId }: InferenceTask) => activity.cancel(taskId),
  });
}
