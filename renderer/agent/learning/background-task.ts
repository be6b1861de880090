// Work beside the conversation. Whoever quits doesn't wait for a model, but does wait for what is being written.
import {
  isPersistencePreparing,
  registerPersistenceParticipant,
} from '../../persistence/persistence-registry.ts';

export interface BackgroundTask {
  readonly projectId: string;
  readonly timeoutMs: number;
  /** What is said when it takes too long. */
  readonly timeoutText: string;
  /** Whether quitting ends it, or waits for it. */
  readonly onExit: 'cancel' | 'finish';
}

/** The window is closing: nobody is to hear of it. */
export class LearningCancelled extends Error {}

export async function runBackgroundLearningTask<Result>(
  work: (signal: AbortSignal) => Promise<Result>,
  { projectId, timeoutMs, timeoutText, onExit }: BackgroundTask,
): Promise<Result> {
  if (isPersistencePreparing()) throw new LearningCancelled();
  const ending = new AbortController();
  const { promise: ended, reject } = Promise.withResolvers<never>();
  const end = (reason: Error) => {
    reject(reason);
    ending.abort();
  };
  const timer = setTimeout(() => end(new Error(timeoutText)), timeoutMs);
  const running = Promise.try(work, ending.signal);
  const settled = running.then(
    () => {},
    () => {},
  );
  const unregister = registerPersistenceParticipant({
    scope: { projectId, resource: 'agent-learning' },
    ...(onExit === 'cancel'
      ? { label: '后台学习取消', dirty: () => false, prepare: () => end(new LearningCancelled()) }
      : { label: '后台学习结果写入', dirty: () => true, prepare: () => settled }),
  });
  void settled.finally(unregister);
  try {
    return await Promise.race([running, ended]);
  } finally {
    clearTimeout(timer);
    if (onExit === 'cancel') unregister();
  }
}
