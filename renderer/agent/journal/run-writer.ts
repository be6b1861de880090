// Writes records of an agent to the project. Each is a basis of its own: however many requests are at work, none waits for another.
import type { AgentRunRecord, RunWriteAnswer } from '../../../config/contracts/agents/run-records.ts';
import { failure, failureOf } from '../../../config/contracts/failure.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../backend/local-backend.ts';
import { pause } from '../../persistence/pause.ts';

export type Written = (RunWriteAnswer & { authoritative: true }) | { authoritative: false };

const ATTEMPTS = 4;
const PAUSE_MS = 100;
/** The project has judged the record, and judges it the same way the next time. */
const REFUSED = /^(?:agent_(?:action|run|controller)|provider_request)_/;

/** Not authoritative where there is no project to write to. */
export async function writeRun(backend: LocalBackend, run: AgentRunRecord): Promise<Written> {
  if (!backend.offers('projectUpsertAgentRun')) return { authoritative: false };
  for (let attempt = 1; ; attempt += 1) {
    try {
      const answer = objectOf(await backend.projectUpsertAgentRun({ projectId: run.projectId, run }));
      if (answer.ok === true) return { ...(answer as unknown as RunWriteAnswer), authoritative: true };
      throw failure('AGENT_RECORD_NOT_WRITTEN', { text: 'agent action persistence rejected' });
    } catch (error) {
      if (attempt === ATTEMPTS || REFUSED.test(failureOf(error).code)) throw error;
      await pause(PAUSE_MS * attempt);
    }
  }
}
