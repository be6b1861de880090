/*
 * Gives a component its project's video queue while that is running or stopping, and nothing once
 * it has ended, although the state is kept.
 */
import { useSyncExternalStore } from 'react';
import {
  isVideoQueueActive,
  subscribeVideoQueues,
  type VideoQueueState,
  videoQueueOf,
} from './video-queue.ts';

/** Nothing while there is none at work. */
export function useActiveVideoQueue(projectId: string): VideoQueueState | undefined {
  const queue = useSyncExternalStore(subscribeVideoQueues, () => videoQueueOf(projectId));
  return queue && isVideoQueueActive(projectId) ? queue : undefined;
}
