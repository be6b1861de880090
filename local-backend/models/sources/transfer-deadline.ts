import { failure } from '../../../config/contracts/failure.ts';

export const DOWNLOAD_IDLE_MS = 300_000;

export interface TransferDeadline {
  readonly signal: AbortSignal;
  /** Something came: the whole time starts anew. */
  progress(): void;
  close(): void;
}

/** Ends a transfer that brings nothing for a while, however long it may take as a whole. */
export function createModelSourceTransferDeadline(idleMs: number, parent?: AbortSignal): TransferDeadline {
  const idle = new AbortController();
  const timer = setTimeout(() => idle.abort(failure('MODEL_SOURCE_DOWNLOAD_IDLE_TIMEOUT')), idleMs).unref();
  return {
    signal: parent ? AbortSignal.any([parent, idle.signal]) : idle.signal,
    progress: () => {
      if (!idle.signal.aborted) timer.refresh();
    },
    close: () => clearTimeout(timer),
  };
}

/** The deadline's own failure, when it was the reason. */
export const reasonOf = ({ signal }: TransferDeadline, error: unknown): unknown =>
  signal.aborted && signal.reason?.code === 'MODEL_SOURCE_DOWNLOAD_IDLE_TIMEOUT' ? signal.reason : error;
