// Others write to a project, too. A write is made on what is stored now, and made anew where somebody was faster.
import { failureOf } from './failure.ts';
import { isObject } from './json-values.ts';

/** Some write without a pause: who waits for a turn gives up when both are used up. */
const TRIES = 8;
const PATIENCE_MS = 20_000;
const PAUSE_MS = 15;

/**
 * Whatever `write` sends, it makes of what was just read: never of an older copy, which would take back what others have done
 * since. Only a conflict is tried again, answered or thrown; the last one stands, as any other refusal does at once.
 */
export async function onNewest<Newest, Answer>(
  read: () => Newest | Promise<Newest>,
  write: (newest: Newest) => Promise<Answer>,
  signal?: AbortSignal,
): Promise<Answer> {
  const deadline = Date.now() + PATIENCE_MS;
  for (let tries = 1; ; tries += 1) {
    const isLast = () => tries >= TRIES && Date.now() >= deadline;
    signal?.throwIfAborted();
    const newest = await read();
    signal?.throwIfAborted();
    try {
      const answer = await write(newest);
      if (!isOvertaken(answer) || isLast()) return answer;
    } catch (error) {
      if (!isOvertaken(error) || isLast()) throw error;
    }
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS * Math.min(tries, TRIES)));
  }
}

/** Whether a write was refused, or failed, only because what it changes is newer than what was read. */
export function isOvertaken(given: unknown): boolean {
  const isRefusal = given instanceof Error || (isObject(given) && given.ok === false);
  return isRefusal && failureOf(given).code.endsWith('revision_conflict');
}
