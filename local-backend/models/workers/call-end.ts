// What may end a call before its answer: its time, or its caller.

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
  if (signal?.aborted) throw cancelled();
  const { promise, reject } = Promise.withResolvers<never>();
  const onAbort = () => reject(cancelled());
  signal?.addEventListener('abort', onAbort, { once: true });
  try {
    await Promise.race([work, promise]);
  } finally {
    signal?.removeEventListener('abort', onAbort);
  }
}
