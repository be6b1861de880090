/*
 * Races work against a timer and rejects with the bound's code once the time is over. Nothing
 * stops the work itself: it runs on, and its late result is ignored.
 */
import { failure } from '../../../config/contracts/failure.ts';
import type { Clock } from './save-handshake-types.ts';

export interface Bound {
  ms: number;
  /** Of the failure when the time is over. */
  code: string;
}

export type BoundedWait = <Result>(work: () => Promise<Result> | Result, bound: Bound) => Promise<Result>;

export function createBoundedWait({ setTimer, clearTimer }: Clock): BoundedWait {
  return async (work, { ms, code }) => {
    const { promise: late, reject } = Promise.withResolvers<never>();
    const timer = setTimer(() => reject(failure(code)), ms);
    try {
      return await Promise.race([Promise.try(work), late]);
    } finally {
      // Runs after a failure too, so no timer outlives its wait.
      clearTimer(timer);
    }
  };
}
