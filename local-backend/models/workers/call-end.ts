// What may end a call before its answer: its time, or its caller.

import { whileWanted } from '../../processes/while-wanted.ts';

export const cancelled = () => new Error('model_adapter_cancelled');

/** Answers what takes both watches back. A signal that is aborted already stops at once. */
export function watchCall(
  { timeoutMs, signal }: { timeoutMs: number; signal?: AbortSignal | undefined },
  stop: (reason: Error) => void,
): () => void {
  const timer = setTimeout(() => stop(new Error('model_adapter_timeout')), timeoutMs);
  const onAbort = () => stop(cancelled());
  if (signal?.aborted) onAbort();
  else signal?.addEventListener('abort', onAbort, { once: true });
  return () => {
    clearTimeout(timer);
    signal?.removeEventListener('abort', onAbort);
  };
}

/** Follows what others do, for as long as the caller wants to wait. */
export async function waitForSession(work: Promise<unknown>, signal: AbortSignal | undefined): Promise<void> {
  await whileWanted(work, signal, cancelled);
}
