import { type Failure, failureOf, finding, renamed } from '../../../config/contracts/failure.ts';
import { hasMessage } from '../../../config/contracts/messages/message-for.ts';

const MAX_REASON_LENGTH = 220;

/** For a canvas these mean that the edits are still on the screen, and what to do for them. */
const OF_CANVAS: Readonly<Record<string, string>> = {
  ENOSPC: 'canvas_disk_full',
  'disk-full': 'canvas_disk_full',
  EACCES: 'canvas_folder_denied',
  EPERM: 'canvas_folder_denied',
  EROFS: 'canvas_folder_denied',
  SQLITE_READONLY: 'canvas_folder_denied',
  canvas_not_found: 'canvas_write_refused',
  CANVAS_SCOPE_MISMATCH: 'canvas_write_refused',
  canvas_scope_mismatch: 'canvas_write_refused',
};

/** What a person is told when the canvas could not be stored. */
export function canvasSaveFailure(error: unknown): Failure {
  const given = failureOf(error);
  const known = renamed(given, OF_CANVAS);
  if (known.code !== given.code) return known;
  const { text } = given.values;
  const short = typeof text === 'string' && { text: text.slice(0, MAX_REASON_LENGTH) };
  const reason = { ...given, values: { ...given.values, ...short } };
  const isTold = hasMessage(reason) || Boolean(text);
  return finding(isTold ? 'canvas_write_failed_because' : 'canvas_write_failed', { reason });
}

/** What lies behind a failure to save. */
export function reasonOf(failed: Failure): Failure {
  const { reason } = failed.values;
  return typeof reason === 'object' ? reasonOf(reason) : failed;
}
