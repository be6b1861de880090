// What the models on this machine are at work on, as the panel of tasks shows it.
import { listOf, objectOf, textOf } from '../../config/contracts/json-values.ts';
import type {
  LocalInferenceSnapshot,
  LocalInferenceTask,
  ShownInferenceTask,
} from '../../config/contracts/models/inference-activity.ts';
import type { LocalBackend } from '../backend/local-backend.ts';
import type { MediaGenerationProgress } from '../media-generation/progress/generation-progress.ts';

type Observation = LocalInferenceSnapshot;

export interface InferenceObserverOptions {
  backend(): Pick<LocalBackend, 'offers' | 'localInferenceActivity'>;
  /** Tells the cards. */
  publish(tasks: readonly LocalInferenceTask[]): void;
  /**
   * On a new answer this comes after publish. On a failed call it comes before it, and is repeated
   * at each further failure while publish is not.
   */
  show(tasks: readonly ShownInferenceTask[], isLost: boolean): void;
  readonly storage?: Pick<Storage, 'setItem' | 'removeItem'>;
  readonly now?: () => number;
}

const STORED = 'fabrio:local-inference-observation';
/**
 * The least time in milliseconds between two stored copies while the tasks stay the same.
 */
const COPY_MS = 2500;
const ACCELERATORS: Readonly<Record<string, string>> = {
  'amd-rocm': 'AMD ROCm',
  'nvidia-cuda': 'NVIDIA CUDA',
  directml: 'DirectML',
  cpu: 'CPU',
  vulkan: 'Vulkan',
};

/** Each call asks once. */
export function createInferenceObserver(projectId: string, options: InferenceObserverOptions) {
  const { backend, publish, show, storage, now = Date.now } = options;
  let last: Observation | undefined;
  let signature = '';
  let copiedAt = 0;
  let isLost = false;

  // An empty list removes the stored copy instead of writing an empty one. The time is noted even
  // if the store refused, so an unchanged list is not tried again at every call.
  function keep(observation: Observation): void {
    try {
      if (observation.tasks.length > 0) storage?.setItem(STORED, JSON.stringify(observation));
      else storage?.removeItem(STORED);
    } catch {
      // A full store costs only the copy.
    }
    copiedAt = now();
  }

  function lose(): void {
    // Before the first answer, or after one without tasks, there is nothing to mark as lost.
    // isLost then stays as it is, and the next answer is judged by its content alone.
    if (!last || last.tasks.length === 0) return;
    show(last.tasks, true);
    // The marked tasks are copies: last keeps the tasks as they were answered, so the mark does
    // not stay in the state.
    if (!isLost) publish(last.tasks.map((task) => ({ ...task, observationLost: true })));
    isLost = true;
  }

  return async function observe(): Promise<void> {
    // A backend that does not offer this counts like one that fails to answer. It is fetched anew
    // at each call, so the observer holds on to none.
    if (!backend().offers('localInferenceActivity')) return lose();
    let observation: Observation;
    try {
      observation = await backend().localInferenceActivity({ projectId });
    } catch {
      return lose();
    }
    const { instanceId, tasks } = observation;
    const next = JSON.stringify([instanceId, tasks]);
    // Without isLost here, an unchanged answer after a loss would leave the cards with their
    // observationLost mark.
    const isNew = next !== signature || isLost;
    isLost = false;
    last = observation;
    signature = next;
    if (isNew) {
      publish(tasks);
      show(tasks, false);
    }
    // Changes are stored at once. Unchanged tasks are stored again only after COPY_MS: copied at
    // 10,000, the next copy is due from 12,500 on.
    if (isNew || (tasks.length > 0 && now() - copiedAt >= COPY_MS)) keep(observation);
  };
}

export interface ShownTask {
  readonly title: string;
  readonly stage: string;
  /** Of a hundred. */
  readonly percent?: number;
  readonly steps: string;
  readonly runtime: string;
  readonly fields: readonly { label: string; value: string }[];
}

export function shownTask(task: ShownInferenceTask, isCancelling: boolean, isLost: boolean): ShownTask {
  const { executionTelemetry: telemetry, label = '', status } = task;
  const { modelLabel, fields } = objectOf(task.executionDetails);
  const { value, max } = telemetry?.progress ?? { value: 0, max: 0 };
  // Without a known maximum there is no percentage, which also avoids dividing by zero. 5 of 20
  // gives 25, and 25 of 20 is held at 100.
  const percent = max > 0 ? Math.min(100, Math.round((100 * value) / max)) : undefined;
  // The order decides: a cancellation hides a lost connection, and a lost connection hides the
  // queue and the last phase, which may no longer hold.
  const stage =
    isCancelling || status === 'cancelling'
      ? '正在取消，等待运行结束'
      : isLost || task.observationLost
        ? '状态连接中断'
        : status === 'queued'
          ? '等待队列'
          : (telemetry?.phase ?? '等待执行状态');
  // A name that the table lacks is shown as it is, so a new accelerator still appears; none at all
  // is shown as not observed.
  const accelerator = telemetry?.accelerator;
  return {
    title: textOf(modelLabel) || label,
    stage,
    steps: percent === undefined ? '' : `${value}/${max}`,
    ...(percent !== undefined && { percent }),
    runtime: accelerator ? (ACCELERATORS[accelerator] ?? accelerator) : '未观测',
    fields: listOf(fields)
      .map(objectOf)
      .map((field) => ({ label: textOf(field.label), value: String(field.value ?? '') })),
  };
}

/** Whole minutes and seconds. */
export function elapsed(from: number, to: number): { minutes: number; seconds: number } {
  const seconds = Math.max(0, Math.floor((to - from) / 1000));
  return { minutes: Math.floor(seconds / 60), seconds: seconds % 60 };
}

/**
 * Any ended status that is not listed here is shown by currentStep as a failure.
 */
const ENDED: Readonly<Record<string, string>> = {
  succeeded: '已完成',
  recovered: '已完成',
  cancelled: '已取消',
  'not-submitted': '未提交生成',
};

/** The step that a generation is at, or how it ended; nothing before its first one. */
export function currentStep(
  { steps, status, startedAt, endedAt }: MediaGenerationProgress,
  task: LocalInferenceTask | undefined,
  now: number,
): { label: string; phase?: string; isTotal: boolean; time: ReturnType<typeof elapsed> } | undefined {
  // Comes before the look at the steps, so a generation that ended without a single step still
  // tells its total time.
  if (endedAt !== undefined) {
    return { label: ENDED[status] ?? '生成失败', isTotal: true, time: elapsed(startedAt, endedAt) };
  }
  const step = steps.at(-1);
  if (!step) return undefined;
  // The telemetry belongs to the inference step. Any other step leaves it out, even if a task is
  // handed in.
  const telemetry = step.stage === 'inference' ? task?.executionTelemetry : undefined;
  // A missing or non-finite phase start becomes 0, so that the later start of the step wins in the
  // maximum below.
  const { phase, phaseStartedAt = 0 } = telemetry ?? {};
  return {
    label: status === 'outcome-unknown' ? '结果待确认' : step.label,
    ...(phase && { phase }),
    isTotal: false,
    time: elapsed(Math.max(step.startedAt, Number.isFinite(phaseStartedAt) ? phaseStartedAt : 0), now),
  };
}
