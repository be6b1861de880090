// A model may think for as long as it likes, while it keeps telling something. A line that is merely kept open tells nothing.
import { isFiniteNumber } from '../../../config/contracts/json-values.ts';
import type { ProviderStreamEvent } from '../drivers/provider-driver.ts';

export const MIN_PROVIDER_TIMEOUT_MS = 5000;
export const MAX_PROVIDER_TIMEOUT_MS = 600_000;
const MAX_ATTEMPTS = 4;

export interface ProviderActivityDeadline {
  readonly idleMs: number;
  touch(): void;
  /** Pauses nest: while a tool of ours works, the provider can't. */
  pause(): void;
  resume(): void;
  clear(): void;
}

export function httpProviderTimeoutMs(value: unknown): number {
  const wished = Number(value);
  const ms = isFiniteNumber(wished) && wished > 0 ? wished : MAX_PROVIDER_TIMEOUT_MS;
  return Math.min(Math.max(ms, MIN_PROVIDER_TIMEOUT_MS), MAX_PROVIDER_TIMEOUT_MS);
}

export function createProviderActivityDeadline({
  timeoutMs,
  onIdle,
}: {
  timeoutMs: unknown;
  onIdle(): void;
}): ProviderActivityDeadline {
  const idleMs = httpProviderTimeoutMs(timeoutMs);
  let timer: NodeJS.Timeout | undefined;
  let lastActivity = 0;
  let pauses = 0;
  let isCleared = false;

  function touch(): void {
    if (isCleared || pauses > 0) return;
    lastActivity = performance.now();
    timer ??= setTimeout(look, idleMs);
  }
  /** A timer for each word would cost more than the word. */
  function look(): void {
    const left = lastActivity + idleMs - performance.now();
    timer = left > 0 ? setTimeout(look, left) : undefined;
    if (left <= 0) onIdle();
  }
  function stopTimer(): void {
    clearTimeout(timer);
    timer = undefined;
  }
  touch();

  return Object.freeze({
    idleMs,
    touch,
    pause() {
      if (isCleared) return;
      pauses += 1;
      stopTimer();
    },
    resume() {
      if (isCleared || pauses === 0) return;
      pauses -= 1;
      touch();
    },
    clear() {
      isCleared = true;
      stopTimer();
    },
  });
}

/** Once any of this has gone out, a second try could say or do it again. */
export const blocksEmptyProviderRetry = ({ type }: ProviderStreamEvent): boolean =>
  type === 'assistant.delta' ||
  type === 'assistant.replaced' ||
  type === 'assistant.tool_call.delta' ||
  type.startsWith('assistant.commentary.');

export const shouldTouchProviderActivity = (event: ProviderStreamEvent): boolean =>
  event.type === 'assistant.reasoning.delta' || blocksEmptyProviderRetry(event);

export interface FailedAttempt {
  /** Counted from 0. */
  attempt: number;
  maxAttempts?: number;
  output: string;
  emittedContent: boolean;
  error: unknown;
  aborted: boolean;
}

export function canRetryEmptyProviderStream(failed: FailedAttempt): boolean {
  const { attempt, maxAttempts = MAX_ATTEMPTS, output, emittedContent, error, aborted } = failed;
  const isRefusal = typeof (error as { httpStatus?: unknown } | undefined)?.httpStatus === 'number';
  return !aborted && !emittedContent && attempt + 1 < maxAttempts && output.trim() === '' && !isRefusal;
}
