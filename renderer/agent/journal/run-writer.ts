// Writes records of an agent to the project. Others write there too, so a write that came too late is made again on what is
// there now.
import type { AgentRunRecord, RunWriteAnswer } from '../../../config/contracts/agents/run-records.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { isWholeNumber, objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { pause } from '../../persistence/pause.ts';

export type Written = (RunWriteAnswer & { authoritative: true }) | { authoritative: false };

const ATTEMPTS = 12;
const PAUSE_MS = 20;
/** The project has judged the record, and judges it the same way the next time. */
const REFUSED = /^(?:agent_(?:action|run|controller)|provider_request)_/;

/** Not authoritative where there is no project to write to. */
export async function writeRun(backend: LocalBackend | undefined, run: AgentRunRecord): Promise<Written> {
  const { projectDiagnostics: look, projectUpsertAgentRun: write } = backend ?? {};
  if (!look || !write) return { authoritative: false };
  const { projectId } = run;
  let last: unknown = failure('AGENT_RECORD_NOT_WRITTEN', { text: 'agent action persistence failed' });
  for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
    try {
      const { revision } = objectOf(await look({ projectId }));
      if (!isWholeNumber(revision)) throw new Error('project revision unavailable');
      const answer = objectOf(await write({ projectId, run, expectedRevision: revision }));
      if (answer.ok === true) return { ...(answer as unknown as RunWriteAnswer), authoritative: true };
      if (answer.error !== 'revision_conflict') throw new Error('agent action persistence rejected');
      if (attempt < ATTEMPTS) await pause(PAUSE_MS * attempt);
    } catch (error) {
      if (REFUSED.test(failureOf(error).code)) throw error;
      last = error;
    }
  }
  throw last;
}
