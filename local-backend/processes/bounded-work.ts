// Ends work of our own that strangers can draw out, such as the search for a pattern that they have written.
import { runInNewContext } from 'node:vm';
import { objectOf } from '../../config/contracts/json-values.ts';

/** Nothing else runs meanwhile, and what is cut off tidies nothing up: `work` only looks at values. */
export function boundedWork<Result>(work: () => Result, timeoutMs: number, tooLong: () => Error): Result {
  try {
    return runInNewContext('work()', { work }, { timeout: timeoutMs });
  } catch (error) {
    // Its error comes from the other context: it is no instance of our `Error`.
    throw objectOf(error).code === 'ERR_SCRIPT_EXECUTION_TIMEOUT' ? tooLong() : error;
  }
}
