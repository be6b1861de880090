// What models on this machine are at work on, as clients ask for it.
import { objectOf } from '../../config/contracts/json-values.ts';
import type { LocalInferenceActivity } from './local-inference.ts';

export function createInferenceRequests(
  activity: LocalInferenceActivity,
  /** Has the runs of a project on ComfyUI looked at again. */
  observeRuns: (projectId: string) => Promise<unknown> = async () => {},
) {
  return Object.freeze({
    async read(value: unknown) {
      const { projectId = 'default' } = objectOf(value);
      await activity.reconcile();
      await observeRuns(String(projectId));
      return activity.snapshot();
    },
    cancel: (value: unknown) => activity.cancel(String(objectOf(value).taskId ?? '')),
  });
}
