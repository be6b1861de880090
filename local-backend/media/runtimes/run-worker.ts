// Runs a model's program for one job: on the processor alone, within its time and output, for the task that asked for it.
// Every such program is started here. What its failure is called says whoever starts it.
import { errorCode } from '../../files/error-code.ts';
import { localInferenceActivity } from '../../inference/local-inference.ts';
import { type CaptureOptions, runCaptured } from '../../processes/captured-run.ts';

export interface WorkerJob
  extends Pick<CaptureOptions, 'cwd' | 'env' | 'signal' | 'timeout' | 'maxBytes' | 'keepsEnd'> {
  readonly command: string;
  readonly args: readonly string[];
  /** Is given the process once it runs. */
  onStart?: CaptureOptions['onStart'];
  /** The error to throw, from the last words of the program. */
  failed(words: string): Error;
}

export interface WorkerOutput {
  stdout: string;
  stderr: string;
}

export type RunWorker = (job: WorkerJob) => Promise<WorkerOutput>;

/** Graphics cards are left to ComfyUI, whose models would have no room beside another one. */
const ON_PROCESSOR = {
  CUDA_VISIBLE_DEVICES: '-1',
  HIP_VISIBLE_DEVICES: '-1',
  ROCR_VISIBLE_DEVICES: '-1',
};

/** Nothing is fetched: the settings beside a model may name code on the web, which its libraries would run. */
export const FROM_DISK = { HF_HUB_OFFLINE: '1', TRANSFORMERS_OFFLINE: '1' };

export async function runWorker(job: WorkerJob): Promise<WorkerOutput> {
  const { command, args, env = process.env, signal, onStart, failed } = job;
  const { stdout, stderr, exit, endedBy } = await runCaptured(command, args, {
    ...job,
    env: { ...env, ...ON_PROCESSOR, ...FROM_DISK },
    onStart(child) {
      localInferenceActivity.bindProcess(child);
      onStart?.(child);
    },
  });
  if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
  if (exit.code === 0 && !endedBy) return { stdout: stdout.toString('utf8'), stderr };
  const reason = errorCode(exit.error) ?? exit.error?.message ?? endedBy ?? exit.signal ?? exit.code;
  throw failed(stderr.trim() || String(reason));
}
