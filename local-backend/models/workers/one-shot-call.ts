// Starts a worker for one request. Its answer is the last line that it prints; what stands before it is its log.
import type { StdioRuntime } from '../../../config/contracts/models/adapter-manifest.ts';
import { watchCall } from './call-end.ts';
import { type InferenceRequest, type InferenceResponse, validateResponse } from './inference-protocol.ts';
import { MAX_OUTPUT_CHARACTERS, startWorker, type WorkerProcess, writeFailure } from './worker-process.ts';

export interface WorkerCall {
  readonly runtime: StdioRuntime;
  readonly request: InferenceRequest;
  readonly timeoutMs: number;
  readonly signal?: AbortSignal | undefined;
  /** Takes the words of its standard error, for the task that the call belongs to. */
  observe(initialPhase: 'worker-start' | 'worker-reuse'): (text: string) => void;
  /** The worker belongs to that task. */
  bind(worker: WorkerProcess): void;
}

export async function invokeStdio(call: WorkerCall): Promise<InferenceResponse> {
  const { runtime, request, observe, bind } = call;
  let output = '';
  let size = 0;
  let stopReason: Error | undefined;
  let unwritten: Error | undefined;
  const stop = (reason: Error) => {
    stopReason ??= reason;
    void worker.stop();
  };
  const worker: WorkerProcess = startWorker(runtime, [], {
    onOutput(text) {
      size += text.length;
      if (size > MAX_OUTPUT_CHARACTERS) stop(new Error('model_adapter_stdout_too_large'));
      else output += text;
    },
    onError: observe('worker-start'),
  });
  try {
    bind(worker);
  } catch (error) {
    await worker.stop();
    throw error;
  }
  const release = watchCall(call, stop);
  if (!stopReason) {
    void worker.write(`${JSON.stringify(request)}\n`).then((error) => {
      unwritten = error;
      if (error) void worker.stop();
    });
  }
  worker.endInput();
  try {
    const exit = await worker.ended;
    if (stopReason) throw stopReason;
    // One that failed by itself says why; that it didn't wait for its request is only a sign of it.
    if (unwritten && !exit.code && !exit.error) throw writeFailure(unwritten);
    if (exit.code !== 0) throw worker.failureOf(exit);
    const answer = output
      .trim()
      .split(/\r?\n/)
      .findLast((line) => line.trim() !== '');
    return validateResponse(JSON.parse(answer ?? ''), request.requestId);
  } finally {
    release();
  }
}
