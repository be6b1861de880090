import { useRef, useState } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';

export interface Attempt {
  isBusy: boolean;
  /** Why the last one failed. */
  problem: Said | null;
  setProblem(problem: Said | null): void;
  /** Answers whether it succeeded. What is asked for while another one runs is not done. */
  attempt(work: () => unknown): Promise<boolean>;
}

/** What a person starts with a button, and is told beside it when it fails. */
export function useAttempt(explain: (error: unknown) => Said = failureOf): Attempt {
  const underWay = useRef(false);
  const [isBusy, setBusy] = useState(false);
  const [problem, setProblem] = useState<Said | null>(null);
  async function attempt(work: () => unknown): Promise<boolean> {
    if (underWay.current) return false;
    underWay.current = true;
    setBusy(true);
    setProblem(null);
    try {
      await work();
      return true;
    } catch (error) {
      setProblem(explain(error));
      return false;
    } finally {
      underWay.current = false;
      setBusy(false);
    }
  }
  return { isBusy, problem, setProblem, attempt };
}
