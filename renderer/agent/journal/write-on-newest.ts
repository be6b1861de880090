// Others write to the project, too: a write that came too late is made again on what is there now.
import { failure } from '../../../config/contracts/failure.ts';
import { pause } from '../../persistence/pause.ts';

const ATTEMPTS = 12;
const PAUSE_MS = 30;

/** An attempt that others have overtaken answers nothing. */
export async function untilWritten<Answer>(
  write: (attempt: number) => Promise<Answer | undefined>,
  busy = 'CANVAS_BUSY',
): Promise<Answer> {
  for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
    const answer = await write(attempt);
    if (answer !== undefined) return answer;
    await pause(PAUSE_MS * attempt);
  }
  throw failure(busy);
}
