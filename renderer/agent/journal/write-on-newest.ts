// Others write to the project, too: a write that came too late is made again on what is there now.
import { failure } from '../../../config/contracts/failure.ts';
import { isWholeNumber, type JsonObject, objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';

const ATTEMPTS = 12;
const PAUSE_MS = 30;

/** Answers what the project said to it, also when it refused for another reason. */
export async function writeOnNewest(
  backend: LocalBackend | undefined,
  projectId: string,
  write: (expectedRevision: number) => Promise<unknown> | undefined,
): Promise<JsonObject> {
  for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
    const { revision } = objectOf(await backend?.projectDiagnostics?.({ projectId }));
    const written = isWholeNumber(revision) ? write(revision) : undefined;
    if (!written) throw failure('PROJECT_AUTHORITY_UNAVAILABLE');
    const answer = objectOf(await written);
    if (answer.error !== 'revision_conflict') return answer;
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS * attempt));
  }
  throw failure('AGENT_CONVERSATION_BUSY');
}
