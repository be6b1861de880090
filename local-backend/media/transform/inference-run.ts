// Lets people see a local model at work, and end it.
import { localInferenceActivity } from '../../inference/local-inference.ts';
import type { RecognitionTelemetry } from '../runtimes/recognition.ts';
import type { ActionRun, InferenceTask } from './media-action.ts';

export interface InferenceContext {
  /** None for a voice of the library. */
  projectId?: string;
  /**
   * Goes into the details as `taskId`. Later updates use the id that the activity hands to its
   * callback.
   */
  operationId?: string;
  cancel(): void;
  progress: ActionRun['progress'];
}

/**
 * Keyed by progress stage. A stage without an entry is shown under its own name.
 */
const PHASES: Readonly<Record<string, string>> = {
  preparing: '准备识别音频',
  transcribing: '准备语音识别',
  processing: '整理字幕结果',
  committing: '保存识别结果',
  completed: '识别结果已保存',
};

/** Without a task it is only done. */
export async function runInference<Result>(
  task: InferenceTask | undefined,
  { projectId, operationId, cancel, progress }: InferenceContext,
  work: (watched: Pick<ActionRun, 'progress' | 'tell'>) => Promise<Result>,
): Promise<Result> {
  // `tell` does nothing here, so the work may call it without asking whether anybody watches.
  if (!task) return work({ progress, tell() {} });
  const { kind, label, phase } = task;
  let telemetry: RecognitionTelemetry = phase ? { phase } : {};
  const details = {
    projectId,
    taskId: operationId,
    kind,
    label,
    route: 'native-local-inference',
    ...(phase && { executionTelemetry: telemetry }),
  };
  return localInferenceActivity.run(
    details,
    (taskId) => {
      const tell = (patch: RecognitionTelemetry) => {
        // Each update sends the merged whole: after `{ phase }`, a patch with another field keeps
        // the phase.
        telemetry = { ...telemetry, ...patch };
        localInferenceActivity.update(taskId, { executionTelemetry: telemetry });
      };
      return work({
        tell,
        // The caller's progress is told in any case. Watchers hear of the stage only if the task
        // began with a phase: "processing" then reaches them as its sentence from `PHASES`,
        // without the percentage.
        progress(stage, percent) {
          progress(stage, percent);
          if (phase) tell({ phase: PHASES[stage] ?? stage });
        },
      });
    },
    cancel,
  );
}
