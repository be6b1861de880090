// Writes that leave the canvas as it is, or only add to it, need no more of the project than its newest revision.
import { failure } from '../../config/contracts/failure.ts';
import { isWholeNumber } from '../../config/contracts/json-values.ts';
import type { LocalBackend } from '../../config/contracts/local-backend-api.ts';
import { onNewest } from '../../config/contracts/on-newest.ts';

type Projects = Pick<LocalBackend, 'projectDiagnostics'>;

export function onNewestRevision<Answer>(
  backend: Projects,
  projectId: string,
  write: (expectedRevision: number) => Promise<Answer>,
  signal?: AbortSignal,
): Promise<Answer> {
  return onNewest(() => newestRevision(backend, projectId), write, signal);
}

export async function newestRevision(backend: Projects, projectId: string): Promise<number> {
  const told = await backend.projectDiagnostics({ projectId });
  if (!isWholeNumber(told.revision)) throw failure('PROJECT_AUTHORITY_UNAVAILABLE');
  return told.revision;
}
