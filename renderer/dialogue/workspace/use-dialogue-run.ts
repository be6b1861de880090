import { useCallback, useEffect, useRef, useState } from 'react';
import { failureOf } from '../../../config/contracts/failure.ts';
import type { Said } from '../../../config/contracts/messages/said.ts';
import type { DialogueScope } from '../draft/dialogue-take.ts';

export interface DialogueRunInput {
  readonly scope: DialogueScope;
  /** Nothing may be started. */
  readonly isDisabled: boolean;
  readonly hasModel: boolean;
}

type Work = (scope: DialogueScope, signal: AbortSignal) => Promise<void>;

export interface DialogueRun {
  readonly isBusy: boolean;
  /** It was told to stop, and finishes what can't be left half done. */
  readonly isStopping: boolean;
  readonly error: Said | undefined;
  readonly status: Said | undefined;
  tellStatus(status: Said | undefined): void;
  tellError(error: Said | undefined): void;
  /** One at a time: what is asked for meanwhile is not done. */
  start(work: Work, needs?: { model: boolean }): void;
  stop(): void;
}

const NO_PROJECT = '请先打开项目。';
const NO_MODEL = '请先打开项目并选择可用的本地语音模型。';

/** The long operations of the workspace: one at a time, stopped when it closes, and what fails is told. */
export function useDialogueRun(input: DialogueRunInput): DialogueRun {
  const newest = useRef(input);
  newest.current = input;
  const running = useRef<AbortController | null>(null);
  const [isBusy, setBusy] = useState(false);
  const [isStopping, setStopping] = useState(false);
  const [status, tellStatus] = useState<Said>();
  const [error, tellError] = useState<Said>();
  useEffect(() => () => running.current?.abort(), []);

  const start = useCallback(async (work: Work, { model } = { model: true }) => {
    const { scope, isDisabled, hasModel } = newest.current;
    if (running.current || isDisabled) return;
    if (!scope.projectId || (model && !hasModel)) {
      tellError(model ? NO_MODEL : NO_PROJECT);
      return;
    }
    const run = new AbortController();
    running.current = run;
    setBusy(true);
    tellError(undefined);
    try {
      await work(scope, run.signal);
    } catch (failure) {
      tellStatus(undefined);
      if (!run.signal.aborted) tellError(failureOf(failure));
    } finally {
      running.current = null;
      setBusy(false);
      setStopping(false);
    }
  }, []);
  const stop = useCallback(() => {
    running.current?.abort();
    setStopping(running.current !== null);
  }, []);
  return { isBusy, isStopping, error, status, tellStatus, tellError, start, stop };
}
