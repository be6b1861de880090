import { useCallback, useEffect, useRef, useState } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';

export interface PageAction {
  /** The name of what runs now, empty when nothing does. */
  busy: string;
  /** What the last one achieved, in the user's language. */
  status: string;
  error: Said | null;
  /**
   * Answers whether it succeeded. What the work answers is its status. While one runs, another is not begun; what comes
   * after its page was left says nothing.
   */
  run(
    name: string,
    work: () => Promise<string | undefined> | string | undefined,
    explain?: (error: unknown) => Said,
  ): Promise<boolean>;
  /** Tells at once, without any work. */
  fail(error: Said | null): void;
}

/** All that a page does for its user: one thing at a time, with one line for success and one for failure. */
export function usePageAction(): PageAction {
  const [state, setState] = useState({ busy: '', status: '', error: null as Said | null });
  const underWay = useRef(false);
  const isLeft = useRef(false);
  useEffect(() => {
    isLeft.current = false;
    return () => {
      isLeft.current = true;
    };
  }, []);
  const run = useCallback<PageAction['run']>(async (name, work, explain = failureOf) => {
    if (underWay.current) return false;
    underWay.current = true;
    setState({ busy: name, status: '', error: null });
    const settle = (status: string, error: Said | null) => {
      underWay.current = false;
      if (!isLeft.current) setState({ busy: '', status, error });
    };
    try {
      settle((await work()) ?? '', null);
      return true;
    } catch (error) {
      settle('', explain(error));
      return false;
    }
  }, []);
  const fail = useCallback((error: Said | null) => setState((now) => ({ ...now, status: '', error })), []);
  return { ...state, run, fail };
}

/** Numbers requests of one kind: each can ask whether it is still the newest, and its page still there. */
export function useNewest(): () => () => boolean {
  const newest = useRef(0);
  useEffect(
    () => () => {
      newest.current = Number.NaN;
    },
    [],
  );
  return useCallback(() => {
    // The page may have been taken away and put back.
    newest.current = (newest.current || 0) + 1;
    const own = newest.current;
    return () => own === newest.current;
  }, []);
}
