// People go on editing while a result is written. What is written under a name of its own may be tried again.
import { failureOf } from '../../../config/contracts/failure.ts';
import { isObject } from '../../../config/contracts/json-values.ts';
import { pause } from '../../persistence/pause.ts';

const ATTEMPTS = 8;
const FIRST_REST_MS = 100;
const LONGEST_REST_MS = 2000;

/** Repeats a write as long as it fails, or is refused, only because the project has changed since it was read. */
export async function withRevisionRetries<Answer>(
  write: () => Promise<Answer>,
  rest: (ms: number) => Promise<unknown> = pause,
): Promise<Answer> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      const answer = await write();
      const isStale = isObject(answer) && answer.ok === false && isConflict(answer);
      if (!isStale || attempt >= ATTEMPTS) return answer;
    } catch (error) {
      if (!isConflict(error) || attempt >= ATTEMPTS) throw error;
    }
    await rest(Math.min(LONGEST_REST_MS, FIRST_REST_MS * 2 ** (attempt - 1)));
  }
}

const isConflict = (given: unknown): boolean => failureOf(given).code.endsWith('revision_conflict');
