// The program that keeps a recogniser loaded between recordings. One at a time runs; another model, a replaced file or any
// failure ends it.
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { failure } from '../../../../config/contracts/failure.ts';
import { isNonEmptyText, type JsonObject, objectOf } from '../../../../config/contracts/json-values.ts';
import { type RunningChild, startChild } from '../../../processes/child-process.ts';

export interface WorkerStart {
  readonly command: string;
  readonly args: readonly string[];
}

export interface RecognitionRequest {
  audio: string;
  output: string;
  decoderLanguage: string;
}

interface Worker {
  readonly key: string;
  readonly child: RunningChild;
  readonly closed: Promise<unknown>;
  /** Takes the lines that it prints, while a recording is being listened to. */
  onLine?(line: string): void;
  /** Whether the model is loaded. */
  isReady: boolean;
  isOver: boolean;
  errors: string;
}

const IDLE_MS = 45_000;
const TIMEOUT_MS = 15 * 60_000;
const MAX_ERRORS = 1500;

/** The worker said itself that it could not do it; nothing is unknown then. */
export const REPORTED_FAILURE = 'ASR_WORKER_REPORTED_FAILURE';

export function createRecognitionWorker({ idleMs = IDLE_MS, timeoutMs = TIMEOUT_MS } = {}) {
  let current: Worker | undefined;
  let idle: NodeJS.Timeout | undefined;

  function start(key: string, { command, args }: WorkerStart): Worker {
    const child = startChild(command, args, { stdio: ['pipe', 'pipe', 'pipe'] });
    const { stdin, stdout, stderr } = child.process;
    const closed = once(child.process, 'close').catch((error) => {
      worker.errors += (error as Error).message;
    });
    const worker: Worker = { key, child, closed, isReady: false, isOver: false, errors: '' };
    stderr!.setEncoding('utf8').on('data', (text) => {
      worker.errors = (worker.errors + text).slice(-MAX_ERRORS);
    });
    // Its end tells all there is to know.
    stdin!.on('error', () => {});
    createInterface({ input: stdout! }).on('line', (line) => worker.onLine?.(line));
    void closed.then(() => {
      worker.isOver = true;
      if (current === worker) current = undefined;
    });
    return worker;
  }

  async function stop(): Promise<void> {
    clearTimeout(idle);
    const worker = current;
    current = undefined;
    if (!worker) return;
    worker.isOver = true;
    await worker.child.stop();
  }

  return Object.freeze({
    stop,

    /** `key` changes with everything that the model was loaded from. */
    async ready(key: string, launch: WorkerStart): Promise<Pick<Worker, 'isReady' | 'child'>> {
      clearTimeout(idle);
      if (current?.key === key && !current.isOver) return current;
      await stop();
      current = start(key, launch);
      return current;
    },

    /** Completes when the transcript is written. */
    async listen(
      request: RecognitionRequest,
      { signal, onReady }: { signal?: AbortSignal; onReady(): void },
    ): Promise<void> {
      // Until a worker is there, nobody has heard of it.
      if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
      const worker = current!;
      let isLate = false;
      const end = () => void stop();
      const timer = setTimeout(() => {
        isLate = true;
        end();
      }, timeoutMs);
      signal?.addEventListener('abort', end, { once: true });
      try {
        const answered = Promise.withResolvers<JsonObject>();
        worker.onLine = (line) => {
          try {
            const answer = objectOf(JSON.parse(line));
            if (answer.phase !== 'recognizing') return answered.resolve(answer);
            worker.isReady = true;
            onReady();
          } catch (error) {
            answered.reject(error);
          }
        };
        const gone = worker.closed.then(() => {
          if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
          if (isLate) throw failure('speech_recognition_timeout');
          throw failure('speech_program_ended', { words: worker.errors });
        });
        gone.catch(() => {});
        worker.child.process.stdin!.write(`${JSON.stringify(request)}\n`);
        const { ok, error } = await Promise.race([answered.promise, gone]);
        if (ok !== true) {
          throw failure(REPORTED_FAILURE, isNonEmptyText(error) ? { text: error } : {});
        }
        if (signal?.aborted) throw new Error('MEDIA_TRANSFORM_CANCELLED');
      } finally {
        worker.onLine = undefined;
        clearTimeout(timer);
        signal?.removeEventListener('abort', end);
      }
    },

    /** Frees its memory after a while, unless there is more to listen to. */
    rest(): void {
      clearTimeout(idle);
      idle = setTimeout(() => void stop(), idleMs).unref();
    },
  });
}
