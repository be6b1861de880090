// What the shell makes of a failed operation on a project or a canvas.
import { type Failure, failureOf, renamed } from '../../../config/contracts/failure.ts';
import { hasMessage } from '../../../config/contracts/messages/message-for.ts';

const OF_PROJECTS: Readonly<Record<string, string>> = {
  EACCES: 'project_files_denied',
  EPERM: 'project_files_denied',
  EROFS: 'project_files_denied',
};

export const projectFailure = (error: unknown): Failure => renamed(error, OF_PROJECTS);

/** Why a project does not open, where there is more to say than that its service can't be reached. */
export function openingTrouble(error: unknown): Failure | undefined {
  const failed = projectFailure(error);
  return failed.code !== 'local_backend_unreachable' && hasMessage(failed) ? failed : undefined;
}

/** The user said no to a question; that needs no message. */
export const isCancelled = (error: unknown): boolean =>
  /^PROJECT_[A-Z]+_CANCELLED$/.test(failureOf(error).code);
