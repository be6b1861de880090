/** Waits for what others do, for as long as the caller wants to. The work itself goes on when the caller gives up. */
export async function whileWanted<Result>(
  work: Promise<Result>,
  signal: AbortSignal | undefined,
  givenUp: () => unknown = () => signal?.reason,
): Promise<Result> {
  if (!signal) return work;
  const { promise: end, reject } = Promise.withResolvers<never>();
  const onAbort = () => reject(givenUp());
  if (signal.aborted) onAbort();
  signal.addEventListener('abort', onAbort, { once: true });
  try {
    return await Promise.race([end, work]);
  } finally {
    signal.removeEventListener('abort', onAbort);
  }
}
