// Writes of the page beside its canvas: each names the revision it was made on, and tries again on a newer one.
import { failureOf } from '../../../config/contracts/failure.ts';
import { objectOf } from '../../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../../config/contracts/local-backend-api.ts';
import { pause } from '../../persistence/pause.ts';

export interface Refusal {
  ok: false;
  error: string;
}

/**
 * The pause grows with each attempt: 15 ms, 30 ms and so on up to 120 ms. Eight conflicts in a row
 * wait 540 ms in all before the conflict is answered.
 */
const ATTEMPTS = 8;
const PAUSE_MS = 15;
const CONFLICT: Refusal = { ok: false, error: 'revision_conflict' };

/**
 * The write may run up to eight times, each time with another revision, so it must build its
 * request from the number it is given.
 */
export async function onNewestRevision<Answer extends { ok: boolean }>(
  authority: LocalBackend,
  projectId: string,
  initialRevision: number,
  write: (expectedRevision: number) => Promise<Answer>,
  wait: (ms: number) => Promise<void> = pause,
): Promise<Answer | Refusal> {
  let revision = initialRevision;
  for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) {
    const answer = await write(revision);
    // Only a revision conflict is worth another try. Success and other refusals go back as they
    // came.
    if (answer.ok || failureOf(answer).code !== 'revision_conflict') return answer;
    const newest = await currentRevision(authority, projectId);
    if (newest === undefined) return CONFLICT;
    revision = newest;
    await wait(PAUSE_MS * attempt);
  }
  return CONFLICT;
}

/** Nothing when it can't be told. */
export async function currentRevision(
  authority: LocalBackend,
  projectId: string,
): Promise<number | undefined> {
  const told = objectOf(await authority.projectDiagnostics?.({ projectId }));
  // A revision told for another project, or one that is no whole number, counts as unknown, which
  // ends the retries.
  return told.projectId === projectId && Number.isInteger(told.revision)
    ? (told.revision as number)
    : undefined;
}
