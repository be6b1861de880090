// Others write to the project, too: a write that came too late is made again on what is there now.
import { failure } from '../../../config/contracts/failure.ts';
import { isWholeNumber, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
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

/** Answers what the project said to it, also when it refused for another reason. */
export const writeOnNewest = (
  backend: LocalBackend | undefined,
  projectId: string,
  write: (expectedRevision: number) => Promise<unknown> | undefined,
): Promise<JsonObject> =>
  untilWritten(async () => {
    const { revision } = objectOf(await backend?.projectDiagnostics?.({ projectId }));
    const written = isWholeNumber(revision) ? write(revision) : undefined;
    if (!written) throw failure('PROJECT_AUTHORITY_UNAVAILABLE');
    const answer = objectOf(await written);
    return answer.error === 'revision_conflict' ? undefined : answer;
  }, 'AGENT_CONVERSATION_BUSY');
